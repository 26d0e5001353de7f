/*
 * Drives an owner of offered trees and the peers that mount them, for the most part within one
 * process and on one event loop. A test offers entities by name, mounts them by the same names and
 * runs the loop, which carries requests, contents and withdrawals between the two ends; then it
 * checks the state of each mount, the entities and the trace text. Nothing moves between the ends
 * until the loop runs, so the order of calls before a settle decides what meets on the way. Some
 * tests write the peer's messages by hand to act as a peer that is killed or asks too much, and
 * the last one forks real processes that compete for a path.
 */
#include <gmock/gmock.h>
#include <malloc.h>
#include <signal.h>
#include <sys/wait.h>

#include "Test/Bay.h"
#include "Test/Host.h"
#include "Vxlan/VxlanHwStatusDir.h"
#include "byHand.h"

// Who gets which tree, for how long, and what both ends hear if somebody doesn't.
namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::dump;
using testing::HasSubstr;
using Access = MountedRoots::Access;

// Members end in reverse order: the mounts go before the owner, both before the loop they run on,
// and the reports last, so they also catch what is traced during the teardown. Both ends trace
// into the same text.
struct Offers : testing::Test {
  Reports reports;
  Pelto::EventLoop loop;
  const Path path;
  Ptr<Host> host = hostFactory("a");
  // Held by pointer so that a test can end the owner and start another one at the same path while
  // the mounts live on.
  std::unique_ptr<OfferedRoots> offered = std::make_unique<OfferedRoots>(loop, path);
  MountedRoots mounted{loop, path};
};

// Null if the root has no entity yet or one of another type, so a listener may use the result
// unchecked only in a state in which the entity is there.
template <class Entity>
Ptr<Entity> as(const MountedRoots::Root& root) {
  return dynamic_cast<Entity*>(root.entity.get());
}

// The same name is asked for with both kinds of access. Without a third argument, rootIs offers to
// read only, so the writer is refused while the reader gets the tree.
TEST_F(Offers, sayWhoMayWrite) {
  offered->rootIs("host", host);
  const auto& denied = mounted.mount("host", writable);
  const auto& reader = mounted.mount("host", readOnly);
  settle(loop);
  EXPECT_EQ(denied.state, State::absent);
  EXPECT_EQ(reader.state, State::inStep);
  EXPECT_THAT(reports.text, HasSubstr("can't mount the tree 'host': it is offered to read only"));
  EXPECT_THAT(reports.text, HasSubstr("it can't write to the tree 'host': it is offered to read"));
  // The refused mount isn't repeated: it stays registered and is served once the name is offered
  // again with enough access.
  offered->rootDel("host");
  offered->rootIs("host", host, writable);
  settle(loop);
  EXPECT_EQ(denied.state, State::inStep);
}

// What the one in the middle may only read, those behind it can't write, nor a part of it: not even
// while the owner is away.
TEST_F(Offers, dontGiveMoreThanTheyHave) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  OfferedRoots middle(loop);
  // The middle offers as writable what it has mounted to read only, once whole and once just the
  // log within it. Neither offer may widen the access.
  middle.rootIs("host", root.entity, writable);
  middle.rootIs("log", Ptr<Log>(as<Host>(root)->log()), writable);
  // Each call makes a fresh connection to the middle, so the answer comes from what the middle
  // knows at that moment. The exchange leaves -1 in the pair, whose destructor then doesn't close
  // the socket handed over.
  const auto expectDenied = [&] {
    SocketPair sockets;
    MountedRoots behind(loop, std::exchange(sockets.ends[0], -1));
    middle.connectionIs(sockets.ends[1]);
    const auto& whole = behind.mount("host", writable);
    const auto& part = behind.mount("log", writable);
    const auto& reader = behind.mount("host", readOnly);
    settle(loop);
    EXPECT_EQ(whole.state, State::absent);
    EXPECT_EQ(part.state, State::absent);
    EXPECT_EQ(reader.state, State::inStep);
  };
  // Tried in four situations: the tree in step, withdrawn, its owner gone, and in step again with
  // a new owner. The reader must be served in each, from the copy that the middle keeps.
  expectDenied();
  offered->rootDel("host");
  settle(loop);
  expectDenied();
  offered.reset();
  settle(loop);
  expectDenied();
  offered = std::make_unique<OfferedRoots>(loop, path);
  offered->rootIs("host", host);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  expectDenied();
}

// Who writes behind the one in the middle makes its entries again.
TEST_F(Offers, letWritersBehindThemHearOfANewOwner) {
  OfferedRoots middle(loop);
  // The middle offers the tree just while it has it in step. Withdrawing it in between is what
  // lets the writer behind hear a second inStep and set its entry again.
  mounted.mount("host", writable, [&](const auto& root) {
    if (root.state == State::absent) middle.rootDel("host");
    if (root.state == State::inStep) middle.rootIs("host", root.entity, writable);
  });
  SocketPair sockets;
  MountedRoots behind(loop, std::exchange(sockets.ends[0], -1));
  middle.connectionIs(sockets.ends[1]);
  behind.mount("host", writable, [](const auto& root) {
    if (root.state == State::inStep) as<Host>(root)->vniOfVlanIs(1, 10);
  });
  for (const char* owner : {"first", "second"}) {
    // A new host has no entries, so the 10 can only come from the writer behind the middle. The
    // old owner is ended before the next one is made, as a path takes one at a time.
    const Ptr<Host> anew = hostFactory("a");
    offered.reset();
    offered = std::make_unique<OfferedRoots>(loop, path);
    offered->rootIs("host", anew, writable);
    EXPECT_TRUE(becomes(loop, [&] { return anew->vniOfVlan(1) == 10; })) << owner;
  }
}

TEST_F(Offers, canBeWithdrawnAndReplaced) {
  std::vector<State> states;
  offered->rootIs("host", host);
  const auto& root =
      mounted.mount("host", readOnly, [&](const auto& each) { states.push_back(each.state); });
  settle(loop);
  offered->rootDel("host");
  settle(loop);
  EXPECT_EQ(root.state, State::absent);
  // Changes an entity that is no longer offered. The mount must neither follow it nor report
  // anything.
  host->changesInc(1);
  // The factory's handle is a temporary, so from here on the owner's handle keeps this host alive.
  offered->rootIs("host", hostFactory("b"));
  settle(loop);
  EXPECT_EQ(root.entity->name(), "b");
  offered->rootDel("host");  // which holds the last handle
  settle(loop);
  // Two full rounds of three states. The listener isn't told of the absence before the first
  // arrival, and the replacement starts again with arriving rather than going straight to inStep.
  EXPECT_EQ(states, (std::vector{State::arriving, State::inStep, State::absent, State::arriving,
                                 State::inStep, State::absent}));
  EXPECT_EQ(reports.text, "");
}

// Also one that nobody has seen whole yet.
TEST_F(Offers, areNotInStepOnceWithdrawn) {
  offered.reset();
  // With a buffer size of 1 the tree arrives over many turns, which leaves time to withdraw it
  // halfway.
  offered = std::make_unique<OfferedRoots>(loop, path, 1);
  offered->rootIs("host", host);
  bool wasInStep = false;
  const auto& root = mounted.mount(
      "host", readOnly, [&](const auto& each) { wasInStep |= each.state == State::inStep; });
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::arriving; }));
  offered->rootDel("host");
  settle(loop);
  EXPECT_EQ(root.state, State::absent);
  EXPECT_FALSE(wasInStep);
}

// An owner may end at any moment while its tree arrives.
TEST_F(Offers, areWholeWhenInStep) {
  for (unsigned line = 1; line <= 10; ++line) host->log()->lineIs(line, "x");
  int arrivals = 0;
  const auto& root = mounted.mount("host", readOnly, [&](const auto& each) {
    if (each.state != State::inStep) return;
    EXPECT_EQ(dump(*each.entity), dump(*host));
    ++arrivals;
  });
  // The owner ends after 0 turns of the arrival, then after 1, then 2, until one round is long
  // enough to finish. So each point at which the tree can be cut short is tried once.
  for (int turns = 0; arrivals == 0; ++turns) {
    // Makes each owner's tree differ from the one before, so that a rest of an earlier round would
    // show in the comparison of the dumps.
    host->log()->lineIs(1, Kiv::String(std::to_string(turns)));
    offered.reset();
    offered = std::make_unique<OfferedRoots>(loop, path, 1);
    offered->rootIs("host", host);
    ASSERT_TRUE(becomes(loop, [&] { return root.state == State::arriving; }));
    for (int turn = 0; turn < turns; ++turn) loop.dispatch();
    offered.reset();
    settle(loop);
  }
}

// Neither end keeps anything of one that was withdrawn while it arrived.
TEST_F(Offers, leaveNothingOnceWithdrawn) {
  offered.reset();
  offered = std::make_unique<OfferedRoots>(loop, path, 1);
  for (int card = 1; card <= 500; ++card)
    host->cardIs(IntfId(Kiv::String("Ethernet" + std::to_string(card))), "x");
  const auto& root = mounted.mount("host", writable);
  const auto withdrawArriving = [&] {
    offered->rootIs("host", host, writable);
    ASSERT_TRUE(becomes(loop, [&] { return root.state == State::arriving; }));
    offered->rootDel("host");
    settle(loop);
  };
  // One complete arrival and five withdrawn ones come first, so that memory which is allocated
  // once and kept is already part of the baseline.
  offered->rootIs("host", host, writable);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  offered->rootDel("host");
  for (int i = 0; i < 5; ++i) withdrawArriving();
  const std::size_t before = ::mallinfo2().uordblks;  // always 0 with a sanitizer
  for (int i = 0; i < 50; ++i) withdrawArriving();
  // 100'000 bytes over 50 rounds are 2000 a round, or 4 for each of the 500 cards. Even one
  // pointer of 8 bytes left per card would come to 200'000 and fail.
  EXPECT_LT(::mallinfo2().uordblks, before + 100'000);
}

// The log is offered twice, on its own and as a part of the host. Deleting it from the host must
// end it in the host's tree, while its own offer goes on in both directions.
TEST_F(Offers, goOnWhenTheirParentLetsThemGo) {
  const Ptr<Log> log = host->log();
  offered->rootIs("log", log, writable);
  offered->rootIs("host", host);
  const auto& part = mounted.mount("log", writable);
  const auto& whole = mounted.mount("host", readOnly);
  settle(loop);
  host->logDel();
  log->lineIs(1, "owner's");
  settle(loop);
  as<Log>(part)->lineIs(2, "peer's");
  settle(loop);
  EXPECT_EQ(dump(*part.entity), dump(*log));
  EXPECT_EQ(log->line().count(), 2u);
  EXPECT_FALSE(as<Host>(whole)->log());
}

// Both mounts ask for the same name, but the expected type is checked for each: the wrong one gets
// no entity and doesn't disturb the other.
TEST_F(Offers, areOfTheTypeThatIsExpected) {
  offered->rootIs("bay", bayFactory(7));
  const auto& other = mounted.mount<Host>("bay", readOnly);
  const auto& bay = mounted.mount<Bay>("bay", readOnly);
  settle(loop);
  EXPECT_EQ(other.state, State::absent);
  EXPECT_FALSE(other.entity);
  EXPECT_EQ(bay.state, State::inStep);
  EXPECT_THAT(reports.text, HasSubstr("'bay' is a Test::Bay, expected a Test::Host"));
  EXPECT_THAT(reports.text, HasSubstr("it doesn't take the tree 'bay'"));
}

TEST_F(Offers, tellWhoWaitsForWhat) {
  Kiv::traceLevelsIs("AttributeLog", 0b11);
  offered->rootIs("host", host);
  // A misspelled name is no error: the mount waits, and the trace lists what is offered instead.
  mounted.mount("hots", readOnly);
  settle(loop);
  // The levels aren't part of the fixture, so they have to be set back by hand.
  Kiv::traceLevelsIs("AttributeLog", 0b01);
  EXPECT_THAT(reports.text, HasSubstr("waits for the tree 'hots': offered are 'host'"));
}

/// A process that is killed while the owner is busy: all that it has sent has yet to be read.
struct KilledWriter {
  // Greets the owner and asks for the host in hand-written messages. The loop runs here so that
  // the request is answered before countTo sends changes.
  KilledWriter(Pelto::EventLoop& loop, OfferedRoots& offered) {
    offered.connectionIs(sockets.ends[1]);
    write(out, 0, 1, [](auto& to) { to << 3u; });
    write(out, 0, 2, [](auto& to) { to << 0u << "host" << true; });
    sockets.send(unsent(out));
    settle(loop);
  }
  // Sends and closes without running the loop, so the owner finds the changes and the end of the
  // connection together. The socket doesn't block: what exceeds its buffer is dropped, so fewer
  // than `last` changes may arrive.
  void countTo(std::uint64_t last) {
    for (std::uint64_t count = 1; count <= last; ++count)
      write(out, top, changes, [&](auto& to) { to << count; });
    sockets.send(unsent(out));
    sockets.close();
  }

  SocketPair sockets;
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
};

// What a killed process leaves behind is older than what its successor gets, also if an observer
// runs the event loop in the middle of that.
TEST_F(Offers, areAnsweredBehindWhatALostPeerHasSent) {
  struct Observer : Host::Notifiee {
    void onChanges() override {
      // Runs the loop from within the handling of the lost peer's changes, when the successor's
      // request could overtake the remaining ones.
      if (notifier()->changes() == 10) settle(*loop);
    }
    Pelto::EventLoop* loop;
  };
  offered->rootIs("host", host, writable);
  // Without a notifier the observer hears nothing, which gives the plain case. In the second round
  // the count starts at 1 again, so it passes 10 once more.
  for (const bool isObserved : {false, true}) {
    const auto observer = observe<Observer>(isObserved ? host : nullptr);
    observer->loop = &loop;
    KilledWriter killed(loop, *offered);
    MountedRoots successor(loop, path);
    std::uint64_t found = 0;
    successor.mount("host", writable, [&](const auto& root) {
      if (root.state == State::inStep) found = as<Host>(root)->changes();
    });
    killed.countTo(20'000);
    settle(loop);
    EXPECT_GT(found, 1000u);  // as many as the socket took
    // The successor must get the final count at once. Had it been answered before the rest was
    // read, found would be smaller than what the host ends with.
    EXPECT_EQ(found, host->changes());
  }
}

TEST_F(Offers, canChangeWithWhatALostPeerHasSent) {
  struct Observer : Host::Notifiee {
    void onChanges() override { offered->rootDel("other"); }
    OfferedRoots* offered;
  };
  offered->rootIs("host", host, writable);
  const auto observer = observe<Observer>(host);
  observer->offered = offered.get();
  // The writer is a temporary: it is gone after this statement, while its one change still waits
  // unread at the owner.
  KilledWriter(loop, *offered).countTo(1);
  // That change makes the observer withdraw "other". The mount is expected to end in step, so the
  // withdrawal has to come before this offer counts; after it, the tree would be absent.
  offered->rootIs("other", hostFactory("b"));
  const auto& root = mounted.mount("other", readOnly);
  settle(loop);
  EXPECT_EQ(host->changes(), 1u);
  EXPECT_EQ(root.state, State::inStep);
}

// A process that asks without end is cut off; the others don't notice.
TEST_F(Offers, haveLimits) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  // Sends the given number of requests, spread over `names` different names, on a connection of
  // its own, and tells whether the owner has closed it. With 9 requests and 1 name, all nine ask
  // for 'waited0'.
  const auto isCutOff = [&](int requests, const char* name, int names) {
    SocketPair sockets;
    offered->connectionIs(sockets.ends[1]);
    const Ptr<Out> out = Ptr<Out>::adopt(new Out);
    write(out, 0, 1, [](auto& to) { to << 3u; });
    for (int i = 0; i < requests; ++i)
      write(out, 0, 2, [&](auto& to) {
        to << unsigned(i) << Kiv::String(name + std::to_string(i % names)) << false;
      });
    // The requests may not fit into the socket at once, so the owner gets to read after each
    // portion. A failing send ends the loop, as the owner may have closed already.
    for (std::string bytes = unsent(out); !bytes.empty(); settle(loop)) {
      const ssize_t sent = ::send(sockets.ends[0], bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent < 0) break;
      bytes.erase(0, static_cast<std::size_t>(sent));
    }
    settle(loop);
    char bytes[1000];
    ssize_t size;
    // Drains the answers to see what follows them: 0 or ECONNRESET means that the owner has
    // closed, the latter if it left data unread. An open connection fails with EAGAIN instead.
    while ((size = ::recv(sockets.ends[0], bytes, sizeof bytes, 0)) > 0) {
    }
    return size == 0 || errno == ECONNRESET;
  };
  EXPECT_FALSE(isCutOff(8, "waited", 1));
  EXPECT_TRUE(isCutOff(9, "waited", 1));
  EXPECT_THAT(reports.text, HasSubstr("it asks for 'waited0' more than 8 times"));
  // The limit counts per connection: all 10'000 pass although the fixture's own mount is served at
  // the same time.
  EXPECT_FALSE(isCutOff(10'000, "", 10'000));
  EXPECT_TRUE(isCutOff(10'001, "", 10'001));
  EXPECT_THAT(reports.text, HasSubstr("it asks for more than 10000 trees"));
  // The number is appended to the name, so this one has 4097 characters.
  EXPECT_TRUE(isCutOff(1, std::string(4096, 'x').c_str(), 1));
  host->changesInc(1);
  settle(loop);
  EXPECT_EQ(as<Host>(root)->changes(), 1u);
}

// A process doesn't ask for what would cut it off.
TEST_F(Offers, areMountedUpToTheLimit) {
  offered->rootIs("host", host);
  const MountedRoots::Root* root = nullptr;
  for (int i = 0; i < 8; ++i) root = &mounted.mount("host", readOnly);
  // The limits are checked in the call itself, before anything is sent, so the eight mounts made
  // earlier go on unharmed.
  EXPECT_THROW(mounted.mount("host", readOnly), Kiv::InternalException);
  EXPECT_THROW(mounted.mount(Kiv::String(std::string(5000, 'x')), readOnly),
               Kiv::InternalException);
  settle(loop);
  EXPECT_EQ(root->state, State::inStep);
}

// Who is cut off before a tree arrives tries it again later and later.
TEST(OffersOfAnotherVersion, areAskedForEverMoreRarely) {
  const Reports reports;
  const Path path;
  Pelto::EventLoop loop;
  const Pelto::Listening listening(path);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  write(out, 0, 1, [](auto& to) { to << 3u; });
  const std::string hello = unsent(out);
  int connections = 0;
  const MountedRoots mounted(loop, path);
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
  // Accepts each connection, greets and closes it. The loop turns about every 5 ms, so trying
  // again at each turn would make up to some 60 connections in 300 ms; fewer than 9 shows that the
  // waits grow.
  for (; std::chrono::steady_clock::now() < end; loop.dispatch(5))
    for (int peer; (peer = listening.accept()) >= 0; ++connections) {
      EXPECT_GT(::write(peer, hello.data(), hello.size()), 0);
      ::close(peer);
    }
  EXPECT_LT(connections, 9);
}

// One listener runs the event loop until another tree is back.
TEST_F(Offers, areAllAbsentBeforeAnyListenerHears) {
  const MountedRoots::Root* other = nullptr;
  offered->rootIs("host", host);
  mounted.mount("host", readOnly, [&](const auto& each) {
    if (each.state != State::absent) return;
    // The first listener brings the owner back and waits for the other tree while the news of the
    // absence is still being told. If the other were still marked in step, the wait would end at
    // once and its absence would come afterwards, as the last state.
    offered = std::make_unique<OfferedRoots>(loop, path);
    offered->rootIs("host", host);
    EXPECT_TRUE(becomes(loop, [&] { return other->state == State::inStep; }));
  });
  std::vector<State> states;
  other = &mounted.mount("host", readOnly, [&](const auto& each) { states.push_back(each.state); });
  settle(loop);
  offered.reset();
  settle(loop);
  EXPECT_EQ(other->state, State::inStep);
  EXPECT_EQ(states.back(), State::inStep);
}

// What is changed once the tree arrives stays, also where the owner has yet to list it.
TEST_F(Offers, takeChangesFromTheStart) {
  const auto answer = [](const auto& root) {
    if (root.state == State::arriving) as<Host>(root)->log()->lineIs(1, "peer's");
  };
  host->log()->lineIs(1, "owner's");
  host->log()->lineIs(2, "owner's");
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable, answer);
  settle(loop);
  EXPECT_EQ(host->log()->line(1), "peer's");
  EXPECT_EQ(host->log()->line(2), "owner's");
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

// The owner goes on about an entity that the peer has just deleted, and about what it adds there.
TEST_F(Offers, reportNothingOfWhatWasJustDeleted) {
  using Vxlan::VxlanHwStatusDir;
  const Ptr<VxlanHwStatusDir> status = Vxlan::vxlanHwStatusDirFactory("status");
  MountedRoots other(loop, path);
  offered->rootIs("host", host, writable);
  offered->rootIs("status", status, writable);
  mounted.mount("host", writable, [](const auto& root) {
    if (root.state == State::arriving) as<Host>(root)->logDel();
  });
  other.mount("status", writable, [&](const auto& root) {
    if (root.state != State::inStep) return;
    as<VxlanHwStatusDir>(root)->bumStatusDel();
    // Changes the owner's own object in the same call, before the loop can bring it the deletion.
    // The two messages cross: the deletion must win, and the late change must be dropped without a
    // report.
    status->bumStatus()->bumVtepListIs({});
  });
  settle(loop);
  EXPECT_FALSE(host->log());
  EXPECT_FALSE(status->bumStatus());
  EXPECT_EQ(reports.text, "");
}

// Of two that start at once, one succeeds, also on the path that a killed process has left.
TEST(OffersAtOnePath, areThoseOfOneProcess) {
  // Returns the process to the parent at once. The child answers with one byte, 1 or 0, and if it
  // listens, it keeps doing so until it is killed.
  const auto listen = [](const Kiv::String& path, int answers) {
    const pid_t process = ::fork();
    if (process != 0) return process;
    char isListening = 1;
    try {
      const Pelto::Listening listening(path);
      (void)!::write(answers, &isListening, 1);
      ::pause();
    } catch (const std::system_error&) {
      isListening = 0;
      (void)!::write(answers, &isListening, 1);
    }
    ::_exit(0);
  };
  const Path path;
  int answers[2];
  ASSERT_EQ(::pipe(answers), 0);
  for (int round = 0; round < 100; ++round) {
    const pid_t processes[] = {listen(path, answers[1]), listen(path, answers[1])};
    char areListening[2];
    // Blocks until both have answered, so both have tried while the winner still listens.
    for (char& each : areListening) ASSERT_EQ(::read(answers[0], &each, 1), 1);
    EXPECT_EQ(areListening[0] + areListening[1], 1);
    for (const pid_t each : processes) {
      ::kill(each, SIGKILL);
      ::waitpid(each, nullptr, 0);
    }
    // The killed winner can't remove its socket. Even rounds leave it to the next one, odd rounds
    // clear it, so both kinds of start are tried in turn.
    if (round % 2) ::unlink(Kiv::String(path).characters());
  }
  for (const int end : answers) ::close(end);
}

}  // namespace
}  // namespace Test
