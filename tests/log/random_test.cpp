#include <random>
#include <vector>

#include "Test/Host.h"
#include "mounting.h"

// Whatever an owner changes, at whatever moment: who was there from the start, who joins late and
// who loses the connection again and again end with the owner's tree.
namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::dump;
using Kiv::Ptr;

/// Changes any attribute of a tree to anything, or creates and deletes entities.
class RandomChanges {
 public:
  RandomChanges(Host& host, unsigned seed) : host_(host), random_(seed) {}

  unsigned below(unsigned limit) { return random_() % limit; }
  void make(unsigned count) {
    while (count-- > 0) steps[below(unsigned(steps.size()))](*this, host_);
  }

 private:
  using Step = void (*)(RandomChanges& any, Host& host);
  static const std::vector<Step> steps;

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
  std::mt19937 random_;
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

// A reference to an entity that has left the tree can't arrive.
void dropLostReferences(Host& host) {
  host.journalDelAll();
  using Cards = std::decay_t<decltype(host.card())>;
  for (Cards::IteratorConst card(&host.card()); card; ++card) card->neighbourIs(nullptr);
}

struct Follower {
  Follower(Pelto::EventLoop& loop, const Relay& over, std::size_t bufferSize)
      : mounted(loop, over.path(), bufferSize), root(mounted.mount("host", readOnly)) {}

  MountedRoots mounted;
  const MountedRoots::Root& root;
};

struct RandomTrees : testing::TestWithParam<std::size_t> {};

TEST_P(RandomTrees, endTheSame) {
  const std::size_t bufferSize = GetParam();
  const unsigned seed = std::random_device()();
  SCOPED_TRACE("seed " + std::to_string(seed));
  Reports reports;
  Pelto::EventLoop loop;
  OfferedRoots offered(loop, bufferSize);
  const Ptr<Host> host = hostFactory("a");
  RandomChanges changes(*host, seed);
  Relay relay(loop, offered, 1 + changes.below(5000));
  Relay cutRelay(loop, offered, 1 + changes.below(5000));
  offered.rootIs("host", host);
  std::list<Follower> followers;
  followers.emplace_back(loop, relay, bufferSize);
  followers.emplace_back(loop, cutRelay, bufferSize);
  for (int round = 0; round < 300; ++round) {
    changes.make(changes.below(100));
    for (unsigned turns = changes.below(30); turns > 0; --turns) loop.dispatch();
    if (changes.below(20) == 0) cutRelay.cut();
    if (round % 100 == 50) followers.emplace_back(loop, relay, bufferSize);
  }
  dropLostReferences(*host);
  settle(loop);
  for (const Follower& each : followers)
    EXPECT_TRUE(becomes(loop, [&] { return each.root.state == State::inStep; }));
  settle(loop);
  for (const Follower& each : followers) EXPECT_EQ(dump(*each.root.entity), dump(*host));
  EXPECT_EQ(reports.text, "");
}

INSTANTIATE_TEST_SUITE_P(BufferSizes, RandomTrees, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
