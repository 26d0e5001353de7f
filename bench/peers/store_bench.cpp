// Cases a and b: one writer, and readers that look up random existing keys. A store has
//   name, the column's title;
//   readers: process, or thread when other processes can't read it;
//   concurrent: whether readers may look up while the writer writes;
//   a constructor that takes the number of entries, put() to insert or update one, and flush() to
//   publish what put() may have held back;
//   Reader, made from the store inside the reading process, with get().
#include <array>
#include <atomic>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "../compare.h"
#include "bench.hpp"
#include "own_store.hpp"
#include "stores/chase.hpp"
#include "stores/interprocess.hpp"
#include "stores/lmdb.hpp"
#include "stores/local_map.hpp"
#include "stores/seqlock.hpp"
#include "stores/urcu.hpp"

namespace {

constexpr int mostReaders = 4;
constexpr double warmUp = 50, window = 100;  // milliseconds

struct Round {
  std::atomic<int> ready;
  std::atomic<bool> started, stopped;
  std::array<double, mostReaders> nanosecondsPerLookup;
};

template <class Store>
void read(const Store& store, std::size_t entries, int reader, Round& round) {
  typename Store::Reader lookup(store);
  RandomKeys keys(entries, reader + 1);
  Value value{};
  auto lookUp = [&](int count) {
    for (int i = 0; i < count; ++i)
      if (!lookup.get(keys() + value.parity(), value))
        throw std::runtime_error(std::string(Store::name) + ": record lost or torn");
    keep(value);
  };

  for (const double end = now() + warmUp; now() < end;) lookUp(100);
  ++round.ready;
  while (!round.started) std::this_thread::yield();

  const double begin = now();
  std::size_t lookups = 0;
  for (; !round.stopped; lookups += 100) lookUp(100);
  round.nanosecondsPerLookup[reader] = (now() - begin) * 1e6 / lookups;
}

struct Rates {
  double nanosecondsPerLookup = 0;  // as one reader sees it, the mean of all readers
  double thousandWritesPerSecond = 0;
};

template <class Store>
Rates measure(Store& store, std::size_t entries, int readers, bool writing) {
  Shared<Round> round;
  std::vector<Worker> workers;
  for (int reader = 0; reader < readers; ++reader)
    workers.emplace_back(Store::readers, [&, reader] { read(store, entries, reader, *round); });
  while (round->ready < readers) {
    for (const auto& worker : workers) worker.check();
    usleep(1000);
  }

  round->started = true;
  const double begin = now();
  std::size_t writes = 0;
  if (writing) {
    RandomKeys keys(entries, mostReaders + 1);
    for (; now() < begin + window; writes += 100)
      for (int i = 0; i < 100; ++i) store.put(keys(), Value::stamped(writes + i));
  } else {
    usleep(window * 1000);
  }
  const double time = now() - begin;
  round->stopped = true;

  Rates rates{0, writes / time};
  for (auto& worker : workers) worker.join();
  for (double nanoseconds : round->nanosecondsPerLookup)
    rates.nanosecondsPerLookup += nanoseconds / readers;
  return rates;
}

template <class Store>
void bench(Report& report, std::size_t entries) {
  const std::string lookups = "a. Lookup by one reader, ns",
                    writes = "b. Writer, thousand records/s";
  const std::string size = shortCount(entries);

  std::optional<Store> store;  // filled again and again until the time is long enough to measure
  double time = 0;
  std::size_t inserts = 0;
  for (; time < 20; inserts += entries) {
    store.emplace(entries);
    const double begin = now();
    forEachKey(entries, insertStride, [&](Key key) { store->put(key, Value::stamped(key)); });
    store->flush();
    time += now() - begin;
  }
  report.add(writes, size + " insert", Store::name, inserts / time);
  report.add(writes, size + " update", Store::name,
             measure(*store, entries, 0, true).thousandWritesPerSecond);

  for (bool writing : {false, true}) {
    if (writing && !Store::concurrent) continue;
    for (int readers : {1, 2, mostReaders}) {
      Rates rates = measure(*store, entries, readers, writing);
      std::string row = ", " + std::to_string(readers) + (readers == 1 ? " reader" : " readers");
      report.add(lookups, size + (writing ? " updated" : " idle") + row, Store::name,
                 rates.nanosecondsPerLookup);
      if (writing && readers == mostReaders)
        report.add(writes, size + " update" + row, Store::name, rates.thousandWritesPerSecond);
    }
  }
}

}  // namespace

void benchStores(Report& report, std::size_t entries) {
  bench<Chase>(report, entries);
  bench<StdMap>(report, entries);
  bench<AbslMap>(report, entries);
  bench<Urcu>(report, entries);
  bench<Seqlock>(report, entries);
  bench<Lmdb<1>>(report, entries);
  bench<Lmdb<100>>(report, entries);
  bench<Interprocess<BoostLock>>(report, entries);
  bench<Interprocess<PosixLock>>(report, entries);
  bench<OwnStore>(report, entries);
}
