/*
 * Exercises an index that finds the slots of an array by key and walks them in a fixed order. The
 * fixture owns the array and tells the index only slot numbers, so a slot has to be filled before
 * write() is called for it. The index reads the slot from there and reports into the counters that
 * the tests check. One test compares it with a std::map over many random steps, and the last one
 * looks at SlotCounters alone.
 */
#include "Klast/shadow/ShadowHashMap.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <vector>

namespace {

using testing::ElementsAreArray;

struct Key {
  std::uint16_t id;
  // Ids 7 and 107 both hash to 7, so the id itself has to order them.
  std::uint32_t hash() const { return id % 100; }  // so that some chains hold several keys
  friend auto operator<=>(Key, Key) = default;
  friend std::ostream& operator<<(std::ostream& out, Key key) { return out << key.id; }
};

struct Slot : Klast::ShadowLink {
  Key key_;
  int value;
  Key key() const { return key_; }
  bool holdsSameAs(const Slot& other) const { return value == other.value; }
};

class ShadowHashMap : public testing::Test {
 protected:
  ShadowHashMap() {
    EXPECT_TRUE(index_.initialize());
    EXPECT_TRUE(slots_.resize(64));
  }

  // The caller has to say with isChanged whether the value differs, since the slot's old value is
  // already overwritten when the index is called.
  bool write(std::uint32_t slot, std::uint16_t id, int value = 0, bool isChanged = false) {
    slots_[slot].key_ = Key{id};
    slots_[slot].value = value;
    return index_.write(slot, isChanged);
  }
  std::vector<std::uint32_t> walk() const {
    std::vector<std::uint32_t> found;
    for (std::uint32_t i = index_.first(); i != index_.none; i = index_.next(slots_[i].key(), i))
      found.push_back(i);
    return found;
  }

  Pelto::Platform::DebugHandler handler_{"ShadowHashMapTest"};
  Klast::LocalArray<Slot> slots_;
  Klast::Reader::Counters counters_;
  Klast::ShadowHashMap<Key, Slot> index_{handler_, slots_, counters_,
                                         Klast::SlotCounters(handler_, 216, 32)};
};

TEST_F(ShadowHashMap, TellsWhatAWriteChanged) {
  EXPECT_TRUE(write(5, 7, 1));
  EXPECT_FALSE(write(5, 7, 2, false));
  EXPECT_TRUE(write(5, 7, 2, true));

  EXPECT_FALSE(write(40, 7, 2)) << "a key that moved with its value";
  EXPECT_EQ(index_.find({7}), 40);
  EXPECT_FALSE(index_.has(5));
  EXPECT_TRUE(write(5, 7, 3)) << "one that moved with another value";
  EXPECT_EQ(counters_.shadowKeyMoves, 2);
  EXPECT_EQ(counters_.shadowMembers, 1);
  // Only slot 5 is still counted, which gives 32. If slot 40 were too, it would be 64.
  EXPECT_EQ(index_.largestOccupied(), 32);

  EXPECT_FALSE(index_.remove(40));
  EXPECT_TRUE(index_.remove(5));
  EXPECT_EQ(index_.find({7}), index_.none);
  EXPECT_EQ(index_.largestOccupied(), 0);
}

TEST_F(ShadowHashMap, DoublesAndHalvesItsBuckets) {
  const auto sizes = [this] {
    return std::pair(counters_.shadowBucketGrows, counters_.shadowBucketShrinks);
  };
  write(0, 10), write(1, 11);
  EXPECT_EQ(sizes(), std::pair(0u, 0u));
  write(2, 12);
  EXPECT_EQ(sizes(), std::pair(1u, 0u));
  // The third member doubled the buckets, but going back to two does not halve them. That takes
  // going down to one.
  index_.remove(0);
  EXPECT_EQ(sizes(), std::pair(1u, 0u));
  index_.remove(1);
  EXPECT_EQ(sizes(), std::pair(1u, 1u));
  index_.remove(2);
  EXPECT_EQ(sizes(), std::pair(1u, 1u));
}

// The order is that of the reversed hashes, then of the keys, whatever the index has gone through.
TEST_F(ShadowHashMap, KeepsItsOrder) {
  const auto rhash = [](std::uint16_t id) { return Pelto::Util::reverse(Key{id}.hash()); };
  std::map<std::pair<std::uint32_t, std::uint16_t>, std::uint32_t> expected;
  Mem::Local::alwaysMovesIs(true);
  std::mt19937 random(1);
  for (int step = 0; step < 20000; ++step) {
    if (step % 1000 == 0 && !slots_.resize(slots_.size() + 100)) FAIL();
    const std::uint32_t slot = random() % slots_.size();
    const std::uint16_t id = random() % 1000;
    // Steps 0 to 3999 fill, 4000 to 7999 mostly empty, and so on in turn. While emptying, about
    // one step in eight still writes.
    const bool isFilling = step / 4000 % 2 == 0;
    // The slot is emptied in both before it gets a new key. If id is still in another slot,
    // write() moves it, as the assignment to expected does.
    std::erase_if(expected, [&](const auto& each) { return each.second == slot; });
    index_.remove(slot);
    if (isFilling || random() % 8 == 0) {
      write(slot, id);
      expected[{rhash(id), id}] = slot;
    }
    if (step % 100 != 0) continue;
    std::vector<std::uint32_t> order;
    for (const auto& each : expected) order.push_back(each.second);
    ASSERT_THAT(walk(), ElementsAreArray(order)) << "at step " << step;
    ASSERT_EQ(counters_.shadowMembers, expected.size());
    // While emptying, id is often in no slot. So next() must find the place by the key itself: the
    // first entry after it, or none.
    const auto after = expected.upper_bound({rhash(id), id});
    ASSERT_EQ(index_.next({id}, slot), after == expected.end() ? index_.none : after->second);
  }
  Mem::Local::alwaysMovesIs(false);
  EXPECT_GT(counters_.shadowBucketShrinks, 1);
}

TEST(SlotCounters, KnowHowFarACopyCanShrink) {
  Pelto::Platform::DebugHandler handler("SlotCountersTest");
  Klast::SlotCounters small(handler, 208, 24), large(handler, 216, 32), huge(handler, 6000, 5000);
  for (const auto& [counters, first] : {std::pair(&small, 64u), {&large, 32u}, {&huge, 1u}}) {
    EXPECT_EQ(counters->largestOccupied(), 0);
    counters->add(first - 1);
    // For large, slot 31 gives 32 and slot 32 gives 64: the result is always above the highest
    // slot added.
    EXPECT_EQ(counters->largestOccupied(), first);
    counters->add(first);
    EXPECT_EQ(counters->largestOccupied(), 2 * first);
    counters->add(0x7fffffff);
    EXPECT_EQ(counters->largestOccupied(), 0x80000000);
    counters->remove(0x7fffffff);
    counters->remove(first);
    EXPECT_EQ(counters->largestOccupied(), first);
  }
}

}  // namespace
