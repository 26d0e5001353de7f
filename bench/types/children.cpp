// How long it takes until the owner of a tree has what a peer creates in it, and until that is gone
// again: 100,000 children with two attributes each. Prints the median of several rounds.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <vector>

#include "../compare.h"
#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Vxlan/VxlanHwStatusDir.h"
#include "processes.h"

namespace {

using Access = Kiv::MountAccess;
using Names = std::vector<Corvel::IntfId>;
using Vxlan::VxlanHwStatusDir;

constexpr unsigned children = 100'000;
constexpr int rounds = 5;

/// What the processes write for each other.
struct Shared {
  std::atomic<bool> areWanted;
  std::atomic<double> begin;  // when the peer began to create or delete them
};

[[noreturn]] void serve(const Kiv::String& path, const Names& names, Shared& shared) {
  Pelto::EventLoop loop;
  Kiv::MountedRoots mounted(loop, path);
  const auto& root = mounted.mount<VxlanHwStatusDir>("status", Access::writable);
  while (root.state != Kiv::MountedRoots::State::inStep) loop.dispatch(Pelto::EventLoop::forever);
  auto& status = static_cast<VxlanHwStatusDir&>(*root.entity);
  for (bool areThere = false;; loop.dispatch(1)) {
    if (areThere == shared.areWanted) continue;
    areThere = !areThere;
    shared.begin = now();
    for (const Corvel::IntfId& name : names) {
      if (areThere) {
        const auto child = status.vxlanHwStatusIs(name);
        child->portIdIs(1);
        child->cpuSourcePortIdIs(1);
      } else {
        status.vxlanHwStatusDel(name);
      }
    }
  }
}

/// Gives both processes the time for all that is left to do.
void finish(Pelto::EventLoop& loop) {
  for (const double end = now() + 300; now() < end;) loop.dispatch(1);
}

void print(const char* what, const std::vector<double>& times) {
  const double time = median(times);
  std::printf("%-34s %8.1f ms %8.0f thousand/s\n", what, time, children / time);
}

}  // namespace

int main() {
  auto& shared = newShared<Shared>();
  const Kiv::String path = "/tmp/vxlan-children-" + Kiv::valueToStrep(::getpid());
  Names names;
  for (unsigned i = 0; i < children; ++i) names.emplace_back("Vxlan" + Kiv::valueToStrep(i));
  start([&] { serve(path, names, shared); });

  const auto status = Vxlan::vxlanHwStatusDirFactory("status");
  Pelto::EventLoop loop;
  Kiv::OfferedRoots offered(loop, path);
  offered.rootIs("status", status, Access::writable);
  std::vector<double> created, deleted;
  for (int round = 0; round < rounds; ++round) {
    finish(loop);
    shared.areWanted = true;
    for (auto name = names.begin(); name != names.end();) {
      const auto child = status->vxlanHwStatus(*name);
      if (child && child->portId() && child->cpuSourcePortId())
        ++name;
      else
        loop.dispatch(1);
    }
    created.push_back(now() - shared.begin);
    finish(loop);
    shared.areWanted = false;
    while (status->vxlanHwStatus().count() > 0) loop.dispatch(1);
    deleted.push_back(now() - shared.begin);
  }
  std::printf("%u children of a peer\n", children);
  print("created, until the owner has them", created);
  print("deleted, until it has none", deleted);
}
