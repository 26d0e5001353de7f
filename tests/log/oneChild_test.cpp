#include <algorithm>
#include <array>
#include <optional>
#include <ostream>
#include <span>
#include <vector>

#include "Test/Rack.h"
#include "mounting.h"
#include "tests/Mem/tables.h"

// Several processes create the same child, change it and delete it, in every order: each may do so
// before it has heard of the others. What comes out must be one child, which is the same for all,
// with the latest value of each writer. Shorter orders are tried first, so a failure says the
// fewest steps that lead to it.
namespace Test {
namespace {

using Kiv::Ptr;

enum Action { create, change, grow, remove, turn };

struct Step {
  unsigned process;  // 0 is the owner
  Action action;
};
using Steps = std::vector<Step>;

std::ostream& operator<<(std::ostream& out, const Steps& steps) {
  static constexpr const char* processes[] = {"the owner", "the peer", "the other peer"};
  static constexpr const char* actions[] = {" makes sure of the child", " sets its values in it",
                                            " makes a child in it", " deletes it",
                                            " takes a turn of its loop"};
  for (const Step step : steps) out << "\n  " << processes[step.process] << actions[step.action];
  return out;
}

enum Start { inStep, arriving, reconnected };

struct Scenario {
  const char* name;
  Start start;
  bool isThere;  // the owner has the child from the start, with values
  bool isSingle;
  unsigned processes;
  std::size_t steps;
};
void PrintTo(const Scenario& scenario, std::ostream* out) { *out << scenario.name; }

/// What a process was the latest to set in a child: nobody else sets the same.
struct Written {
  void to(Host& host, unsigned process) const {
    if (value > 0) {
      if (process == 0) host.changesIs(value);
      if (process == 1) host.uptimeIs(value);
      if (process == 2) host.homeIs({std::uint16_t(value), 0});
      host.vniOfVlanIs(1 + process, value);
    }
    if (load > 0) host.cardIs(Corvel::IntfId("Ethernet1"), "x")->loadIs(1 + process, load);
  }

  Ptr<Host> child;
  unsigned value = 0;
  unsigned load = 0;
};

struct Process {
  Pelto::EventLoop loop;
  Ptr<Rack> rack;
  Written written;
  std::optional<MountedRoots> mounted;
  const MountedRoots::Root* root = nullptr;
};

/// Where the processes meet, and how long they wait.
struct Meeting {
  const TestClock clock;
  const Path path;
  const Pelto::Listening listening{path};
};

/// An owner and its peers, each with a loop that runs only when its turn comes.
class Processes {
 public:
  Processes(const Scenario& scenario, const Meeting& meeting);

  /// Returns false if that changes nothing.
  bool take(Step step);
  void settle() {
    while (hasWork())
      for (unsigned i = 0; i < scenario_.processes; ++i) take({i, turn});
  }
  void expectOneChild();

 private:
  std::span<Process> all() { return {all_.data(), scenario_.processes}; }
  std::span<Process> peers() { return all().subspan(1); }
  bool hasWork() {
    return std::ranges::any_of(all(), [](Process& each) { return Test::hasWork(each.loop); });
  }
  Ptr<Host> childIn(const Rack& rack) const {
    if (!scenario_.isSingle) return rack.host("x");
    return rack.spare() && rack.spare()->name() == "x" ? rack.spare() : nullptr;
  }
  Ptr<Host> makeSure(Rack& rack) const {
    return scenario_.isSingle ? rack.spareIs("x") : rack.hostIs("x");
  }
  void reconnect();

  const Scenario& scenario_;
  const Meeting& meeting_;
  std::array<Process, 3> all_;
  OfferedRoots offered_;
  std::vector<int> sockets_;
  unsigned newest_ = 0;  // value
  std::optional<unsigned> deleter_;
};

Processes::Processes(const Scenario& scenario, const Meeting& meeting)
    : scenario_(scenario),
      meeting_(meeting),
      offered_(all_[0].loop, scenario.start == inStep ? 1 << 16 : 200) {
  const Ptr<Rack> rack = all_[0].rack = rackFactory("rack");
  rack->spareDel();
  offered_.rootIs("rack", rack, writable);
  if (scenario.isThere || scenario.start == reconnected)
    for (const Action action : {create, change, grow}) take({0, action});
  for (Process& peer : peers()) {
    peer.mounted.emplace(peer.loop, meeting.path);
    peer.root = &peer.mounted->mount("rack", writable);
    sockets_.push_back(meeting.listening.accept());
    offered_.connectionIs(sockets_.back());
  }
  if (scenario.start != arriving) settle();
  if (scenario.start == reconnected) reconnect();
  if (scenario.start != inStep)
    while (all_[1].root->state == State::absent)
      for (unsigned i = 0; i < scenario_.processes; ++i) take({i, turn});
}

/// Meanwhile the owner changes the child, or deletes it.
void Processes::reconnect() {
  for (const int socket : sockets_) ::shutdown(socket, SHUT_RDWR);
  settle();
  take({0, scenario_.isThere ? change : remove});
  meeting_.clock.pass(std::chrono::seconds(1));
  for (Process& peer : peers()) {
    peer.loop.dispatch();
    offered_.connectionIs(meeting_.listening.accept());
  }
}

bool Processes::take(Step step) {
  Process& process = all_[step.process];
  if (step.action == turn) {
    if (!Test::hasWork(process.loop)) return false;
    process.loop.dispatch();
    if (process.root) process.rack = dynamic_cast<Rack*>(process.root->entity.get());
    return true;
  }
  Ptr<Host> child = childIn(*process.rack);
  if (!child == (step.action != create)) return false;
  if (step.action == remove) {
    if (deleter_.value_or(step.process) != step.process) return false;
    deleter_ = step.process;
    process.written = {};
    if (!hasWork())  // all know the child, so nothing of it may be left
      for (Process& each : all()) each.written = {};
    scenario_.isSingle ? process.rack->spareDel() : process.rack->hostDel("x");
    return true;
  }
  if (!child) child = makeSure(*process.rack);
  if (process.written.child != child) process.written = {child};
  if (step.action == change) process.written.value = ++newest_;
  if (step.action == grow) process.written.load = ++newest_;
  process.written.to(*child, step.process);
  return true;
}

/// A process loses what it has set only with the child, and that only to one who deletes it.
void Processes::expectOneChild() {
  const Ptr<Rack> expected = rackFactory("rack");
  expected->spareDel();
  for (unsigned i = 0; i < scenario_.processes; ++i) {
    const Written& written = all_[i].written;
    if (!written.child) continue;
    if (childIn(*all_[i].rack) == written.child)
      written.to(*makeSure(*expected), i);
    else
      EXPECT_NE(deleter_.value_or(i), i) << "nobody has deleted the child of process " << i;
  }
  for (const Process& each : all()) EXPECT_EQ(dump(*each.rack), dump(*expected));
  EXPECT_TRUE(offered_.isSent());
  for (const Process& peer : peers()) {
    EXPECT_EQ(peer.root->state, State::inStep);
    EXPECT_TRUE(peer.mounted->isSent());
  }
}

class OneChild : public testing::TestWithParam<Scenario> {
 protected:
  /// Returns whether the last step changes anything.
  bool tryOrder(const Steps& steps) {
    Processes processes(GetParam(), meeting_);
    for (const Step step : steps)
      if (!processes.take(step)) return false;
    processes.settle();
    processes.expectOneChild();
    for (unsigned i = 0; i < GetParam().processes; ++i) {
      for (const Action action : {create, change, grow}) processes.take({i, action});
      processes.settle();
    }
    processes.expectOneChild();
    return true;
  }

  const Meeting meeting_;
  const Reports reports_;
};

TEST_P(OneChild, comesOutOfEveryOrder) {
  std::vector<Steps> orders{{}};
  std::size_t count = 0;
  for (std::size_t length = 1; length <= GetParam().steps; ++length) {
    std::vector<Steps> longer;
    for (const Steps& order : orders)
      for (unsigned process = 0; process < GetParam().processes; ++process)
        for (const Action action : {create, change, grow, remove, turn}) {
          // Only turns bring the processes together: all else may as well come first.
          if (!order.empty() && order.back().process > process &&
              (order.back().action != turn || action != turn))
            continue;
          Steps steps = order;
          steps.push_back({process, action});
          if (!tryOrder(steps)) continue;
          ++count;
          if (HasFailure()) FAIL() << "after" << steps;
          longer.push_back(std::move(steps));
        }
    orders = std::move(longer);
  }
  RecordProperty("orders", static_cast<int>(count));
}

const Scenario scenarios[] = {
    {"inStep", inStep, false, false, 2, 5},
    {"inStepWithTheChild", inStep, true, false, 2, 5},
    {"arriving", arriving, false, false, 2, 5},
    {"arrivingWithTheChild", arriving, true, false, 2, 5},
    {"reconnected", reconnected, false, false, 2, 5},
    {"reconnectedWithTheChild", reconnected, true, false, 2, 5},
    {"single", inStep, false, true, 2, 5},
    {"singleArriving", arriving, true, true, 2, 5},
    {"twoPeers", inStep, false, false, 3, 4},
    {"twoPeersWithTheChild", inStep, true, false, 3, 4},
};

std::string nameOf(const testing::TestParamInfo<Scenario>& info) { return info.param.name; }
INSTANTIATE_TEST_SUITE_P(Processes, OneChild, testing::ValuesIn(scenarios), nameOf);

}  // namespace
}  // namespace Test
