// What learned hosts do to the rest of a connection when more of them move, vanish and come back
// than the peer can hear of: how long a lone change elsewhere takes to arrive, and a new peer to
// get in step; how much is sent; and the memory of both ends, also while the peer hangs.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <random>
#include <vector>

#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Kiv/allocate.h"
#include "Vxlan/VxlanHwStatusDir.h"
#include "processes.h"

namespace {

using Access = Kiv::MountAccess;
using Bridging::VlanId;
using Kiv::Ptr;
using State = Kiv::MountedRoots::State;
using Vxlan::VxlanHwStatusDir;

constexpr unsigned hosts = 100'000;
constexpr double workOnHost = 0.002;  // milliseconds for the peer, which would keep up without
const Corvel::IntfId tunnel("Vxlan1");

/// What the peers write for the owner.
struct Measured {
  std::atomic<unsigned> mounted, heard;
  std::array<std::atomic<double>, VlanId::max> arrived;  // each lone change, by its number
  std::array<std::atomic<double>, 5> joined;             // how long each new peer took
};
Measured* measured;

struct HostsObserver : Vxlan::FdbStatus::Notifiee {
  void onLearnedHost(const Vxlan::MacVlanPair&) override {
    ++measured->heard;
    for (const double end = now() + workOnHost; now() < end;) {
    }
  }
};

struct TunnelObserver : Vxlan::VxlanHwStatus::Notifiee {
  void onPendingVlanToVniMap(VlanId number) override { measured->arrived[number.value()] = now(); }
};

template <class Observer>
Ptr<Observer> observe(const Ptr<Kiv::Entity>& entity) {
  const auto observer = Kiv::allocate<Observer>();
  observer->notifierIs(entity);
  observer->isRegisteredNotifieeIs(true);
  return observer;
}

void follow(const Kiv::String& path, Access access) {
  Pelto::EventLoop loop;
  Kiv::MountedRoots mounted(loop, path);
  std::vector<Ptr<Kiv::PtrInterface>> observers;
  for (const char* tree : {"hosts", "other"})
    mounted.mount<VxlanHwStatusDir>(tree, access, [&](const auto& root) {
      if (root.state != State::inStep) return;
      const auto& status = static_cast<const VxlanHwStatusDir&>(*root.entity);
      observers.push_back(observe<HostsObserver>(status.fdbStatus()));
      observers.push_back(observe<TunnelObserver>(status.vxlanHwStatus(tunnel)));
      ++measured->mounted;
    });
  while (true) loop.dispatch(Pelto::EventLoop::forever);
}

/// Is one new peer after the other.
void join(const Kiv::String& path, Access access) {
  for (auto& joined : measured->joined) {
    const double start = now();
    Pelto::EventLoop loop;
    Kiv::MountedRoots mounted(loop, path);
    const auto& root = mounted.mount("hosts", access);
    while (root.state != State::inStep) loop.dispatch(Pelto::EventLoop::forever);
    joined = now() - start;
  }
}

Ptr<VxlanHwStatusDir> newTree(const char* name) {
  const Ptr<VxlanHwStatusDir> status = Vxlan::vxlanHwStatusDirFactory(name);
  status->fdbStatusIs("fdb");
  status->vxlanHwStatusIs(tunnel);
  return status;
}

class Owner {
 public:
  Owner(const Kiv::String& path, Access access) : offered_(loop_, path) {
    for (unsigned host = 0; host < hosts; ++host) change(host);
    offered_.rootIs("hosts", tree_, access);
    offered_.rootIs("other", otherTree_, access);
    while (measured->mounted < 2) loop_.dispatch(1);
  }

  /// Changes hosts for so many milliseconds, and returns how often.
  unsigned changeHosts(double time) {
    unsigned changes = 0;
    for (const double end = now() + time; now() < end; loop_.dispatch())
      for (int i = 0; i < 100; ++i, ++changes) change(random_() % hosts);
    return changes;
  }
  /// Those with odd numbers are in the tree of the hosts.
  void makeLoneChange() {
    const auto number = static_cast<std::uint16_t>(made_.size());
    made_.push_back(now());
    (number % 2 ? tree_ : otherTree_)->vxlanHwStatus(tunnel)->pendingVlanToVniMapIs(number, 1);
  }
  /// Waits until the peer has read everything.
  void settle() {
    while (!offered_.isSent()) loop_.dispatch(1);
    makeLoneChange();
    while (measured->arrived[made_.size() - 1] == 0) loop_.dispatch(1);
  }
  /// How long every second lone change took to arrive.
  std::vector<double> delays(std::size_t first) const {
    std::vector<double> delays;
    for (std::size_t number = first; number < made_.size(); number += 2)
      delays.push_back(measured->arrived[number] - made_[number]);
    return delays;
  }

 private:
  /// A host moves to another VTEP twice, vanishes, and comes back in another VLAN.
  void change(unsigned host) {
    const unsigned turn = turns_[host]++;
    const auto octet = [host](int shift) { return static_cast<std::uint8_t>(host >> shift); };
    const VlanId vlan(static_cast<std::uint16_t>(1 + turn / 4 % VlanId::max));
    const Vxlan::MacVlanPair key(Corvel::EthAddr({2, 0, 0, octet(16), octet(8), octet(0)}), vlan);
    if (turn % 4 == 3)
      fdb_->learnedHostDel(key);
    else
      fdb_->learnedHostIs({key, Corvel::IpAddr(turn), Vxlan::EntryType::learnedMac});
  }

  const Ptr<VxlanHwStatusDir> tree_ = newTree("hosts"), otherTree_ = newTree("other");
  const Ptr<Vxlan::FdbStatus> fdb_ = tree_->fdbStatus();
  std::vector<unsigned> turns_ = std::vector<unsigned>(hosts);
  std::minstd_rand random_;
  std::vector<double> made_ = {0};  // when each lone change was made, by its number
  Pelto::EventLoop loop_;
  Kiv::OfferedRoots offered_;
};

void print(const char* what, std::vector<double> times) {
  std::ranges::sort(times);
  std::printf("  %-32s %7.1f ms median, %.1f ms longest\n", what, times[times.size() / 2],
              times.back());
}

void measure(Access access) {
  measured = &newShared<Measured>();
  const Kiv::String path = "/tmp/vxlan-hosts-" + Kiv::valueToStrep(::getpid());
  const pid_t peer = start([&] { follow(path, access); });
  Owner owner(path, access);

  const MemoryNeeded own(::getpid()), peers(peer);
  const double begin = now();
  unsigned changes = 0;
  for (int i = 0; i < 200; ++i) {
    owner.makeLoneChange();
    changes += owner.changeHosts(10);
  }
  const double time = now() - begin, heard = measured->heard;
  owner.settle();
  std::printf("%u hosts on the move, mounted %s\n", hosts,
              access == Access::readOnly ? "read-only" : "writable");
  std::printf("  %-32s %7.0f thousand/s\n", "changes made", changes / time);
  std::printf("  %-32s %7.0f thousand/s, %.2f for each one made\n", "changes heard by the peer",
              heard / time, heard / changes);
  print("lone change in the same tree", owner.delays(1));
  print("lone change in another tree", owner.delays(2));
  own.print("owner's memory");
  peers.print("peer's memory");

  start([&] { join(path, access); });
  while (measured->joined.back() == 0) owner.changeHosts(10);
  print("new peer gets in step", {measured->joined.begin(), measured->joined.end()});
  owner.settle();

  const MemoryNeeded ownMeanwhile(::getpid()), peersMeanwhile(peer);
  ::kill(peer, SIGSTOP);
  owner.changeHosts(2000);
  ::kill(peer, SIGCONT);
  owner.settle();
  ownMeanwhile.print("owner's while the peer hangs");
  peersMeanwhile.print("peer's while it hangs");
}

}  // namespace

int main() {
  for (const Access access : {Access::readOnly, Access::writable}) {
    start([&] { measure(access); });  // in a process that has no memory of the other one
    ::wait(nullptr);
  }
}
