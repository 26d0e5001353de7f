// Case d: maps with an observer, and what it costs to copy a counted pointer.
#include "../compare.h"
#include "../types/processes.h"
#include "bench.hpp"
#include "maps.hpp"
#include "own_map.hpp"

namespace {

constexpr double leastTime = 50;  // milliseconds

struct CountingObserver : Observer {
  void inserted(Key) override { ++entries; }
  void erased(Key) override { --entries; }

  std::size_t entries = 0;
};

template <class Step>
void addTime(double& time, Step step) {
  const double begin = now();
  step();
  time += now() - begin;
}

template <class Map>
void bench(Report& report, std::size_t entries, const char* name) {
  CountingObserver counter;
  Observer* volatile observer = &counter;  // the compiler must not see which class it is

  double insert = 0, find = 0, erase = 0;
  std::size_t rounds = 0;
  // Every round builds a new map, so insert pays for its growth again. Making and destroying the
  // map fall outside the three timed steps. Rounds go on until the steps add up to leastTime, so
  // small maps get more of them.
  for (; insert + find + erase < leastTime; ++rounds) {
    Map map(*observer);
    addTime(insert, [&] {
      forEachKey(entries, insertStride, [&](Key key) { map.insert(key, Value::stamped(key)); });
    });
    addTime(find, [&] {
      RandomKeys keys(entries, 1);
      // Each key depends on the parity found before it, so the processor cannot start a lookup
      // until the last one has delivered its value. The result of find() is dereferenced untested,
      // so keys() + parity must be in the map.
      std::uint64_t parity = 0;
      for (std::size_t i = 0; i < entries; ++i) parity = map.find(keys() + parity)->parity();
      keep(parity);
    });
    addTime(erase, [&] { forEachKey(entries, eraseStride, [&](Key key) { map.erase(key); }); });
  }

  const std::string table = "d1. Maps with an observer, ns", size = shortCount(entries);
  // Milliseconds times 1e6 are nanoseconds, shared among the entries of all rounds: 60 ms for 2
  // rounds of 1'000'000 entries make 30 ns.
  const double scale = 1e6 / (rounds * entries);
  report.add(table, size + " insert", name, insert * scale);
  report.add(table, size + " find", name, find * scale);
  report.add(table, size + " erase", name, erase * scale);
}

template <class Counter>
void benchPointer(Report& report, std::size_t entries, const char* name) {
  using Pointer = boost::intrusive_ptr<CountedEntry<Counter>>;
  // Keys serve as indices here, so they must lie below entries.
  std::vector<Pointer> pointers(entries);
  forEachKey(entries, insertStride,
             [&](Key key) { pointers[key] = new CountedEntry<Counter>(key, {}); });
  const auto copyAndDrop = [&] {
    // The temporary raises the count and drops it again at the end of the statement. keep() is
    // given its address, so the compiler cannot cancel the two.
    for (const Pointer& pointer : pointers) keep(Pointer(pointer));
  };
  report.add("d2. Copy and drop a boost::intrusive_ptr, ns", shortCount(entries) + " entries", name,
             nanoseconds(entries, copyAndDrop));
}

}  // namespace

// The order of these calls becomes the order of the columns, since the report keeps names as they
// first come.
void benchMaps(Report& report, std::size_t entries) {
  bench<StandardMap<std::unordered_map<Key, Value, KeyHash>>>(report, entries, "std");
  bench<StandardMap<boost::unordered_map<Key, Value, KeyHash>>>(report, entries, "boost node");
  bench<StandardMap<boost::unordered_flat_map<Key, Value, KeyHash>>>(report, entries, "boost flat");
  bench<StandardMap<std::unordered_map<Key, EntryPointer, KeyHash>>>(report, entries,
                                                                     "std, counted");
  bench<StandardMap<boost::unordered_flat_map<Key, EntryPointer, KeyHash>>>(report, entries,
                                                                            "flat, counted");
  bench<IntrusiveMap>(report, entries, "intrusive");
  benchPointer<boost::thread_unsafe_counter>(report, entries, "plain count");
  benchPointer<boost::thread_safe_counter>(report, entries, "atomic count");
  bench<OwnMap>(report, entries, "ours");
}
