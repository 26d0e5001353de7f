/*
 * Checks that a reference in a mounted copy leads to the peer's own copy of its target, is null
 * while the target isn't offered, and is filled in once it is.
 */
#include "../log/mounting.h"
#include "Vxlan/VtiConfigDir.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::Ptr;
using Vxlan::VtiConfig;
using Vxlan::VtiConfigDir;

// The peer can't have it, but must not go on with the one before.
TEST(Tunnels, mayHaveADefaultThatIsNotOffered) {
  Pelto::EventLoop loop;
  const Path path;
  OfferedRoots offered(loop, path);
  MountedRoots mounted(loop, path);
  const Ptr<VtiConfigDir> tunnels = Vxlan::vtiConfigDirFactory("all");
  offered.rootIs("tunnels", tunnels);
  const auto& root = mounted.mount("tunnels", readOnly);
  const Ptr<VtiConfig> own = tunnels->vtiConfigIs(IntfId("Vxlan1"));
  const Ptr<VtiConfig> offeredToo = tunnels->vtiConfigIs(IntfId("Vxlan2"));
  own->defaultConfigIs(offeredToo);
  settle(loop);
  const auto& copy = dynamic_cast<const VtiConfigDir&>(*root.entity);
  EXPECT_EQ(copy.vtiConfig(IntfId("Vxlan1"))->defaultConfig(), copy.vtiConfig(IntfId("Vxlan2")));

  // The factory makes it outside the directory, so it doesn't travel with the tunnels.
  const Ptr<VtiConfig> notOffered = Vxlan::vtiConfigFactory(IntfId("Vxlan3"));
  own->defaultConfigIs(notOffered);
  settle(loop);
  EXPECT_EQ(copy.vtiConfig(IntfId("Vxlan1"))->defaultConfig(), nullptr);

  // The link isn't set again: offering and mounting its target must be enough to complete it at
  // the peer.
  offered.rootIs("default", notOffered);
  const auto& itsRoot = mounted.mount("default", readOnly);
  settle(loop);
  EXPECT_EQ(copy.vtiConfig(IntfId("Vxlan1"))->defaultConfig().get(), itsRoot.entity.get());
}

}  // namespace
}  // namespace Test
