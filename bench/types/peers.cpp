// What a change costs the owner of a tree that many processes have mounted: 1,000 times a second,
// and at full speed for each of them. Prints microseconds of the owner's time for one peer, and how
// many times as much it is for more.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <vector>

#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Vxlan/VtiConfigDir.h"
#include "processes.h"

namespace {

constexpr unsigned tunnels = 1000;

struct Measured {
  double paced, atFullSpeed;
  std::atomic<unsigned> inStep;  // peers
};

void follow(const Kiv::String& path, Measured& measured) {
  Pelto::EventLoop loop;
  Kiv::MountedRoots mounted(loop, path);
  mounted.mount("tunnels", Kiv::MountedRoots::Access::readOnly, [&](const auto& root) {
    if (root.state == Kiv::MountedRoots::State::inStep) ++measured.inStep;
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
  /// For a second, makes so many changes every so many milliseconds, or as fast as it can. Returns
  /// the microseconds that each one takes.
  double change(unsigned together, int pause) {
    const std::clock_t before = std::clock();
    unsigned changes = 0;
    double next = now();
    for (const double end = next + 1000; now() < end;) {
      for (unsigned i = 0; i < together; ++i, ++changes)
        tunnels_[changes % tunnels]->mtuIs(++newest_);
      next += pause;
      do loop_.dispatch(pause);
      while (now() < next);
    }
    return static_cast<double>(std::clock() - before) * 1e6 / CLOCKS_PER_SEC / changes;
  }

 private:
  const Kiv::Ptr<Vxlan::VtiConfigDir> root_ = Vxlan::vtiConfigDirFactory("tunnels");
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
}
