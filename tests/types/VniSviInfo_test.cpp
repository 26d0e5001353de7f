/*
 * Checks how two descriptions of the same VNI are ordered, compared for conflicts and merged into
 * one. The info() helpers build values that share a VNI, since all three operations refuse to work
 * on different ones. What is refused shows up as the text of the exception, which errorOf()
 * returns for comparison. Conflicts and merges aren't symmetric, so it matters which side is the
 * argument.
 */
#include <gtest/gtest.h>

#include <concepts>

#include "Vxlan/VniSviInfo.h"

namespace Vxlan {
namespace {

using Corvel::EthAddr;
using Corvel::IpGenAddrWithMask;
using Kiv::String;
using Priority = VniSviInfo::VniPriority;

const IpGenAddrWithMask a(String("10.0.0.1/8")), b(String("10.0.0.2/8")), v6(String("fe80::1/64"));
const EthAddr mac("02:00:00:00:00:01"), otherMac("02:00:00:00:00:02");

/// With what the test wants to be different.
template <std::invocable<VniSviInfo&> Change>
VniSviInfo info(const char* table, Priority priority, const Change& change) {
  // The same VNI for all of them meets the precondition of comparing and merging. A
  // default-constructed value has another, which the tests use to break it.
  VniSviInfo made(table, priority, 5000);
  change(made);
  return made;
}
VniSviInfo info(const char* table, Priority priority = Priority::evpn, std::uint16_t vlan = 0) {
  return info(table, priority, [&](VniSviInfo& made) { made.vlanIs(vlan); });
}

template <class Call>
std::string errorOf(const Call& call) {
  // The call's result is dropped. An exception of another type isn't caught here and fails the
  // test.
  try {
    call();
  } catch (const Kiv::Exception& error) {
    return error.what();
  }
  return "none";
}

TEST(VniSviInfo, IsOrderedByPriorityThenSourceThenVlan) {
  // Such a priority still has to sort, and comes before evpn.
  const auto last = static_cast<Priority>(-1);  // such numbers arrive from other processes
  EXPECT_LT(info("x", last), info("a"));
  // The later name and the higher VLAN would both put the first one last, so this passes by
  // priority alone.
  EXPECT_LT(info("x", Priority::evpn, 9), info("a", Priority::dynvtep, 1));
  EXPECT_LT(info("evpnrib", Priority::evpn, 9), info("vcclr", Priority::evpn, 1));
  // The names evpnrib and evpncli count as the same source: here the VLAN decides, and with equal
  // VLANs below neither is less.
  EXPECT_LT(info("evpnrib", Priority::evpn, 1), info("evpncli", Priority::evpn, 2));
  EXPECT_FALSE(info("evpnrib") < info("evpncli"));
  EXPECT_EQ(info("evpn").source(), "evpn");
  EXPECT_EQ(info("").source(), "");
  EXPECT_EQ(errorOf([] { return VniSviInfo() < info("x"); }), "vni() == arg.vni()");
}

TEST(VniSviInfo, ConflictsIfBothSayDifferentThings) {
  using Change = void (*)(VniSviInfo&);
  // The change comes after hasSviIs(), on a value that is otherwise the same for both sides.
  const auto of = [](Change change, bool hasSvi = true) {
    return info("x", Priority::evpn, [&](VniSviInfo& made) {
      made.hasSviIs(hasSvi);
      change(made);
    });
  };
  const Change nothing = [](VniSviInfo&) {};
  const struct {
    Change one, other;
    bool isConflict;
  } cases[] = {
      {[](VniSviInfo& i) { i.vrfIs("r"); }, nothing, false},
      {[](VniSviInfo& i) { i.vrfIs("r"); }, [](VniSviInfo& i) { i.vrfIs("s"); }, true},
      {[](VniSviInfo& i) { i.sviIpIs(a, true); }, nothing, false},
      {[](VniSviInfo& i) { i.sviIpIs(a, true); }, [](VniSviInfo& i) { i.sviIpIs(a, true); }, false},
      {[](VniSviInfo& i) { i.sviIpIs(a, true); }, [](VniSviInfo& i) { i.sviIpIs(b, true); }, true},
      // A false entry isn't in use by the other one.
      {[](VniSviInfo& i) { i.sviIpIs(a, true); }, [](VniSviInfo& i) { i.sviIpIs(a, false); }, true},
      {[](VniSviInfo& i) { i.sviIpIs(a, false); }, [](VniSviInfo& i) { i.sviIpIs(a, true); },
       false},
      {[](VniSviInfo& i) { i.sviMacIs(mac); }, nothing, false},
      {[](VniSviInfo& i) { i.sviMacIs(mac); }, [](VniSviInfo& i) { i.sviMacIs(otherMac); }, true},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE("case " + std::to_string(&each - cases));
    EXPECT_EQ(of(each.one).isConflicting(of(each.other)), each.isConflict);
    // Without an SVI on the other side nothing can conflict, not even two different VRFs.
    EXPECT_FALSE(of(each.one).isConflicting(of(each.other, false)));
  }
  EXPECT_EQ(errorOf([] { return VniSviInfo().isConflicting(info("x")); }), "vni() == arg.vni()");
}

TEST(VniSviInfo, MergesTwoThatDontConflict) {
  const VniSviInfo own = info("own", Priority::vcclr, [](VniSviInfo& made) {
    made.hasSviIs(true);
    made.vrfIs("r");
    made.sviIpIs(a, false);
    made.sviMacIs(mac);
    made.vlanIs(1);
  });
  // Its second table is lost in the merge, where the name "arg" takes that place. Its VLAN 2 wins
  // over 1, while the priority stays that of the receiver.
  const VniSviInfo arg = info("arg", Priority::qsv, [](VniSviInfo& made) {
    made.secondTableIs("gone");
    made.vlanIs(2);
    made.forceDpRoutingEnabledIs(true);
  });
  const VniSviInfo merged = own.merge(arg);
  VniSviInfo expected = info("own", Priority::vcclr, 2);
  expected.secondTableIs("arg");
  expected.forceDpRoutingEnabledIs(true);
  expected.hasSviIs(true);
  expected.vrfIs("r");
  // The receiver's entry was false, and merging with one that has no SVI turns it to true.
  expected.sviIpIs(a, true);
  expected.sviMacIs(mac);
  EXPECT_EQ(merged, expected);

  // A receiver without an SVI leaves the first table to the argument and becomes the second
  // itself. The address entry then stays false, as the argument had it.
  const VniSviInfo back = arg.merge(own);  // it has no SVI, and the priority stays
  EXPECT_EQ(back.table(), "own");
  EXPECT_EQ(back.secondTable(), "arg");
  EXPECT_FALSE(back.sviIp(a));
  EXPECT_TRUE(back.hasSvi());
  EXPECT_EQ(info("x").merge(info("y")).secondTable(), "x");

  // Both have an SVI now, but the VRFs are "r" and "s".
  VniSviInfo conflicting = own;
  conflicting.vrfIs("s");
  EXPECT_EQ(errorOf([&] { return own.merge(conflicting); }), "!isConflicting( arg )");
  EXPECT_EQ(errorOf([&] { return own.merge(VniSviInfo()); }), "vni() == arg.vni()");
}

TEST(VniSviInfo, KnowsTheKindsOfItsAddresses) {
  VniSviInfo info;
  EXPECT_FALSE(info.sviIpHasAf(Corvel::AddressFamily::ipv6));
  // An entry counts by its key, even if its value is false.
  info.sviIpIs(v6, false);
  EXPECT_TRUE(info.sviIpHasAf(Corvel::AddressFamily::ipv6));
  EXPECT_FALSE(info.sviIpHasAf(Corvel::AddressFamily::ipv4));
}

}  // namespace
}  // namespace Vxlan
