#include "Klast/shadow/KlastShadow.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <set>

#include "../Mem/tables.h"
#include "../Random.h"
#include "Klast/KlastBaseDummy.h"
#include "Klast/KlastMap.h"
#include "Klast/writer/KlastTemporary.h"
#include "Mem/WriterLock.h"
#include "records.h"

namespace Test {
namespace {

using Klast::KlastType;
using Klast::MapDescriptor;
using Contents = std::map<std::uint32_t, std::uint32_t>;

struct Front : Klast::KlastMap<RecordKey, Record> {
  Front() {
    name_ = "table";
    traceHandleIs("table");
    startLocally();
  }
  using ControlBase::startLocally;
};

class Table final : public Front {
 public:
  explicit Table(const MapDescriptor& options) {
    entityNotify_.collectionFn = [this] {
      ++collections;
      heard = contents();
    };
    // The second word is there as long as the function is: a sanitizer sees if it isn't.
    const std::array<int*, 3> isThere{&calls, &calls, &calls};
    entityNotify_.valueFn = [this, isThere](const Record& record) {
      hear(record.key, record.value);
      EXPECT_GT(*isThere[1], 0);
    };
    entityNotify_.keyFn = [this](RecordKey key) { hear(key, safeLookup(key)); };
    entityNotify_.keyDelFn = [this, isThere](RecordKey key) {
      ++calls;
      ++removals;
      called.insert(key.number);
      // The records of a key shadow's first copy may have gone before the owner read it.
      const bool mayBeNew = collections > 0 && mode() == KlastType::keyshadow;
      EXPECT_TRUE(heard.erase(key.number) || mayBeNew) << key;
      if (during) during();
      EXPECT_GT(*isThere[1], 0);
    };
    init(options);
  }

  void write(std::uint32_t key, std::uint32_t value) { safeWrite(Record({key}, value)); }
  void remove(std::uint32_t key) { safeRemove({key}); }
  std::uint32_t safeLookup(RecordKey key) const {
    bool found;
    Record copy;
    const Record& record = KlastMap::safeLookup(key, found, &copy);
    EXPECT_TRUE(record.isSound() || !found);
    EXPECT_TRUE(copy == record || mode() != KlastType::keyshadow);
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
  int collections = 0;
  int calls = 0, removals = 0;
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
  EXPECT_EQ(shadow.contents(), writer.contents());
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_EQ(shadow.calls, 100);
  settle(loop);
  EXPECT_EQ(shadow.mountStatus(), 2);
  EXPECT_EQ(shadow.calls, 100);
  writer.write(5, 500);
  writer.remove(6);
  settle(loop);
  EXPECT_EQ(shadow.calls, 102);
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_TRUE(shadow.quiesced());
  EXPECT_TRUE(writer.quiesced());
}

// A shadow that left what the writer answers unread would lose it after some 300 turns.
TEST_P(Shadows, KeepABusyWriter) {
  Table writer(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  for (std::uint32_t i = 0; i < 2000; ++i) {
    writer.write(i % 100, i);
    loop.dispatch();
  }
  settle(loop);
  EXPECT_EQ(shadow.readerCounters().connections, 1);
  EXPECT_EQ(shadow.readerCounters().resyncs, 0);
}

// Inserts, changes and removals at random, with a table that grows and shrinks. What the callbacks
// said is the table, and a shadow hears of no record that nobody touched.
TEST_P(Shadows, HearOfAllThatChanges) {
  Random random;
  Mem::Local::alwaysMovesIs(true);
  Table writer(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);  // else the writer may go far ahead before it knows the shadow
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
    settle(loop);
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

// The owner leaves the table when it hears of a change: while the table is mounted, or later.
TEST_P(Shadows, CanBeLeftFromWithinACallback) {
  Table writer(writing());
  for (std::uint32_t i = 0; i < 100; ++i) writer.write(i, i);
  for (const int calls : {1, 50, 100, 101, 103}) {
    SCOPED_TRACE(calls);
    Table shadow({.mode = GetParam(), .localMem = false});
    shadow.during = [&] {
      if (shadow.calls >= calls) shadow.controlDetach();
    };
    settle(loop);
    for (std::uint32_t i = 0; i < 5; ++i) i % 2 ? writer.remove(i) : writer.write(i, 1000 + i);
    settle(loop);
    EXPECT_FALSE(shadow.initialized());
    EXPECT_EQ(shadow.mountStatus(), 0);
    EXPECT_EQ(shadow.heard, Contents());
    EXPECT_EQ(shadow.contents(), Contents());
    shadow.init({.mode = GetParam(), .localMem = false});  // hears of a record, and leaves
    EXPECT_FALSE(shadow.initialized());
    shadow.during = nullptr;
    shadow.init({.mode = GetParam(), .localMem = false});
    EXPECT_EQ(shadow.contents(), writer.contents());
    for (std::uint32_t i = 0; i < 5; ++i) writer.write(i, i);
  }
}

// An owner who waits for something lets the event loop run while it hears of a change. Meanwhile
// the writer goes on or starts again, and the owner may leave the table and come back.
TEST_P(Shadows, LetTheirOwnersRunTheEventLoop) {
  Random random;
  const MapDescriptor options{.mode = GetParam(), .localMem = false};
  auto writer = std::make_unique<Table>(writing());
  Table shadow(options);
  const auto change = [&] {
    const std::uint32_t key = random() % 20;
    random() % 3 ? writer->write(key, random() % 1000) : writer->remove(key);
  };
  int depth = 0;
  const auto wait = [&] {
    if (depth == 3 || random() % 3) return;
    ++depth;
    const unsigned event = random() % 16;
    if (event == 0) writer->cleanupAndDetach();
    if (event < 3) writer = nullptr, writer = std::make_unique<Table>(writing());
    if (event == 3) shadow.notifying(false), shadow.notifying(true);
    if (event == 4) shadow.controlDetach(), loop.dispatch(), shadow.init(options);
    change();
    random() % 4 ? loop.dispatch() : settle(loop);
    --depth;
  };
  for (int round = 0; round < 500; ++round) {
    shadow.during = wait;
    for (unsigned steps = random() % 30; steps > 0; --steps) change();
    for (unsigned turns = random() % 30; turns > 0; --turns) loop.dispatch();
    shadow.during = nullptr;
    settle(loop);
    ASSERT_EQ(shadow.contents(), writer->contents()) << "in round " << round;
    ASSERT_EQ(shadow.heard, writer->contents()) << "in round " << round;
  }
}

// Each look at the clock may end a slice.
struct RestlessClock {
  RestlessClock() {
    Pelto::EventLoop::clockIs(
        [] { return now += std::chrono::milliseconds(looks++ % 7 ? 0 : 60); });
  }
  ~RestlessClock() { Pelto::EventLoop::clockIs(nullptr); }

  static inline Pelto::EventLoop::Clock::time_point now{};
  static inline unsigned looks = 0;
};

// Writers that start again, on their files or on new ones, while shadows are in the middle of
// something. No shadow needs a minute's patience to be right again.
TEST_P(Shadows, OutliveTheirWriters) {
  Random random;
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  shadow.sampleIs(3);
  for (int round = 0; round < 1000; ++round) {
    for (unsigned steps = random() % 100; steps > 0; --steps) {
      const std::uint32_t key = random() % 200;
      random() % 3 ? writer->write(key, random() % 1000) : writer->remove(key);
    }
    for (unsigned turns = random() % 5; turns > 0; --turns) loop.dispatch();
    const auto start = clock.now;
    const unsigned event = random() % 8;
    if (event == 0) writer->cleanupAndDetach();
    if (event < 4) {
      writer = nullptr;
      if (event == 1) std::fstream(folder.base() + "/klast/table/buckets") << "no buckets";
      if (random() % 2) loop.dispatch();
      writer = std::make_unique<Table>(writing());
    }
    if (event == 4) shadow.notifying(false), loop.dispatch(), shadow.notifying(true);
    settle(loop);
    ASSERT_EQ(shadow.contents(), writer->contents()) << "in round " << round << ", event " << event;
    ASSERT_EQ(shadow.heard, writer->contents()) << "in round " << round << ", event " << event;
    ASSERT_LT(clock.now - start, std::chrono::seconds(2));
  }
}

// The owner hears nothing of the first copy, while the writer goes on. When it is complete, the
// owner reads it, and from then on hears of each change.
TEST_P(Shadows, TakeTheirFirstCopyInSlices) {
  Random random;
  const RestlessClock clock;
  for (const unsigned removals : {1, 9}) {  // of ten changes: the table grows, or shrinks
    Table writer(writing());
    for (std::uint32_t i = 0; i < 1000; ++i) writer.write(i, i);
    Table shadow({.mode = GetParam(), .localMem = false, .asynchronous = true});
    EXPECT_EQ(shadow.members(), 0);
    while (shadow.collections == 0) {
      ASSERT_EQ(shadow.calls, 0);
      for (int steps = 0; steps < 20; ++steps) {
        const std::uint32_t key = random() % 2000;
        random() % 10 < removals ? writer.remove(key) : writer.write(key, random() % 1000);
      }
      loop.dispatch();
    }
    EXPECT_GT(shadow.readerCounters().syncYields, 10);
    settle(loop);
    EXPECT_GT(shadow.calls, 0);
    EXPECT_EQ(shadow.collections, 1);
    EXPECT_EQ(shadow.heard, writer.contents());
    writer.cleanupAndDetach();
  }
}

// With no time at all a shadow still takes one record after the other.
TEST_P(Shadows, GetOnInTheShortestSlices) {
  Table writer(writing());
  Table shadow({.mode = GetParam(), .localMem = false, .asynchronous = true});
  shadow.sampleIs(0);
  shadow.yieldTimeIs(-1);
  for (std::uint32_t i = 0; i < 10; ++i) writer.write(i, i);
  for (int turns = 0; turns < 100; ++turns) loop.dispatch();
  EXPECT_EQ(shadow.heard, writer.contents());
}

// A shadow that may have missed changes compares all records. It tells the owner of those that have
// changed; one that has nothing but the keys, of all.
TEST_P(Shadows, TellWhatTheyHaveMissed) {
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  shadow.called.clear();
  writer = nullptr;
  writer = std::make_unique<Table>(writing());
  writer->write(3, 33);
  writer->remove(4);
  while (shadow.readerCounters().syncYields == 0) loop.dispatch();
  writer->write(5, 55);
  writer->write(1000, 1);
  settle(loop);
  EXPECT_EQ(shadow.readerCounters().resyncs, 1);
  EXPECT_EQ(shadow.heard, writer->contents());
  if (GetParam() == KlastType::shadow)
    EXPECT_THAT(shadow.called, testing::ElementsAre(3, 4, 5, 1000));
  else
    EXPECT_EQ(shadow.called.size(), 1001);
}

/// What a writer does that is killed before it tells of a change.
void changeSilently(const std::string& folder, std::uint32_t key, std::uint32_t from,
                    std::uint32_t to) {
  const std::string path = folder + "/klast/table/slots";
  const auto bytesOf = [](const Record& record) {
    return std::string(reinterpret_cast<const char*>(&record), sizeof record);
  };
  std::string all(std::filesystem::file_size(path), '\0');
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  file.read(all.data(), static_cast<std::streamsize>(all.size()));
  const std::size_t at = all.rfind(bytesOf(Record({key}, from)));
  ASSERT_NE(at, all.npos);
  file.seekp(static_cast<std::streamoff>(at)) << bytesOf(Record({key}, to));
}

// Until another writer comes, a shadow has what the last one has left: what that hadn't told yet,
// what it would never have told, and the changes of one that ended before the shadow heard of it.
TEST_P(Shadows, HaveWhatTheirWriterHasLeft) {
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  Contents expected;
  const auto expect = [&](std::uint32_t key, std::uint32_t value) {
    expected[key] = value;
    settle(loop);
    EXPECT_EQ(shadow.heard, expected);
    EXPECT_EQ(shadow.contents(), expected);
    EXPECT_FALSE(shadow.quiesced());
  };
  for (std::uint32_t i = 0; i < 300; ++i) writer->write(i, expected[i] = i);
  writer = nullptr;
  expect(1, 1);
  writer = std::make_unique<Table>(writing());
  settle(loop);
  writer = nullptr;
  changeSilently(folder.base(), 2, 2, 22);
  expect(2, 22);
  std::make_unique<Table>(writing())->write(3, 33);
  expect(3, 33);
}

// Neither end says that a shadow is in step before it has compared its copy.
TEST_P(Shadows, AreInStepWhenTheyHaveCompared) {
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  shadow.sampleIs(3);
  settle(loop);
  EXPECT_TRUE(shadow.quiesced() && writer->quiesced());
  writer = nullptr;
  settle(loop);
  changeSilently(folder.base(), 999, 999, 0);
  writer = std::make_unique<Table>(writing());
  const std::uint32_t yields = shadow.readerCounters().syncYields;
  while (shadow.heard[999] != 0) {
    ASSERT_FALSE(shadow.quiesced() || writer->clientQuiesced(Mem::processName()));
    loop.dispatch();
  }
  EXPECT_GT(shadow.readerCounters().syncYields, yields + 10);
  settle(loop);
  EXPECT_TRUE(shadow.quiesced() && writer->quiesced());
}

// When the last shadow has read how records have moved, the writer goes on in its other file. There
// is nothing that would wake the first one.
TEST_P(Shadows, AreInStepAfterAShrink) {
  Table writer(writing());
  for (std::uint32_t i = 0; i < 256; ++i) writer.write(i, i);
  const MapDescriptor options{.mode = GetParam(), .localMem = false};
  Table first(options), last(options);
  settle(loop);
  last.notifying(false);
  for (std::uint32_t i = 0; i < 200; ++i) writer.remove(i);
  EXPECT_GT(writer.writerCounters().slotShrinks, 0);
  settle(loop);
  last.notifying(true);
  settle(loop);
  EXPECT_TRUE(writer.quiesced() && first.quiesced() && last.quiesced());
}

// A new record takes the place of one that has gone: the owner hears of both, one after the other.
TEST_P(Shadows, AreInStepWhenBothAreTold) {
  Table writer(writing());
  writer.write(1, 1);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  std::vector<bool> answers;
  shadow.during = [&] { answers.push_back(shadow.quiesced()); };
  writer.remove(1);
  writer.write(2, 2);
  settle(loop);
  EXPECT_THAT(answers, testing::ElementsAre(false, true));
}

// An owner asks while it hears of a record that has changed again since, and of which the writer
// tells in its other file.
TEST_P(Shadows, MissNothingIfTheirOwnersAskInACallback) {
  Table writer(writing());
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  shadow.during = [&] {
    shadow.during = nullptr;
    for (const std::uint32_t key : {1, 2})
      for (std::uint32_t value = 0; value < 400; ++value) writer.write(key, value);
    EXPECT_FALSE(shadow.quiesced());
  };
  writer.write(1, 1000);
  settle(loop);
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_TRUE(shadow.quiesced());
}

// Where a record is stored is nobody's business.
TEST_P(Shadows, HearNothingOfRecordsThatHaveMoved) {
  auto writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 256; ++i) writer->write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  shadow.calls = 0;
  writer = nullptr;
  writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 200; ++i) writer->remove(i);
  EXPECT_GT(writer->writerCounters().slotShrinks, 0);
  settle(loop);
  EXPECT_EQ(shadow.heard, writer->contents());
  EXPECT_EQ(shadow.removals, 200);
  EXPECT_EQ(shadow.calls, GetParam() == KlastType::shadow ? 200 : 256);
}

// Its records are read from the writer's memory, also those that have moved there since.
TEST_P(Shadows, FindRecordsThatHaveMoved) {
  Table writer(writing());
  for (std::uint32_t i = 0; i < 256; ++i) writer.write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  for (std::uint32_t i = 0; i < 200; ++i) writer.remove(i);
  EXPECT_GT(writer.writerCounters().slotShrinks, 0);
  for (std::uint32_t i = 200; i < 256; ++i) EXPECT_EQ(shadow.safeLookup({i}), i);
}

// The same while they compare their copies: the first removals come before, the others so many
// slices later.
TEST_P(Shadows, HearNothingOfMovesWhileTheyCompare) {
  const RestlessClock clock;
  for (const auto& [early, slices] : {std::pair{0u, 30u}, {900u, 10u}}) {
    SCOPED_TRACE(early);
    auto writer = std::make_unique<Table>(writing());
    for (std::uint32_t i = 0; i < 1000; ++i) writer->write(i, i);
    Table shadow({.mode = GetParam(), .localMem = false});
    shadow.sampleIs(3);
    settle(loop);
    writer = nullptr;
    writer = std::make_unique<Table>(writing());
    for (std::uint32_t i = 0; i < early; ++i) writer->remove(i);
    const std::uint32_t yields = shadow.readerCounters().syncYields;
    while (shadow.readerCounters().syncYields < yields + slices) loop.dispatch();
    for (std::uint32_t i = early; i < 980; ++i) writer->remove(i);
    settle(loop);
    EXPECT_EQ(writer->capacity(), 64u);
    EXPECT_EQ(shadow.heard, writer->contents());
    EXPECT_EQ(shadow.removals, 980);
    writer->cleanupAndDetach();
  }
}

// And while they compare their copies with what a writer has left, when the next one hasn't heard
// of them yet: what that moves now was in slots that they have yet to look at.
TEST_P(Shadows, HearNothingOfMovesBeforeTheyConnect) {
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(i, i);
  Table shadow({.mode = GetParam(), .localMem = false});
  shadow.sampleIs(3);
  settle(loop);
  writer = nullptr;
  const std::uint32_t yields = shadow.readerCounters().syncYields;
  while (shadow.readerCounters().syncYields < yields + 50) loop.dispatch();
  writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 980; i-- > 0;) writer->remove(i);
  EXPECT_GT(writer->writerCounters().slotShrinks, 0);
  shadow.sampleIs(1000);  // the next slice goes to the end
  settle(loop);
  EXPECT_EQ(shadow.heard, writer->contents());
  EXPECT_EQ(shadow.contents(), writer->contents());
  EXPECT_EQ(shadow.removals, 980);
}

// Nor is it that a writer was killed in the middle of a change: here, before it had counted them.
TEST_P(Shadows, HearNothingOfWhatAWriterLeftUndone) {
  const RestlessClock clock;
  auto writer = std::make_unique<Table>(writing());
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(i, i);
  for (std::uint32_t i = 0; i < 300; ++i) writer->remove(i);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  shadow.calls = 0;
  shadow.during = [&] { EXPECT_EQ(shadow.safeLookup({999}), 999u); };
  writer = nullptr;
  std::fstream(folder.base() + "/klast/table/slots", std::ios::in | std::ios::out)
      .seekp(164)
      .put(0);
  writer = std::make_unique<Table>(writing());
  writer->write(300, 0);
  writer->remove(301);
  settle(loop);
  EXPECT_EQ(shadow.heard, writer->contents());
  EXPECT_EQ(shadow.contents(), writer->contents());
  EXPECT_EQ(shadow.removals, 1);
  EXPECT_EQ(shadow.calls, GetParam() == KlastType::shadow ? 2 : 700);
  EXPECT_TRUE(shadow.quiesced() && writer->quiesced());
}

TEST_P(Shadows, CanBeReadWhileTheirTableStartsAnew) {
  Table writer(writing());
  writer.write(1, 10);
  Table shadow({.mode = GetParam(), .localMem = false});
  ASSERT_EQ(shadow.safeLookup({1}), 10u);
  shadow.calls = 0;
  shadow.during = [&] { EXPECT_EQ(shadow.safeLookup({1}), 0u); };
  shadow.startLocally();
  EXPECT_EQ(shadow.calls, 1);
}

// A large table's copy takes memory, and the time for it, as far as it has come.
TEST_P(Shadows, StartAtOnce) {
  const RestlessClock clock;
  const auto pages = [] {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
  };
  Table writer({.localMem = false, .maxSize = 1'000'000, .fixedCapacity = true});
  writer.write(1, 1);
  Table shadow({.mode = GetParam(), .localMem = false, .asynchronous = true});
  const long before = pages();
  while (shadow.readerCounters().shadowGrows == 0) loop.dispatch();
  EXPECT_LT(pages() - before, 200);
}

// There is no room for the changes that a shadow hasn't read yet. It gets them all the same, and
// the writer goes on: here, through a shrink.
TEST_P(Shadows, FollowAWriterWithoutRoom) {
  Table writer(writing());
  for (std::uint32_t i = 0; i < 1000; ++i) writer.write(i, 1);
  Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  {
    const FileSizeLimit little(1);
    for (std::uint32_t i = 0; i < 900; ++i) writer.remove(i);
    for (std::uint32_t i = 900; i < 1000; ++i) writer.write(i, 2);
  }
  settle(loop);
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_TRUE(writer.validate());
}

// Whatever an owner throws when it hears that its table has gone, the table comes back: after
// damage, and when a shadow has given up for another reason.
TEST_P(Shadows, ComeBackToOwnersThatThrow) {
  Table writer(writing());
  writer.write(1, 1);
  Front shadow;
  MapDescriptor options{.mode = GetParam(), .localMem = false, .asynchronous = true};
  options.onReadyFn = [](auto*, bool isReady) {
    if (!isReady) throw std::runtime_error("for a test");
  };
  shadow.init(options);
  settle(loop);
  EXPECT_THROW(shadow.corruptionDetected("for a test"), std::runtime_error);
  EXPECT_EQ(shadow.mountStatus(), 0);
  settle(loop);
  EXPECT_EQ(shadow.members(), 1);

  const RecordOps ops;
  const auto nobody = std::make_shared<const Klast::Notify<RecordKey, Record>>();
  Klast::KlastReader<RecordKey, Record> reader(shadow.debugHandler(), "table", ops);
  Klast::ShadowStore<RecordKey, Record> copy(shadow.debugHandler(), ops, reader, nobody, false);
  Klast::ShadowFollower follower(shadow, reader, copy, reader.counters(), reader.rootPath());
  try {
    throw std::bad_alloc();
  } catch (...) {
    follower.giveUp();
  }
  settle(loop);
  EXPECT_EQ(shadow.members(), 1);
}

/// Calls `test` with a function that gives one word of a file a value that it hasn't got: each of
/// the first words a few. Afterwards it has its own again.
void damage(const std::string& path, int words,
            const std::function<void(const std::function<void()>& spoil)>& test) {
  for (int word = 0; word < words; ++word)
    for (int way = 0; way < 5; ++way) {
      SCOPED_TRACE(testing::Message() << path << ", word " << word << ", way " << way);
      std::fstream file;
      std::uint32_t sound = 0;
      const auto write = [&](std::uint32_t value) {
        file.seekp(4 * word).write(reinterpret_cast<const char*>(&value), 4).flush();
      };
      test([&] {
        file.open(path, std::ios::in | std::ios::out | std::ios::binary);
        file.seekg(4 * word).read(reinterpret_cast<char*>(&sound), 4);
        write(std::array{0u, 1u, sound + 1, sound ^ 0x80000000, ~0u}[way]);
      });
      write(sound);
    }
}

// A word may have any version, also one that it can't have reached by itself.
TEST_P(Shadows, FollowFilesOfTheGreatestVersion) {
  std::make_unique<Table>(writing())->write(1, 1);
  const std::pair<const char*, int> versions[] = {
      {"slots", 176}, {"buckets", 16}, {"conquer.1", 32}, {"conquer.1", 56}, {"conquer.2", 56}};
  for (const auto& [name, offset] : versions) {
    std::fstream file(folder.base() + "/klast/table/" + name);
    file.seekp(offset).write("\xff\xff\xff\xff", 4);
  }
  Table writer(writing());
  const Table reader({.mode = KlastType::reader, .localMem = false});
  const Table shadow({.mode = GetParam(), .localMem = false});
  writer.write(2, 2);
  settle(loop);
  EXPECT_EQ(reader.contents(), (Contents{{1, 1}, {2, 2}}));
  EXPECT_EQ(shadow.contents(), reader.contents());
}

// Whatever the files say, a shadow finds the table or an empty one, and comes to an end.
TEST_P(Shadows, SurviveDamagedFiles) {
  std::make_unique<Table>(writing())->write(1, 1);
  for (const char* name : {"slots", "buckets", "conquer.1", "conquer.2"})
    damage(folder.base() + "/klast/table/" + name, 100, [&](const auto& spoil) {
      spoil();
      Front shadow;
      shadow.init({.mode = GetParam(), .localMem = false});
      settle(loop);
      Record record;
      Front::BaseIterator iterator(shadow);
      int steps = 0;
      for (bool more = iterator.first(record); more; more = iterator.next(record.key, record))
        ASSERT_LT(++steps, 5);
    });
}

// The same while it follows its writer.
TEST_P(Shadows, SurviveADamagedQueue) {
  damage(folder.base() + "/klast/table/conquer.1", 36, [&](const auto& spoil) {
    Table writer(writing());
    writer.write(1, 1);
    Front shadow;
    shadow.init({.mode = GetParam(), .localMem = false});
    settle(loop);
    for (std::uint32_t i = 0; i < 4; ++i) writer.write(i, i + 2);
    spoil();
    settle(loop);
    EXPECT_LE(shadow.members(), 4);
    writer.cleanupAndDetach();  // so that the next one reads the same words
  });
}

// Somebody writes over the word that says which file of the queue is in use, and shadows look for a
// change in the other one. The writer knows better, and puts the word right when it checks its
// files or goes on in another one. There may have been nothing to look for.
TEST_P(Shadows, AreLedBackToTheQueue) {
  const TestClock clock;
  for (const std::uint32_t file : {1u, 7u})
    for (const std::uint32_t changes : {0u, 1u, 500u}) {
      SCOPED_TRACE(testing::Message() << changes << " changes with the number " << file);
      Table writer(writing());
      writer.write(1, 1);
      Table shadow({.mode = GetParam(), .localMem = false});
      settle(loop);
      const std::array<std::uint32_t, 2> word{99, file};
      std::fstream(folder.base() + "/klast/table/conquer.1", std::ios::in | std::ios::out)
          .seekp(32)
          .write(reinterpret_cast<const char*>(&word), sizeof word);
      for (std::uint32_t i = 0; i < changes; ++i) {
        writer.write(1, 2 + i);
        settle(loop);
      }
      EXPECT_EQ(writer.validate(), changes == 500);
      clock.pass(std::chrono::minutes(1));  // if a shadow has seen that it can't be
      settle(loop);
      EXPECT_EQ(shadow.heard, writer.contents());
      writer.write(1, 1000);
      settle(loop);
      EXPECT_EQ(shadow.heard, writer.contents());
      EXPECT_TRUE(writer.validate());
      writer.cleanupAndDetach();
    }
}

// The other file has never been used. That can't be for who has heard of a change, so the writer is
// told to check its files.
TEST_P(Shadows, FindThatTheyWereLedAstray) {
  const TestClock clock;
  Table writer(writing());
  writer.write(1, 1);
  const Table shadow({.mode = GetParam(), .localMem = false});
  settle(loop);
  std::fstream(folder.base() + "/klast/table/conquer.1", std::ios::in | std::ios::out)
      .seekp(36)
      .put(1);
  writer.write(1, 2);
  for (const int seconds : {0, 2, 60}) {
    clock.pass(std::chrono::seconds(seconds));
    settle(loop);
  }
  EXPECT_EQ(shadow.heard, writer.contents());
  EXPECT_TRUE(shadow.quiesced());
}

INSTANTIATE_TEST_SUITE_P(Type, Shadows, testing::Values(KlastType::shadow, KlastType::keyshadow));

}  // namespace
}  // namespace Test
