#include <algorithm>
#include <deque>
#include <optional>
#include <ostream>
#include <vector>

#include "Test/Rack.h"
#include "mounting.h"
#include "tests/Mem/tables.h"

// Several processes make sure of the same child, write in it and delete it, in every order: each
// may do so before it has heard of the others. It must come out as one child, the same for all,
// with the latest value of each writer. Shorter orders are tried first, so a failure says the
// fewest steps that lead to it.
namespace Test {
namespace {

using Kiv::Ptr;

enum Action { create, fill, change, grow, remove, turn, allTurns };
constexpr Action tried[] = {create, fill, change, grow, remove, turn};

struct Step {
  unsigned process;  // 0 is the owner
  Action action;
  auto operator<=>(const Step&) const = default;
};
using Steps = std::vector<Step>;

std::ostream& operator<<(std::ostream& out, const Steps& steps) {
  static constexpr const char* processes[] = {"the owner", "the peer", "the other peer"};
  static constexpr const char* actions[] = {
      "makes sure of the child",
      "creates the child with values in it, and then tells of it",
      "sets its values there",
      "makes a child there",
      "deletes the child",
      "takes a turn of its loop",
      "and all others take turns until nothing is left to do"};
  for (const Step step : steps)
    out << "\n  " << processes[step.process] << ' ' << actions[step.action];
  return out;
}

/// Whether two steps that follow each other come to the same in the other order, too. Only turns
/// bring processes together.
bool canSwap(Step first, Step second) {
  const auto isWriting = [](Step step) { return step.action == change || step.action == grow; };
  if (first.process == second.process) return isWriting(first) && isWriting(second);
  return first.action != turn || second.action != turn;
}

enum Start { inStep, arriving, reconnected };
enum Kind { oneOfMany, single, inPlaceOfAnother, ofTheConstructor };

struct Scenario {
  const char* name;
  Start start;
  bool isThere;  // the child, with values of the owner
  Kind kind;
  std::size_t bufferSize;  // a small one lets the tree arrive in many turns
  unsigned processes;
  std::size_t steps;

  const char* child() const { return kind == ofTheConstructor ? "" : "x"; }
};
void PrintTo(const Scenario& scenario, std::ostream* out) { *out << scenario.name; }

// Each process has values of its own, in the child and in the child's child, and a child of its own
// beside that.

const Corvel::IntfId slot("Ethernet1");
const char* const ownSlots[] = {"Ethernet2", "Ethernet3", "Ethernet4"};

void setValue(Host& child, unsigned process, unsigned value) {
  if (process == 0) child.changesIs(value);
  if (process == 1) child.uptimeIs(value);
  if (process == 2) child.homeIs({std::uint16_t(value), 0});
  child.vniOfVlanIs(1 + process, value);
}
Ptr<Card> setLoad(Host& child, unsigned process, unsigned load) {
  const Ptr<Card> card = child.cardIs(slot, "x");
  card->loadIs(1 + process, load);
  child.cardIs(Corvel::IntfId(ownSlots[process]), "x");
  return card;
}

/// Its loop runs only when its turn comes.
struct Process {
  Pelto::EventLoop loop;
  std::optional<MountedRoots> mounted;  // not by the owner
  const MountedRoots::Root* root = nullptr;
  Ptr<Rack> rack;

  // The latest that it has set, and where.
  Ptr<Host> child;
  unsigned value = 0;
  Ptr<Card> card;
  unsigned load = 0;
};

/// Hears how the child is replaced.
struct Observer : Rack::Notifiee {
  void onHost(Kiv::Name name) override { hear(notifier()->host(name)); }
  void onSpare() override { hear(notifier()->spare()); }
  void hear(const Ptr<Host>& child) { heard += child ? "a new child, " : "an end, "; }

  std::string heard;
};

/// Where processes meet, and how time passes for them.
struct Surroundings {
  const TestClock clock;
  const Path path;
  const Pelto::Listening listening{path};
};

/// An owner and its peers.
class Processes {
 public:
  Processes(const Scenario& scenario, const Surroundings& surroundings);

  /// Returns false if that changes nothing.
  bool take(Step step) {
    const bool isTaken = step.action == turn ? run(all_[step.process]) : write(step);
    if (isTaken) taken_.push_back(step);
    return isTaken;
  }
  const Steps& taken() const { return taken_; }

  void expectOneChild();
  void expectToGoOn();
  void expectAnotherChild(unsigned deleter);

 private:
  static bool run(Process& its) {
    if (!hasWork(its.loop)) return false;
    its.loop.dispatch();
    if (its.root) its.rack = dynamic_cast<Rack*>(its.root->entity.get());
    return true;
  }
  bool runAll() {
    bool hadWork = false;
    for (Process& each : all_) hadWork |= run(each);
    return hadWork;
  }
  void settle() {
    while (runAll()) {
    }
    taken_.push_back({0, allTurns});
  }
  bool write(Step step);
  bool isQuiet() {
    return std::ranges::none_of(all_, [](Process& each) { return hasWork(each.loop); });
  }
  bool haveReached(State state) {
    return std::ranges::none_of(
        all_, [=](Process& each) { return each.root && each.root->state < state; });
  }
  void accept() {
    sockets_.push_back(surroundings_.listening.accept());
    offered_.connectionIs(sockets_.back());
  }
  void reconnect();
  Ptr<Host> childOf(const Process& process) const;

  const Scenario& scenario_;
  const Surroundings& surroundings_;
  std::deque<Process> all_;
  OfferedRoots offered_;
  std::vector<int> sockets_;
  Steps taken_;
  unsigned newest_ = 0;  // of the values
  std::optional<unsigned> deleter_;
  // A peer that was away keeps its objects, though the owner may have others in their place. What
  // it sets there before it is in step may count or not.
  bool isUnclear_ = false;
};

Processes::Processes(const Scenario& scenario, const Surroundings& surroundings)
    : scenario_(scenario),
      surroundings_(surroundings),
      all_(scenario.processes),
      offered_(all_[0].loop, scenario.bufferSize) {
  const Ptr<Rack> rack = all_[0].rack = rackFactory("rack");
  if (scenario.kind == oneOfMany || scenario.kind == single) rack->spareDel();
  offered_.rootIs("rack", rack, writable);
  if (scenario.isThere || scenario.start == reconnected)
    for (const Action action : {create, change, grow}) take({0, action});
  for (unsigned i = 1; i < all_.size(); ++i) {
    all_[i].mounted.emplace(all_[i].loop, surroundings.path);
    all_[i].root = &all_[i].mounted->mount("rack", writable);
    accept();
  }
  if (scenario.start != arriving) settle();
  if (scenario.start == reconnected) reconnect();
  while (!haveReached(State::arriving) && runAll()) {
  }
  taken_.clear();
}

/// The owner changes the child meanwhile, or deletes it.
void Processes::reconnect() {
  for (const int socket : sockets_) ::shutdown(socket, SHUT_RDWR);
  settle();
  take({0, scenario_.isThere ? change : remove});
  surroundings_.clock.pass(std::chrono::seconds(1));
  for (unsigned i = 1; i < all_.size(); ++i) {
    all_[i].loop.dispatch();
    accept();
  }
}

Ptr<Host> Processes::childOf(const Process& process) const {
  if (scenario_.kind == oneOfMany) return process.rack->host("x");
  const Ptr<Host> child = process.rack->spare();
  return child && child->name() == scenario_.child() ? child : nullptr;
}

bool Processes::write(Step step) {
  Process& its = all_[step.process];
  const bool isOneOfMany = scenario_.kind == oneOfMany;
  Ptr<Host> child = childOf(its);
  switch (step.action) {
    case create:
      if (child) return false;
      child = isOneOfMany ? its.rack->hostIs("x") : its.rack->spareIs(scenario_.child());
      break;
    case fill:
      if (child || !isOneOfMany) return false;
      child = its.rack->newHost("x");
      break;
    case remove:
      if (!child || deleter_.value_or(step.process) != step.process) return false;
      deleter_ = step.process;
      isUnclear_ |= scenario_.start == reconnected && !haveReached(State::inStep);
      if (isQuiet())  // all know the child, so nothing of it may be left
        for (Process& each : all_) each.child = nullptr;
      isOneOfMany ? its.rack->hostDel("x") : its.rack->spareDel();
      child = nullptr;
      break;
    default:
      if (!child) return false;
  }
  if (its.child != child) its.value = its.load = 0;
  its.child = child;
  if (step.action == fill || step.action == change)
    setValue(*child, step.process, its.value = ++newest_);
  if (step.action == grow) its.card = setLoad(*child, step.process, its.load = ++newest_);
  if (step.action == fill) its.rack->hostNotify("x");
  return true;
}

/// What a process has set is lost only with the child, and that only if another one deletes it.
void Processes::expectOneChild() {
  settle();
  Ptr<Host> expected;
  for (unsigned i = 0; i < all_.size(); ++i) {
    const Process& its = all_[i];
    if (!its.child) continue;
    const bool hasChild = childOf(its) == its.child;
    const bool hasCard = its.load == 0 || its.child->card(slot) == its.card;
    EXPECT_TRUE((hasChild && hasCard) || deleter_.value_or(i) != i)
        << "nobody has deleted what process " << i << " lacks";
    if (!hasChild) continue;
    if (!expected) expected = hostFactory(scenario_.child());
    if (its.value > 0) setValue(*expected, i, its.value);
    if (its.load > 0 && hasCard) setLoad(*expected, i, its.load);
  }
  const auto textOf = [](const Ptr<Host>& child) { return child ? dump(*child) : "no child"; };
  if (!std::exchange(isUnclear_, false)) {
    EXPECT_EQ(textOf(childOf(all_[0])), textOf(expected));
  }
  EXPECT_TRUE(offered_.isSent());
  for (const Process& each : all_) {
    EXPECT_EQ(dump(*each.rack), dump(*all_[0].rack));
    if (!each.root) continue;
    EXPECT_EQ(each.root->state, State::inStep);
    EXPECT_TRUE(each.mounted->isSent());
  }
}

void Processes::expectToGoOn() {
  take({0, create});
  settle();
  for (const Action action : {change, grow})
    for (unsigned i = 0; i < all_.size(); ++i) take({i, action});
  expectOneChild();
}

/// Who deletes the child and creates it in one go makes another one for all.
void Processes::expectAnotherChild(unsigned deleter) {
  std::vector<Ptr<Observer>> observers;
  for (const Process& each : all_) observers.push_back(observe<Observer>(each.rack));
  for (const Action action : {remove, create}) take({deleter_.value_or(deleter), action});
  expectOneChild();
  for (const auto& observer : observers) EXPECT_EQ(observer->heard, "an end, a new child, ");
}

class OneChild : public testing::TestWithParam<Scenario> {
 protected:
  /// Returns false if the last step changes nothing.
  bool tryOrder(const Steps& steps) {
    Processes processes(GetParam(), surroundings_);
    for (const Step step : steps)
      if (!processes.take(step)) return false;
    processes.expectOneChild();
    if (!HasFailure()) processes.expectToGoOn();
    if (!HasFailure()) processes.expectAnotherChild(steps.back().process);
    if (HasFailure()) ADD_FAILURE() << "after" << processes.taken();
    return true;
  }

  const Surroundings surroundings_;
  const Reports reports_;
};

TEST_P(OneChild, comesOutOfEveryOrder) {
  std::vector<Steps> orders{{}};
  for (std::size_t length = 1; length <= GetParam().steps; ++length) {
    std::vector<Steps> longer;
    for (const Steps& order : orders)
      for (unsigned process = 0; process < GetParam().processes; ++process)
        for (const Action action : tried) {
          const Step step{process, action};
          if (!order.empty() && canSwap(order.back(), step) && step <= order.back()) continue;
          Steps steps = order;
          steps.push_back(step);
          if (tryOrder(steps)) longer.push_back(std::move(steps));
          if (HasFailure()) return;
        }
    orders = std::move(longer);
  }
}

constexpr std::size_t usual = OfferedRoots::usualBufferSize;
const Scenario scenarios[] = {
    {"inStep", inStep, false, oneOfMany, usual, 2, 5},
    {"inStepWithTheChild", inStep, true, oneOfMany, usual, 2, 5},
    {"inStepSingle", inStep, false, single, 1, 2, 5},
    {"inStepInPlaceOfAnother", inStep, false, inPlaceOfAnother, usual, 2, 5},
    {"arriving", arriving, false, oneOfMany, 100, 2, 5},
    {"arrivingWithTheChild", arriving, true, oneOfMany, 600, 2, 5},
    {"arrivingSingle", arriving, true, single, 1, 2, 5},
    {"arrivingInPlaceOfAnother", arriving, true, inPlaceOfAnother, 300, 2, 5},
    {"arrivingOfTheConstructor", arriving, true, ofTheConstructor, 300, 2, 5},
    {"reconnected", reconnected, false, oneOfMany, 1, 2, 5},
    {"reconnectedWithTheChild", reconnected, true, oneOfMany, 600, 2, 5},
    {"reconnectedSingle", reconnected, true, single, 100, 2, 5},
    {"reconnectedOfTheConstructor", reconnected, true, ofTheConstructor, 100, 2, 5},
    {"threeInStep", inStep, false, oneOfMany, 1, 3, 4},
    {"threeArriving", arriving, true, oneOfMany, 300, 3, 4},
    {"threeReconnected", reconnected, false, inPlaceOfAnother, 600, 3, 4},
};

std::string nameOf(const testing::TestParamInfo<Scenario>& info) { return info.param.name; }
INSTANTIATE_TEST_SUITE_P(Processes, OneChild, testing::ValuesIn(scenarios), nameOf);

}  // namespace
}  // namespace Test
