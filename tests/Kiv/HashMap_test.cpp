/*
 * Holds the hash map against a std::map that sorts by reversed hash and then by key, and checks
 * what iterators, copies and the ends of entries do while the map changes. The key types differ in
 * how many keys share a hash, since a walk can lose its place most easily within one hash. An
 * iterator keeps its entry readable after the map has dropped it, and the tests that delete during
 * a walk rely on that.
 */
#include "Kiv/HashMap.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "../Random.h"

namespace {

using Kiv::allocate;
using Kiv::Ptr;
using Kiv::rhash2;

using Number = std::uint32_t;  // its own hash

// Many of these share a hash.
struct CollidingKey {
  Number number;
  // For example 7, 68 and 129 share the hash 7; the keys below 500 come to 8 or 9 per hash.
  std::uint32_t hash() const { return number % 61; }
  friend auto operator<=>(CollidingKey, CollidingKey) = default;
};

// All of these share a hash, and nothing else orders them.
struct UnorderedKey {
  Number number;
  std::uint32_t hash() const { return 7; }
  friend bool operator==(UnorderedKey, UnorderedKey) = default;
};

template <class Key, class Value = int>
struct Entry : Kiv::ValueEntry<Entry<Key, Value>, Key, Value> {
  using Kiv::ValueEntry<Entry, Key, Value>::ValueEntry;
};

template <class Key, class Value = int>
class Map : public Kiv::HashMap<Entry<Key, Value>, Key, Value> {
 public:
  void insert(Key key, Value value = {}) {
    this->newMember(allocate<Entry<Key, Value>>(key, value));
  }

  // In the order of the buckets and their chains.
  std::vector<Key> keys() const {
    std::vector<Key> all;
    for (std::uint32_t bucket = 0; bucket < 1u << this->lgBuckets(); ++bucket)
      for (auto* entry = entryAt(this->firstOf(bucket)); entry;
           entry = entryAt(entry->mapNext.get())) {
        // Buckets follow rising reversed hashes, so the order of the keys doesn't depend on the
        // number of buckets.
        EXPECT_EQ(this->bucketOf(rhash2(entry->key)), bucket);
        all.push_back(entry->key);
      }
    return all;
  }

 private:
  static auto* entryAt(Kiv::PtrInterface* entry) { return static_cast<Entry<Key, Value>*>(entry); }
};

template <class Map>
std::vector<typename Map::KeyType> walked(const Map& map) {
  std::vector<typename Map::KeyType> keys;
  for (typename Map::IteratorConst i(&map); i; ++i) keys.push_back(i->key);
  return keys;
}

// The model has the order that the map must have, so it also tells where a walk must go on.
template <class Key>
void followAnOrderedMap(std::mt19937& random) {
  const auto before = [](const Key& a, const Key& b) {
    return std::pair(rhash2(a), a) < std::pair(rhash2(b), b);
  };
  std::map<Key, int, decltype(before)> model;
  Map<Key> map;
  typename Map<Key>::IteratorConst walk(&map);

  for (int step = 0; step < 12'000; ++step) {
    const Key key{static_cast<Number>(random() % 500)};
    const std::uint32_t generation = map.generation();
    const auto* const entry = map[key];
    // Stored values start at 1, so 0 can stand for a missing key on both sides.
    ASSERT_EQ(entry ? entry->value : 0, model.contains(key) ? model[key] : 0);

    // The map grows for 3000 steps and shrinks for the next 3000, with about one step in 40 going
    // the other way.
    const bool isGrowing = step / 3000 % 2 == 0, isContrary = random() % 40 == 0;
    if (isGrowing != isContrary) {
      if (!entry) map.insert(key, model[key] = step + 1);
      ASSERT_EQ(map.generation() == generation, entry != nullptr);
      if (!entry) {  // a lookup stays fast, and a walk too
        // With 100 entries, 128 to 2048 buckets are in range. Deletions aren't followed by this
        // check, so a table may be larger until the next insertion.
        ASSERT_GE(1u << map.lgBuckets(), map.count());
        ASSERT_LE(1u << map.lgBuckets(), 32 * map.count());
      }
    } else {
      ASSERT_EQ(map.deleteMember(key).get(), entry);
      ASSERT_EQ(map.generation() == generation, model.erase(key) == 0);
    }

    std::vector<Key> keys;
    for (const auto& [each, value] : model) keys.push_back(each);
    ASSERT_EQ(map.keys(), keys);
    ASSERT_EQ(map.count(), keys.size());
    if (random() % 4 == 0) {
      const typename Map<Key>::IteratorConst first(&map);
      ASSERT_EQ(first ? std::optional(first->key) : std::nullopt,
                keys.empty() ? std::nullopt : std::optional(keys.front()));
    }

    // The walk moves on in about one step of four, so the map changes under it in between. Once it
    // has ended, it starts again at `key` without waiting.
    if (walk && random() % 4) continue;
    // Looked up before the walk moves, as its present key is needed. That key may have been
    // deleted meanwhile, and the walk must still go on behind it.
    const auto place = walk ? model.upper_bound(walk->key) : model.lower_bound(key);
    walk ? walk.advance() : void(walk = {&map, key});
    ASSERT_EQ(walk ? std::optional(walk->key) : std::nullopt,
              place != model.end() ? std::optional(place->first) : std::nullopt);
  }
}

TEST(HashMapTest, FollowsAnOrderedMapThroughRandomSteps) {
  ::Test::Random random;
  followAnOrderedMap<Number>(random);
  followAnOrderedMap<CollidingKey>(random);
}

TEST(HashMapTest, WalksInTheOrderOfReversedHashes) {
  Map<Number> map;
  EXPECT_EQ(walked(map), std::vector<Number>());
  for (Number key = 1; key <= 8; ++key) map.insert(key);
  // In four bits, 8 is 1000 and reversed 0001, 4 becomes 0010, 2 becomes 0100, and 6, which is
  // 0110, stays the same.
  EXPECT_EQ(walked(map), (std::vector<Number>{8, 4, 2, 6, 1, 5, 3, 7}));
  EXPECT_FALSE(Map<Number>::IteratorConst(nullptr));
}

TEST(HashMapTest, DeletingAllEndsWhenRemovedKeysComeBack) {
  Map<Number> map;
  for (Number key = 0; key < 100; ++key) map.insert(key);
  int deleted = 0;
  for (Map<Number>::Iterator i(&map); i; ++i) {
    map.deleteMember(i->key);
    // The key comes back where the walk already stands, not behind it, so it isn't met again.
    map.insert(i->key);
    ASSERT_LE(++deleted, 100);
  }
  EXPECT_EQ(deleted, 100);
}

TEST(HashMapTest, SkipsNoUnorderedKeyWhenOthersLeaveDuringTheWalk) {
  for (unsigned stop = 0; stop < 4; ++stop)
    for (unsigned leaving = 0; leaving < 16; ++leaving) {
      Map<UnorderedKey> map;
      for (Number number = 0; number < 4; ++number) map.insert({number});
      unsigned met = 0, steps = 0;
      for (Map<UnorderedKey>::IteratorConst i(&map); i; ++i) {
        met |= 1u << i->key.number;
        if (steps++ == stop)
          for (Number number = 0; number < 4; ++number)
            if (leaving >> number & 1) map.deleteMember({number});
        ASSERT_LT(steps, 10u);
      }
      // Each key was met or was told to leave; with `leaving` 5, those told are 0 and 2. Meeting a
      // key twice is allowed, since no order tells the walk where to go on.
      EXPECT_EQ(met | leaving, 15u) << "at stop " << stop;
    }
}

TEST(HashMapTest, CopiesEntriesAndTheirOrder) {
  Map<CollidingKey> map, copy;
  for (Number number = 0; number < 100; ++number) map.insert({number}, 1);
  copy.insert({7}, 2);
  copy = map;
  EXPECT_EQ(copy.keys(), map.keys());
  copy[{7}]->value = 3;
  EXPECT_EQ(map[{7}]->value, 1);

  const auto& itself = copy;
  copy = itself;
  EXPECT_EQ(copy[{7}]->value, 3);
  copy = Map<CollidingKey>();
  EXPECT_EQ(copy.count(), 0u);
  EXPECT_EQ(walked(copy).size(), 0u);
}

TEST(HashMapTest, WalkGoesOnInTheEntriesOfAnAssignedMap) {
  Map<CollidingKey> map, other;
  for (Number number = 0; number < 200; ++number)
    for (auto* each : {&map, &other}) each->insert({number});
  std::size_t met = 0;
  for (Map<CollidingKey>::IteratorConst i(&map); i; ++i)
    if (++met == 1) {
      // The entry on which `i` stands leaves the map, and new entries with the same keys take
      // over. The walk must find its place among them by key.
      map = Map<CollidingKey>();
      map = other;
    }
  EXPECT_EQ(met, 200u);
}

struct Fragile {
  Fragile() = default;
  Fragile(const Fragile&) {
    if (copiesLeft-- == 0) throw std::runtime_error("no more copies");
  }
  static inline int copiesLeft = 0;
};

TEST(HashMapTest, StaysAsItWasWhenACopyFails) {
  using Fragiles = Map<CollidingKey, Fragile>;
  Fragile::copiesLeft = 1000;
  Fragiles source, target;
  for (Number number = 0; number < 100; ++number) source.insert({number});
  target.insert({1000});
  const auto* const entry = target[{1000}];
  const auto& tracked = *Entry<CollidingKey, Fragile>::kivAllocTrackTypeInfo_;
  // The source has 100 values to copy, so with 0 to 99 permitted copies the assignment has to
  // fail, each time at a later point.
  for (int copies = 0; copies < 100; ++copies) {
    Fragile::copiesLeft = copies;
    EXPECT_THROW(target = source, std::runtime_error);
    EXPECT_EQ((target[{1000}]), entry);
    EXPECT_EQ(target.count(), 1u);
    // 100 entries in `source` and one in `target`: the copies made before the failure are gone.
    EXPECT_EQ(tracked.objects(), 101);
  }
}

struct EntryWithLastWords
    : Kiv::ValueEntry<EntryWithLastWords, CollidingKey, std::function<void()>> {
  using ValueEntry::ValueEntry;
  ~EntryWithLastWords() override { value(); }
};

class EndingEntryTest : public testing::Test {
 protected:
  // Whose end removes another one.
  void insert(Number number, Number removed) {
    map.newMember(allocate<EntryWithLastWords>(CollidingKey{number}, [=, this] {
      ++ended;
      map.deleteMember({removed});
    }));
  }

  Kiv::HashMap<EntryWithLastWords, CollidingKey, std::function<void()>> map;
  int ended = 0;
};

TEST_F(EndingEntryTest, ChangesTheMapThatIsEmptied) {
  // Partners remove each other: if 0 ends first, it removes 1, whose end then looks for 0, which
  // is already on its way out.
  for (Number number = 0; number < 128; ++number) insert(number, number ^ 1);
  map.emptyAllBuckets();
  EXPECT_EQ(map.count(), 0u);
  EXPECT_EQ(ended, 128);
}

// The last but one inserts another, and the insertion shrinks the table.
TEST_F(EndingEntryTest, ResizesTheMapThatIsEmptied) {
  for (Number number = 0; number < 1000; ++number)
    map.newMember(allocate<EntryWithLastWords>(CollidingKey{number}, [this] {
      // These 1000 entries don't count their ends, but entry 1000 does, so `ended` shows that it
      // was inserted and emptied too. Asking for it first prevents a second insertion when the
      // last of the others ends.
      if (map.count() == 1 && !map[{1000}]) insert(1000, 1000);
    }));
  map.emptyAllBuckets();
  EXPECT_EQ(map.count(), 0u);
  EXPECT_EQ(ended, 1);
}

TEST_F(EndingEntryTest, ChangesTheMapDuringTheStepThatEndsIt) {
  for (Number number = 0; number < 6 * 61; number += 61) insert(number, number + 61);
  std::vector<Number> met;
  for (decltype(map)::Iterator i(&map); i; ++i) {
    met.push_back(i->key.number / 61);
    // `i` keeps 0 alive until the step to 61 lets go of it; its end then removes 61, on which the
    // walk already stands. Further steps repeat this.
    if (met.size() == 1) map.deleteMember(i->key);
  }
  EXPECT_EQ(met, (std::vector<Number>{0, 1, 2, 3, 4, 5}));
}

TEST(HashMapTest, EndsALongChainWithoutRecursion) {
  Map<CollidingKey> map;
  // Multiples of 61 have the hash 0 and form one chain. Going down, each new key belongs at its
  // front. The test proper is the end of `map`, where nested calls, one per entry, could exhaust
  // the stack.
  for (Number number = 61 * 200'000; number > 0; number -= 61) map.insert({number});
  EXPECT_EQ(map.count(), 200'000u);
}

}  // namespace
