#include <vector>

#include "../log/anyValues.h"
#include "../log/randomTree.h"
#include "Vxlan/VtiConfigDir.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::KivAttr;
using Kiv::Ptr;
using Vxlan::VtiConfig;
using Vxlan::VtiConfigDir;

/// Creates and deletes tunnel interfaces, and gives every attribute that travels any value: which
/// these are the type says.
class RandomChanges {
 public:
  RandomChanges(VtiConfigDir& tunnels, std::mt19937& random, std::size_t bufferSize)
      : tunnels_(tunnels),
        random_(random),
        longestText_(static_cast<unsigned>(300 + bufferSize)),
        any_(random) {
    for (const KivAttr& attribute : VtiConfig::_kivType.allAttributes())
      if (attribute.flags & KivAttr::streamed) attributes_.push_back(&attribute);
  }

  void make() {
    const unsigned number = below(8);
    if (below(100) == 0)
      tunnels_.vtiConfigDel(tunnel(number));
    else
      change(number, *attributes_[below(unsigned(attributes_.size()))]);
  }
  void dropLost() {
    using Tunnels = VtiConfigDir::EntriesOfVtiConfig;
    for (Tunnels::IteratorConst each(&tunnels_.vtiConfig()); each; ++each)
      if (each->defaultConfig() && !each->defaultConfig()->parent()) each->defaultConfigIs(nullptr);
  }

 private:
  unsigned below(unsigned limit) { return random_() % limit; }
  static IntfId tunnel(unsigned number) {
    return IntfId(Kiv::String("Vxlan" + std::to_string(number)));
  }

  void change(unsigned number, const KivAttr& attribute) {
    const auto config = Kiv::genericIf(tunnels_.vtiConfigIs(tunnel(number)).get());
    const bool isText = attribute.type == &Kiv::kivTypeOf<Kiv::String>();
    if (attribute.flags & KivAttr::entity) {  // in one direction: a ring would keep itself alive
      const Ptr<VtiConfig> other = tunnels_.vtiConfig(tunnel(below(number + 1)));
      const bool isBefore = other && other->intfId() != tunnel(number);
      config->set(attribute.name, {isBefore ? Kiv::genericIf(other.get()) : nullptr});
    } else if (!(attribute.flags & KivAttr::collection)) {
      config->set(attribute.name,
                  {isText && below(2) ? any_.longText(longestText_) : any_(*attribute.type)});
    } else if (below(4) == 0) {
      config->del(attribute.name, {any_(*attribute.keyType)});
    } else {
      for (unsigned entries = below(20) ? 1 : below(300); entries > 0; --entries)
        config->set(attribute.name, {any_(*attribute.keyType), any_(*attribute.type)});
    }
  }

  VtiConfigDir& tunnels_;
  std::mt19937& random_;
  const unsigned longestText_;  // which travels in pieces
  std::vector<const KivAttr*> attributes_;
  AnyValues any_;
};

struct RandomTunnels : testing::TestWithParam<std::size_t> {};
TEST_P(RandomTunnels, endTheSame) {
  expectToBeFollowed<RandomChanges>(Ptr<VtiConfigDir>(Vxlan::vtiConfigDirFactory("all")),
                                    GetParam());
}
INSTANTIATE_TEST_SUITE_P(BufferSizes, RandomTunnels, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
