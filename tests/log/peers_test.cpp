/*
 * Runs an owner and its peers in one event loop under a clock that the tests move, and checks when
 * a change gets to the peers. The constructor waits until the peers are in step and then lets a
 * quiet second pass, so that the next title isn't held back by an earlier one. With 40 peers,
 * titles that follow soon after wait and go out together; with 19, each arrives at once.
 */
#include <gmock/gmock.h>

#include <optional>
#include <vector>

#include "Test/Host.h"
#include "mounting.h"
#include "tests/Mem/tables.h"
#include "tests/inAChild.h"

namespace Test {
namespace {

using Kiv::Ptr;
using testing::Each;

/// An owner and its peers, for whom time passes only when a test says so.
class Peers {
 public:
  explicit Peers(unsigned count) {
    for (unsigned i = 1; i < 4000; ++i) host_->vniOfVlanIs(i, i);
    offered_->rootIs("host", host_);
    for (; count > 0; --count) {
      SocketPair sockets;
      offered_->connectionIs(sockets.ends[1]);
      // The pair is left with -1, so the descriptor belongs to the mounting end from here on. The
      // list doesn't move its elements, which keeps the pointers in roots_ valid.
      mounted_.emplace_back(loop_, std::exchange(sockets.ends[0], -1));
      roots_.push_back(&mounted_.back().mount("host", readOnly));
    }
    settle(loop_);
    for (const auto* root : roots_) EXPECT_EQ(root->state, State::inStep);
    pass(std::chrono::seconds(1));
    titleIs("before");
    pass(std::chrono::seconds(1));
  }

  void titleIs(const char* title) {
    host_->titleIs(title);
    settle(loop_);
  }
  std::vector<std::string> titles() const {
    std::vector<std::string> titles;
    for (const auto* root : roots_)
      titles.push_back(dynamic_cast<Host&>(*root->entity).title().characters());
    return titles;
  }
  void pass(std::chrono::milliseconds time) {
    clock_.pass(time);
    settle(loop_);
  }
  bool isSent() const { return offered_->isSent(); }
  void end() { offered_.reset(); }
  /// More than a connection's buffer holds.
  void changeMuch() {
    // i + 1 differs from the constructor's i, so each of the 3999 entries really changes.
    for (unsigned i = 1; i < 4000; ++i) host_->vniOfVlanIs(i, i + 1);
  }

 private:
  const TestClock clock_;
  const Ptr<Host> host_ = hostFactory("a");
  Pelto::EventLoop loop_;
  std::optional<OfferedRoots> offered_{std::in_place, loop_};
  std::list<MountedRoots> mounted_;
  std::vector<const MountedRoots::Root*> roots_;
};

TEST(ManyPeers, getTogetherWhatFollowsAChange) {
  Peers peers(40);
  peers.titleIs("first");
  EXPECT_THAT(peers.titles(), Each("first"));
  peers.titleIs("second");
  peers.titleIs("third");
  EXPECT_THAT(peers.titles(), Each("first"));
  EXPECT_FALSE(peers.isSent());
  peers.pass(std::chrono::milliseconds(2));
  EXPECT_THAT(peers.titles(), Each("third"));
  EXPECT_TRUE(peers.isSent());
  peers.titleIs("last");
  // The owner goes with "last" just set. Its end has to send that, as no time passes afterwards
  // that could.
  peers.end();
  peers.pass(std::chrono::milliseconds(0));
  EXPECT_THAT(peers.titles(), Each("last"));
}

TEST(ManyPeers, hearNothingOfAChildThatEnds) {
  Peers peers(40);
  peers.titleIs("first");
  peers.titleIs("second");  // which waits
  // What the child's copy of the owner sent would mix with the parent's records on the same
  // connections.
  inAChild([&] { peers.end(); });
  inAChild([&] { peers.changeMuch(); });
  for (const char* title : {"second", "third"}) {
    peers.titleIs(title);
    peers.pass(std::chrono::seconds(1));
    EXPECT_THAT(peers.titles(), Each(title));
  }
}

TEST(FewPeers, getEachChangeAtOnce) {
  Peers peers(19);
  for (const char* title : {"first", "second", "third"}) {
    peers.titleIs(title);
    EXPECT_THAT(peers.titles(), Each(title));
  }
}

}  // namespace
}  // namespace Test
