#include <gmock/gmock.h>

#include <array>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>

#include "../Klast/records.h"
#include "../Mem/tables.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/writer/KlastWriter.h"
#include "RecordedMemory.h"

// Readers of a table take no lock: each of their loads may fall between any two stores of the
// writer. What makes that right is the order of the stores, and here is its proof. A writer changes
// a small table, and each store is recorded. Then a reader looks at the table again and again,
// until its loads have fallen between the stores in every order. It must always find what was there
// at some time while it looked. And if the writer ends behind any store, a successor must go on.
//
// Who breaks a rule of KlastReader.h is told the stores behind which a reader was wrong.
namespace Test {
namespace {

using Klast::IterHint;
using Pelto::Util::text;

/// So large that a table begins with four slots.
struct LargeRecord : Record {
  using Record::Record;
  std::uint32_t rest[128]{};
};

using Ops = Klast::Ops<RecordKey, LargeRecord>;
using Table = Klast::KlastBase<RecordKey, LargeRecord>;
using Writer = Klast::KlastWriter<RecordKey, LargeRecord>;
using Reader = Klast::KlastReader<RecordKey, LargeRecord>;

/// The value of each key, 0 where there is no record.
using Values = std::array<std::uint32_t, 40>;

void see(const LargeRecord& record, Values& seen) {
  EXPECT_TRUE(record.isSound()) << record;
  EXPECT_EQ(std::exchange(seen.at(record.key.number), record.value), 0) << record;
}

void goOnBehind(LargeRecord record, IterHint hint, const Table& table, Values& seen) {
  while (table.next(record.key, record, hint)) see(record, seen);
}

Values all(const Table& table) {
  Values seen{};
  LargeRecord record;
  IterHint hint;
  if (!table.first(record, hint)) return seen;
  see(record, seen);
  goOnBehind(record, hint, table, seen);
  return seen;
}

// Changes.

using Change = std::function<void(Table&)>;

/// With a value that the table hasn't had yet.
LargeRecord newRecord(std::uint32_t key, const Table& table) {
  return LargeRecord({key}, static_cast<std::uint32_t>(table.sequence()) + 1);
}

Change put(std::uint32_t key) {
  return [key](Table& table) { table.write(newRecord(key, table), true); };
}
Change remove(std::uint32_t key) {
  return [key](Table& table) {
    LargeRecord removed;
    table.remove({key}, removed);
  };
}
Change stage(std::uint32_t key) {
  return [key](Table& table) {
    *table.directWrite({key}) = newRecord(key, table);
    table.directCommit();
  };
}
Change stageUpdate(std::uint32_t key) {
  return [key](Table& table) {
    if (LargeRecord* const record = table.directUpdate({key})) {
      *record = newRecord(key, table);
      table.directCommit();
    }
  };
}

using Keys = std::vector<std::uint32_t>;

struct Scenario {
  const char* name;
  Keys put, removed;  // before the changes, in this order
  std::vector<Change> changes;
};
void PrintTo(const Scenario& scenario, std::ostream* out) { *out << scenario.name; }

class StoreOrder : public testing::TestWithParam<Scenario> {
 protected:
  /// What there was between two changes.
  struct State {
    std::size_t time;
    Values values;
  };
  struct Look {
    std::string what;
    std::function<void(Values& seen)> run;
  };

  /// With a reader no file gets shorter, and without one each that can.
  void change(bool isRead) {
    Writer writer(handler, "table", Ops(), options, "");
    writer.initialize();
    for (const std::uint32_t key : GetParam().put) put(key)(writer);
    for (const std::uint32_t key : GetParam().removed) remove(key)(writer);
    ASSERT_TRUE(reader.initialize());
    if (!isRead) reader.detach();
    memory.record();
    states.push_back({0, all(writer)});
    for (const Change& change : GetParam().changes) {
      change(writer);
      memory.findPlainStore();
      states.push_back({memory.stores(), all(writer)});
    }
    writer.detach();
    if (HasFailure()) FAIL();
  }

  std::vector<Look> looks();
  void tryAllOrders(const Look& look, std::size_t mapped, std::size_t from);

  const Klast::MapDescriptor options{.localMem = false, .maxSize = 32};
  const TablesFolder folder;
  RecordedMemory memory;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler{"table"};
  Reader reader{handler, "table", Ops()};
  std::vector<State> states;
};

/// Each fills in what it has seen, also that there was no record.
std::vector<StoreOrder::Look> StoreOrder::looks() {
  std::vector<Look> looks{{"iteration", [this](Values& seen) { seen = all(reader); }}};
  for (std::uint32_t key = 0; key < Values().size(); ++key)
    looks.push_back({text("lookup of ", key), [this, key](Values& seen) {
                       bool found;
                       const LargeRecord& record = reader.lookup({key}, found);
                       seen[key] = 0;
                       if (found) see(record, seen);
                     }});
  LargeRecord record;
  IterHint hint;
  memory.timeIs(0);
  for (bool isThere = reader.first(record, hint); isThere;
       isThere = reader.next(record.key, record, hint))
    looks.push_back(
        {text("iteration from behind ", record.key.number), [this, record, hint](Values& seen) {
           for (std::uint32_t key = 0; key < seen.size(); ++key)
             if (Ops::isBehind({key}, record.key)) seen[key] = 0;
           goOnBehind(record, hint, reader, seen);
         }});
  return looks;
}

/// The reader has mapped the table as it was behind one change, and looks from another one on.
void StoreOrder::tryAllOrders(const Look& look, std::size_t mapped, std::size_t from) {
  do {
    memory.timeIs(states[mapped].time);
    reader.remap();
    memory.timeRunsFrom(states[from].time);
    Values seen = states[from].values;
    EXPECT_NO_THROW(look.run(seen));
    std::size_t to = from;
    while (states[to].time < memory.time()) ++to;
    for (std::size_t key = 0; key < seen.size(); ++key) {
      const auto isTrue = [&](const State& state) { return state.values[key] == seen[key]; };
      EXPECT_TRUE(std::any_of(&states[from], &states[to] + 1, isTrue))
          << key << " never was " << seen[key];
    }
  } while (!HasFailure() && memory.hasAnotherOrder());
  if (HasFailure()) FAIL() << look.what << ", its loads behind " << memory.order();
}

TEST_P(StoreOrder, showsReadersWhatWasThere) {
  ASSERT_NO_FATAL_FAILURE(change(true));
  for (const Look& look : looks())
    for (std::size_t from = 0; from < states.size(); ++from)
      for (const std::size_t mapped : std::set{std::size_t{0}, from})
        if (!HasFailure()) tryAllOrders(look, mapped, from);
}

/// The keys of whose records the queue tells.
std::set<std::uint32_t> keysInQueue(const Klast::RootPath& path, const Reader& table) {
  using Header = Klast::Conquer::Header;
  const auto read = [&](const char* name) {
    std::ifstream file(path.prefix() + name, std::ios::binary);
    return std::string(std::istreambuf_iterator(file), {});
  };
  std::string bytes = read("/conquer.1");
  if (reinterpret_cast<const Header*>(bytes.data())->current.currentTable())
    bytes = read("/conquer.2");
  const auto& queue = *reinterpret_cast<const Header*>(bytes.data());
  std::set<std::uint32_t> keys;
  LargeRecord record;
  for (std::uint32_t pos = 0; pos < queue.currentPos(); ++pos)
    if (table.safeValue(queue[pos].slot(), record)) keys.insert(record.key.number);
  return keys;
}

// Nor does a shadow that has read all of the queue ever lack a change that was there before.
TEST_P(StoreOrder, leavesTheTableToASuccessor) {
  ASSERT_NO_FATAL_FAILURE(change(false));
  memory.release();
  std::size_t next = 0;
  for (std::size_t time = 0; time <= memory.stores() && !HasFailure(); ++time) {
    SCOPED_TRACE("the writer ends behind " + memory.store(time));
    while (states[next].time < time) ++next;
    const bool isWithin = time < states[next].time;
    const TablesFolder left;
    const Klast::RootPath path("table");
    path.open(true);
    memory.save(time, path.prefix());
    SharedMem::FenixFile::write(path, reader.fenixId());

    Reader heir(handler, "table", Ops());
    EXPECT_TRUE(heir.initialize());
    const Values values = all(heir);
    EXPECT_TRUE(values == states[next].values || (isWithin && values == states[next - 1].values));
    const auto told = keysInQueue(path, heir);
    for (std::uint32_t key = 0; key < values.size(); ++key)
      EXPECT_TRUE(!states[next - isWithin].values[key] || !values[key] || told.contains(key));
    Writer successor(handler, "table", Ops(), options, "");
    successor.initialize();
    EXPECT_EQ(successor.fenixId(), heir.fenixId()) << "it has made new files";
    EXPECT_EQ(all(successor), values);
    EXPECT_EQ(all(heir), values);
    for (const Change& again : GetParam().changes) again(successor);
    EXPECT_TRUE(successor.validate());
  }
}

const Scenario scenarios[] = {
    {"recordsChange", {0, 1, 2, 3}, {}, {put(2), put(2), put(3)}},
    {"recordsComeAndGo", {0, 1, 2, 3}, {}, {remove(0), remove(2), put(5), put(7), put(0)}},
    {"theLastRecordsGo", {0, 1, 2}, {}, {remove(1), remove(0), remove(2)}},
    {"recordsMove", {2, 3, 4, 5, 6, 7, 8, 9, 0, 1}, {2, 3, 4, 5, 6, 7}, {remove(8)}},
    {"slotsAndBucketsGrow", {4, 5}, {}, {put(0), put(6), put(12)}},
    {"slotsAndBucketsComeBack",
     {2, 4, 6, 8, 32, 0},
     {2, 4, 6, 8},
     {remove(0), put(2), put(4), put(6), put(16), put(1)}},
    {"stagedChangesAreCommitted", {0, 1, 2}, {}, {stage(1), stageUpdate(2), stage(3)}},
};

std::string nameOf(const testing::TestParamInfo<Scenario>& info) { return info.param.name; }
INSTANTIATE_TEST_SUITE_P(While, StoreOrder, testing::ValuesIn(scenarios), nameOf);

}  // namespace
}  // namespace Test
