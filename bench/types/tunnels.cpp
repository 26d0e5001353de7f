// What it costs to build tunnel interfaces that map every VLAN to a VNI, to send them to a new peer
// in another process, and to destroy them; and how long a change that is made while they are sent
// takes to arrive. All but that and the rate should grow with the number of interfaces.
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <list>
#include <vector>

#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Kiv/allocate.h"
#include "Vxlan/VtiConfigDir.h"
#include "processes.h"

namespace {

using Corvel::IntfId;
using Kiv::Ptr;
using Vxlan::VtiConfig;
using Vxlan::VtiConfigDir;

constexpr unsigned vlans = 4094;
constexpr unsigned mostChanges = 10'000;

/// What the processes write for each other.
struct Measured {
  double build, ownMemory, send, rate, peersMemory, destroy, median, worst;
  double made[mostChanges], arrived[mostChanges];
  std::atomic<double> inStep;
};

/// Hears of the changes. The n-th one sets an interface's MTU to n.
class Observer : public VtiConfig::Notifiee {
 public:
  explicit Observer(Measured& measured) : measured_(measured) {}
  void onMtu() override { measured_.arrived[notifier()->mtu()] = now(); }

 private:
  Measured& measured_;
};

class DirObserver : public VtiConfigDir::Notifiee {
 public:
  explicit DirObserver(Measured& measured) : measured_(measured) {}
  using Notifiee::onVtiConfig;
  void onVtiConfig(IntfId key) override {
    observers_.push_back(Kiv::allocate<Observer>(measured_));
    observers_.back()->notifierIs(notifier()->vtiConfig(key));
    observers_.back()->isRegisteredNotifieeIs(true);
  }

 private:
  Measured& measured_;
  std::list<Ptr<Observer>> observers_;
};

[[noreturn]] void follow(int socket, Measured& measured) {
  const double before = memory();
  Pelto::EventLoop loop;
  Kiv::MountedRoots mounted(loop, socket);
  const auto observer = Kiv::allocate<DirObserver>(measured);
  using State = Kiv::MountedRoots::State;
  mounted.mount("tunnels", Kiv::MountedRoots::Access::readOnly, [&](const auto& root) {
    if (root.state == State::arriving) {
      observer->notifierIs(root.entity);
      observer->isRegisteredNotifieeIs(true);
    } else if (root.state == State::inStep) {
      measured.peersMemory = memory() - before;
      measured.inStep = now();
    }
  });
  while (measured.inStep == 0) loop.dispatch(Pelto::EventLoop::forever);
  ::_exit(0);
}

IntfId tunnel(unsigned number) { return IntfId(Kiv::String("Vxlan" + std::to_string(number))); }

Ptr<VtiConfigDir> built(unsigned count) {
  const Ptr<VtiConfigDir> tunnels = Vxlan::vtiConfigDirFactory("tunnels");
  for (unsigned i = 0; i < count; ++i) {
    const auto config = tunnels->vtiConfigIs(tunnel(i));
    for (unsigned vlan = 1; vlan <= vlans; ++vlan) config->vlanToVniMapIs(vlan, i * vlans + vlan);
  }
  return tunnels;
}

/// Serves the peer, and changes one interface each millisecond. Returns how many changes it made.
unsigned serve(const Ptr<VtiConfigDir>& tunnels, int socket, Measured& measured) {
  Pelto::EventLoop loop;
  Kiv::OfferedRoots offered(loop);
  offered.rootIs("tunnels", tunnels);
  const double start = now();
  offered.connectionIs(socket);
  unsigned changes = 0;
  while (measured.inStep == 0) {
    loop.dispatch(1);
    if (now() < start + changes + 1 || changes + 1 == mostChanges) continue;
    measured.made[++changes] = now();
    tunnels->vtiConfig(tunnel(changes % tunnels->vtiConfig().count()))->mtuIs(changes);
  }
  measured.send = measured.inStep - start;
  measured.rate = tunnels->vtiConfig().count() * vlans / measured.send / 1000;
  return changes;
}

void measure(unsigned count, Measured& measured) {
  int sockets[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, sockets) != 0) return;
  if (::fork() == 0) follow(sockets[0], measured);
  ::close(sockets[0]);
  const double before = memory(), start = now();
  Ptr<VtiConfigDir> tunnels = built(count);
  measured.build = now() - start;
  measured.ownMemory = memory() - before;

  std::vector<double> delays;
  for (unsigned change = serve(tunnels, sockets[1], measured); change > 0; --change)
    if (measured.arrived[change] > 0)  // the last one may come after the end
      delays.push_back(measured.arrived[change] - measured.made[change]);
  std::ranges::sort(delays);
  measured.median = delays[delays.size() / 2];
  measured.worst = delays.back();

  const double end = now();
  tunnels = nullptr;
  measured.destroy = now() - end;
}

/// In a process of its own, so that no run finds memory that another one has left.
const Measured& resultsFor(unsigned count) {
  auto& measured = newShared<Measured>();
  if (::fork() == 0) {
    measure(count, measured);
    ::_exit(0);
  }
  ::wait(nullptr);
  return measured;
}

}  // namespace

int main() {
  const Measured& quarter = resultsFor(250);
  const Measured& all = resultsFor(1000);
  std::printf("tunnel interfaces with %u VLANs        250     1000   ratio\n", vlans);
  const auto print = [&](const char* what, double Measured::*value) {
    std::printf("%-34s %8.1f %8.1f %6.1fx\n", what, quarter.*value, all.*value,
                all.*value / quarter.*value);
  };
  print("build, ms", &Measured::build);
  print("memory, MB", &Measured::ownMemory);
  print("send to a new peer, ms", &Measured::send);
  print("that is, million VLANs/s", &Measured::rate);
  print("the peer's memory, MB", &Measured::peersMemory);
  print("a change meanwhile, median, ms", &Measured::median);
  print("a change meanwhile, worst, ms", &Measured::worst);
  print("destroy, ms", &Measured::destroy);
}
