/*
 * Writes records of the attribute log by hand and checks what the receiving end makes of them:
 * whether it applies them, passes them over, refuses them with a report or ends the connection.
 * Many tests play the owner towards a Mounting; those called ReceivedByOwner play the mounting
 * process towards an OfferedRoots. Entity 0 stands for the connection itself and `top` for the
 * root; children made by the owner have even identifiers, those of the mounting end odd ones. A
 * negative attribute number means deletion. The tests look at the tree and the collected reports
 * after sending.
 */
#include <gmock/gmock.h>
#include <malloc.h>

#include "Test/Rack.h"
#include "byHand.h"

// What a peer may send, right or wrong: the test writes the records of an owner itself.
namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::dump;
using Kiv::String;
using testing::HasSubstr;
using testing::Not;
struct Received : testing::Test, Mounting {};

// A record that must be refused; `error` is a part of the report it has to cause.
struct Refused {
  const char* what;
  AttributeId attribute;
  Write payload;
  const char* error;
};

// A payload function that writes nothing makes an empty record. INT32_MIN is a case of its own,
// since it has no positive counterpart to which a deletion's number could be negated.
const Refused refused[] = {
    {"an unknown attribute", 999, [](auto&) {}, "Test::Host has no records of attribute 999"},
    {"one that doesn't travel", 130, [](auto&) {}, "no records of attribute 130"},
    {"the deletion of a single value", -changes, [](auto&) {}, "no records of attribute -259"},
    {"the least attribute", INT32_MIN, [](auto&) {}, "no records of attribute -2147483648"},
    {"no value", changes, [](auto&) {}, "a: changes: expected 8 bytes, found 0"},
    {"a part of a value", changes, [](auto& to) { to << 1u; }, "expected 8 bytes, found 4"},
    {"more than a value", changes, [](auto& to) { to << std::uint64_t{1} << true; },
     "found 1 bytes"},
    {"a key outside its range", vniOfVlan, [](auto& to) { to << std::uint16_t{4095} << 5u; },
     "VlanId::value < 1 or > 4094 not allowed"},
    {"a value outside its range", vniOfVlan, [](auto& to) { to << std::uint16_t{9} << 16777217u; },
     "VniOrNone::value < 0 or > 16777216 not allowed"},
    {"a deletion with a value", -vniOfVlan, [](auto& to) { to << std::uint16_t{5} << 5u; },
     "found 4 bytes"},
    {"a child without an identifier", card, [](auto& to) { to << IntfId("Et1") << "x"; },
     "8 bytes"},
    {"a child with the parent's identifier", card,
     [](auto& to) { to << IntfId("Ethernet9") << "x" << top; }, "identifier 2 isn't free"},
    {"a child with an identifier of this side", card,
     [](auto& to) { to << IntfId("Ethernet9") << "x" << EntityId{7}; }, "identifier 7 isn't free"},
    {"a child with no interface's name", card,
     [](auto& to) { to << ~std::uint64_t{0} << "x" << EntityId{8}; },
     "no interface name packs to the identifier"},
    {"a transaction of a single value's deletion", Kiv::NboAttrLog::transaction,
     [](auto& to) { to << -changes << std::uint8_t{0}; }, "no records of attribute -259"},
    {"a further piece of no text", title,
     [](auto& to) { to << (1000u | Kiv::NboAttrLog::furtherPiece) << 'x'; },
     "a text that hasn't begun"},
    {"a text longer than it says", title, [](auto& to) { to << 1u << std::uint16_t{0}; },
     "beyond its end"},
    {"an envelope without a head", Kiv::NboAttrLog::envelope,
     [](auto& to) { to << std::uint32_t{0}; }, "head of 0 bytes in a record of 4"},
    {"an envelope's head longer than the record", Kiv::NboAttrLog::envelope,
     [](auto& to) { to << std::uint16_t{9} << std::uint16_t{0} << card; },
     "9 bytes in a record of 8"},
    {"an envelope without a child's attribute", Kiv::NboAttrLog::envelope,
     [](auto& to) { to << std::uint16_t{8} << std::uint16_t{0} << changes << 0u; },
     "no records of attribute 144"},
    {"an envelope whose identifier lies in its key", Kiv::NboAttrLog::envelope,
     [](auto& to) {
       // The head takes 8 bytes, 4 more follow, and the key fills the bytes from 12 to 19, so an
       // identifier can't start at 9.
       to << std::uint16_t{8} << std::uint16_t{9} << card << 0u << IntfId("Ethernet9") << "x"
          << EntityId{8};
     },
     "before the end of the key"},
    {"an envelope whose identifier lies behind it", Kiv::NboAttrLog::envelope,
     [](auto& to) {
       // Here the identifier really starts at 25: 12 bytes for the head and the number, 8 for the
       // key, 5 for the text. The record ends after 29 bytes, so 30 points past it.
       to << std::uint16_t{8} << std::uint16_t{30} << card << 0u << IntfId("Ethernet9") << "x"
          << EntityId{8};
     },
     "behind the record"},
};

// Each row gets a Mounting of its own. The entry 5 is put in first so that the row that deletes
// key 5 has something it could wrongly remove, and the last record shows that the connection goes
// on after a refusal.
TEST(ReceivedBadRecord, changesNothing) {
  for (const Refused& each : refused) {
    SCOPED_TRACE(each.what);
    Mounting mounting;
    mounting.record(vniOfVlan, [](auto& to) { to << std::uint16_t{5} << 500u; });
    const String before = dump(*mounting.host);
    mounting.record(each.attribute, each.payload);
    EXPECT_THAT(mounting.reports.text, HasSubstr(": a record was refused: a: "));
    EXPECT_THAT(mounting.reports.text, HasSubstr(each.error));
    EXPECT_EQ(dump(*mounting.host), before);
    mounting.record(changes, [&](auto& to) { to << std::uint64_t{1}; });
    EXPECT_EQ(mounting.host->changes(), 1u);
  }
}

// A peer that sends nonsense without end doesn't fill the trace.
TEST_F(Received, manyErrorsAreCounted) {
  // Five of the 50 are reported in full. The other 45 appear later as a number, which is why the
  // test waits for that line.
  for (int i = 0; i < 50; ++i) record(changes, [](auto&) {});
  EXPECT_EQ(std::ranges::count(reports.text, '\n'), 5);
  EXPECT_THAT(reports.text, HasSubstr("a record was refused: a: changes: expected 8 bytes"));
  EXPECT_TRUE(becomes(loop, [&] {
    return reports.text.find("errors that were left out: 45") != std::string::npos;
  }));
}

// Silently, if the entity has just gone here.
TEST_F(Received, aRecordOfAnUnknownEntityIsPassedOver) {
  // 1000 was never announced, so this is reported. Entity 6 below was created and deleted, and its
  // late voltage is dropped without a word.
  record(1000, changes, [](auto& to) { to << std::uint64_t{1}; });
  EXPECT_THAT(std::exchange(reports.text, ""),
              HasSubstr("there is no entity 1000 for a record of attribute 259"));
  record(card, [](auto& to) { to << IntfId("Ethernet1") << "x" << EntityId{6}; });
  record(-card, [](auto& to) { to << IntfId("Ethernet1"); });
  record(6, voltage, [](auto& to) { to << std::uint16_t{1}; });
  EXPECT_EQ(reports.text, "");
  record(changes, [](auto& to) { to << std::uint64_t{2}; });
  EXPECT_EQ(host->changes(), 2u);
}

// So are those of what it holds, and of a child that this end has replaced by its own meanwhile.
TEST(ReceivedChild, isPassedOverIfItIsOld) {
  // The local card is made before the owner's arrives, so it stays. The owner's card 4 is passed
  // over, and with it the log 6 that it holds and a line of that log, although neither identifier
  // stands for anything here.
  Mounting mounting(createHost, 3, writable);
  const Ptr<Card> newer = mounting.host->cardIs(IntfId("Ethernet1"), "new");
  mounting.record(card, [](auto& to) { to << IntfId("Ethernet1") << "old" << EntityId{4}; });
  mounting.record(4, itsLog, [](auto& to) { to << "x" << EntityId{6}; });
  mounting.record(6, 258, [](auto& to) { to << 1u << "line"; });
  EXPECT_EQ(mounting.host->card(IntfId("Ethernet1")), newer);
  EXPECT_EQ(mounting.reports.text, "");
}

// The owner hears late of the first deletion here, which then hits the child that it has by now.
TEST(ReceivedChild, isTakenInPlaceOfOneThatBothEndsHaveDeleted) {
  Mounting mounting(createHost, 3, writable);
  const auto announced = [&](EntityId id) {
    mounting.record(itsLog, [=](auto& to) { to << "x" << id; });
  };
  const auto gone = [&](EntityId id) { mounting.record(-itsLog, [=](auto& to) { to << id; }); };
  mounting.host->logDel();  // the constructor's
  gone(0);                  // the owner lists that it has none
  announced(4);
  mounting.host->logDel();
  gone(0);  // the answer to the first deletion
  announced(6);
  // A deletion names the child it means: this one says 4, and as 6 has taken its place by now, the
  // log stays.
  gone(4);  // the answer to the second one
  EXPECT_TRUE(mounting.host->log());
}

// "What has become of my change?" has an answer for who asks.
TEST(ReceivedOldRecord, isTracedAtLevel2) {
  Mounting mounting(createHost, 3, writable);
  Host& host = *mounting.host;
  const IntfId slot("Ethernet1");
  const auto expectTraced = [&](const char* about, EntityId entity, AttributeId attribute,
                                const Write& payload) {
    // The bits stand for levels: 0b101 turns on 0 and 2, for this one record. Emptying the text
    // afterwards keeps an expectation from being met by the trace of an earlier record.
    Kiv::traceLevelsIs("AttributeLog", 0b101);
    mounting.record(entity, attribute, payload);
    Kiv::traceLevelsIs("AttributeLog", 0b001);
    EXPECT_THAT(std::exchange(mounting.reports.text, ""),
                HasSubstr(std::string(": a record was passed over: ") + about));
  };
  // The owner hasn't answered these changes yet, so what it sends for the same attributes counts
  // as older.
  host.changesIs(1);
  host.vniOfVlanIs(5, 500);
  host.cardIs(slot, "x");
  expectTraced("a: changes: what is here is newer", top, changes,
               [](auto& to) { to << std::uint64_t{2}; });
  expectTraced("a: vniOfVlan: 5: what is here is newer", top, vniOfVlan,
               [](auto& to) { to << std::uint16_t{5} << 7u; });
  expectTraced("a: card: 'Ethernet1': what is here is newer", top, card,
               [=](auto& to) { to << slot << "x" << EntityId{4}; });
  // Relies on the card record before it: that was passed over, which is what makes entity 4 one
  // that has gone.
  expectTraced("entity 4 has gone here: attribute 386", 4, voltage,
               [](auto& to) { to << std::uint16_t{2}; });
  expectTraced("a: card: 'Ethernet1': another child is here", top, -card,
               [=](auto& to) { to << slot << EntityId{4}; });
  EXPECT_EQ(host.changes(), 1u);
}

// What the owner has in it comes later, also of one that is made while the owner answers.
TEST(ReceivedChild, holdsTheTreeUpIfBothEndsHaveMadeIt) {
  Mounting mounting(createHost, 3, writable);
  const auto isInStep = [&] {
    mounting.record(0, 3, [](auto& to) { to << 0u; });
    return mounting.root.state == State::inStep;
  };
  // slot[8] is the digit behind "Ethernet", so the children get the identifiers 4 and 6. The first
  // record 3 follows Ethernet4, the second follows Ethernet6, and both leave the tree out of step.
  // The third has no new child before it and puts the tree in step.
  for (const char* slot : {"Ethernet4", "Ethernet6"}) {
    mounting.host->cardIs(IntfId(slot), "x");
    mounting.record(card, [=](auto& to) { to << IntfId(slot) << "x" << EntityId(slot[8] - '0'); });
    EXPECT_FALSE(isInStep());
  }
  EXPECT_TRUE(isInStep());
}

// The abort deletes nothing, so 3 entries remain, but what was marked at the beginning stays
// marked: the end removes 1 and 3 and keeps 2, sent before the abort, and 4, sent after it.
TEST_F(Received, resynchronisationDeletesWhatIsntSentAgain) {
  using Kiv::NboAttrLog::Transaction;
  const auto entry = [&](std::uint16_t vlan) {
    record(vniOfVlan, [=](auto& to) { to << vlan << 7u; });
  };
  for (const std::uint16_t vlan : {1, 2, 3}) entry(vlan);
  transaction(vniOfVlan, Transaction::begin);
  entry(2);
  transaction(vniOfVlan, Transaction::abort);
  EXPECT_EQ(host->vniOfVlan().count(), 3u);
  entry(4);
  transaction(vniOfVlan, Transaction::end);
  EXPECT_EQ(host->vniOfVlan().count(), 2u);
  EXPECT_EQ(host->vniOfVlan(2), Vxlan::VniOrNone(7));
  // The mode names no collection, unlike the markers above, yet has the same effect: between 2 and
  // 0 just the entry 4 is sent again, so 2 goes.
  record(Kiv::NboAttrLog::syncMode, [](auto& to) { to << 2u; });
  entry(4);
  record(Kiv::NboAttrLog::syncMode, [](auto& to) { to << 0u; });
  EXPECT_EQ(host->vniOfVlan().count(), 1u);
}

// The observer throws whenever an entry changes, thus also at the end, when 1 and 3 are deleted.
// Its error at the first deletion must not save the other entry, and the report has to blame the
// observer, not the record.
TEST_F(Received, anObserversErrorCostsNoEntry) {
  struct Observer : Host::Notifiee {
    using Notifiee::onVniOfVlan;
    void onVniOfVlan(Bridging::VlanId) override { throw std::runtime_error("observer"); }
  };
  using Kiv::NboAttrLog::Transaction;
  const auto observer = observe<Observer>(host);
  const auto entry = [&](std::uint16_t vlan, unsigned vni) {
    record(vniOfVlan, [=](auto& to) { to << vlan << vni; });
  };
  for (const std::uint16_t vlan : {1, 2, 3}) entry(vlan, 7);
  transaction(vniOfVlan, Transaction::begin);
  entry(2, 8);
  transaction(vniOfVlan, Transaction::end);
  EXPECT_EQ(host->vniOfVlan().count(), 1u);
  EXPECT_EQ(host->vniOfVlan(2), Vxlan::VniOrNone(8));
  EXPECT_THAT(reports.text, HasSubstr("an observer raised an error: a: vniOfVlan: observer"));
  EXPECT_THAT(reports.text, Not(HasSubstr("refused")));
}

// Nor the child that takes the place of an old one.
TEST_F(Received, anObserversErrorCostsNoChild) {
  struct Observer : Host::Notifiee {
    using Notifiee::onCard;
    void onCard(IntfId) override { throw std::runtime_error("observer"); }
  };
  const auto child = [&](const char* model, EntityId id) {
    record(card, [=](auto& to) { to << IntfId("Ethernet1") << model << id; });
  };
  child("old", 4);
  const auto observer = observe<Observer>(host);
  // Replacing the card may call the observer before the new one is in place, and its error must
  // not lose that one. The voltage sent to 6 below shows that the identifier has been taken over
  // too.
  child("new", 6);
  ASSERT_TRUE(host->card(IntfId("Ethernet1")));
  EXPECT_EQ(host->card(IntfId("Ethernet1"))->model(), "new");
  record(6, voltage, [](auto& to) { to << std::uint16_t{5}; });
  EXPECT_EQ(host->card(IntfId("Ethernet1"))->voltage(), 5);
  EXPECT_THAT(reports.text, Not(HasSubstr("refused")));
}

// The rest of what the peer hasn't sent again goes with it.
TEST_F(Received, anObserverMayLetAnEntityGoThatIsResynchronised) {
  struct Observer : Card::Notifiee {
    using Notifiee::onLoad;
    // Deletes the card from within the removal of one load, while the other is still to be
    // removed.
    void onLoad(Bridging::VlanId) override { host->cardDel(notifier()->slot()); }
    Host* host;
  };
  for (const AttributeId marker : {Kiv::NboAttrLog::transaction, Kiv::NboAttrLog::syncMode}) {
    Mounting mounting(createHost, 3, writable);
    // One call serves both markers: the transaction takes `type`, the synchronisation mode takes
    // `mode`. So (0, 2) begins a resynchronisation and (2, 0) ends it in either case.
    const auto resynchronise = [&](std::uint8_t type, std::uint32_t mode) {
      mounting.record(4, marker, [&](auto& to) {
        marker == Kiv::NboAttrLog::syncMode ? to << mode : to << load << type;
      });
    };
    mounting.record(card, [](auto& to) { to << IntfId("Ethernet1") << "x" << EntityId{4}; });
    for (const std::uint16_t vlan : {1, 2})
      mounting.record(4, load, [&](auto& to) { to << vlan << 0.5; });
    resynchronise(0, 2);
    // Attached after the loads have arrived, or their arrival would already delete the card.
    const auto observer = observe<Observer>(mounting.host->card(IntfId("Ethernet1")));
    observer->host = mounting.host.get();
    resynchronise(2, 0);
    EXPECT_EQ(mounting.host->card().count(), 0u);
    EXPECT_EQ(mounting.reports.text, "");
  }
}

// The arguments decide, not the identifier: the same model under 6 keeps the object, while another
// model under 8 makes a new card, to which the records of 8 then go.
TEST_F(Received, aChildWithOtherArgumentsReplacesTheOldOne) {
  const auto child = [&](const char* model, EntityId id) {
    record(card, [=](auto& to) { to << IntfId("Ethernet1") << model << id; });
  };
  child("old", 4);
  const Ptr<Card> old = host->card(IntfId("Ethernet1"));
  child("old", 6);
  EXPECT_EQ(host->card(IntfId("Ethernet1")), old);
  child("new", 8);
  EXPECT_EQ(host->card(IntfId("Ethernet1"))->model(), "new");
  record(8, voltage, [](auto& to) { to << std::uint16_t{5}; });
  EXPECT_EQ(reports.text, "");
}

// idOffset is counted from the start of the payload. Head 14, number 4, interface name 8, text 5
// and gap 3 add up to 34, where the identifier then lies; 0 means that it follows the arguments
// directly.
TEST_F(Received, anEnvelopeHoldsAChild) {
  const auto envelope = [&](std::uint16_t idOffset, EntityId id, const char* gap) {
    record(Kiv::NboAttrLog::envelope, [=](auto& to) {
      to << std::uint16_t{14} << idOffset << changes << card << std::uint16_t{0} << 0u
         << IntfId("Ethernet1") << "x";
      to->write(gap, std::strlen(gap));
      to << id;
    });
  };
  envelope(0, 4, "");
  // The same arguments again, so the card stays and takes the records of 6 from now on.
  envelope(34, 6, "gap");
  record(6, voltage, [](auto& to) { to << std::uint16_t{5}; });
  EXPECT_EQ(reports.text, "");
  EXPECT_EQ(host->card(IntfId("Ethernet1"))->voltage(), 5);
  record(-Kiv::NboAttrLog::envelope, [](auto& to) {
    to << std::uint16_t{8} << std::uint16_t{0} << -card << IntfId("Ethernet1");
  });
  EXPECT_EQ(host->card().count(), 0u);
}

// One that arrives before its entity is empty until that does, unless something newer takes its
// place.
TEST_F(Received, aReferenceWaitsForItsEntity) {
  const auto child = [&](const char* slot, EntityId id) {
    record(card, [=](auto& to) { to << IntfId(slot) << "x" << id; });
    return host->card(IntfId(slot));
  };
  const auto refer = [&](EntityId from, EntityId referred) {
    record(from, neighbour, [=](auto& to) { to << referred; });
  };
  const Ptr<Card> first = child("Ethernet1", 4), second = child("Ethernet2", 6);
  refer(4, 8);
  refer(6, 8);
  // The empty reference takes the place of the one that waits, so the arrival of 8 fills in the
  // neighbour of 4 but not that of 6.
  refer(6, 0);
  EXPECT_FALSE(first->neighbour());
  const Ptr<Card> referred = child("Ethernet3", 8);
  EXPECT_EQ(first->neighbour(), Ptr<const Device>(referred));
  EXPECT_FALSE(second->neighbour());
  EXPECT_EQ(reports.text, "");
  // The root is no Device. A reference of the wrong type is reported, and the neighbour stays as
  // it was.
  refer(4, top);
  EXPECT_THAT(reports.text, HasSubstr("Entity is the wrong type"));
  EXPECT_EQ(first->neighbour(), Ptr<const Device>(referred));
}

TEST_F(Received, anObserversErrorCostsNoReference) {
  struct Observer : Host::Notifiee {
    using Notifiee::onJournal;
    void onJournal(String) override { throw std::runtime_error("observer"); }
    void onLog() override { throw std::runtime_error("observer"); }
  };
  // Both entries wait for entity 8. When that arrives as the log, the observer may throw for the
  // log and for an entry that is filled in, and still neither entry may be lost.
  for (const char* key : {"a", "b"}) record(journal, [&](auto& to) { to << key << EntityId{8}; });
  const auto observer = observe<Observer>(host);
  record(itsLog, [](auto& to) { to << "x" << EntityId{8}; });
  EXPECT_EQ(host->journal().count(), 2u);
}

// An observer may run the loop. What arrives meanwhile is applied once its record is done.
TEST_F(Received, recordsAreAppliedOneByOne) {
  struct Observer : Host::Notifiee {
    void onChanges() override {
      if (notifier()->changes() == 1)
        test->record(changes, [](auto& to) { to << std::uint64_t{2}; });
      // Read after the nested record() has returned. If the record with 2 were applied within that
      // call, the outer call would see 2 as well, and `seen` would hold 2 twice instead of 1 and
      // 2.
      seen.push_back(notifier()->changes());
    }
    std::vector<std::uint64_t> seen;
    Mounting* test;
  };
  const auto observer = observe<Observer>(host);
  observer->test = this;
  record(changes, [](auto& to) { to << std::uint64_t{1}; });
  EXPECT_THAT(observer->seen, testing::ElementsAre(1, 2));
}

// Among other records, those of other texts too. What takes its place drops it, and a piece that
// doesn't fit changes nothing.
TEST_F(Received, aLongTextComesInPieces) {
  constexpr AttributeId line = 258;  // of a Log
  record(itsLog, [](auto& to) { to << "x" << EntityId{4}; });
  // `left` is the length still to come, this piece included: for key 1 it runs 6, 4, 2 and for key
  // 2 it runs 4, 2. The piece that begins a text goes without the flag.
  const auto piece = [&](std::uint32_t key, std::uint32_t left, const char* text) {
    record(4, line, [=](auto& to) {
      to << key << left;
      to->write(text, std::strlen(text));
    });
  };
  const auto further = Kiv::NboAttrLog::furtherPiece;
  piece(1, 6, "ab");
  piece(2, 4, "AB");
  piece(1, 4 | further, "cd");
  // A whole text in one record, which is complete while the other two are not, so the count is 1.
  piece(3, 1, "x");
  EXPECT_EQ(host->log()->line().count(), 1u);
  piece(2, 2 | further, "CD");
  EXPECT_EQ(reports.text, "");
  // Two characters are left for key 1, not three, so this piece is refused and what has come so
  // far is kept.
  piece(1, 3 | further, "e");
  EXPECT_THAT(reports.text, HasSubstr("a text that hasn't begun"));
  piece(1, 2 | further, "ef");
  EXPECT_EQ(host->log()->line(1), "abcdef");
  EXPECT_EQ(host->log()->line(2), "ABCD");
  reports.text.clear();
  // "ij" begins and ends a new text, which drops the unfinished "gh". The piece "kl" would have
  // fitted that one and now has nothing to continue.
  piece(1, 4, "gh");
  piece(1, 2, "ij");
  piece(1, 2 | further, "kl");
  EXPECT_THAT(reports.text, HasSubstr("a text that hasn't begun"));
  EXPECT_EQ(host->log()->line(1), "ij");
}

// A damaged length or sequence ends the connection, at the latest with the next record. Whatever
// else is damaged, the next record applies.
TEST(ReceivedHeader, isCheckedInEveryByte) {
  for (std::size_t byte = 0; byte < Kiv::NboAttrLog::MsgHeader::size; ++byte)
    for (const char damage : {1, 0x40, -1}) {
      SCOPED_TRACE("byte " + std::to_string(byte));
      Mounting mounting;
      for (const char* text : {"xy", "z"})
        write(mounting.out, top, title, [&](auto& to) { to << text; });
      std::string bytes = unsent(mounting.out);
      // Both records are in the buffer, and just the first is damaged. XOR with a value other than
      // zero changes the byte for certain, whatever it was.
      bytes[byte] ^= damage;
      mounting.sockets.send(bytes);
      settle(mounting.loop);
      // Bytes 0 to 3 and those from 14 on divide the stream into records and number them. Damage
      // in between can cost the first record but not the second, whose "z" arrives.
      if (const bool isFraming = byte < 4 || byte >= 14; !isFraming) {
        EXPECT_EQ(mounting.host->title(), "z");
        continue;
      }
      ::shutdown(mounting.sockets.ends[0], SHUT_WR);  // a greater length waits for its bytes
      settle(mounting.loop);
      EXPECT_EQ(mounting.root.state, State::absent);
      EXPECT_EQ(mounting.host->title(), "");
    }
}

struct Creation {
  const char* what;
  Write payload;
  const char* error;
};

// The number says which requested tree the creation is for; number 1 was requested by nobody. The
// constructor's arguments come last in the list, behind the names of types.
const Creation refusedCreations[] = {
    {"a tree that wasn't asked for", creation(1, {"Test::Host", "", "a"}),
     "no tree was asked for as number 1"},
    {"an unknown type", creation(0, {"Test::Hose", "", "a"}),
     "the type 'Test::Hose' is unknown here"},
    {"a type that isn't created", creation(0, {"Test::Device", ""}),
     "the type 'Test::Device' is unknown here"},
    {"another base", creation(0, {"Test::Host", "Test::Device", ""}),
     "another version of 'Test::Host'"},
    {"an argument too few", creation(0, {"Test::Host", ""}), "expected 4"},
    {"an argument too many", creation(0, {"Test::Host", "", "a", "b"}),
     "more arguments than the constructor takes"},
};

TEST(ReceivedCreation, isRefusedUnlessThisProcessKnowsIt) {
  for (const Creation& each : refusedCreations) {
    SCOPED_TRACE(each.what);
    Mounting mounting(each.payload);
    EXPECT_THAT(mounting.reports.text, HasSubstr(each.error));
    EXPECT_FALSE(mounting.root.entity);
    // A refusal doesn't use up the request: the right creation, sent afterwards on the same
    // connection, is accepted.
    mounting.record(1, Kiv::NboAttrLog::creation, createHost);
    EXPECT_TRUE(mounting.root.entity);
  }
}

// With all that follows.
TEST(ReceivedHello, isRefusedFromAnotherVersion) {
  const Reports reports;
  Pelto::EventLoop loop;
  SocketPair sockets;
  MountedRoots mounted(loop, sockets.ends[1]);
  const auto& root = mounted.mount("a", readOnly);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  // This process speaks version 3. The creation behind the hello is valid by itself, so the empty
  // root shows that nothing after the hello is applied.
  write(out, 0, 1, [](auto& to) { to << 1u; });
  write(out, 1, Kiv::NboAttrLog::creation, createHost);
  sockets.send(unsent(out));
  settle(loop);
  EXPECT_THAT(reports.text, HasSubstr("version 1 of the attribute log, this one 3"));
  EXPECT_EQ(root.state, State::absent);
  EXPECT_FALSE(root.entity);
}

/// The answer of an owner to the records of a process that mounts from it.
std::string answer(OfferedRoots& offered, Pelto::EventLoop& loop, const Write& records) {
  SocketPair sockets;
  offered.connectionIs(sockets.ends[1]);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  records(out);
  sockets.send(unsent(out));
  settle(loop);
  // Read before closing. The loop then runs once more so that the owner sees the connection end
  // before the caller goes on.
  const std::string stream = sockets.received();
  sockets.close();
  settle(loop);
  return stream;
}

TEST(ReceivedByOwner, aReadOnlyMountChangesNothing) {
  Reports reports;
  Pelto::EventLoop loop;
  OfferedRoots offered(loop);
  const Ptr<Host> host = hostFactory("a");
  offered.rootIs("a", host);
  answer(offered, loop, [](auto& out) {
    // The false asks for a mount that doesn't write, so the change that follows has to be refused.
    write(out, 0, 2, [](auto& to) { to << 0u << "a" << false; });
    write(out, top, changes, [](auto& to) { to << std::uint64_t{5}; });
  });
  EXPECT_THAT(reports.text, HasSubstr("write-update from readonly proxy: a peerName: process "));
  EXPECT_EQ(host->changes(), 0u);
}

/// A process that mounts a tree writable, by hand.
struct WritingPeer {
  WritingPeer() {
    offered.rootIs("a", host, writable);
    offered.connectionIs(sockets.ends[1]);
    // The version first, then the request. Its true makes the mount writable, so that records for
    // `top` are taken from here on.
    record(0, 1, [](auto& to) { to << 3u; });
    record(0, 2, [](auto& to) { to << 0u << "a" << true; });
  }
  void record(EntityId entity, AttributeId attribute, const Write& payload) {
    write(out, entity, attribute, payload);
    sockets.send(unsent(out));
    settle(loop);
  }

  Reports reports;
  Pelto::EventLoop loop;
  OfferedRoots offered{loop};
  const Ptr<Host> host = hostFactory("a");
  SocketPair sockets;
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
};

// It makes a child and hangs. Not every key that changes there meanwhile is remembered.
TEST(ReceivedByOwner, aChildOfAStoppedPeerCostsLittle) {
  WritingPeer peer;
  // The loop doesn't run again after this, so nothing is sent while the lines come and go. Two
  // million keys within a million bytes leave half a byte for each, too little to remember them.
  peer.record(top, itsLog, [](auto& to) { to << "x" << EntityId{3}; });
  const std::size_t before = ::mallinfo2().uordblks;  // always 0 with a sanitizer
  for (std::uint32_t line = 1; line <= 2'000'000; ++line) {
    peer.host->log()->lineIs(line, "x");
    peer.host->log()->lineDel(line);
  }
  EXPECT_LT(::mallinfo2().uordblks, before + 1'000'000);
}

// It says again and again that a child has gone, which has a long name, and reads none of the
// answers.
TEST(ReceivedByOwner, aPeerThatReadsNothingIsLeft) {
  const Reports reports;
  Pelto::EventLoop loop;
  OfferedRoots offered(loop);
  offered.rootIs("rack", rackFactory("rack"), writable);
  SocketPair sockets;
  offered.connectionIs(sockets.ends[1]);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  write(out, 0, 1, [](auto& to) { to << 3u; });
  write(out, 0, 2, [](auto& to) { to << 0u << "rack" << true; });
  const Kiv::String name(std::string(100'000, 'x'));
  // The bound ends the test even if no report comes, after 2'000 names of 100'000 characters; the
  // report ends it earlier.
  for (int times = 0; times < 2'000 && reports.text.empty(); ++times) {
    write(out, top, -259, [&](auto& to) { to << name << EntityId{0}; });
    sockets.send(unsent(out));
    settle(loop);
  }
  EXPECT_THAT(reports.text, HasSubstr("it asks and doesn't read the answers"));
}

// Else it would take that for the answer to a question that is still on its way.
TEST(ReceivedByOwner, aPeerIsOnlyToldToBeInStepIfItAsks) {
  WritingPeer peer;
  // Writes the same record into a buffer of its own to learn its first 14 bytes, and looks for
  // those in what has arrived. Reading empties the socket, so each call judges what came since the
  // one before.
  const auto isTold = [&] {
    const Ptr<Out> out = Ptr<Out>::adopt(new Out);
    write(out, 0, 3, [](auto& to) { to << 0u; });
    const std::string header = unsent(out).substr(0, 14);  // all but the record's number
    return peer.sockets.received().find(header) != std::string::npos;
  };
  // The request for the tree counts as asking.
  EXPECT_TRUE(isTold());
  peer.host->logIs("x");
  peer.record(top, itsLog, [](auto& to) { to << "x" << EntityId{3}; });
  // An answer about the lines of the log asks for nothing, so the owner says nothing until the
  // record 3 below.
  peer.record(3, Kiv::NboAttrLog::transaction, [](auto& to) {
    to << AttributeId{258} << static_cast<std::uint8_t>(Kiv::NboAttrLog::Transaction::answer);
  });
  EXPECT_FALSE(isTold());
  peer.record(0, 3, [](auto& to) { to << 0u; });
  EXPECT_TRUE(isTold());
}

TEST(ReceivedByOwner, aQuestionIsRefused) {
  WritingPeer peer;
  // The same marker is meant for the other direction; from a mounting process it is reported.
  peer.record(top, Kiv::NboAttrLog::transaction, [](auto& to) {
    to << vniOfVlan << static_cast<std::uint8_t>(Kiv::NboAttrLog::Transaction::question);
  });
  EXPECT_THAT(peer.reports.text, HasSubstr("only the owner asks for a collection"));
}

// Keys that come and go while a peer doesn't read cost neither memory nor, later, time.
TEST(ReceivedByOwner, aStoppedPeerGetsOnlyWhatIsLeft) {
  Pelto::EventLoop loop;
  OfferedRoots offered(loop);
  const Ptr<Host> host = hostFactory("a");
  offered.rootIs("a", host);
  SocketPair sockets;
  offered.connectionIs(sockets.ends[1]);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  write(out, 0, 2, [](auto& to) { to << 0u << "a" << false; });
  sockets.send(unsent(out));
  settle(loop);
  for (std::uint32_t address = 0; address < 100'000; ++address) {
    host->memberIs(Corvel::IpAddr(address), true);
    host->memberDel(Corvel::IpAddr(address));
  }
  std::size_t size = 0;
  // The owner can fill the socket again while the loop settles, so reading goes on until it finds
  // nothing.
  for (std::string bytes; !(bytes = sockets.received()).empty(); settle(loop)) size += bytes.size();
  // That is less than ten bytes for each of the 100'000 keys, and a record's header alone is
  // longer, so they can't all have had a record.
  EXPECT_LT(size, 1'000'000u);
  EXPECT_TRUE(offered.isSent());
}

// A process passes on what it has mounted. Both its owner and a process that mounts from it list
// the entries of a card at the same time: neither list ends with what the other has yet to send.
TEST(ReceivedFromBothEnds, listsDontMix) {
  using Kiv::NboAttrLog::Transaction;
  Mounting mounting(createHost, 3, writable);
  OfferedRoots offered(mounting.loop);
  offered.rootIs("a", mounting.host, writable);
  SocketPair sockets;
  offered.connectionIs(sockets.ends[1]);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  const auto fromPeer = [&](EntityId entity, AttributeId attribute, const Write& payload) {
    write(out, entity, attribute, payload);
    sockets.send(unsent(out));
    settle(mounting.loop);
  };
  const auto marker = [](Transaction type) {
    return [=](auto& to) { to << load << static_cast<std::uint8_t>(type); };
  };
  mounting.transaction(card, Transaction::end);
  fromPeer(0, 2, [](auto& to) { to << 0u << "a" << true; });
  fromPeer(top, card, [](auto& to) { to << IntfId("Ethernet1") << "x" << EntityId{3}; });
  fromPeer(3, Kiv::NboAttrLog::transaction, marker(Transaction::begin));
  fromPeer(3, load, [](auto& to) { to << std::uint16_t{5} << 0.5; });
  // The same card under a second identifier: 3 for the peer, 4 for the owner.
  mounting.record(card, [](auto& to) { to << IntfId("Ethernet1") << "x" << EntityId{4}; });
  mounting.record(4, Kiv::NboAttrLog::transaction, marker(Transaction::begin));
  // Ends the peer's list, in which load 5 was sent. If both lists shared their marks, the owner's
  // beginning just before would have marked 5 as not sent again, and it would be deleted here.
  fromPeer(3, Kiv::NboAttrLog::transaction, marker(Transaction::end));
  EXPECT_EQ(mounting.host->card(IntfId("Ethernet1"))->load(5), 0.5);
}

/// What an owner sends for a tree with something of every kind.
std::string recordedStream() {
  Pelto::EventLoop loop;
  OfferedRoots offered(loop);
  const Ptr<Host> host = hostFactory("a");
  host->titleIs("title");
  for (const unsigned vlan : {1u, 2u}) host->vniOfVlanIs(vlan, 7);
  host->partIs({{1, 2}, Colour::green});
  // One card refers to the other, so the stream has a reference in it as well.
  host->cardIs(IntfId("Ethernet1"), "x")
      ->neighbourIs(Ptr<const Device>(host->cardIs(IntfId("Ethernet2"), "x")));
  offered.rootIs("a", host);
  return answer(offered, loop,
                [](auto& out) { write(out, 0, 2, [](auto& to) { to << 0u << "a" << false; }); });
}

/// The tree that arrives.
String arrived(std::string_view stream) {
  Pelto::EventLoop loop;
  SocketPair sockets;
  MountedRoots mounted(loop, sockets.ends[1]);
  const auto& root = mounted.mount("a", readOnly);
  sockets.send(stream);
  // Closed before the loop runs: what was sent can still be read, and then the end of the stream
  // follows, which makes the root absent but leaves an entity that has arrived.
  sockets.close();
  settle(loop);
  EXPECT_EQ(root.state, State::absent);
  return root.entity ? dump(*root.entity) : String();
}

TEST(ReceivedStream, appliesWholeRecordsOnly) {
  using Kiv::NboAttrLog::MsgHeader;
  const Reports reports;
  const std::string stream = recordedStream();
  for (std::size_t start = 0; start < stream.size();) {
    // A record is its header and the payload, whose size the header gives, so `start` moves from
    // one record to the next.
    const std::size_t size = MsgHeader::size + MsgHeader::read(stream.data() + start).payloadSize;
    const String before = arrived(std::string_view(stream).substr(0, start));
    // Cuts the record behind each of its bytes but the last. The result has to be the tree of the
    // whole records before it; at start 0 that is no tree, hence an empty text.
    for (std::size_t cut = 1; cut < size; ++cut)
      ASSERT_EQ(arrived(std::string_view(stream).substr(0, start + cut)), before);
    start += size;
  }
  EXPECT_EQ(reports.text, "");
}

}  // namespace
}  // namespace Test
