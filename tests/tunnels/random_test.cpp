/*
 * Random edits to a directory of tunnels, handed as a class to expectToBeFollowed along with the
 * directory and a buffer size. A call of make() deletes a tunnel, links it to another or changes
 * one of its attributes. Links may outlast their target's place in the directory, and dropLost()
 * clears those.
 */
#include "../log/anyChanges.h"
#include "../log/randomTree.h"
#include "Vxlan/VtiConfigDir.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::Ptr;
using Vxlan::VtiConfig;
using Vxlan::VtiConfigDir;

/// Creates and deletes tunnel interfaces, refers from one to another, and gives every other
/// attribute that travels any value: which these are the type says.
class RandomChanges {
 public:
  RandomChanges(VtiConfigDir& tunnels, std::mt19937& random, std::size_t bufferSize)
      : tunnels_(tunnels), any_(random, 300, static_cast<unsigned>(300 + bufferSize)) {}

  void make() {
    const unsigned number = any_.below(8);
    if (any_.below(100) == 0) {
      tunnels_.vtiConfigDel(tunnel(number));
      return;
    }
    const Ptr<VtiConfig> config = tunnels_.vtiConfigIs(tunnel(number));
    // Tunnel 5 may refer to 0 to 4, so links lead to smaller numbers. Tunnel 0 gets null, which
    // also keeps below() from a limit of 0.
    if (any_.below(20) == 0)  // in one direction: a ring would keep itself alive
      config->defaultConfigIs(number ? tunnels_.vtiConfig(tunnel(any_.below(number))) : nullptr);
    else
      change(Kiv::genericIf(config.get()));
  }
  void dropLost() {
    using Tunnels = VtiConfigDir::EntriesOfVtiConfig;
    // A deleted tunnel lives on while another refers to it, but has no parent. One made later
    // under its name is a different object.
    for (Tunnels::IteratorConst each(&tunnels_.vtiConfig()); each; ++each)
      if (each->defaultConfig() && !each->defaultConfig()->parent()) each->defaultConfigIs(nullptr);
  }

 private:
  static IntfId tunnel(unsigned number) {
    return IntfId(Kiv::String("Vxlan" + std::to_string(number)));
  }

  void change(const Value& config) {
    const Change first = any_.of(attributes_);
    if (first.attribute.keyType && any_.below(4) == 0) {
      config->del(first.attribute.name, first.key);
      return;
    }
    any_.make(config, first);
    // About one in twenty of these changes to a keyed attribute is followed by up to 299 more to
    // the same one.
    if (!first.attribute.keyType || any_.below(20) > 0) return;
    for (unsigned more = any_.below(300); more > 0; --more)
      any_.make(config, any_.of({&first.attribute}));
  }

  VtiConfigDir& tunnels_;
  AnyChanges any_;
  const std::vector<const KivAttr*> attributes_ = attributesOf(VtiConfig::_kivType);
};

struct RandomTunnels : testing::TestWithParam<std::size_t> {};
TEST_P(RandomTunnels, endTheSame) {
  expectToBeFollowed<RandomChanges>(Ptr<VtiConfigDir>(Vxlan::vtiConfigDirFactory("all")),
                                    GetParam());
}
INSTANTIATE_TEST_SUITE_P(BufferSizes, RandomTunnels, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
