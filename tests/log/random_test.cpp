#include "randomHost.h"
#include "randomTree.h"

namespace Test {
namespace {

struct RandomTrees : testing::TestWithParam<std::size_t> {};

TEST_P(RandomTrees, endTheSame) {
  expectToBeFollowed<RandomHost>(Ptr<Host>(hostFactory("a")), GetParam());
}

// Each end changes attributes of its own, at any moment. What the mounting one changes while it is
// cut off is lost; no other change is.
TEST_P(RandomTrees, takeChangesFromBothEnds) {
  const std::size_t bufferSize = GetParam();
  Random random;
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
  using Changes = RandomHost;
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
