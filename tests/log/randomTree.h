#pragma once

#include <algorithm>

#include "../Random.h"
#include "mounting.h"

namespace Test {

/// Lets a tree change at random, and expects that whoever follows it ends with the same one: who
/// was there from the start, who joins late, and who loses the connection again and again.
/// `Changes` is constructed from the root and a source of random numbers. Its make() changes
/// something, and its dropLost() drops the references to entities that have left the tree, which
/// can't arrive.
template <class Changes, class Entity>
void expectToBeFollowed(const Kiv::Ptr<Entity>& owners, std::size_t bufferSize) {
  struct Follower {
    Follower(Pelto::EventLoop& loop, const Relay& over, std::size_t size)
        : mounted(loop, over.path(), size), root(mounted.mount("tree", readOnly)) {}

    MountedRoots mounted;
    const MountedRoots::Root& root;
  };
  Random random;
  const auto below = [&](unsigned limit) { return random() % limit; };
  Changes changes(*owners, random, bufferSize);
  Reports reports;
  Pelto::EventLoop loop;
  OfferedRoots offered(loop, bufferSize);
  Relay relay(loop, offered, 1 + below(5000));
  Relay cutRelay(loop, offered, 1 + below(5000));
  offered.rootIs("tree", owners);
  std::list<Follower> followers;
  followers.emplace_back(loop, relay, bufferSize);
  followers.emplace_back(loop, cutRelay, bufferSize);
  for (int round = 0; round < 200; ++round) {
    for (unsigned count = below(50); count > 0; --count) changes.make();
    for (unsigned turns = below(30); turns > 0; --turns) loop.dispatch();
    if (below(10) == 0) {
      cutRelay.cut();
      ASSERT_TRUE(becomes(loop, [&] { return !cutRelay.isCut(); }));
    }
    if (round % 100 == 50) followers.emplace_back(loop, relay, bufferSize);
    if (round % 20 < 19) continue;
    const auto areInStep = [&] {
      return std::ranges::all_of(followers, [](auto& e) { return e.root.state == State::inStep; });
    };
    ASSERT_TRUE(becomes(loop, areInStep));
    settle(loop);
    for (const Follower& each : followers)
      ASSERT_EQ(dump(*each.root.entity), dump(*followers.front().root.entity));
    changes.dropLost();
    settle(loop);
    for (const Follower& each : followers) ASSERT_EQ(dump(*each.root.entity), dump(*owners));
  }
  EXPECT_EQ(reports.text, "");
}

}  // namespace Test
