/*
 * Checks the generated-style accessors of a Host: what they store, what they return and which
 * notifications they cause. Most tests are lists of steps that run in order on one host, with an
 * observer collecting its notifications as text. A setter that changes nothing has to stay silent,
 * so silence is checked as strictly as a message. Two further checks are made at compile time, on
 * code that must not compile.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "Test/Host.h"
#include "observer.h"

// What the accessors of every kind of attribute store, return and notify.
namespace Test {
namespace {

using Corvel::IntfId;
using Corvel::IpAddr;
using Kiv::Ptr;

struct Step {
  void (*act)(Host& host);
  // Left out, it means that the step must notify nothing.
  const char* notified = "";
};

// All steps share one host, so each starts from the state the one before has left. Notes are taken
// after each step, and thus belong to that step alone.
void expectNotifications(std::initializer_list<Step> steps) {
  const Ptr<Host> host = hostFactory("h");
  Observer observer(host);
  for (std::size_t i = 0; i != steps.size(); ++i) {
    SCOPED_TRACE("step " + std::to_string(i + 1));
    steps.begin()[i].act(*host);
    EXPECT_EQ(observer.takeNotes(), steps.begin()[i].notified);
  }
}

const IpAddr a(0x0a000001), b(0x0a000002), c(0x0a000003);
const Place home(1, 2);

TEST(Accessors, OfAScalar) {
  // The counter wraps like any unsigned number: 5 plus 2^64 - 6 gives 2^64 - 1, and one more gives
  // 0. Both are changes and are notified, while adding 0 isn't. Negative zero equals the initial
  // uptime, so setting it is silent.
  expectNotifications({
      {[](Host& host) { host.changesIs(3); }, "changes = 3"},
      {[](Host& host) { host.changesIs(3); }},
      {[](Host& host) { EXPECT_EQ(host.changesInc(2), 5u); }, "changes = 5"},
      {[](Host& host) { EXPECT_EQ(host.changesInc(0), 5u); }},
      {[](Host& host) { EXPECT_EQ(host.changesInc(std::uint64_t(-6)), std::uint64_t(-1)); },
       "changes = 18446744073709551615"},
      {[](Host& host) { EXPECT_EQ(host.changesInc(1), 0u); }, "changes = 0"},
      {[](Host& host) { host.colourIs(Colour::blue); }},  // its default
      {[](Host& host) { host.colourIs(Colour::red); }, "colour = 'red'"},
      {[](Host& host) { host.uptimeIs(-0.0); }},
      {[](Host& host) { host.uptimeIs(std::nan("")); }, "uptime = nan"},
      {[](Host& host) { host.uptimeIs(std::nan("")); }, "uptime = nan"},  // is never equal
      {[](Host& host) { host.homeIs(home); },
       "home = Value('Test::Place', ** {'row': 1, 'column': 2})"},
  });
}

// A value that was changed without its accessor would tell nobody.
template <class Owner>
concept LetsValuesSlip = requires(Owner& owner) {
  // These alternatives try to write through a subscript and through an iterator, for a map and for
  // a set. One that compiles is enough to make the concept true.
  owner.vniOfVlan()[10]->value = 5;
}
|| requires(typename Owner::EntriesOfVniOfVlan::Iterator at) { at->value = 5; }
|| requires(Owner& owner) { owner.rank()[a]->value = true; }
|| requires(typename Owner::EntriesOfRank::Iterator at) { at->value = true; };
// The concept is a template so that an expression that doesn't compile gives false here instead of
// an error.
static_assert(!LetsValuesSlip<Host>);

// An entity answers copies of its values. Who walks the set of one must keep it.
template <class Owner>
concept LetsWhatIsGoneBeWalked = requires(const Owner& owner) {
  // The part is a temporary, so its set would be gone at the end of this expression and the
  // iterator would point to nothing.
  Part::EntriesOfAddress::IteratorConst(&owner.part(home).address());
};
static_assert(!LetsWhatIsGoneBeWalked<Host>);

TEST(Accessors, OfASetInAValue) {
  const Ptr<Host> host = hostFactory("h");
  Part part(home, Colour::green);
  part.addressIs(Corvel::IpGenAddr(a), true);
  host->partIs(part);
  EXPECT_EQ(host->part(home).address().count(), 1u);
  EXPECT_TRUE(host->part(home).address(Corvel::IpGenAddr(a)));
  // It comes from a temporary copy of the part, and must stay readable after that copy and the
  // host's own part are gone.
  const auto entry = host->part(home).address()[Corvel::IpGenAddr(a)];
  host->partDel(home);
  EXPECT_TRUE(entry->value);
  // The host was given a value, so deleting its part leaves this one as it was.
  EXPECT_EQ(part.address().count(), 1u);
}

TEST(Accessors, OfAMap) {
  // A deletion is notified as the value for none, 16777216, and deleting a missing key is silent.
  // The new... accessor stores an entry without telling anybody, until vniOfVlanNotify() does.
  // Adding 0 to a missing counter is silent too, yet it creates the entry, as the count of 1
  // shows.
  expectNotifications({
      {[](Host& host) { host.vniOfVlanIs(10, 5000); }, "vniOfVlan 10 = 5000"},
      {[](Host& host) { host.vniOfVlanIs(10, 5000); }},
      {[](Host& host) { host.vniOfVlanIs(10, 5001); }, "vniOfVlan 10 = 5001"},
      {[](Host& host) { EXPECT_EQ(host.vniOfVlan(11), Vxlan::VniOrNone()); }},
      {[](Host& host) { EXPECT_EQ(host.vniOfVlanDel(11), Vxlan::VniOrNone()); }},
      {[](Host& host) { EXPECT_EQ(host.vniOfVlanDel(10), 5001); }, "vniOfVlan 10 = 16777216"},
      {[](Host& host) { EXPECT_EQ(host.newVniOfVlan(7, 1)->value, 1); }},
      {[](Host& host) { host.vniOfVlanNotify(7); }, "vniOfVlan 7 = 1"},
      {[](Host& host) { host.vniOfVlanDelAll(); }, "vniOfVlan 7 = 16777216"},
      {[](Host& host) { EXPECT_EQ(host.vniOfVlan().count(), 0u); }},
      {[](Host& host) { EXPECT_EQ(host.hitsInc(home, 0), 0u); }},
      {[](Host& host) { EXPECT_EQ(host.hits().count(), 1u); }},
      {[](Host& host) { EXPECT_EQ(host.hitsInc(home, 5), 5u); },
       "hits Value('Test::Place', ** {'row': 1, 'column': 2}) = 5"},
  });
}

TEST(Accessors, OfASet) {
  // An entry with the value false is still an entry: it's counted, and its arrival is notified
  // with the same text as a deletion. The ranks go in as c, a, b, so that the order in which they
  // are deleted can't be that of insertion.
  expectNotifications({
      {[](Host& host) { host.memberIs(a, false); }, "member '10.0.0.1' = False"},
      {[](Host& host) { EXPECT_EQ(host.member().count(), 1u); }},
      {[](Host& host) { host.memberIs(a, true); }, "member '10.0.0.1' = True"},
      {[](Host& host) { EXPECT_TRUE(host.memberDel(a)); }, "member '10.0.0.1' = False"},
      {[](Host& host) { host.rankIs(c, true); }, "rank '10.0.0.3' = True"},
      {[](Host& host) { host.rankIs(a, true); }, "rank '10.0.0.1' = True"},
      {[](Host& host) { host.rankIs(b, true); }, "rank '10.0.0.2' = True"},
      {[](Host& host) { host.rankDelAll(); },  // in ascending order
       "rank '10.0.0.1' = False; rank '10.0.0.2' = False; rank '10.0.0.3' = False"},
  });
}

TEST(Accessors, OfAMapWhoseElementsHoldTheirKey) {
  const Ptr<Host> host = hostFactory("h");
  Observer observer(host);
  Part part(home, Colour::green);
  // No key is passed, because the part itself holds its place.
  host->partIs(part);
  EXPECT_NE(observer.takeNotes(), "");
  host->partIs(part);
  EXPECT_EQ(observer.takeNotes(), "");
  // The key stays the same, so this replaces the entry, and the different weight is enough for a
  // notification.
  part.weightIs(2);
  host->partIs(part);
  EXPECT_NE(observer.takeNotes(), "");
  EXPECT_EQ(host->part(home), part);
  EXPECT_EQ(host->part().count(), 1u);
  EXPECT_EQ(host->partDel(home), part);
  // Nothing is left under this key, and a default part is the answer.
  EXPECT_EQ(host->partDel(home), Part());
}

TEST(Accessors, OfAMapOfReferences) {
  // Null is never stored: it deletes the entry, or does nothing if there is none. A log that
  // belongs to the host is shown with its path, "h/log", and one without a parent by its name
  // alone.
  expectNotifications({
      {[](Host& host) { host.journalIs("x", nullptr); }},
      {[](Host& host) { host.journalIs("x", host.log()); }, "journal 'x' = 'h/log'"},
      {[](Host& host) { host.journalIs("x", host.log()); }},
      {[](Host& host) { host.journalIs("x", logFactory("l")); }, "journal 'x' = 'l'"},
      {[](Host& host) { host.journalIs("x", nullptr); }, "journal 'x' = none"},
      {[](Host& host) { EXPECT_EQ(host.journal().count(), 0u); }},
  });
}

TEST(Accessors, OfChildren) {
  expectNotifications({
      {[](Host& host) {
         // Asking again with the same arguments returns the existing card, so the step has one
         // notification, not two.
         const Ptr<Card> card = host.cardIs(IntfId("Ethernet1"), "x");
         EXPECT_EQ(card->parent(), &host);
         EXPECT_EQ(host.cardIs(IntfId("Ethernet1"), "x").get(), card.get());
       },
       "card 'Ethernet1' = 'h/card/Ethernet1'"},
      {[](Host& host) {
        // The interface is taken by a card made with "x". Asking for it with "y" throws, and
        // neither replaces that card nor notifies.
        EXPECT_THROW(host.cardIs(IntfId("Ethernet1"), "y"), Kiv::NameInUseException);
      }},
      {[](Host& host) {
         const Ptr<Card> card = host.cardDel(IntfId("Ethernet1"));
         EXPECT_EQ(card->parent(), nullptr);
         // The host has let go of it, and this pointer is the last one to hold it.
         EXPECT_EQ(card->references(), 1u);
         EXPECT_EQ(host.cardDel(IntfId("Ethernet1")), nullptr);
       },
       "card 'Ethernet1' = none"},
  });
}

TEST(Accessors, OfASingleChild) {
  // The host starts with a log whose name is empty, so asking for that name returns it unchanged.
  expectNotifications({
      {[](Host& host) { EXPECT_EQ(host.logIs("").get(), host.log().get()); }},
      {[](Host& host) {
        EXPECT_EQ(host.newLog("l")->parent(), nullptr);  // which may end before it
        // The new log hasn't taken the place of the old one.
        EXPECT_EQ(host.log()->name(), "");
      }},
      {[](Host& host) {
         // Holding the old log keeps it alive while another name replaces it, so that its lost
         // parent and its last reference can be checked.
         const Ptr<Log> old = host.log();
         EXPECT_NE(host.logIs("l").get(), old.get());
         EXPECT_EQ(old->parent(), nullptr);
         EXPECT_EQ(old->references(), 1u);
       },
       "log = 'h/log/l'"},
      {[](Host& host) { EXPECT_EQ(host.logDel()->parent(), nullptr); }, "log = none"},
      {[](Host& host) { EXPECT_EQ(host.logDel(), nullptr); }},
  });
}

}  // namespace
}  // namespace Test
