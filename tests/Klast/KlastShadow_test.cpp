#include "Klast/KlastShadow.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "../Mem/tables.h"
#include "Klast/KlastBaseDummy.h"
#include "Klast/KlastMap.h"
#include "Klast/KlastTemporary.h"
#include "records.h"

namespace Test {
namespace {

using Klast::KlastType;
using Klast::MapDescriptor;
using Contents = std::map<std::uint32_t, std::uint32_t>;

class Table final : public Klast::KlastMap<RecordKey, Record> {
 public:
  explicit Table(const MapDescriptor& options) {
    entityNotify_.valueFn = [this](const Record& record) { hear(record.key, record.value); };
    entityNotify_.keyFn = [this](RecordKey key) { hear(key, safeLookup(key)); };
    entityNotify_.keyDelFn = [this](RecordKey key) {
      ++calls;
      called.insert(key.number);
      EXPECT_EQ(heard.erase(key.number), 1) << key;
      if (during) during();
    };
    name_ = "table";
    traceHandleIs("table");
    startLocally();
    init(options);
  }

  void write(std::uint32_t key, std::uint32_t value) { safeWrite(Record({key}, value)); }
  void remove(std::uint32_t key) { safeRemove({key}); }
  std::uint32_t safeLookup(RecordKey key) const {
    bool found;
    const Record& record = KlastMap::safeLookup(key, found);
    EXPECT_TRUE(record.isSound() || !found);
    return record.value;
  }
  Contents contents() const {
    Contents all;
    Record record;
    BaseIterator iterator(*this);
    for (bool more = iterator.first(record); more; more = iterator.next(record.key, record)) {
      EXPECT_TRUE(record.isSound());
      EXPECT_TRUE(all.emplace(record.key.number, record.value).second);
    }
    return all;
  }

  Contents heard;  // what the callbacks say
  int calls = 0;
  std::set<std::uint32_t> called;  // for these keys
  std::function<void()> during;    // each callback

 private:
  void hear(RecordKey key, std::uint32_t value) {
    ++calls;
    called.insert(key.number);
    EXPECT_EQ(safeLookup(key), value);
    heard[key.number] = value;
    if (during) during();
  }
};

class Shadows : public testing::TestWithParam<KlastType> {
 protected:
  void settle() {
    for (int i = 0; i < 100; ++i) loop.dispatch();
  }

  const TablesFolder folder;
  Pelto::EventLoop loop;
};

MapDescriptor writing(std::uint32_t maxSize = 1000) {
  return {.mode = KlastType::writer, .localMem = false, .maxSize = maxSize};
}

TEST_P(Shadows, FollowTheirWriter) {
  Table writer(writing());
  for (std::uint32_t i = 0; i < 100; ++i) writer.write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  shadow.attach();
  EXPECT_EQ(shadow.contents(), writer.contents());
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_EQ(shadow.calls, 100);
  settle();
  EXPECT_EQ(shadow.mountStatus(), 2);
  EXPECT_EQ(shadow.calls, 100);
  writer.write(5, 500);
  writer.remove(6);
  settle();
  EXPECT_EQ(shadow.calls, 102);
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_TRUE(shadow.quiesced());
  EXPECT_TRUE(writer.quiesced());
}

// Inserts, changes and removals at random, with a table that grows and shrinks. What the callbacks
// said is the table, and a shadow hears of no record that nobody touched.
TEST_P(Shadows, HearOfAllThatChanges) {
  const unsigned seed = std::random_device()();
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
  Mem::Local::alwaysMovesIs(true);
  Table writer(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  shadow.attach();
  for (int round = 0; round < 300; ++round) {
    const unsigned removals = round / 10 % 2 ? 9 : 1;  // of ten changes
    std::set<std::uint32_t> touched;
    shadow.called.clear();
    for (unsigned steps = random() % 2000; steps > 0; --steps) {
      const std::uint32_t key = random() % 3000;
      touched.insert(key);
      if (random() % 10 < removals)
        writer.remove(key);
      else
        writer.write(key, random() % 1000);
      if (random() % 50 == 0) loop.dispatch();
    }
    settle();
    ASSERT_EQ(shadow.contents(), writer.contents()) << "in round " << round;
    ASSERT_EQ(shadow.heard, writer.contents()) << "in round " << round;
    ASSERT_TRUE(shadow.quiesced() && writer.quiesced()) << "in round " << round;
    ASSERT_TRUE(GetParam() == KlastType::keyshadow || std::ranges::includes(touched, shadow.called))
        << "in round " << round;
  }
  EXPECT_EQ(shadow.readerCounters().resyncs, 0);
  EXPECT_GT(shadow.readerCounters().conquerResizes, 2);
  EXPECT_GT(writer.writerCounters().slotShrinks, 2);
  Mem::Local::alwaysMovesIs(false);
}

INSTANTIATE_TEST_SUITE_P(Type, Shadows, testing::Values(KlastType::shadow, KlastType::keyshadow));

}  // namespace
}  // namespace Test
