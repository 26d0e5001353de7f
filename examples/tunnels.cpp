// One process owns the configuration of the switch's VXLAN tunnels. Another one watches it, stops,
// is started again, and catches up. Two more trees tell them how far the other is: in `ready` the
// watcher says that it has all of the tunnels, in `complete` the owner that it has made its
// changes.
#include <Kiv/MountedRoots.h>
#include <Kiv/OfferedRoots.h>
#include <Kiv/reflection/dump.h>
#include <Vxlan/VtiConfigDir.h>
#include <Vxlan/VxlanInitializedForSsoConfig.h>
#include <Vxlan/VxlanInitializedForSsoStatus.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <map>

using Corvel::IntfId;
using Corvel::IpAddr;
using Kiv::MountedRoots;
using Kiv::Ptr;
using Pelto::EventLoop;

// Prints each change of a tunnel.
class TunnelObserver : public Vxlan::VtiConfig::Notifiee {
 public:
  explicit TunnelObserver(const Ptr<Vxlan::VtiConfig>& tunnel) {
    notifierIs(tunnel);
    isRegisteredNotifieeIs(true);
  }

  void onSrcIpIntf() override { print() << "source is " << notifier()->srcIpIntf() << "\n"; }
  void onMcastGrpDecap(IpAddr group) override { print() << "decapsulates " << group << "\n"; }
  void onVlanToVniMap(Bridging::VlanId vlan) override {
    if (const auto* entry = notifier()->vlanToVniMap()[vlan])
      print() << "VLAN " << vlan << " has VNI " << entry->value << "\n";
    else
      print() << "VLAN " << vlan << " has no VNI\n";
  }

 private:
  std::ostream& print() const { return std::cout << "watcher: " << notifier()->intfId() << " "; }
};

// Keeps an observer on each tunnel that is there.
class TunnelsObserver : public Vxlan::VtiConfigDir::Notifiee {
 public:
  explicit TunnelsObserver(const Ptr<Kiv::Entity>& tunnels) {
    notifierIs(tunnels);
    isRegisteredNotifieeIs(true);
    using Tunnels = Vxlan::VtiConfigDir::EntriesOfVtiConfig;
    for (Tunnels::IteratorConst tunnel(&notifier()->vtiConfig()); tunnel; ++tunnel)
      onVtiConfig(tunnel->intfId());
  }

  void onVtiConfig(IntfId name) override {
    if (const auto tunnel = notifier()->vtiConfig(name))
      observers_[name] = Kiv::allocate<TunnelObserver>(tunnel);
    else
      observers_.erase(name);
  }

 private:
  std::map<IntfId, Ptr<TunnelObserver>> observers_;
};

// Watches the tunnels from the moment that it tells the owner until this generation of them is
// complete.
void watch(const Kiv::String& path, std::uint64_t generation) {
  EventLoop loop;
  MountedRoots mounted(loop, path);
  const auto& ready =
      mounted.mount<Vxlan::VxlanInitializedForSsoStatus>("ready", MountedRoots::Access::writable);
  const auto& complete = mounted.mount<Vxlan::VxlanInitializedForSsoConfig>(
      "complete", MountedRoots::Access::readOnly);
  Ptr<TunnelsObserver> observer;
  const auto& tunnels = mounted.mount<Vxlan::VtiConfigDir>(
      "tunnels", MountedRoots::Access::readOnly, [&](const auto& root) {
        if (root.state == MountedRoots::State::arriving)
          observer = Kiv::allocate<TunnelsObserver>(root.entity);
        else if (root.state == MountedRoots::State::inStep)
          dynamic_cast<Vxlan::VxlanInitializedForSsoStatus&>(*ready.entity).genIdIs(generation);
      });

  const auto isComplete = [&] {
    const auto* marker = dynamic_cast<Vxlan::VxlanInitializedForSsoConfig*>(complete.entity.get());
    return marker && marker->genId() == generation;
  };
  while (!isComplete()) loop.dispatch(EventLoop::forever);
  if (generation == 2) std::cout << "watcher has\n" << Kiv::dump(*tunnels.entity);
}

int main() {
  std::cout << std::unitbuf;  // two processes write to it
  const auto tunnels = Vxlan::vtiConfigDirFactory("tunnels");
  const auto complete = Vxlan::vxlanInitializedForSsoConfigFactory("complete");
  const auto ready = Vxlan::vxlanInitializedForSsoStatusFactory("ready");

  const Kiv::String path = "/tmp/vxlan-tunnels-" + Kiv::valueToStrep(getpid());
  EventLoop loop;
  Kiv::OfferedRoots offered(loop, path);
  offered.rootIs("tunnels", tunnels);
  offered.rootIs("complete", complete);
  offered.rootIs("ready", ready, Kiv::OfferedRoots::Access::writable);

  // Makes a change while a watcher runs.
  const auto watched = [&](std::uint64_t generation, const auto& change) {
    const pid_t watcher = fork();
    if (watcher == 0) {
      watch(path, generation);
      _exit(0);
    }
    while (ready->genId() != generation) loop.dispatch(EventLoop::forever);
    change();
    complete->genIdIs(generation);
    while (waitpid(watcher, nullptr, WNOHANG) == 0) loop.dispatch(10);
  };

  const auto tunnel = tunnels->vtiConfigIs(IntfId("Vxlan1"));
  watched(1, [&] {
    tunnel->srcIpIntfIs(IntfId("Loopback0"));
    tunnel->mcastGrpDecapIs(IpAddr("239.0.0.1"), true);
    tunnel->vlanToVniMapIs(10, 5010);
    tunnel->vlanToVniMapIs(20, 5020);
  });
  std::cout << "the watcher has stopped\n";
  tunnel->vlanToVniMapDel(10);
  tunnel->vlanToVniMapIs(30, 5030);
  watched(2, [&] { tunnel->vlanToVniMapIs(40, 5040); });

  std::cout << "owner has\n" << Kiv::dump(*tunnels);
}
