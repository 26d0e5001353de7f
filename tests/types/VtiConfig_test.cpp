/*
 * Checks a tunnel's initial values, the attributes it computes, and how its enabled state follows
 * from a chain of default configurations. The tunnels are made by the factory and linked by hand,
 * without a directory. Computed attributes are read through text commands, and the chain through
 * the accessors themselves.
 */
#include "Vxlan/VtiConfig.h"
#include "../reflection/commands.h"

// What tunnel interfaces, and the levels below them, have of their own.
namespace Vxlan {
namespace {

using Corvel::IntfId;
using Kiv::Ptr;

Ptr<VtiConfig> tunnel(const char* name) { return vtiConfigFactory(IntfId(name)); }

TEST(VtiConfig, StartsWithItsDefaults) {
  const Ptr<VtiConfig> config = tunnel("Vxlan1");
  // The entity's name is empty although the interface has one: that is the prettyName below.
  EXPECT_EQ(config->name(), "");
  EXPECT_EQ(config->udpPort(), 4789);
  EXPECT_EQ(config->ttl(), 64);
  EXPECT_EQ(config->vtepAddrMask(), Corvel::IpAddr("255.255.255.255"));
}

TEST(VtiConfig, AnswersWhatItComputes) {
  // The commands build on each other, so their order matters. With VLANs 10 and 20 both mapped to
  // 5000, asking for 10 finds the other one, 20. The number 16777216 is one above the largest
  // 24-bit VNI and stands for none. VLAN 30 has it, so asking for 10 finds 30, but asking for 30
  // finds no other and gives 0.
  expectAnswers(
      Kiv::genericIf(tunnel("Vxlan1").get()),
      {
          {"get prettyName", "Kiv::String 'Vxlan1'"},
          {"set prettyName x", "set of Vxlan::VtiConfig.prettyName is not supported"},
          {"get enabledDefault", "bool True"},
          {"get defaultDebouncePeriod", "U32 0"},
          {"get defaultL2Mtu", "U32 0"},
          {"set udpPort 0", "None"},  // no port is refused
          {"get udpPort", "U16 0"},
          {"get vxlanWellKnownPort", "U16 4789"},
          {"set vxlanWellKnownPort 1",
           "set of Vxlan::VtiConfig.vxlanWellKnownPort is not supported"},
          {"get defaultTtl", "U8 64"},
          {"get arpSyncUdpPort", "U16 51023"},
          {"get vniInVlanCheck", "get of Vxlan::VtiConfig.vniInVlanCheck is not supported"},
          {"set vlanToVniMap 10 5000", "None"},
          {"set vlanToVniMap 20 5000", "None"},
          {"call vniInVlanCheck 10 5000", "U16 20"},
          {"set vlanToVniMap 30 16777216", "None"},  // a VLAN without a VNI is an entry too
          {"call vniInVlanCheck 10 16777216", "U16 30"},
          {"call vniInVlanCheck 30 16777216", "U16 0"},
      });
}

// Of an interface, its default configuration and that one's own.
TEST(IntfConfig, IsEnabledUnlessSomebodyDisablesIt) {
  // The two results are kept apart because an error clears enabled but leaves adminEnabled as it
  // was.
  struct Case {
    const char* what;
    void (*act)(VtiConfig& own, VtiConfig& byDefault, VtiConfig& last);
    bool adminEnabled, enabled;
  };
  for (const Case& each : std::initializer_list<Case>{
           {"nothing is said", [](auto&, auto&, auto&) {}, true, true},
           {"shut down", [](auto&own, auto&, auto&) { own.adminEnabledIs(false); }, false, false},
           {"shut down by default", [](auto&, auto&, auto&last) { last.adminEnabledIs(false); },
            false, false},
           {"but not this one",
            [](auto&own, auto&, auto&last) {
              // The nearest configuration that says something about adminEnabled wins, so the true
              // set here hides the false two levels down.
              last.adminEnabledIs(false);
              own.adminEnabledIs(true);
            },
            true, true},
           {"an error", [](auto&own, auto&, auto&) { own.enabledIs(false); }, true, false},
           {"an error of all", [](auto&, auto&byDefault, auto&) { byDefault.enabledIs(false); },
            true, false},
           {"no error, but shut down",
            [](auto&own, auto&, auto&) {
              // Saying that there's no error doesn't outvote the shutdown: enabled needs both.
              own.enabledIs(true);
              own.adminEnabledIs(false);
            },
            false, false}}) {
    SCOPED_TRACE(each.what);
    // New ones for each case, since a value once set would count as said in the next.
    const Ptr<VtiConfig> own = tunnel("Vxlan1"), byDefault = tunnel("Vxlan2"),
                         last = tunnel("Vxlan3");
    own->defaultConfigIs(byDefault);
    byDefault->defaultConfigIs(last);
    each.act(*own, *byDefault, *last);
    EXPECT_EQ(own->adminEnabled(), each.adminEnabled);
    EXPECT_EQ(own->enabled(), each.enabled);
  }
}

TEST(IntfConfig, MayHaveDefaultsThatLeadInACircle) {
  // The search goes from own to a, b and back to a, and has to stop there instead of running on.
  // With nobody disabling anything, the answer is true.
  const Ptr<VtiConfig> own = tunnel("Vxlan1"), a = tunnel("Vxlan2"), b = tunnel("Vxlan3");
  own->defaultConfigIs(a);
  a->defaultConfigIs(b);
  b->defaultConfigIs(a);
  EXPECT_TRUE(own->enabled());
  // It is two steps away from own, and must be found before the search gives up.
  b->enabledIs(false);
  EXPECT_FALSE(own->enabled());
  // Otherwise a and b would hold references to each other and neither would be freed.
  b->defaultConfigIs(nullptr);  // so that they end
}

}  // namespace
}  // namespace Vxlan
