/*
 * Checks that the trees an owner offers at a path and the copies a peer mounts from there stay
 * equal, whatever either end does in between. A test typically changes entities at one end, lets
 * the event loop settle, and compares the dumps of both trees or the entities that references lead
 * to. Owner and peer mostly share one loop, so neither hears of the other until the test runs it;
 * many tests rely on that to pile up changes or to stop while some are on their way. Others end,
 * withdraw or replace an offer and expect the mounted root to recover.
 */
#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <fstream>
#include <stdexcept>

#include "Kiv/NotifieeOf.h"
#include "Test/Bay.h"
#include "Test/Host.h"
#include "Test/Rack.h"
#include "Vxlan/VxlanHwStatusDir.h"
#include "mounting.h"
#include "tests/inAChild.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::dump;
using Kiv::Ptr;

// Gives null if the root has no entity yet or one of another type. The tests mostly use the result
// unchecked, so they call this once the tree has begun to arrive.
template <class Entity>
Ptr<Entity> as(const MountedRoots::Root& root) {
  return dynamic_cast<Entity*>(root.entity.get());
}

/// An owner and a process that mounts from it, over a connection that keeps up.
struct Roots : testing::Test {
  // The order matters: both ends are built with the loop and the path, so these come first and are
  // destroyed last.
  Pelto::EventLoop loop;
  const Path path;
  Ptr<Host> host = hostFactory("a");
  // Held by pointer so that a test can end the owner, or start another at the same path, while the
  // peer lives on.
  std::unique_ptr<OfferedRoots> offered = std::make_unique<OfferedRoots>(loop, path);
  MountedRoots mounted{loop, path};
};

// Three steps: what was there before the offer, then additions of many kinds, then deletions. Each
// ends with equal dumps.
TEST_F(Roots, followTheOwner) {
  Kiv::String inStep;
  host->log()->lineIs(1, "first");
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly, [&](const auto& each) {
    // Dumped in the listener, not after the loop has settled: a state that is announced before the
    // content is complete would go unnoticed later.
    if (each.state == State::inStep) inStep = dump(*each.entity);
  });
  settle(loop);
  EXPECT_EQ(inStep, dump(*host));

  host->changesInc(3);
  host->titleIs("title");
  host->vniOfVlanIs(5, 500);
  host->partIs({{1, 2}, Colour::green});
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "model");
  card->voltageIs(12);
  // This reference and the journal's below lead to entities of the same tree. In the copy they
  // have to lead to the copied card and log.
  host->cardIs(IntfId("Ethernet2"), "x")->neighbourIs(card);
  host->log()->lineIs(7, "line");
  host->journalIs("log", Ptr<const Log>(host->log()));
  settle(loop);
  EXPECT_EQ(dump(*root.entity), dump(*host));

  host->vniOfVlanDel(5);
  host->cardDel(IntfId("Ethernet2"));
  host->journalDelAll();
  host->logDel();
  settle(loop);
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

// Whoever follows the owner has the same, also if it comes late.
TEST_F(Roots, referToNothingThatHasLeftThem) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  host->cardIs(IntfId("Ethernet2"), "x")->neighbourIs(card);
  host->journalIs("log", Ptr<const Log>(host->log()));
  settle(loop);
  // Nobody tells Ethernet2 to drop its neighbour, and `card` keeps the deleted one alive at the
  // owner. The copy still has to lose the reference, as its card is no longer part of the tree.
  // The same goes for the journal's entry once the log is gone.
  host->cardDel(IntfId("Ethernet1"));
  host->logDel();
  settle(loop);
  EXPECT_EQ(as<Host>(root)->card(IntfId("Ethernet2"))->neighbour(), nullptr);
  EXPECT_EQ(as<Host>(root)->journal().count(), 0u);
  // `root` is used again after this, so a further mount must leave the earlier roots where they
  // are.
  const auto& late = mounted.mount("host", readOnly);
  settle(loop);
  EXPECT_EQ(dump(*late.entity), dump(*root.entity));
}

// Nor does a reference stay at the one before, if what it then led to was gone too soon to arrive.
TEST_F(Roots, referToNothingThatNeverArrived) {
  // The old owner has to go first. Otherwise the new one would be built while the path is still
  // taken, and that throws.
  offered.reset();
  offered = std::make_unique<OfferedRoots>(loop, path, 1);
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  card->neighbourIs(host->cardIs(IntfId("Ethernet2"), "x"));
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  settle(loop);
  const Ptr<Card> copy = as<Host>(root)->card(IntfId("Ethernet1"));
  ASSERT_TRUE(copy->neighbour());
  for (unsigned i = 0; i < 20'000; ++i) host->log()->lineIs(1 + i % 9, i % 2 ? "x" : "y");
  card->voltageIs(1);  // goes out before the host's, which are several
  host->enabledIs(true);
  host->changesInc(1);
  host->colourIs(Colour::red);
  host->uptimeIs(1);
  card->neighbourIs(host->cardIs(IntfId("Ethernet3"), "x"));
  // Waits for the voltage and no longer. Letting the loop settle here would bring Ethernet3 across
  // as well, and the case would be lost.
  ASSERT_TRUE(becomes(loop, [&] { return copy->voltage() == 1; }));
  // Makes sure of the premise: the card that the reference now leads to has not arrived when the
  // owner deletes it.
  ASSERT_FALSE(as<Host>(root)->card(IntfId("Ethernet3")));
  host->cardDel(IntfId("Ethernet3"));
  settle(loop);
  // Ethernet2 still exists at both ends, so a copy that merely ignored the unknown target would
  // still refer to it.
  EXPECT_FALSE(copy->neighbour());
}

// Also where that lies in memory where the one before was, and while the changes wait.
TEST_F(Roots, referToWhatHasTakenTheMemoryOfAnother) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer gives no memory again so soon";
#endif
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  card->neighbourIs(host->cardIs(IntfId("Ethernet2"), "x"));
  settle(loop);
  host->titleIs(Kiv::String(std::string(100'000, 'x')));  // goes first, in pieces
  // Kept as an address to compare with. The card behind it is gone two lines further on, so it
  // must not be dereferenced.
  const Device* const before = card->neighbour().get();
  // The reference holds the card as the slot does. Both have to let go before its memory can be
  // used again.
  card->neighbourIs(nullptr);
  host->cardDel(IntfId("Ethernet2"));
  Ptr<Card> next;
  // Makes cards until one lies where Ethernet2 was. `next` starts as null, which differs from
  // `before`, so at least Ethernet3 is made; the test gives up after Ethernet999. The loop doesn't
  // run meanwhile, so the peer is told of the old and the new card at that address in one go.
  for (unsigned number = 3; next.get() != before; ++number) {
    ASSERT_LT(number, 1000u);
    next = host->cardIs(IntfId(Kiv::String("Ethernet" + std::to_string(number))), "x");
  }
  card->neighbourIs(next);
  settle(loop);
  const Ptr<Host> copy = as<Host>(root);
  EXPECT_EQ(copy->card(card->slot())->neighbour(), Ptr<const Device>(copy->card(next->slot())));
}

TEST_F(Roots, areInStepOnceTheyHaveTheirReferences) {
  host->journalIs("log", Ptr<const Log>(host->log()));
  // Counted at the moment the state is announced. After the loop has settled the entry would be
  // there even if the state had come too early.
  std::size_t entries = 0;
  offered->rootIs("host", host);
  mounted.mount("host", readOnly, [&](const auto& each) {
    if (each.state == State::inStep) entries = as<Host>(each)->journal().count();
  });
  settle(loop);
  EXPECT_EQ(entries, 1u);
}

TEST_F(Roots, getTheLatestTextThoughAnotherIsOnItsWay) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  // One dispatch is too little for a million characters to cross, so the second text is set while
  // the first is under way. The copy must end with the b's, not with the a's or a mixture.
  for (const char character : {'a', 'b'}) {
    host->titleIs(Kiv::String(std::string(1'000'000, character)));
    loop.dispatch();
  }
  settle(loop);
  EXPECT_EQ(as<Host>(root)->title(), host->title());
}

// A text changes while it is on its way and the peer is asked for its collection: at some moment
// after so many other changes.
TEST_F(Roots, getTheLatestTextOfACollectionThatIsListedAgain) {
  offered.reset();
  offered = std::make_unique<OfferedRoots>(loop, path, 1);
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  // Tries twenty moments for the deletion below, from at once to nineteen dispatches later, as it
  // can't be known which one meets the text half sent.
  for (int turns = 0; turns < 20; ++turns) {
    host->log()->lineIs(1, Kiv::String(std::string(2000, 'a')));
    loop.dispatch();
    // 48 lines come and go, which makes 96 changes that leave the log as it was.
    for (unsigned line = 2; line < 50; ++line) {
      host->log()->lineIs(line, "x");
      host->log()->lineDel(line);
    }
    for (int turn = 0; turn < turns; ++turn) loop.dispatch();
    host->log()->lineDel(1);
    settle(loop);
    EXPECT_EQ(dump(*root.entity), dump(*host)) << turns;
  }
}

// Also when they had to wait.
TEST_F(Roots, getTheEntriesOfAnOrderedSetInItsOrder) {
  // Writes down each tag it is told of, followed by a space, so that the order of arrival can be
  // compared as one text.
  struct Observer : Bay::Notifiee {
    using Notifiee::onTag;
    void onTag(Kiv::String key) override { heard += (key + " ").characters(); }
    std::string heard;
  };
  const Ptr<Bay> bay = bayFactory(7);
  offered->rootIs("bay", bay);
  const auto& root = mounted.mount("bay", readOnly);
  settle(loop);
  // Observes only after the first arrival, so that it hears just the tags that are set below.
  const auto observer = observe<Observer>(root.entity);
  bay->labelIs(Kiv::String(std::string(100'000, 'x')));  // goes first, in pieces
  for (const char* tag : {"b", "c", "aa", "", "bb"}) bay->tagIs(tag, true);
  bay->tagDel("c");
  settle(loop);
  // The tags were set as b, c, aa, the empty one and bb, but are heard sorted. The leading space
  // stands for the empty tag, and c is missing because it was deleted while it still waited.
  EXPECT_EQ(observer->heard, " aa b bb ");
}

TEST_F(Roots, areReplacedIfTheOwnerHasOthers) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  offered.reset();
  // Lets the peer notice that the owner has gone. Without this the state could still be inStep
  // from the first owner, and the wait below would end before anything was replaced.
  settle(loop);
  offered = std::make_unique<OfferedRoots>(loop, path);
  offered->rootIs("host", hostFactory("b"));
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  EXPECT_EQ(root.entity->name(), "b");
}

TEST_F(Roots, tellNothingOfWhatHasLeftThem) {
  const Reports reports;
  const Ptr<Vxlan::VxlanHwStatusDir> status = Vxlan::vxlanHwStatusDirFactory("status");
  offered->rootIs("status", status);
  mounted.mount("status", readOnly);
  const Ptr<Vxlan::BumStatus> child = status->bumStatus();
  const Ptr<Vxlan::BumVtepList> grandchild = child->bumVtepListIs({});
  settle(loop);
  // The test still holds the child and the grandchild, so both can be changed below though they
  // belong to no tree any more. Such changes must neither be sent nor lead to a report.
  status->bumStatusDel();
  child->bumMcastGrpIs(1, Corvel::IpAddr(1));
  grandchild->remoteVtepAddrIs(Corvel::IpAddr(1), true);
  settle(loop);
  EXPECT_EQ(reports.text, "");
}

// What a process left behind is replaced, and nothing else.
TEST_F(Roots, areOfferedAtAPathThatIsFree) {
  const Kiv::String other = path.folder() + "/other";
  // The fixture's owner is alive and holds this path.
  EXPECT_THROW(OfferedRoots(loop, path), std::system_error);
  std::ofstream(other.characters()) << "text";
  EXPECT_THROW(OfferedRoots(loop, other), std::system_error);
  // That the file can be unlinked shows that the failed attempt left it in place: what isn't a
  // socket left behind is not replaced.
  EXPECT_EQ(::unlink(other.characters()), 0);
  if (::fork() == 0) {
    // The child leaves with `_exit`, which runs no destructors, so the socket stays in the folder
    // with nobody listening.
    const Pelto::Listening listening(other);
    ::_exit(0);
  }
  ::wait(nullptr);
  // Makes sure that something was left behind. Otherwise the next line would merely show that an
  // unused path works.
  EXPECT_EQ(::access(other.characters(), F_OK), 0);
  EXPECT_NO_THROW(OfferedRoots(loop, other));
}

TEST_F(Roots, areStillOfferedWhenAChildEnds) {
  offered->rootIs("host", host);
  // The child has its own copy of the owner and destroys it. That must not remove the socket from
  // the folder, as the parent still listens there; the peer below can connect only if it is left
  // alone.
  inAChild([&] { offered = nullptr; });
  MountedRoots late(loop, path);
  const auto& root = late.mount("host", readOnly);
  settle(loop);
  EXPECT_EQ(root.state, State::inStep);
}

// Does without the fixture, whose owner would be listening at the path.
TEST(RootsOfNobody, areMissedAloudIfAsked) {
  const Path path;
  Pelto::EventLoop loop;
  const Reports reports;
  for (const std::uint32_t levels : {0b11, 0b01}) {
    Kiv::traceLevelsIs("AttributeLog", levels);
    // Neither mounts anything nor runs the loop: building the roots is enough to try to connect.
    const MountedRoots mounted(loop, path);
  }
  const std::string socket = Kiv::String(path).characters();
  // What comes before the path is left open. The count below adds that two attempts at different
  // trace levels gave just one line.
  EXPECT_THAT(reports.text,
              testing::EndsWith(socket + ": can't connect: No such file or directory\n"));
  EXPECT_EQ(std::ranges::count(reports.text, '\n'), 1);
}

TEST_F(Roots, canBeMountedBeforeTheyAreOffered) {
  // The owner can be reached by now but doesn't know the name. That is no error: the root stays
  // absent until the name is offered.
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  EXPECT_EQ(root.state, State::absent);
  offered->rootIs("host", host);
  settle(loop);
  EXPECT_EQ(root.state, State::inStep);
}

TEST_F(Roots, comeBackInStepWithTheSameEntities) {
  // Collects the VLANs it is told of, to tell real changes from a mere repetition of what the copy
  // has.
  struct Observer : Host::Notifiee {
    using Notifiee::onVniOfVlan;
    void onVniOfVlan(Bridging::VlanId key) override { keys.push_back(key.value()); }
    std::vector<unsigned> keys;
  };
  std::vector<State> states;
  offered->rootIs("host", host);
  for (const unsigned vlan : {1u, 2u, 3u}) host->vniOfVlanIs(vlan, 10);
  host->cardIs(IntfId("Ethernet1"), "old");
  host->cardIs(IntfId("Ethernet2"), "x");
  const auto& root =
      mounted.mount("host", readOnly, [&](const auto& each) { states.push_back(each.state); });
  settle(loop);
  // These two are kept over the owner's absence, to check below that the copy is updated in place.
  // Whoever holds or observes an entity would otherwise be left with one that no longer follows.
  const Ptr<Host> copy = as<Host>(root);
  const Ptr<Card> card = copy->card(IntfId("Ethernet2"));
  const auto observer = observe<Observer>(copy);

  offered.reset();
  settle(loop);
  // All of this happens while nobody offers the host, so the peer can learn it only by comparing
  // its copy with what is listed later. VLAN 1 stays at 10, 2 goes from 10 to 20, and 3
  // disappears.
  host->vniOfVlanIs(2, 20);
  host->vniOfVlanDel(3);
  host->cardDel(IntfId("Ethernet1"));
  // The slot is the same but the argument isn't, so the copy can't keep its card here, unlike that
  // of Ethernet2.
  host->cardIs(IntfId("Ethernet1"), "new");
  offered = std::make_unique<OfferedRoots>(loop, path);
  offered->rootIs("host", host);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  EXPECT_EQ(states, (std::vector{State::arriving, State::inStep, State::absent, State::arriving,
                                 State::inStep}));
  EXPECT_EQ(root.entity, Ptr<Kiv::Entity>(copy));
  EXPECT_EQ(copy->card(IntfId("Ethernet2")), card);
  EXPECT_EQ(observer->keys, (std::vector{2u, 3u}));  // what has changed, and nothing else
  EXPECT_EQ(dump(*copy), dump(*host));
}

// An owner that starts anew has nothing of what the peer has set. If the peer had to compare it
// with what was there before, that would seem to be no change.
TEST_F(Roots, areInStepOnceTheyHaveTheNewestChildren) {
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable, [](const auto& each) {
    if (each.state == State::inStep) as<Host>(each)->logIs("x")->lineIs(1, "the peer's");
  });
  settle(loop);
  offered->rootDel("host");
  host = hostFactory("a");
  settle(loop);
  offered->rootIs("host", host, writable);
  // Made after the tree is offered, so the peer could hear of the tree before this log. Its
  // listener still has to find the new log, without the line it set in the old one.
  host->logIs("x");
  settle(loop);
  EXPECT_EQ(host->log()->line(1), "the peer's");
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

TEST_F(Roots, takeChangesOfWhatHasYetToArrive) {
  offered->rootIs("host", host, writable);
  std::vector<bool> areSent;
  const auto& root = mounted.mount("host", writable, [&](const auto& each) {
    if (each.state != State::arriving) return;
    as<Host>(each)->log()->lineIs(1 + areSent.size(), "x");
    areSent.push_back(mounted.isSent());
  });
  settle(loop);
  offered->rootDel("host");
  settle(loop);
  offered->rootIs("host", host, writable);
  settle(loop);
  // The change can't have left yet when the listener asks, so `isSent` has to say so both times.
  EXPECT_EQ(areSent, (std::vector{false, false}));
  EXPECT_TRUE(mounted.isSent());
  EXPECT_EQ(host->log()->line().count(), 2u);
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

TEST_F(Roots, mountedReadOnlyCantBeChanged) {
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  settle(loop);
  // Caught by hand to compare the message, too. It starts with "a", the name of the fixture's
  // host.
  try {
    as<Host>(root)->vniOfVlanIs(1, 1);
    ADD_FAILURE();
  } catch (const Kiv::InternalException& error) {
    EXPECT_STREQ(error.what(), "a: vniOfVlan can't be changed here: the mount is read-only");
  }
  // The restriction holds for children as well, not just for the top of the tree.
  EXPECT_THROW(as<Host>(root)->log()->lineIs(1, "x"), Kiv::InternalException);
  settle(loop);
  EXPECT_EQ(host->vniOfVlan().count(), 0u);
}

TEST_F(Roots, mountedWritableChangeForAll) {
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  // A second connection, which reads what the first one writes. The changes have to get there by
  // way of the owner.
  MountedRoots others(loop, path);
  const auto& other = others.mount("host", readOnly);
  settle(loop);
  const Ptr<Host> copy = as<Host>(root);
  copy->uptimeIs(2.5);
  copy->hitsIs({1, 1}, 7);
  // The load is set in a card that the owner hasn't heard of yet, so the card has to reach it
  // first.
  copy->cardIs(IntfId("Ethernet3"), "x")->loadIs(5, 0.5);
  host->cardIs(IntfId("Ethernet4"), "y");
  settle(loop);
  // Each end now changes the card that the other one has made.
  copy->card(IntfId("Ethernet4"))->voltageIs(1);
  host->card(IntfId("Ethernet3"))->voltageIs(2);
  copy->logDel();
  settle(loop);
  EXPECT_EQ(host->card(IntfId("Ethernet3"))->load(5), 0.5);
  EXPECT_EQ(host->card(IntfId("Ethernet4"))->voltage(), 1);
  EXPECT_EQ(dump(*copy), dump(*host));
  EXPECT_EQ(dump(*other.entity), dump(*host));
}

// Who has made a change may end at once.
TEST_F(Roots, tellTheirLastChanges) {
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", readOnly);
  {
    MountedRoots tool(loop, path);
    const auto& its = tool.mount("host", writable, [](const auto& each) {
      if (each.state == State::arriving) as<Host>(each)->log()->lineIs(1, "a tool's");
    });
    ASSERT_TRUE(becomes(loop, [&] { return its.state == State::inStep; }));
    // The loop doesn't run between these changes and the end of the scope. What hasn't left by
    // then depends on the end of `tool`.
    as<Host>(its)->titleIs(Kiv::String(std::string(20'000, 'x')));  // in pieces: the others wait
    for (unsigned vlan = 1; vlan <= 1000; ++vlan) as<Host>(its)->vniOfVlanIs(vlan, 1);
  }
  settle(loop);
  EXPECT_EQ(host->title().length(), 20'000u);
  EXPECT_EQ(host->vniOfVlan().count(), 1000u);
  host->titleIs("the owner's");
  // The same for the owner: it ends right after its change, and the reader must still get the
  // title.
  offered.reset();
  settle(loop);
  EXPECT_EQ(as<Host>(root)->title(), "the owner's");
}

// A host has a log from the start, at each end.
TEST_F(Roots, getNewChildrenWithoutWhatWasDeletedThere) {
  const Ptr<Rack> rack = rackFactory("rack");
  offered->rootIs("rack", rack, writable);
  const auto& root = mounted.mount("rack", writable);
  settle(loop);
  // The owner's new host gets a log of its own, so it isn't enough to send what the peer's host
  // has: the owner must learn that the log is missing. Host "y" loses its log even before
  // `hostNotify`.
  as<Rack>(root)->hostIs("x")->logDel();
  as<Rack>(root)->newHost("y")->logDel();
  as<Rack>(root)->hostNotify("y");
  settle(loop);
  EXPECT_EQ(dump(*root.entity), dump(*rack));
}

TEST_F(Roots, keepThePeersOfTwoChildrenInOnePlace) {
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  settle(loop);
  const IntfId slot("Ethernet1");
  const Ptr<Host> copy = as<Host>(root);
  // Both ends fill the same two places before either hears of the other. Name and model tell whose
  // child is left: the peer's, at both ends.
  host->logIs("owner's")->lineIs(1, "owner's");
  copy->logIs("peer's")->lineIs(2, "peer's");
  host->cardIs(slot, "owner's")->loadIs(1, 1);
  copy->cardIs(slot, "peer's")->loadIs(2, 2);
  settle(loop);
  EXPECT_EQ(host->log()->name(), "peer's");
  EXPECT_EQ(host->card(slot)->model(), "peer's");
  // Further changes from each side show that both now hold the same child, and not two that merely
  // look alike.
  host->log()->lineIs(3, "owner's");
  copy->card(slot)->loadIs(3, 3);
  settle(loop);
  EXPECT_EQ(host->log()->line(2), "peer's");
  EXPECT_EQ(host->card(slot)->load(2), 2);
  EXPECT_EQ(dump(*copy), dump(*host));
}

// A child is replaced by one with other arguments: by either end, or by the owner while the peer
// waits for the tree. An observer at either end makes sure of its own as soon as one has gone.
TEST_F(Roots, haveOneChildWhateverAnObserverMakesInItsPlace) {
  // Fills the slot as soon as its card has gone. It is told of its own card too, but finds the
  // slot taken then, which ends the recursion.
  struct Observer : Host::Notifiee {
    using Notifiee::onCard;
    void onCard(IntfId slot) override {
      if (!notifier()->card(slot)) notifier()->cardIs(slot, model)->loadIs(1, 1);
    }
    // Has no value at first: it must be set before the next change of a card.
    const char* model;
  };
  const IntfId slot("Ethernet1");
  const auto& root = mounted.mount("host", writable);
  // Plays one case from a fresh "old" card to the withdrawal of the tree. The root is mounted once
  // and serves all cases, so each also starts from what the one before has left in the copy.
  const auto tryWith = [&](bool isOwnerObserved, bool isReplacedByOwner, bool isOffered,
                           const char* model) {
    SCOPED_TRACE(testing::Message() << (isOwnerObserved ? "owner" : "peer") << " makes " << model
                                    << " where the " << (isReplacedByOwner ? "owner" : "peer")
                                    << (isOffered ? "" : " alone") << " has replaced the child");
    host->cardDelAll();
    host->cardIs(slot, "old");
    offered->rootIs("host", host, writable);
    settle(loop);
    const Ptr<Host> copy = as<Host>(root), replacing = isReplacedByOwner ? host : copy;
    // Ends with the case, so that it doesn't interfere when the next one deletes all cards.
    const auto observer = observe<Observer>(isOwnerObserved ? host : copy);
    observer->model = model;
    if (!isOffered) offered->rootDel("host");
    settle(loop);
    replacing->cardDel(slot);
    // If the observer sits at the replacing end, it has filled the slot during `cardDel` and its
    // card stays. Otherwise "new" is made here, and the observer at the other end may answer when
    // it learns of the deletion.
    if (!replacing->card(slot)) replacing->cardIs(slot, "new")->loadIs(2, 2);
    if (!isOffered) offered->rootIs("host", host, writable);
    settle(loop);
    ASSERT_TRUE(host->card(slot) && copy->card(slot));
    // The loads 3 and 4 are set from opposite ends. Both arrive only if the ends agree on one
    // card, whichever it is.
    host->card(slot)->loadIs(3, 3);
    copy->card(slot)->loadIs(4, 4);
    settle(loop);
    EXPECT_EQ(host->card(slot)->load(4), 4);
    EXPECT_EQ(dump(*copy), dump(*host));
    EXPECT_EQ(root.state, State::inStep);
    EXPECT_TRUE(offered->isSent() && mounted.isSent());
    offered->rootDel("host");
  };
  for (const char* model : {"old", "new", "other"})
    for (const bool isOwnerObserved : {true, false}) {
      tryWith(isOwnerObserved, true, true, model);
      tryWith(isOwnerObserved, false, true, model);
      tryWith(isOwnerObserved, true, false, model);
    }
}

// Also in a child that both have made: the owner lists that, and has nothing there.
TEST_F(Roots, keepThePeersReferencesToWhatTheOwnerLacks) {
  const IntfId slot("Ethernet1");
  // This host is offered nowhere, so the owner can't be told what the peer's references lead to.
  const Ptr<Host> elsewhere = hostFactory("b");
  const Ptr<Card> card = elsewhere->cardIs(slot, "x");
  const Ptr<Rack> rack = rackFactory("rack");
  offered->rootIs("rack", rack, writable);
  const auto& root = mounted.mount("rack", writable);
  settle(loop);
  const Ptr<Host> copy = as<Rack>(root)->hostIs("x");
  copy->journalIs("log", Ptr<const Log>(elsewhere->log()));
  copy->cardIs(slot, "x")->neighbourIs(Ptr<const Device>(card));
  // Made before the loop runs, so both ends have made the same host and card independently. The
  // owner's listing of them has no journal entry and no neighbour, and must not clear the peer's.
  rack->hostIs("x")->cardIs(slot, "x");
  settle(loop);
  EXPECT_EQ(copy->journal("log"), Ptr<const Log>(elsewhere->log()));
  EXPECT_EQ(copy->card(slot)->neighbour(), Ptr<const Device>(card));
}

// What observers change while a record is applied is a change like any other.
TEST_F(Roots, letObserversAnswerToArrivals) {
  struct Observer : Host::Notifiee {
    using Notifiee::onCard;
    using Notifiee::onVniOfVlan;
    // Expects the card to be there: no card is deleted while this observes.
    void onCard(IntfId slot) override {
      const Ptr<Card> card = notifier()->card(slot);
      card->voltageIs(99);
      card->loadIs(5, 0.5);
    }
    void onVniOfVlan(Bridging::VlanId key) override {
      if (key.value() == 1) notifier()->vniOfVlanIs(2, 22);
      // Setting the same key calls this again, but the second time 33 is no change, so it ends
      // there. `onUptime` relies on the same.
      if (key.value() == 3) notifier()->vniOfVlanIs(key, 33);
      notifier()->changesInc(1);
    }
    void onUptime() override { notifier()->uptimeIs(3); }
  };
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  settle(loop);
  const auto observer = observe<Observer>(as<Host>(root));
  host->vniOfVlanIs(1, 11);
  settle(loop);
  EXPECT_EQ(host->vniOfVlan(2), Vxlan::VniOrNone(22));
  // VLAN 1 is the arrival and VLAN 2 the answer to it. The observer hears of both and counts each
  // once.
  EXPECT_EQ(host->changes(), 2u);
  host->vniOfVlanIs(3, 11);
  host->uptimeIs(2);
  settle(loop);
  EXPECT_EQ(host->vniOfVlan(3), Vxlan::VniOrNone(33));
  EXPECT_EQ(host->uptime(), 3);
  // What the owner then lists of a new child is older than the answer.
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  settle(loop);
  EXPECT_EQ(card->voltage(), 99);
  EXPECT_EQ(card->load(5), 0.5);
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

// Also a part of a tree, beside the whole.
TEST_F(Roots, canBeMountedMoreThanOnce) {
  offered->rootIs("log", Ptr<Log>(host->log()));
  offered->rootIs("host", host, writable);
  const auto& log = mounted.mount("log", readOnly);
  const auto& root = mounted.mount("host", readOnly);
  const auto& again = mounted.mount("host", writable);
  settle(loop);
  host->log()->lineIs(7, "line");
  as<Host>(again)->cardIs(IntfId("Ethernet1"), "x")->voltageIs(5);
  // The log can be reached in two ways now: as a tree of its own and as a part of the host. Each
  // copy of the host has to choose its own log.
  host->journalIs("log", Ptr<const Log>(host->log()));
  settle(loop);
  EXPECT_EQ(host->card(IntfId("Ethernet1"))->voltage(), 5);
  EXPECT_EQ(dump(*log.entity), dump(*host->log()));
  EXPECT_EQ(dump(*root.entity), dump(*host));
  EXPECT_EQ(dump(*again.entity), dump(*host));
  const auto& late = mounted.mount("host", readOnly);
  settle(loop);
  for (const auto* each : {&root, &again, &late})  // none refers to another one's
    EXPECT_EQ(as<Host>(*each)->journal("log"), Ptr<const Log>(as<Host>(*each)->log()));
}

TEST_F(Roots, areAllAbsentWithoutTheOwnerWhateverAListenerDoes) {
  const Reports reports;
  // Throws at every change of state. This must neither break the connection nor keep the news from
  // the root mounted after it.
  const auto fail = [](const auto&) { throw std::runtime_error("listener"); };
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly, fail);
  const auto& again = mounted.mount("host", readOnly);
  settle(loop);
  ASSERT_EQ(root.state, State::inStep);
  offered.reset();
  settle(loop);
  EXPECT_EQ(root.state, State::absent);
  EXPECT_EQ(again.state, State::absent);
}

// A process may be out of descriptors for a while.
TEST_F(Roots, areMountedOnceThereIsASocket) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors itself";
#endif
  offered->rootIs("host", host);
  rlimit usual;
  ::getrlimit(RLIMIT_NOFILE, &usual);
  // No new descriptor can be opened with this, while those already open go on working. The hard
  // limit stays as it is, so that the usual one can be restored.
  const rlimit none{0, usual.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &none);
  MountedRoots late(loop, path);
  for (int turns = 0; turns < 3; ++turns) loop.dispatch();  // the owner can't accept `mounted`
  ::setrlimit(RLIMIT_NOFILE, &usual);
  // The limit has to be back before this: `poll` refuses more entries than it allows. A result of
  // 0 means that nothing is ready, so a connection that can't be accepted doesn't wake the loop
  // again and again.
  pollfd waiting{loop.descriptor(), POLLIN, 0};
  EXPECT_EQ(::poll(&waiting, 1, 0), 0);  // nobody keeps the loop busy
  for (MountedRoots* each : {&mounted, &late}) {
    const auto& root = each->mount("host", readOnly);
    EXPECT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  }
}

// A reference leads to the entity of another tree, which may be offered later.
TEST_F(Roots, referToEachOther) {
  const Ptr<Host> other = hostFactory("b");
  host->journalIs("other's", Ptr<const Log>(other->log()));
  offered->rootIs("host", host);
  const auto& root = mounted.mount("host", readOnly);
  const auto& otherRoot = mounted.mount("other", readOnly);
  settle(loop);
  // A reference that leads nowhere yet doesn't hold up the tree. Its entry is left out until the
  // other tree arrives.
  EXPECT_EQ(root.state, State::inStep);
  EXPECT_EQ(as<Host>(root)->journal().count(), 0u);
  offered->rootIs("other", other);
  settle(loop);
  EXPECT_EQ(as<Host>(root)->journal("other's"), Ptr<const Log>(as<Host>(otherRoot)->log()));
}

// An owner makes anew what a peer or it refers to: a tree, or a part of one. Now and then the tree
// with the references is offered anew, too.
TEST_F(Roots, referToWhatTheOwnerHasMadeAnew) {
  const IntfId slot("Ethernet1");
  const Ptr<Host> other = hostFactory("b");
  const Ptr<Card> card = host->cardIs(slot, "x");
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  const auto& part = mounted.mount("other", readOnly);
  const auto& top = mounted.mount("log", readOnly);
  for (int round = 0; round < 6; ++round) {
    const Ptr<Log> log = logFactory("log");
    // In the first round there is no card to delete, which does no harm.
    other->cardDel(slot);
    other->cardIs(slot, "x");
    offered->rootIs("other", other);
    offered->rootIs("log", log);
    settle(loop);
    // Set once, to the log of the first round. The check below expects it to lead to the log of
    // the current round each time, so the owner's own references have to follow what takes the
    // place of a withdrawn tree.
    if (round == 0) host->journalIs("owner's", Ptr<const Log>(log));
    as<Host>(root)->journalIs("top", Ptr<const Log>(as<Log>(top)));
    as<Host>(root)->card(slot)->neighbourIs(Ptr<const Device>(as<Host>(part)->card(slot)));
    settle(loop);
    EXPECT_EQ(host->journal("top"), Ptr<const Log>(log));
    EXPECT_EQ(card->neighbour(), Ptr<const Device>(other->card(slot)));
    EXPECT_EQ(host->journal("owner's"), Ptr<const Log>(log));
    EXPECT_EQ(as<Host>(root)->journal("owner's"), Ptr<const Log>(as<Log>(top)));
    // True in rounds 1 and 4: the references then have to survive that their own tree is withdrawn
    // as well.
    if (round % 3 == 1) {
      offered->rootDel("host");
      offered->rootIs("host", host, writable);
      settle(loop);
    }
    offered->rootDel("other");
    offered->rootDel("log");
    settle(loop);
  }
}

// An owner deletes what it and a busy peer refer to, and withdraws all trees that hold it, before
// the peer hears of any of that. Then it makes all anew.
TEST_F(Roots, referToWhatIsMadeAnewBeforeAPeerKnows) {
  const Ptr<Rack> rack = rackFactory("rack");
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  const auto& whole = mounted.mount("rack", writable);
  mounted.mount("part", writable);
  // In the second pass the log is offered twice, within the rack and by itself as "part", and both
  // have to go before it counts as withdrawn.
  for (const bool isAlsoOfferedByItself : {false, true}) {
    SCOPED_TRACE(isAlsoOfferedByItself);
    const auto withdraw = [&] {
      if (isAlsoOfferedByItself) offered->rootDel("part");
      offered->rootDel("rack");
    };
    const auto offer = [&] {
      rack->hostIs("b");
      offered->rootIs("rack", rack, writable);
      if (isAlsoOfferedByItself)
        offered->rootIs("part", Ptr<Log>(rack->host("b")->log()), writable);
    };
    offer();
    host->journalIs("owner's", Ptr<const Log>(rack->host("b")->log()));
    settle(loop);
    const Ptr<Host> copy = as<Host>(root);
    copy->journalIs("peer's", Ptr<const Log>(as<Rack>(whole)->host("b")->log()));
    settle(loop);
    host->titleIs(Kiv::String(std::string(100'000, 'x')));  // all else waits for it
    // The loop doesn't run from here until all is offered again. The peer thus learns of the
    // deletion and of the new host together, behind the long title.
    rack->hostDel("b");
    withdraw();
    offer();
    settle(loop);
    for (const char* whose : {"owner's", "peer's"}) {
      EXPECT_EQ(host->journal(whose), Ptr<const Log>(rack->host("b")->log())) << whose;
      EXPECT_EQ(copy->journal(whose), Ptr<const Log>(as<Rack>(whole)->host("b")->log())) << whose;
    }
    withdraw();
    // Without this the second pass would set the title to the text it already has. That would be
    // no change, and nothing would have to wait.
    host->titleIs("");
  }
}

// A peer deletes what the owner refers to while that is absent. It comes back, with the reference.
TEST_F(Roots, referToWhatAPeerHasDeletedForAWhile) {
  const IntfId slot("Ethernet1");
  const Ptr<Host> other = hostFactory("b");
  host->cardIs(slot, "x")->neighbourIs(Ptr<const Device>(other->cardIs(slot, "x")));
  offered->rootIs("host", host, writable);
  offered->rootIs("other", other, writable);
  const auto& root = mounted.mount("host", writable);
  const auto& part = mounted.mount("other", writable);
  settle(loop);
  offered->rootDel("other");
  settle(loop);
  // Deleted in a copy whose owner is absent. What the owner lists on its return counts for more,
  // so the card comes back.
  as<Host>(part)->cardDel(slot);
  offered->rootIs("other", other, writable);
  settle(loop);
  ASSERT_TRUE(as<Host>(part)->card(slot));
  EXPECT_EQ(as<Host>(root)->card(slot)->neighbour(), Ptr<const Device>(as<Host>(part)->card(slot)));
  EXPECT_EQ(host->card(slot)->neighbour(), Ptr<const Device>(other->card(slot)));
}

// What this end only reads is for the owner to announce.
TEST_F(Roots, referToWhatArrivesAgain) {
  const IntfId slot("Ethernet1");
  const Reports reports;
  const Ptr<Host> other = hostFactory("b");
  const Ptr<Card> card = host->cardIs(slot, "x");
  other->cardIs(slot, "x");
  offered->rootIs("host", host, writable);
  const auto& root = mounted.mount("host", writable);
  mounted.mount("other", readOnly, [&](const auto& its) {
    // Null as long as the card hasn't arrived for the first time. When the tree comes again, this
    // is the card left from before, and the listener refers to it before the owner has listed
    // anything anew.
    const Ptr<Card> known = as<Host>(its)->card(slot);
    if (its.state == State::arriving && known)
      as<Host>(root)->card(slot)->neighbourIs(Ptr<const Device>(known));
  });
  for (int round = 0; round < 2; ++round) {
    offered->rootIs("other", other);
    settle(loop);
    offered->rootDel("other");
    settle(loop);
  }
  // The other tree has been withdrawn by now, but the owner's reference stays with the entity.
  EXPECT_EQ(card->neighbour(), Ptr<const Device>(other->card(slot)));
  EXPECT_EQ(reports.text, "");
}

// That is no change, however much else waits: it takes nothing back that a peer sets meanwhile.
TEST_F(Roots, referAgainToWhatComesAgain) {
  struct Observer : Host::Notifiee {
    using Notifiee::onJournal;
    void onJournal(Kiv::String key) override { changes += key == "1"; }
    int changes = 0;
  };
  // A loop of its own lets the owner send while the peer reads nothing.
  Pelto::EventLoop peersLoop;
  MountedRoots peers(peersLoop, path);
  const auto settleBoth = [&] {
    // What one end sends is work for the other, so they take turns until neither has any left.
    for (; hasWork(loop) || hasWork(peersLoop); settle(peersLoop)) settle(loop);
  };
  const auto& root = peers.mount("host", writable);
  peers.mount("log", readOnly);
  const Ptr<Log> log = logFactory("log");
  offered->rootIs("host", host, writable);
  offered->rootIs("log", log);
  // Starts at 2 so that key "1" exists in each round. The number of keys varies how much waits in
  // front of the reference.
  for (unsigned keys = 2; keys < 40; ++keys) {
    for (unsigned key = 0; key < keys; ++key)
      host->journalIs(Kiv::valueToStrep(key), Ptr<const Log>(log));
    settleBoth();
    const Ptr<Host> copy = as<Host>(root);
    const auto observer = observe<Observer>(copy);
    // The length grows with each round, so the title really changes.
    host->titleIs(Kiv::String(std::string(70'000 + keys, 'x')));  // goes first, in pieces
    for (unsigned key = 2; key < keys; ++key) host->journalDel(Kiv::valueToStrep(key));
    offered->rootDel("log");
    offered->rootIs("log", log);
    settle(loop);
    // Set before the peer has read that the log went and came back. That news is older and must
    // not undo this.
    copy->journalIs("1", Ptr<const Log>(copy->log()));
    settleBoth();
    EXPECT_EQ(host->journal("1"), Ptr<const Log>(host->log()));
    // The one change is the peer's own. If the returning log counted as a change of the reference,
    // the observer would hear of key "1" more often.
    EXPECT_EQ(observer->changes, 1) << "with " << keys << " keys";
  }
}

// The owner sets what a peer has yet to send again, and lists all of it.
TEST_F(Roots, referToWhatTheOwnerHasSetLast) {
  Pelto::EventLoop peersLoop;
  MountedRoots peers(peersLoop, path);
  const auto settleBoth = [&] {
    for (; hasWork(loop) || hasWork(peersLoop); settle(peersLoop)) settle(loop);
  };
  const auto& root = peers.mount("host", writable);
  const auto& peersLog = peers.mount("log", readOnly);
  const Ptr<Log> log = logFactory("log");
  offered->rootIs("host", host, writable);
  offered->rootIs("log", log);
  settleBoth();
  const Ptr<Host> copy = as<Host>(root);
  copy->journalIs("peer's", Ptr<const Log>(as<Log>(peersLog)));
  settleBoth();
  EXPECT_EQ(host->journal("peer's"), Ptr<const Log>(log));
  offered->rootDel("log");
  settleBoth();
  offered->rootIs("log", log);
  host->titleIs(Kiv::String(std::string(70'000, 'x')));
  // 200 changes that cancel each other out, while the peer doesn't read.
  for (unsigned key = 0; key < 100; ++key) host->journalIs(Kiv::valueToStrep(key), host->log());
  for (unsigned key = 0; key < 100; ++key) host->journalDel(Kiv::valueToStrep(key));
  settle(loop);
  // Later than the return of the log, which makes the peer send its old reference again. The
  // owner's value has to win over that.
  host->journalIs("peer's", Ptr<const Log>(host->log()));
  settleBoth();
  EXPECT_EQ(copy->journal("peer's"), Ptr<const Log>(copy->log()));
}

// What is referred to may never be mounted.
TEST_F(Roots, forgetReferencesOfEntitiesThatAreGone) {
  const Ptr<Card> elsewhere = cardFactory(IntfId("Ethernet9"), "x");
  // Each card brings a reference that can't be resolved. Whatever is noted about it has to go with
  // the card.
  const auto replaceCard = [&] {
    host->cardDel(IntfId("Ethernet1"));
    host->cardIs(IntfId("Ethernet1"), "x")->neighbourIs(Ptr<const Device>(elsewhere));
    settle(loop);
  };
  offered->rootIs("host", host);
  mounted.mount("host", readOnly);
  settle(loop);
  // A first hundred rounds, so that memory that is taken once and kept is part of the measurement
  // before.
  for (int i = 0; i < 100; ++i) replaceCard();
  const std::size_t before = ::mallinfo2().uordblks;  // always 0 with a sanitizer
  for (int i = 0; i < 5000; ++i) replaceCard();
  // 100,000 bytes over 5000 rounds are 20 for each, less than a forgotten note of a reference
  // would take.
  EXPECT_LT(::mallinfo2().uordblks, before + 100'000);
}

// Nor those that a peer sets and deletes while they arrive.
TEST_F(Roots, forgetReferencesThatAPeerHasDeleted) {
  offered = nullptr;
  offered = std::make_unique<OfferedRoots>(loop, path, 1);
  const Ptr<const Log> log(host->logIs("x"));
  const auto& root = mounted.mount("host", writable);
  // Returns the memory in use after the peer has set and deleted so many keys during an arrival.
  // Both runs end with an empty journal, so they differ in nothing but the number of keys.
  const auto memoryAfter = [&](unsigned keys) {
    for (unsigned key = 0; key < 1000; ++key) host->journalIs(Kiv::valueToStrep(key), log);
    offered->rootIs("host", host, writable);
    // Stops once some entries have arrived. In the second run the entity is there from before, but
    // its journal was emptied, so the count still tells when the new ones come.
    EXPECT_TRUE(
        becomes(loop, [&] { return root.entity && as<Host>(root)->journal().count() > 0; }));
    const Ptr<Host> copy = as<Host>(root);
    const Ptr<const Log> copied = Host::EntriesOfJournal::IteratorConst(&copy->journal())->value;
    for (unsigned key = 1000; key < 1000 + keys; ++key) {
      copy->journalIs(Kiv::valueToStrep(key), copied);
      copy->journalDel(Kiv::valueToStrep(key));
      // With 200 keys this runs the loop once, at key 1000; with 10,000 it does so 50 times, the
      // last at key 10,800.
      if (key % 200 == 0) loop.dispatch();
    }
    // Makes sure that the tree was still arriving all the while; otherwise the run would measure
    // something else.
    EXPECT_EQ(root.state, State::arriving);
    EXPECT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
    host->journalDelAll();
    settle(loop);
    return ::mallinfo2().uordblks;  // always 0 with a sanitizer
  };
  const std::size_t before = memoryAfter(200);
  offered->rootDel("host");
  settle(loop);
  // The second run has 9800 keys more, so the margin allows about 30 bytes for each.
  EXPECT_LT(memoryAfter(10'000), before + 300'000);
}

// An entity that is found by another key than a name can be the top of a tree too.
TEST_F(Roots, haveKeysOfAllTypes) {
  const Ptr<Bay> bay = bayFactory(7);
  const Ptr<Card> card = cardFactory(IntfId("Ethernet1"), "model");
  offered->rootIs("bay", bay);
  offered->rootIs("card", card);
  const auto& bayRoot = mounted.mount("bay", readOnly);
  const auto& cardRoot = mounted.mount("card", readOnly);
  settle(loop);
  EXPECT_EQ(dump(*bayRoot.entity), dump(*bay));
  EXPECT_EQ(dump(*cardRoot.entity), dump(*card));
}

}  // namespace
}  // namespace Test
