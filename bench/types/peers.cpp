// What a change costs the owner of a tree that many processes have mounted: 1,000 times a second,
// and at full speed for each of them. Prints microseconds of the owner's time for one peer, and how
// many times as much it is for more; then how long a change takes to reach all of them.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <vector>

#include "../compare.h"
#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Kiv/allocate.h"
#include "Vxlan/VtiConfigDir.h"
#include "processes.h"

namespace {

constexpr unsigned tunnels = 1000;
const Corvel::IntfId followed("Followed");

struct Measured {
  double paced, atFullSpeed, lone, among;
  std::atomic<unsigned> inStep;  // peers
  std::atomic<unsigned> heard;   // by all peers, of the followed tunnel
};

struct Observer : Vxlan::VtiConfig::Notifiee {
  explicit Observer(Measured& its) : measured(its) {}
  void onMtu() override { ++measured.heard; }

  Measured& measured;
};

void follow(const Kiv::String& path, Measured& measured) {
  Pelto::EventLoop loop;
  Kiv::MountedRoots mounted(loop, path);
  const auto observer = Kiv::allocate<Observer>(measured);
  mounted.mount("tunnels", Kiv::MountedRoots::Access::readOnly, [&](const auto& root) {
    if (root.state != Kiv::MountedRoots::State::inStep) return;
    observer->notifierIs(static_cast<Vxlan::VtiConfigDir&>(*root.entity).vtiConfig(followed));
    observer->isRegisteredNotifieeIs(true);
    ++measured.inStep;
  });
  while (true) loop.dispatch(Pelto::EventLoop::forever);
}

class Owner {
 public:
  explicit Owner(const Kiv::String& path) : offered_(loop_, path) {
    for (unsigned i = 0; i < tunnels; ++i)
      tunnels_.push_back(root_->vtiConfigIs(Corvel::IntfId("Vxlan" + Kiv::valueToStrep(i))));
    offered_.rootIs("tunnels", root_);
  }

  void serve() { loop_.dispatch(1); }
  /// Makes so many changes every so many milliseconds, or as fast as it can, usually for a second.
  /// Returns the microseconds that each one takes.
  double change(unsigned together, int pause, double time = 1000) {
    const std::clock_t before = std::clock();
    unsigned changes = 0;
    double next = now();
    for (const double end = next + time; now() < end;) {
      for (unsigned i = 0; i < together; ++i, ++changes)
        tunnels_[changes % tunnels]->mtuIs(++newest_);
      next += pause;
      do loop_.dispatch(pause);
      while (now() < next);
    }
    return static_cast<double>(std::clock() - before) * 1e6 / CLOCKS_PER_SEC / changes;
  }
  /// The microseconds until all peers have heard of a change, when so many others are made every
  /// millisecond before it.
  double delay(unsigned others, unsigned peers, const Measured& measured) {
    std::vector<double> delays;
    for (int i = 0; i < 100; ++i) {
      change(others, 1, 10);
      const unsigned all = measured.heard + peers;
      const double begin = now();
      followed_->mtuIs(++newest_);
      while (measured.heard < all) loop_.dispatch();
      delays.push_back((now() - begin) * 1000);
    }
    return median(delays);
  }

 private:
  const Kiv::Ptr<Vxlan::VtiConfigDir> root_ = Vxlan::vtiConfigDirFactory("tunnels");
  const Kiv::Ptr<Vxlan::VtiConfig> followed_ = root_->vtiConfigIs(followed);
  std::vector<Kiv::Ptr<Vxlan::VtiConfig>> tunnels_;
  unsigned newest_ = 0;
  Pelto::EventLoop loop_;
  Kiv::OfferedRoots offered_;
};

/// All in processes of their own, so that none finds what another one has left.
const Measured& resultsFor(unsigned peers) {
  auto& measured = newShared<Measured>();
  start([&] {
    const Kiv::String path = "/tmp/vxlan-peers-" + Kiv::valueToStrep(::getpid());
    for (unsigned i = 0; i < peers; ++i) start([&] { follow(path, measured); });
    Owner owner(path);
    while (measured.inStep < peers) owner.serve();
    measured.lone = owner.delay(0, peers, measured);
    measured.among = owner.delay(1, peers, measured);
    measured.paced = owner.change(1, 1);
    measured.atFullSpeed = owner.change(100, 0) / peers;
  });
  ::wait(nullptr);
  return measured;
}

}  // namespace

int main() {
  const Measured &one = resultsFor(1), &ten = resultsFor(10), &hundred = resultsFor(100);
  std::printf("a change's cost for the owner       1 peer       10      100\n");
  const auto print = [&](const char* what, double Measured::*cost) {
    std::printf("%-34s %5.2f us %7.2fx %7.2fx\n", what, one.*cost, ten.*cost / one.*cost,
                hundred.*cost / one.*cost);
  };
  print("1,000 a second", &Measured::paced);
  print("at full speed, for each peer", &Measured::atFullSpeed);
  std::printf("until the last peer has a change\n");
  const auto printDelay = [&](const char* what, double Measured::*delay) {
    std::printf("%-34s %5.0f us %5.0f us %5.0f us\n", what, one.*delay, ten.*delay, hundred.*delay);
  };
  printDelay("a lone one", &Measured::lone);
  printDelay("among 1,000 a second", &Measured::among);
}
