#include <vector>

#include "Test/Host.h"
#include "randomTree.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::Ptr;

/// Changes any attribute of a tree to anything, or creates and deletes entities.
class RandomChanges {
 public:
  enum Which { all, some, others };  // each attribute is either among some or among the others

  RandomChanges(Host& host, std::mt19937& random, std::size_t, Which which = all)
      : host_(host), random_(random), which_(which) {}

  void make() {
    const unsigned first = which_ == others ? ofSome : 0;
    const unsigned end = which_ == some ? ofSome : unsigned(steps.size());
    steps[first + below(end - first)](*this, host_);
  }
  void dropLost() {
    host_.journalDelAll();
    using Cards = std::decay_t<decltype(host_.card())>;
    for (Cards::IteratorConst card(&host_.card()); card; ++card) card->neighbourIs(nullptr);
  }

 private:
  using Step = void (*)(RandomChanges& any, Host& host);
  static const std::vector<Step> steps;
  static constexpr unsigned ofSome = 12;

  unsigned below(unsigned limit) { return random_() % limit; }
  Bridging::VlanId vlan() { return 1 + below(200); }
  Corvel::IpAddr address() { return Corvel::IpAddr(below(30)); }
  Place place() { return {std::uint16_t(below(3)), std::uint16_t(below(10))}; }
  IntfId slot() { return IntfId(Kiv::String("Ethernet" + std::to_string(below(6)))); }
  Kiv::String text() {
    return Kiv::String(std::string(below(below(8) ? 20 : 3000), char('a' + below(26))));
  }
  template <class Change>
  void card(const Change& change) {
    if (const Ptr<Card> card = host_.card(slot())) change(*card);
  }

  Host& host_;
  std::mt19937& random_;
  const Which which_;
};

const std::vector<RandomChanges::Step> RandomChanges::steps = {
    [](auto& any, Host& host) { host.enabledIs(any.below(2)); },
    [](auto&, Host& host) { host.changesInc(1); },
    [](auto& any, Host& host) { host.colourIs(Colour(any.below(3))); },
    [](auto& any, Host& host) { host.uptimeIs(any.below(1000) / 7.0); },
    [](auto& any, Host& host) { host.titleIs(any.text()); },
    [](auto& any, Host& host) { host.homeIs(any.place()); },
    [](auto& any, Host& host) { host.vniOfVlanIs(any.vlan(), any.below(1000)); },
    [](auto& any, Host& host) { host.vniOfVlanDel(any.vlan()); },
    [](auto& any, Host& host) { host.hitsInc(any.place(), 1 + any.below(3)); },
    [](auto& any, Host& host) { host.hitsDel(any.place()); },
    [](auto& any, Host& host) { host.memberIs(any.address(), any.below(2)); },
    [](auto& any, Host& host) { host.memberDel(any.address()); },
    [](auto& any, Host& host) {
      Part part(any.place(), Colour(any.below(3)));
      part.labelIs(any.text());
      host.partIs(part);
    },
    [](auto& any, Host& host) { host.partDel(any.place()); },
    [](auto& any, Host& host) { host.rankIs(any.address(), any.below(2)); },
    [](auto& any, Host& host) { host.rankDel(any.address()); },
    [](auto& any, Host& host) { host.journalIs(any.text(), Ptr<const Log>(host.log())); },
    [](auto& any, Host& host) { any.below(9) ? void() : host.journalDelAll(); },
    [](auto& any, Host& host) { host.logIs(Kiv::Name(any.below(2) ? "x" : "y")); },
    [](auto& any, Host& host) { any.below(4) ? nullptr : host.logDel(); },
    [](auto& any, Host& host) {
      if (host.log()) host.log()->lineIs(1 + any.below(9), any.text());
    },
    [](auto& any, Host& host) {
      const IntfId slot = any.slot();
      if (!host.card(slot)) host.cardIs(slot, any.below(2) ? "a" : "b");
    },
    [](auto& any, Host& host) { any.below(3) ? nullptr : host.cardDel(any.slot()); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.voltageIs(any.below(9)); }); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.loadIs(any.vlan(), any.below(9)); }); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.loadDel(any.vlan()); }); },
    [](auto& any, Host& host) {
      const Ptr<Card> other = host.card(any.slot());
      any.card([&](Card& card) {  // in one direction only: a ring would keep itself alive
        if (!other || other->slot() < card.slot()) card.neighbourIs(Ptr<const Device>(other));
      });
    },
};

struct RandomTrees : testing::TestWithParam<std::size_t> {};

TEST_P(RandomTrees, endTheSame) {
  expectToBeFollowed<RandomChanges>(Ptr<Host>(hostFactory("a")), GetParam());
}

// Each end changes attributes of its own, at any moment. What the mounting one changes while it is
// cut off is lost; no other change is.
TEST_P(RandomTrees, takeChangesFromBothEnds) {
  const std::size_t bufferSize = GetParam();
  const unsigned seed = seedOfTest();
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
  const auto below = [&](unsigned limit) { return random() % limit; };
  const Reports reports;  // of what is sent about entities that the other end has just deleted
  Pelto::EventLoop loop;
  OfferedRoots offered(loop, bufferSize);
  const Ptr<Host> host = hostFactory("a");
  Relay relay(loop, offered, 1 + below(5000));
  offered.rootIs("host", host, writable);
  MountedRoots mounted(loop, relay.path(), bufferSize);
  const auto& root = mounted.mount("host", writable);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  auto& copy = dynamic_cast<Host&>(*root.entity);
  const bool isSwapped = below(2);
  using Changes = RandomChanges;
  Changes owners(*host, random, 0, isSwapped ? Changes::others : Changes::some);
  Changes answers(copy, random, 0, isSwapped ? Changes::some : Changes::others);
  for (int round = 0; round < 300; ++round) {
    for (Changes* each : {&owners, &answers})
      for (unsigned count = below(20); count > 0; --count) each->make();
    for (unsigned turns = below(30); turns > 0; --turns) loop.dispatch();
    if (below(20) == 0) relay.cut();
    if (below(5) == 0) becomes(loop, [&] { return root.state != State::absent; });
  }
  settle(loop);
  EXPECT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  for (Changes* each : {&answers, &owners}) {
    settle(loop);
    each->dropLost();
  }
  settle(loop);
  EXPECT_EQ(dump(copy), dump(*host));
}

INSTANTIATE_TEST_SUITE_P(BufferSizes, RandomTrees, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
