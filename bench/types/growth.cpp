// What four times the work costs: each line has the times for some of it and for four times as
// much, and their ratio, which is about 4 where a call costs what it does itself. In the end, how
// often a shadow of 60,000 records loses its writer or compares its copy, while that changes one
// record a turn. All in one process.
#include <sys/socket.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <vector>

#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Vxlan/VtiConfigDir.h"
#include "Vxlan/VxlanAgentCounter.h"
#include "processes.h"

namespace {

using Access = Kiv::MountAccess;
using Corvel::IntfId;
using Klast::KlastType;
using Vxlan::VtiConfigDir;
using Vxlan::VxlanCounter;
using Vxlan::VxlanCounterId;

Kiv::String name(unsigned number) { return "Vxlan" + Kiv::valueToStrep(number); }

double millisecondsOf(const std::function<void()>& work) {
  const double begin = now();
  work();
  return now() - begin;
}

// Runs the measurement at count and at four times count, so 250 also means 1000. A ratio near 16
// would mean that the cost grows with the square.
void print(const char* what, unsigned count, const std::function<double(unsigned)>& measure) {
  const double some = measure(count), more = measure(4 * count);
  std::printf("%-44s %8u %10.1f ms %8u %10.1f ms %6.1fx\n", what, count, some, 4 * count, more,
              more / some);
}

/// An owner of trees, and a peer that mounts them to change them.
class Trees {
 public:
  Trees() {
    int ends[2];
    // Both ends are served by one thread, so they must not block: a write that waited for the
    // other end to read would wait forever.
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends) != 0)
      std::abort();
    offered = std::make_unique<Kiv::OfferedRoots>(loop);
    offered->connectionIs(ends[0]);
    mounted = std::make_unique<Kiv::MountedRoots>(loop, ends[1]);
  }

  void mount(unsigned tree) { mounted->mount<VtiConfigDir>(name(tree), Access::writable); }
  // The root counts as one of the entities: 100 gives it 99 children, Vxlan99 down to Vxlan1, and
  // 1 leaves it bare. The argument must be at least 1, because 0 would wrap around in the
  // decrement.
  Kiv::Ptr<VtiConfigDir> offer(unsigned tree, unsigned entities) {
    const auto root = Vxlan::vtiConfigDirFactory(name(tree));
    while (--entities > 0) root->vtiConfigIs(IntfId(name(entities)));
    offered->rootIs(name(tree), root, Access::writable);
    return root;
  }
  // Dispatches until both ends have had nothing left to send for several turns. A busy turn sets
  // the count back, and two idle ones must follow it; if nothing is waiting at the start, three
  // turns are enough. One idle turn wouldn't do, as an end may still have to read what the other
  // sent, and answer it.
  void settle() {
    for (unsigned idle = 0; idle < 3; ++idle) {
      if (!offered->isSent() || !mounted->isSent()) idle = 0;
      loop.dispatch();
    }
  }

  // Declared first, so that it is destroyed last, after both ends that were built on it.
  Pelto::EventLoop loop;
  std::unique_ptr<Kiv::OfferedRoots> offered;
  std::unique_ptr<Kiv::MountedRoots> mounted;
};

double withdraw(unsigned count) {
  Trees trees;
  for (unsigned tree = 0; tree < count; ++tree) trees.mount(tree);
  for (unsigned tree = 0; tree < count; ++tree) trees.offer(tree, 100);
  // Brings the setup to an end before the clock starts, so that only the withdrawal and its
  // delivery are timed.
  trees.settle();
  return millisecondsOf([&] {
    for (unsigned tree = 0; tree < count; ++tree) trees.offered->rootDel(name(tree));
    trees.settle();
  });
}

// Only the large tree grows with the argument, while the number of withdrawn trees stays at 100.
// Time that grows too is therefore spent on the tree that refers to them. The argument must be
// above 100, since the children Vxlan1 to Vxlan100 of the large tree each refer to one small tree.
double withdrawBeside(unsigned entities) {
  Trees trees;
  constexpr unsigned small = 100;
  for (unsigned tree = 0; tree <= small; ++tree) trees.mount(tree);
  const auto large = trees.offer(0, entities);
  for (unsigned tree = 1; tree <= small; ++tree) {
    const auto referred = trees.offer(tree, 2)->vtiConfig(IntfId(name(1)));
    large->vtiConfig(IntfId(name(tree)))->defaultConfigIs(referred);
  }
  trees.settle();
  return millisecondsOf([&] {
    for (unsigned tree = 1; tree <= small; ++tree) trees.offered->rootDel(name(tree));
    trees.settle();
  });
}

// Offers the trees 0 to count - 1 and asks for count to 2 * count - 1, so no name matches. With
// 2000, Vxlan2000 to Vxlan3999 are asked for beside Vxlan0 to Vxlan1999.
double waitForAbsent(unsigned count) {
  Trees trees;
  for (unsigned tree = 0; tree < count; ++tree) trees.offer(tree, 1);
  return millisecondsOf([&] {
    for (unsigned tree = 0; tree < count; ++tree) trees.mount(count + tree);
    trees.settle();
  });
}

// The loop is never dispatched, so each callback is still scheduled when it is destroyed. They go
// from the last to the first, against the order of scheduling.
double cancelCallbacks(unsigned count) {
  Pelto::EventLoop loop;
  std::vector<std::unique_ptr<Pelto::Callback>> callbacks;
  for (unsigned i = 0; i < count; ++i)
    callbacks.push_back(std::make_unique<Pelto::Callback>(loop, [] {}));
  for (const auto& each : callbacks) each->schedule();
  return millisecondsOf([&] {
    while (!callbacks.empty()) callbacks.pop_back();
  });
}

void followSteadyChanges() {
  // Must fit the 16-bit ids, which end at 65,535; with more records the loop that fills them would
  // never finish.
  constexpr std::uint16_t records = 60'000;
  Pelto::EventLoop loop;
  const auto writer = Vxlan::vxlanAgentCounterFactory("growth");
  const auto shadow = Vxlan::vxlanAgentCounterFactory("growth");
  const auto change = [&](std::uint16_t id, std::uint64_t value) {
    VxlanCounter counter{VxlanCounterId{id}};
    counter.counterValueIs(value);
    writer->vxlanCounterIs(counter);
  };
  writer->vxlanCounter().init(KlastType::writer, false, records);
  // The writer has all its records before the shadow is set up, so filling them isn't part of the
  // steady changes.
  for (std::uint16_t id = 0; id < records; ++id) change(id, 1);
  shadow->vxlanCounter().init(KlastType::shadow, false, 0);
  unsigned changes = 0;
  for (const double end = now() + 3000; now() < end; ++changes) {
    // Goes round the records in order: change 59,999 is for the last one, and change 60,000 for id
    // 0 again. The shadow gets one dispatch after each change.
    change(static_cast<std::uint16_t>(changes % records), changes);
    loop.dispatch();
  }
  const auto counters = shadow->vxlanCounter().readerCounters();
  std::printf("%u changes in 3 s: %u connections, %u comparisons\n", changes,
              static_cast<unsigned>(counters.connections), static_cast<unsigned>(counters.resyncs));
  writer->vxlanCounter().cleanupAndDetach();
}

}  // namespace

int main() {
  print("withdraw writable trees of 100 entities", 250, withdraw);
  print("withdraw 100 to which one of so many refers", 12'500, withdrawBeside);
  print("ask for absent trees beside as many", 2000, waitForAbsent);
  print("end scheduled callbacks", 100'000, cancelCallbacks);
  followSteadyChanges();
}
