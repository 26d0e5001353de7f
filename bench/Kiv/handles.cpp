// What it costs to copy and drop a handle, to take a step through a map, and to put an entry into
// one and take it out when it has become the first, beside Boost. Prints nanoseconds, the median of
// several runs, and how many times Boost's they are.
#include <algorithm>
#include <boost/intrusive/unordered_set.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/intrusive_ref_counter.hpp>
#include <cstdint>
#include <cstdio>
#include <numeric>
#include <random>
#include <vector>

#include "../compare.h"
#include "Kiv/HashMap.h"

namespace {

using Key = std::uint32_t;
struct Value {
  std::uint64_t words[4] = {};
};

struct OurEntry : Kiv::ValueEntry<OurEntry, Key, Value> {
  using ValueEntry::ValueEntry;
};
using OurMap = Kiv::HashMap<OurEntry, Key, Value>;

template <class Counter>
struct BoostEntry : boost::intrusive_ref_counter<BoostEntry<Counter>, Counter>,
                    boost::intrusive::unordered_set_base_hook<> {
  BoostEntry(Key itsKey, const Value& itsValue) : key(itsKey), value(itsValue) {}
  virtual ~BoostEntry() = default;  // as ours

  const Key key;
  Value value;
};
using PlainEntry = BoostEntry<boost::thread_unsafe_counter>;
using AtomicEntry = BoostEntry<boost::thread_safe_counter>;

struct KeyOf {
  using type = Key;
  const Key& operator()(const PlainEntry& entry) const { return entry.key; }
};
using BoostSet = boost::intrusive::unordered_set<PlainEntry, boost::intrusive::key_of_value<KeyOf>,
                                                 boost::intrusive::power_2_buckets<true>,
                                                 boost::intrusive::cache_begin<true>>;

// Neither the order of the keys nor that of the objects in memory helps the processor.
std::vector<Key> shuffledKeys(std::size_t count) {
  std::vector<Key> keys(count);
  std::iota(keys.begin(), keys.end(), 0);
  std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
  return keys;
}

// Not inline, so that all callers run the same code.
template <class Handle>
[[gnu::noinline]] void copyAndDrop(const std::vector<Handle>& handles) {
  for (const Handle& handle : handles) keep(Handle(handle));
}

void compareHandles(std::size_t count) {
  std::vector<Kiv::Ptr<OurEntry>> ours(count);
  std::vector<boost::intrusive_ptr<PlainEntry>> plain(count);
  std::vector<boost::intrusive_ptr<AtomicEntry>> atomic(count);
  // In turns, so that all lie alike in memory.
  for (const Key key : shuffledKeys(count)) {
    ours[key] = Kiv::allocate<OurEntry>(key, Value());
    plain[key] = new PlainEntry(key, Value());
    atomic[key] = new AtomicEntry(key, Value());
  }

  compare(
      "copy and drop, plain count", count, [&] { copyAndDrop(ours); }, [&] { copyAndDrop(plain); });
  Kiv::VFPtrInterface::enableThreadSafePointers = true;
  compare(
      "copy and drop, atomic count", count, [&] { copyAndDrop(ours); },
      [&] { copyAndDrop(atomic); });
  Kiv::VFPtrInterface::enableThreadSafePointers = false;
}

// Both hold the entry on which they stand.
void compareSteps(std::size_t count) {
  OurMap ours;
  std::vector<BoostSet::bucket_type> buckets(std::size_t{1} << ours.lgBuckets());
  for (const Key key : shuffledKeys(count)) ours.newMember(Kiv::allocate<OurEntry>(key, Value()));
  buckets.resize(std::size_t{1} << ours.lgBuckets());
  BoostSet boosts(BoostSet::bucket_traits(buckets.data(), buckets.size()));
  for (const Key key : shuffledKeys(count))
    boosts.insert(*boost::intrusive_ptr(new PlainEntry(key, Value())).detach());

  compare(
      "step through a map", count,
      [&] {
        for (OurMap::IteratorConst i(&ours); i; ++i) keep(i->value);
      },
      [&] {
        boost::intrusive_ptr<PlainEntry> current;
        for (PlainEntry& entry : boosts) {
          current = &entry;
          keep(current->value);
        }
      });

  std::vector<Kiv::Ptr<OurEntry>> ourEntries;
  std::vector<PlainEntry*> boostsEntries;
  for (OurMap::Iterator i(&ours); i; ++i) ourEntries.emplace_back(ours[i->key]);
  for (PlainEntry& entry : boosts) boostsEntries.push_back(&entry);
  ours.emptyAllBuckets();
  boosts.clear();
  compare(
      "fill and empty a queue", count,
      [&] {
        for (const auto& entry : ourEntries) ours.newMember(entry);
        while (const OurMap::Iterator first{&ours}) ours.deleteMember(first->key);
      },
      [&] {
        for (PlainEntry* entry : boostsEntries) boosts.insert(*entry);
        while (!boosts.empty()) boosts.erase(boosts.begin());
      });
  for (PlainEntry* entry : boostsEntries) intrusive_ptr_release(entry);
}

}  // namespace

int main() {
  std::printf(" objects  nanoseconds                      ours    Boost   ratio\n");
  for (const std::size_t count : {1'000, 1'000'000}) {
    compareHandles(count);
    compareSteps(count);
  }
}
