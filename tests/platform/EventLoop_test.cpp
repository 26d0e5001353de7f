/*
 * Checks what an EventLoop calls, when, and how often, for the three things that register with it:
 * callbacks, timers and watches of descriptors. The tests ask for calls, run dispatch() and
 * compare the names that the called functions have left in one list. The later ones end watches or
 * the loop itself in the middle of a dispatch, let registered objects outlive their loop, and
 * share a loop with a child process.
 */
#include "Pelto/EventLoop.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <unistd.h>

#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "tests/inAChild.h"

namespace {

using namespace std::chrono_literals;
using Pelto::Callback;
using Pelto::EventLoop;
using Pelto::Timer;
using Pelto::Watch;
using testing::ElementsAre;

// The pipe gives the watches a descriptor that becomes ready to read with write(). No test reads
// the byte, so it stays ready from then on. The member hides the function of the same name, hence
// ::pipe.
struct EventLoopTest : testing::Test {
  EventLoopTest() { EXPECT_EQ(::pipe(pipe), 0); }
  ~EventLoopTest() override {
    for (const int end : pipe) ::close(end);
  }
  void write() { EXPECT_EQ(::write(pipe[1], "x", 1), 1); }

  EventLoop loop;
  int pipe[2];
  std::vector<std::string> called;
};

TEST_F(EventLoopTest, callsOnceWhatWasAskedFor) {
  Callback again(loop, [&] {
    called.push_back("again");
    // If the loop served this within the same dispatch, the first one would already yield four
    // names; the limit keeps even that from going on forever.
    if (called.size() < 4) again.schedule();  // for the next dispatch
  });
  Callback once(loop, [&] { called.push_back("once"); });
  {
    Callback ended(loop, [&] { called.push_back("ended"); });
    // again is asked for twice but is to be called once, and ended goes out of scope while its
    // call is still due.
    for (Callback* callback : {&again, &once, &again, &ended}) callback->schedule();
  }
  Callback withdrawn(loop, [&] { called.push_back("withdrawn"); });
  withdrawn.schedule();
  withdrawn.cancel();
  // Something is due, so nobody may wait, and the dispatch below returns although it could wait
  // forever.
  EXPECT_EQ(loop.timeout(), 0);
  loop.dispatch(EventLoop::forever);
  EXPECT_THAT(called, ElementsAre("again", "once"));
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("again", "once", "again"));
}

TEST_F(EventLoopTest, isFoundAsLongAsItIsTheOldestOfItsThread) {
  auto second = std::make_unique<EventLoop>();
  const EventLoop third;
  EXPECT_EQ(EventLoop::ofThread(), &loop);
  // Ending one from the middle must leave the oldest in its place.
  second = nullptr;
  EXPECT_EQ(EventLoop::ofThread(), &loop);
  // A new thread starts without a loop, whatever the other thread has. Once its first has ended,
  // the next oldest is found.
  std::thread([] {
    EXPECT_EQ(EventLoop::ofThread(), nullptr);
    auto first = std::make_unique<EventLoop>();
    const EventLoop next;
    EXPECT_EQ(EventLoop::ofThread(), first.get());
    first = nullptr;
    EXPECT_EQ(EventLoop::ofThread(), &next);
  }).join();
}

TEST_F(EventLoopTest, callsTimersInTheOrderOfTheirTimes) {
  Timer late(loop, [&] { called.push_back("late"); });
  Timer early(loop, [&] { called.push_back("early"); });
  Timer stopped(loop, [&] { called.push_back("stopped"); });
  late.start(1ms);
  // Starting again replaces the first time. If 1 ms still counted, late would come before early,
  // or twice.
  late.start(4ms);
  early.start(2ms);
  stopped.start(1ms);
  stopped.stop();
  EXPECT_GT(loop.timeout(), 0);
  while (loop.timeout() != EventLoop::forever) loop.dispatch(EventLoop::forever);
  EXPECT_THAT(called, ElementsAre("early", "late"));
}

TEST_F(EventLoopTest, takesAnyTime) {
  Timer never(loop, [&] { called.push_back("never"); });
  Timer overdue(loop, [&] { called.push_back("overdue"); });
  Timer soon(loop, [&] { called.push_back("soon"); });
  // In nanoseconds, neither this nor the shortest time fits into 64 bits. Yet the one must not
  // become due, and the other must be due at once.
  never.start(std::chrono::milliseconds::max());
  overdue.start(std::chrono::milliseconds::min());
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("overdue"));
  // A timeout that had wrapped around could come out negative or small. This one is still above
  // 1,000,000 ms, about 17 minutes.
  EXPECT_GT(loop.timeout(), 1'000'000);
  soon.start(1ms);
  loop.dispatch(std::numeric_limits<int>::min());  // as forever
  EXPECT_THAT(called, ElementsAre("overdue", "soon"));
}

// A host's loop sees all that is due by the descriptor and the timeout.
TEST_F(EventLoopTest, tellsAHostWhenADescriptorIsReady) {
  Watch watch(loop, pipe[0], [&](Watch::Ready ready) {
    called.push_back(ready.toRead ? "read" : "write");
    watch.wantedIs({});
  });
  // The host polls only this one descriptor, which stands for all that the loop watches.
  pollfd host{loop.descriptor(), POLLIN, 0};
  write();
  EXPECT_EQ(::poll(&host, 1, loop.timeout() == EventLoop::forever ? 0 : 1), 0);  // nothing wanted
  watch.wantedIs({.toRead = true});
  EXPECT_EQ(::poll(&host, 1, 0), 1);
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("read"));
  // The byte is still in the pipe, but the callback has withdrawn its wish, so the host isn't
  // woken again.
  EXPECT_EQ(::poll(&host, 1, 0), 0);
}

TEST_F(EventLoopTest, letsWhatItCallsEndAnything) {
  std::unique_ptr<Watch> watches[2];
  // Both pipes are ready in the same dispatch. Whichever watch is called first ends itself and the
  // other, which must not be called any more, even if the loop already knew that it was ready.
  const auto endBoth = [&](Watch::Ready) {
    called.push_back("one of them");
    for (auto& watch : watches) watch.reset();
  };
  int others[2];
  ASSERT_EQ(::pipe(others), 0);
  ASSERT_EQ(::write(others[1], "x", 1), 1);
  write();
  watches[0] = std::make_unique<Watch>(loop, pipe[0], endBoth);
  watches[1] = std::make_unique<Watch>(loop, others[0], endBoth);
  for (auto& watch : watches) watch->wantedIs({.toRead = true});
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("one of them"));
  for (const int end : others) ::close(end);
}

// Whatever calls it, and also from a loop within the loop: nothing else that is due is called.
TEST_F(EventLoopTest, canEndItself) {
  write();
  // In kind 0 callbacks, watches and timers are all due; kind 1 lacks the callbacks, and kind 2
  // has only timers. In kind 3 a callback scheduled before the others dispatches the same loop
  // from within, so two dispatches are under way when it ends.
  for (const int kind : {0, 1, 2, 3}) {
    auto its = std::make_unique<EventLoop>();
    const auto end = [&] {
      called.push_back("end");
      its = nullptr;
    };
    // There are two of each, so that one is still due when the other has ended the loop. All of
    // them are destroyed after their loop.
    Callback callbacks[] = {{*its, end}, {*its, end}};
    Timer timers[] = {{*its, end}, {*its, end}};
    Watch watches[] = {{*its, pipe[0], [&](Watch::Ready) { end(); }},
                       {*its, pipe[1], [&](Watch::Ready) { end(); }}};
    Callback outer(*its, [&] { its->dispatch(); });
    if (kind == 3) outer.schedule();
    if (kind != 1 && kind != 2)
      for (Callback& each : callbacks) each.schedule();
    if (kind != 2)
      for (Watch& each : watches) each.wantedIs({.toRead = true, .toWrite = true});
    for (Timer& each : timers) each.start(0ms);
    called.clear();
    its->dispatch();
    EXPECT_THAT(called, ElementsAre("end")) << kind;
  }
}

// Those that were due and those that weren't, whatever is asked of them, and also if another loop
// comes to the same place.
TEST_F(EventLoopTest, canEndBeforeWhatRegistersWithIt) {
  struct Outliving {
    explicit Outliving(EventLoopTest& test, EventLoop& its)
        : callback(its, [&] { test.called.push_back("callback"); }),
          timer(its, [&] { test.called.push_back("timer"); }),
          watch(its, test.pipe[0], [&](Watch::Ready) { test.called.push_back("watch"); }) {}
    void ask() {
      callback.schedule();
      timer.start(0ms);
      watch.wantedIs({.toRead = true});
    }

    Callback callback;
    Timer timer;
    Watch watch;
  };
  write();
  std::optional<EventLoop> its(std::in_place);
  Outliving due(*this, *its), idle(*this, *its), ended(*this, *its);
  due.ask();
  // The new loop lies at the address of the old one, so an address alone can't tell them apart.
  // What was asked of the old one must not pass to it.
  its.emplace();
  // These still belong to the loop that has ended, so asking them, or withdrawing it below, must
  // have no effect.
  for (Outliving* each : {&due, &idle, &ended}) each->ask();
  ended.callback.cancel();
  ended.timer.stop();
  ended.watch.wantedIs({});
  its->dispatch();
  EXPECT_EQ(its->timeout(), EventLoop::forever);
  EXPECT_THAT(called, ElementsAre());
}

// Parent and child share what stands behind the loop's descriptor. A child that only ends its copy
// of the watch must leave the parent's in force.
TEST_F(EventLoopTest, belongsToTheProcessThatRunsIt) {
  auto watch = std::make_unique<Watch>(loop, pipe[0], [&](auto) { called.push_back("watch"); });
  watch->wantedIs({.toRead = true});
  write();
  ::Test::inAChild([&] { watch = nullptr; });
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("watch"));
  ::Test::inAChild([&] {
    // By dispatching, this child takes the loop over, so ending the watch now counts. The parent's
    // next dispatch calls nothing, although the byte is still in the pipe. What the child adds to
    // called stays in its own memory.
    loop.dispatch();
    watch = nullptr;
  });
  loop.dispatch();
  EXPECT_THAT(called, ElementsAre("watch")) << "the child has gone on in place of its parent";
}

}  // namespace
