/*
 * Checks lookups and iterations of a reader against a table whose slots, buckets and links are
 * written by hand. A walk follows the hashes with their bits reversed, so the records of a bucket
 * form one run, and doubling or halving the number of buckets splits or joins runs without moving
 * a record. The tests change the table under a reader, in the steps of a writer or by damage, and
 * then ask it again.
 */
#include "Klast/reader/KlastReader.h"

#include <gmock/gmock.h>

#include <functional>
#include <numeric>
#include <set>

#include "../Mem/tables.h"
#include "TableByHand.h"

namespace Test {
namespace {

using Klast::IterHint;
using Klast::Ref;
using Pelto::CorruptionDetectedException;
using testing::ElementsAre;
using testing::HasSubstr;
using Reader = Klast::KlastReader<RecordKey, Record>;
using Keys = std::vector<std::uint32_t>;

struct KlastReader : testing::Test {
  // Checks the record too: it must be the one made for this key, or an empty one after a miss.
  bool has(std::uint32_t key) {
    bool found;
    const Record& record = reader.lookup(TableByHand::key(key), found);
    EXPECT_EQ(record, found ? TableByHand::record(key) : Record());
    return found;
  }
  Keys all() {
    Keys keys;
    Record record;
    IterHint hint;
    for (bool isThere = reader.first(record, hint); isThere;
         isThere = reader.next(record.fwkKey(), record, hint)) {
      EXPECT_TRUE(record.isSound());
      keys.push_back(record.key.hash());
    }
    return keys;
  }

  const TablesFolder folder;
  Pelto::Platform::DebugHandler handler{"reader"};
  const Klast::RootPath path{"table"};
  TableByHand table{handler, path};
  Reader reader{handler, "table", RecordOps()};
};

TEST_F(KlastReader, findsAndWalksWhatIsThere) {
  ASSERT_TRUE(reader.initialize());
  EXPECT_EQ(reader.capacity(), 0u);
  EXPECT_EQ(all(), Keys());
  EXPECT_EQ(reader.capacity(), 64u);
  table.keysAre({1, 2, 3, 5, 8, 0x10003}, 4);
  EXPECT_EQ(reader.members(), 6u);
  for (std::uint32_t key = 0; key < 20; ++key)
    EXPECT_EQ(has(key), std::set({1u, 2u, 3u, 5u, 8u}).count(key) > 0) << key;
  // The buckets come as 0, 2, 1, 3, by their reversed bits. In bucket 1, the hashes 001 and 101
  // are 100 and 101 backwards, so 1 precedes 5.
  EXPECT_THAT(all(), ElementsAre(8, 2, 1, 5, 3, 0x10003));

  Record record(TableByHand::key(7));
  bool found;
  // Given a place for a copy, lookup returns a reference to that place. A miss overwrites it as
  // well, so nothing of key 5 stays behind.
  EXPECT_EQ(&reader.lookup(TableByHand::key(5), found, &record), &record);
  EXPECT_EQ(record, TableByHand::record(5));
  reader.lookup(TableByHand::key(6), found, &record);
  EXPECT_EQ(record, Record());
}

// An iteration goes on behind a key, whatever has become of it, and with any hint.
TEST_F(KlastReader, walksOnBehindAnyKey) {
  table.keysAre({1, 2, 3, 5, 8}, 4);
  ASSERT_TRUE(reader.initialize());
  Record record;
  // Each key with the one that follows it, whether or not it is in the table. Of four reversed
  // bits, 13 has 1011, which lies between 5 with 1010 and 3 with 1100.
  for (const auto& [key, following] : std::vector<std::pair<std::uint32_t, std::uint32_t>>{
           {0, 8}, {8, 2}, {4, 2}, {2, 1}, {6, 1}, {9, 5}, {5, 3}, {13, 3}}) {
    IterHint hint;
    ASSERT_TRUE(reader.next(TableByHand::key(key), record, hint)) << key;
    EXPECT_EQ(record.key.hash(), following) << key;
  }
  IterHint hint{TableByHand::Slot::change | TableByHand::Slot::occupied, 0, 1};  // at key 1
  // A hint that fits the slot of key 1 counts as no miss. The later one names slot 1, which holds
  // key 2 and not 5: it costs one miss, but the result is still right.
  const auto misses = reader.readerCounters().shadowHintMisses;
  ASSERT_TRUE(reader.next(TableByHand::key(1), record, hint));
  EXPECT_EQ(record.key.hash(), 5u);
  EXPECT_EQ(reader.readerCounters().shadowHintMisses, misses);
  // The slot has been filled anew since.
  hint.slot = 1;
  ASSERT_TRUE(reader.next(TableByHand::key(5), record, hint));
  EXPECT_EQ(record.key.hash(), 3u);
  EXPECT_EQ(reader.readerCounters().shadowHintMisses, misses + 1);
  EXPECT_FALSE(reader.next(TableByHand::key(3), record, hint));
}

TEST_F(KlastReader, readsTheImageOfARecordThatIsBeingChanged) {
  table.keysAre({1, 2, 3}, 2);
  ASSERT_TRUE(reader.initialize());
  ASSERT_TRUE(has(2));
  // The image is complete before the status refers to it, and the value changes only afterwards. A
  // reader that took the value from the slot would get 77, and has() would fail.
  table.lookaside() = table.slot(1);
  table.slot(1).statusIs(table.slot(1).status() + TableByHand::Slot::lookaside);
  table.slot(1).valueIs(Record(TableByHand::key(2), 77));
  EXPECT_TRUE(has(2));
  EXPECT_EQ(reader.readerCounters().lookasideReads, 1u);
}

TEST_F(KlastReader, knowsWhetherARecordHasChangedSince) {
  table.keysAre({1, 2, 3}, 2);
  ASSERT_TRUE(reader.initialize());
  ASSERT_TRUE(has(2));
  EXPECT_NO_THROW(reader.validateVersionAnchor());
  // The anchor belongs to the record read last, so reading key 3 replaces it. That key is in slot
  // 2, whose new status then makes the anchor stale.
  const auto anchor = reader.getCacheVersionAnchor();
  ASSERT_TRUE(has(3));
  EXPECT_NE(reader.getCacheVersionAnchor(), anchor);
  table.slot(2).statusIs(table.slot(2).status() + TableByHand::Slot::change);
  EXPECT_THROW(reader.validateVersionAnchor(), Mem::VersionMismatchException);

  // What was mapped is somewhere else now.
  ASSERT_TRUE(has(2));
  Mem::Local::alwaysMovesIs(true);
  table.slotsAre(1000);
  Record record;
  ASSERT_TRUE(reader.getValue(0, record));
  Mem::Local::alwaysMovesIs(false);
  EXPECT_NO_THROW(reader.validateVersionAnchor());
  // After a miss there is no record to validate, which is reported as a failed assertion and not
  // as a changed version.
  ASSERT_FALSE(has(9));
  EXPECT_THROW(reader.validateVersionAnchor(), Pelto::AssertionException);
}

// The stores of a writer that doubles the number of buckets, and halves it again. Whichever was the
// last one, and whichever number the reader has seen, it finds all records.
TEST_F(KlastReader, missesNothingWhileTheBucketsChange) {
  Keys keys(20);
  std::iota(keys.begin(), keys.end(), 0);
  // Leaves bucket 1 of 8 empty while bucket 1 of 4 has 5 and 13, so that a run may end at the link
  // of the bucket itself.
  std::erase_if(keys, [](std::uint32_t key) { return key % 8 == 1 || key == 2; });
  const auto check = [&](const char* moment) {
    Reader late(handler, "table", RecordOps());
    ASSERT_TRUE(late.initialize());
    for (const Reader* each : {&late, &reader})
      for (std::uint32_t key = 0; key < 40; ++key) {
        bool found;
        each->lookup(TableByHand::key(key), found);
        ASSERT_EQ(found, std::ranges::count(keys, key) > 0) << moment << ' ' << key;
      }
    ASSERT_THAT(all(), testing::UnorderedElementsAreArray(keys)) << moment;
  };
  // Returns the link that leaves the run, to a slot of the next run or to a bucket. For bucket 0
  // of 8 it passes 0, 16 and 8, and stops before 4.
  const auto endOfRun = [&](std::uint32_t bucket, std::uint32_t count) {
    Klast::SlotLink* link = &table.bucket(bucket);
    while (Ref::isSlot(link->ref()) && table.slot(link->ref()).value.key.hash() % count == bucket)
      link = &table.slot(link->ref()).link;
    return link;
  };
  table.keysAre(keys, 4);
  ASSERT_TRUE(reader.initialize());
  check("before");
  // The new buckets get their links before the number is stored. Otherwise a reader that sees 8
  // could look for key 4 in bucket 4 before that leads anywhere.
  for (std::uint32_t b = 0; b < 4; ++b) table.linkIs(table.bucket(b + 4), endOfRun(b, 8)->ref());
  check("new buckets");
  table.bucketHeader().numBuckets.storeAtomic(8, 1);
  check("new number");
  for (std::uint32_t b = 0; b < 4; ++b) {
    table.linkIs(*endOfRun(b, 8), Ref::toBucket(b + 4));
    check("new end of a run");
  }
  // Goes around the upper buckets but leaves their own links alone, so a reader that still counts
  // 8 finds its records there until the number falls.
  for (std::uint32_t b = 0; b < 4; ++b) {
    table.linkIs(*endOfRun(b, 8), table.bucket(b + 4).ref());
    check("joined runs");
  }
  table.bucketHeader().numBuckets.storeAtomic(4, 1);
  check("old number");
}

struct Damage {
  const char* what;
  std::function<void(TableByHand&)> make;
  const char* lookup;  // what it says when 3 is looked up, or null if it finds it
  const char* iteration;
};
void PrintTo(const Damage& damage, std::ostream* out) { *out << damage.what; }

struct DamagedTable : KlastReader, testing::WithParamInterface<Damage> {};

TEST_P(DamagedTable, isSaidToBeDamaged) {
  table.keysAre({1, 2, 3, 7, 11}, 4);
  ASSERT_TRUE(reader.initialize());
  ASSERT_TRUE(has(3));
  GetParam().make(table);
  const auto message = [](auto operation) -> std::string {
    try {
      operation();
    } catch (const CorruptionDetectedException& damage) {
      return damage.what();
    }
    return "fine";
  };
  const auto expect = [](const std::string& found, const char* expected) {
    EXPECT_THAT(found, HasSubstr(expected ? expected : "fine"));
  };
  // Key 15 is missing and sorts behind 3, 11 and 7 in bucket 3, so this lookup has to go through
  // the whole run.
  expect(message([&] { has(15); }), GetParam().lookup);
  expect(message([&] { all(); }), GetParam().iteration);
  // Also with a hint, and at its first look.
  Reader late(handler, "table", RecordOps());
  if (late.initialize())
    expect(message([&] {
             bool found;
             late.lookup(TableByHand::key(15), found);
           }),
           GetParam().lookup);
  Record record;
  EXPECT_NO_THROW(reader.safeValue(2, record));
}

// The messages show twice the number of a key: key:6 is 3, in slot 2. The ring joins 3 and 11, so
// a lookup of 15 goes round until it has counted 65 slots, one more than there are, while an
// iteration notices 3 behind 11. The link from key 1 to bucket 2 doesn't touch bucket 3, so that
// lookup has no message.
INSTANTIATE_TEST_SUITE_P(
    Kinds, DamagedTable,
    testing::Values(
        Damage{"a ring of records", [](auto& table) { table.linkIs(table.slot(4).link, 2); },
               "KlastReader::doLookup() hash chain cycle detected, slotCount:65 capacity:64",
               "KlastReader::doNext() corrupt order detected key:6 behind key:22"},
        Damage{"a free slot in the list", [](auto& table) { table.slot(2).statusIs(4); },
               "KlastReader::doLookup() slot:2 not marked as occupied key:6",
               "KlastReader::first() slot:2 not marked as occupied key:6"},
        Damage{"a record of another bucket",
               [](auto& table) { table.slot(2).valueIs(TableByHand::record(6)); },
               "KlastReader::doLookup() corrupt key detected key:12 bucketIndex:3",
               "KlastReader::first() corrupt key detected, key:12 bucket:3"},
        Damage{"a slot beyond the end", [](auto& table) { table.linkIs(table.slot(2).link, 64); },
               "SlotReader::Slots::operator[] out-of-range index:64 numSlots:64",
               "SlotReader::Slots::operator[] out-of-range index:64 numSlots:64"},
        Damage{"a bucket beyond the end",
               [](auto& table) { table.linkIs(table.bucket(3), Ref::toBucket(4)); },
               "BucketReader::operator[] out-of-range, index:4 max:3",
               "KlastReader::verifyNextBucket() has bucket: 3 with next bucket: 4 and "
               "numBuckets: 4"},
        Damage{"buckets in a wrong order",
               [](auto& table) { table.linkIs(table.slot(0).link, Ref::toBucket(2)); }, nullptr,
               "KlastReader::verifyNextBucket() has bucket: 1 with next bucket: 2 and "
               "numBuckets: 4"},
        Damage{"no buckets", [](auto& table) { table.bucketHeader().numBuckets.storeAtomic(0, 1); },
               "BucketReader::doResize() found invalid numBuckets:2:0",
               "BucketReader::doResize() found invalid numBuckets:2:0"},
        Damage{"three buckets",
               [](auto& table) { table.bucketHeader().numBuckets.storeAtomic(3, 1); },
               "found invalid numBuckets:2:3", "found invalid numBuckets:2:3"},
        Damage{"more buckets than the file has",
               [](auto& table) { table.bucketHeader().numBuckets.storeAtomic(512, 1); },
               "BucketReader::doResize() bad shmem size:4096 wanted:4128",
               "BucketReader::doResize() bad shmem size:4096 wanted:4128"},
        Damage{"more slots than 32 bits can count the bytes of",
               [](auto& table) { table.slotHeader().numSlots.storeAtomic(0x08000000, 1); },
               "SlotReader::doResize() requesting to map ", "but real file size is 4096"}));

}  // namespace
}  // namespace Test
