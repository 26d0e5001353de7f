#include "Klast/writer/KlastWriter.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "../Mem/tables.h"
#include "../Random.h"
#include "Kiv/Trace.h"
#include "Klast/KlastMap.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/writer/KlastTemporary.h"
#include "Mem/ReaderKickSm.h"
#include "records.h"
#include "tests/inAChild.h"

namespace Test {
namespace {

using Klast::IterHint;
using Klast::MapDescriptor;
using testing::HasSubstr;
using Writer = Klast::KlastWriter<RecordKey, Record>;

struct Writers : testing::TestWithParam<bool> {
  std::unique_ptr<Writer> start(MapDescriptor options = {.maxSize = 100}) {
    options.localMem = GetParam();
    auto writer = std::make_unique<Writer>(handler, "table", RecordOps(), options, "Test::Owner");
    EXPECT_TRUE(writer->initialize());
    return writer;
  }

  const TablesFolder folder;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler{"writer"};
};

using Contents = std::map<std::uint32_t, std::uint32_t>;

Contents contents(const Klast::KlastBase<RecordKey, Record>& table) {
  Contents found;
  Record record;
  IterHint hint;
  for (bool isThere = table.first(record, hint); isThere;
       isThere = table.next(record.key, record, hint)) {
    EXPECT_TRUE(record.isSound());
    EXPECT_TRUE(found.emplace(record.key.number, record.value).second);
  }
  return found;
}

// Every operation at random, through growth and shrinking, against a plain map. The files of a
// writer that has ended are gone on with.
TEST_P(Writers, doWhatAMapDoes) {
  Random random;
  const auto below = [&](unsigned limit) { return static_cast<unsigned>(random() % limit); };
  std::map<std::uint32_t, std::uint32_t> expected;
  for (const bool alwaysMoves : {false, true}) {
    Mem::Local::alwaysMovesIs(alwaysMoves);
    std::unique_ptr<Writer> writer = start();
    for (int round = 0; round < 60; ++round) {
      const unsigned keys = 1 + below(2000), deletions = below(10);
      for (int step = 0; step < 300; ++step) {
        const RecordKey key{below(keys)};
        Record removed;
        bool isThere = expected.contains(key.number);
        if (below(10) < deletions) {
          EXPECT_EQ(writer->remove(key, removed), isThere);
          EXPECT_TRUE(!isThere || removed.value == expected[key.number]);
          expected.erase(key.number);
        } else if (below(3)) {
          const Record record(key, below(1000));
          EXPECT_EQ(*writer->write(record, true), record);
          expected[key.number] = record.value;
        } else if (Record* staged =
                       below(2) ? writer->directWrite(key) : writer->directUpdate(key)) {
          EXPECT_EQ(staged->key, key);
          *staged = Record(key, below(1000));
          staged->key.number += below(2);  // as if another record had been assigned
          expected[key.number] = staged->value;
          writer->directCommit();
        }
        writer->lookup(key, isThere);
        EXPECT_EQ(isThere, expected.contains(key.number));
        if (IterHint hint; below(4) == 0 && writer->first(removed, hint) && below(2)) {
          EXPECT_TRUE(writer->remove(removed.key, removed));
          expected.erase(removed.key.number);
        }
      }
      EXPECT_EQ(contents(*writer), expected);
      EXPECT_EQ(writer->members(), expected.size());
      ASSERT_TRUE(writer->validate());
      if (below(5) || GetParam()) continue;
      const std::uint64_t sequence = writer->sequence();
      writer.reset();
      writer = start();
      EXPECT_EQ(writer->sequence(), sequence);
      ASSERT_EQ(contents(*writer), expected);
    }
    if (GetParam()) expected.clear();
  }
  Mem::Local::alwaysMovesIs(false);
}

INSTANTIATE_TEST_SUITE_P(LocalMem, Writers, testing::Bool());

/// A writer of files, and what its log says.
struct SharedWriter : testing::Test {
  SharedWriter() {
    Kiv::traceOutputIs([this](const std::string& line) { log += line + '\n'; });
    Kiv::traceLevelsIs("writer", 0b11);
  }
  ~SharedWriter() override {
    Kiv::traceLevelsIs("writer", 1);
    Kiv::traceOutputIs(nullptr);
  }
  std::unique_ptr<Writer> start(MapDescriptor options = {.maxSize = 1000}) {
    options.localMem = false;
    auto writer = std::make_unique<Writer>(handler, "table", RecordOps(), options, "Test::Owner");
    writer->initialize();
    return writer;
  }

  /// Nothing if a reader would find damage.
  Contents contentsForReaders() try {
    Klast::KlastReader<RecordKey, Record> reader(handler, "table", RecordOps());
    return reader.initialize() ? contents(reader) : Contents();
  } catch (const Pelto::CorruptionDetectedException&) {
    return {};
  }

  std::uint32_t numBuckets() {
    Klast::Reader::Counters counters;
    Klast::BucketReaderTable buckets(handler, path, counters);
    return buckets.attach() ? buckets.liveCount().value : 0;
  }

  const TablesFolder folder;
  const Klast::RootPath path{"table"};
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler{"writer"};
  std::string log;
};

struct Damage {
  const char* file;
  std::size_t offset;
  std::uint32_t word;
  const char* reason;

  void happen(const Klast::RootPath& path) const {
    const Mem::Descriptor opened = path.openFile(file, O_RDWR);
    ASSERT_EQ(::pwrite(opened.get(), &word, 4, static_cast<off_t>(offset)), 4);
  }
};

constexpr std::size_t slotOf(std::uint32_t index) { return 184 + 32 * (index + 1); }

// The table has the keys 0 to 39, in the slots of these numbers, and 64 buckets.
const Damage damages[] = {
    {"slots", 0, 1, "bad magic"},
    {"slots", 8, 12, "bad version: 12"},
    {"slots", 12, 77, "will be lost"},
    {"slots", 152, 5, "checksum fail"},
    {"slots", 164, 65, "bad occupiedSlots: 65"},
    {"slots", 164, 39, "walkedSlots:40 is greater than header->occupiedSlots:39"},
    {"slots", 164, 41, "mismatch header->occupiedSlots:41 count:40"},
    {"slots", 168, 64, "bad freeSlots: 64"},
    {"slots", 168, 0, "corrupted free slot not marked as empty: 0"},
    {"slots", 172, 63, "bad mostSlots:63"},
    {"slots", 172, 0x08000000, "bad mostSlots:134217728"},
    {"slots", 180, 0x08000000, "bad shmem size"},
    {"slots", slotOf(3) + 4, 3, "Validator::validate caught: WriterHashMap::next() corrupt order"},
    {"slots", slotOf(3) + 4, 64, "out-of-range index: 64"},
    {"slots", slotOf(3) + 8, 4, "slot: 3 not marked as occupied"},
    {"slots", slotOf(3) + 8, 7, "stuck LOOKASIDE bit: 0x7"},
    {"slots", slotOf(3) + 12, 1, "corrupt rhash detected, slot: 3"},
    {"slots", slotOf(3) + 16, 4, "corrupt key detected, slot: 3"},
    {"slots", slotOf(63) + 4, 50, "duplicate freeSlot detected: 50"},
    {"slots", slotOf(63) + 4, 64, "out of bound index: 64"},
    {"buckets", 0, 1, "bad magic"},
    {"buckets", 8, 3, "bad version: 3"},
    {"buckets", 12, 77, "will be lost"},
    {"buckets", 20, 0, "found invalid numBuckets:5:0"},
    {"buckets", 20, 3, "found invalid numBuckets:5:3"},
    {"buckets", 20, 0x80000001, "bad numBuckets"},
    {"buckets", 20, 0x40000000, "bad shmem size"},
    {"buckets", 32 + 4, 0x80000001, "with next bucket: 1"},
    {"buckets", 32 + 4, 0xffffffff, "thinks we've reached the end"},
    {"conquer.1", 0, 1, "bad magic"},
    {"conquer.1", 8, 3, "bad version: 3"},
    {"conquer.1", 16, 1000, "minSeq:1000 sequence:40"},
    {"conquer.1", 36, 2, "bad tableId:2"},
    {"conquer.1", 40, 5, "bad corralStart:5"},
    {"conquer.1", 48, 5, "bad corralStart:0"},
    {"conquer.1", 60, 0x20000000, "bad shmem size"},
    {"conquer.1", 64, 1000, "out of range"},
    {"conquer.1", 68, 7, "bad order: 2"},
    {"conquer.1", 68 + 8, 64, "slotId:64 mostSlots:64"},
    {"conquer.1", 68 + 8, 1, "duplicate notification at pos:0"},
    {"conquer.2", 8, 3, "bad version: 3"},
};

// Whatever the files say, the writer finds out, says why, and has what readers find.
TEST_F(SharedWriter, findsDamage) {
  for (const Damage& each : damages) {
    SCOPED_TRACE(std::string(each.file) + " at " + std::to_string(each.offset));
    std::unique_ptr<Writer> writer = start();
    for (std::uint32_t i = 0; i < 40; ++i) writer->write(Record(RecordKey{i}, i), true);
    writer.reset();
    each.happen(path);
    const Contents found = contentsForReaders();
    log.clear();
    writer = start();
    EXPECT_THAT(log, HasSubstr(each.reason));
    EXPECT_EQ(contents(*writer), found);
    EXPECT_EQ(log.find("will be lost") != log.npos, found.empty());
    writer->write(Record(RecordKey{7}, 7), true);
    EXPECT_TRUE(writer->validate());
    writer->cleanup();
  }
}

// Wherever the files are wrong, since a writer was killed or somebody has written there.
TEST_F(SharedWriter, hasWhatReadersFind) {
  Random random;
  std::unique_ptr<Writer> writer = start();
  for (std::uint32_t i = 0; i < 40; ++i) writer->write(Record(RecordKey{i}, i), true);
  writer.reset();
  const std::string sound = folder.base() + "/sound";
  std::filesystem::copy(path.prefix(), sound);
  for (int round = 0; round < 2000 && !HasFailure(); ++round) {
    std::filesystem::remove_all(path.prefix());
    std::filesystem::copy(sound, path.prefix());
    const char* const file = std::array{"slots", "buckets", "conquer.1", "conquer.2"}[random() % 4];
    const std::size_t offset = random() % 800 * 4;
    const std::uint32_t word =
        std::array{~0u, 0x80000001u, std::uint32_t(random() % 64)}[random() % 3];
    // A record's own content is for its reader to judge.
    if (file == std::string("slots") && offset > slotOf(0) && (offset - slotOf(0)) % 32 >= 16)
      continue;
    SCOPED_TRACE(Pelto::Util::text(file, " has ", word, " at ", offset));
    Damage{file, offset, word, ""}.happen(path);
    const Contents found = contentsForReaders();
    log.clear();
    EXPECT_EQ(contents(*start()), found) << log;
  }
}

// Words that somebody writes over while the writer uses them. The table has the keys 0 to 39.
const Damage damagesMeanwhile[] = {
    {"slots", 164, 0x7fffffff, "bad occupiedSlots: 2147483648"},
    {"slots", slotOf(7) + 4, 6, "next() corrupt order detected key:6 behind key:7"},
    {"buckets", 32 + 8 * 63 + 4, 0x80000000, "has bucket: 63 with next bucket: 0"},
    {"conquer.1", 60, 0x7fffffff, ""},  // of no use to the writer
    {"conquer.1", 64, 0x7fffffff, "notify() conquer index out-of-range, pos:2147483647"},
    {"conquer.1", 68 + 8, 0x7fffffff, "notify() conquer index out-of-range, slot:2147483647"},
    {"conquer.2", 60, 0x7fffffff, ""},
};

TEST_F(SharedWriter, survivesDamageWhileItRuns) {
  for (const Damage& each : damagesMeanwhile) {
    SCOPED_TRACE(std::string(each.file) + " at " + std::to_string(each.offset));
    const std::unique_ptr<Writer> writer = start();
    for (std::uint32_t i = 0; i < 40; ++i) writer->write(Record(RecordKey{i}, i), true);
    each.happen(path);
    std::string reason;
    std::uint32_t key = 39;
    try {
      contents(*writer);
      while (++key < 1000) writer->write(Record(RecordKey{key}, key), true);
      --key;
    } catch (const Pelto::CorruptionDetectedException& damage) {
      reason = damage.what();
    }
    bool found;
    EXPECT_EQ(writer->lookup(RecordKey{key}, found).value, key);
    EXPECT_THAT(reason, HasSubstr(each.reason));
    EXPECT_EQ(reason.empty(), std::string(each.reason).empty());
    writer->cleanup();
  }
}

// Of a slot that damage has marked as being changed, readers would see the image. Whoever writes
// there next ends that: a new record, one that moves when the table shrinks, and the same one.
TEST_F(SharedWriter, endsWhatOnlyLooksLikeAChange) {
  const std::unique_ptr<Writer> writer = start();
  Klast::KlastReader<RecordKey, Record> reader(handler, "table", RecordOps());
  const auto write = [&](std::uint32_t key) { writer->write(Record(RecordKey{key}, key), true); };
  const auto remove = [&](std::uint32_t key) {
    Record removed;
    writer->remove(RecordKey{key}, removed);
  };
  const auto has = [&](std::uint32_t key) {
    bool found;
    return reader.lookup(RecordKey{key}, found) == Record(RecordKey{key}, key) && found;
  };
  for (std::uint32_t key = 0; key < 200; ++key) write(key);
  for (std::uint32_t key = 0; key < 136; ++key) remove(key);
  for (std::uint32_t slot = 0; slot < 136; ++slot)
    Damage{"slots", slotOf(slot) + 8, 22, ""}.happen(path);
  Damage{"slots", slotOf(199) + 8, 23, ""}.happen(path);
  ASSERT_TRUE(reader.initialize());
  write(199);
  write(198);  // has the image now
  EXPECT_TRUE(has(199));
  const std::uint32_t capacity = writer->capacity();
  remove(136);
  EXPECT_LT(writer->capacity(), capacity);
  for (std::uint32_t key = 0; key < 10; ++key) write(key);
  for (std::uint32_t key = 0; key < 200; ++key) EXPECT_EQ(has(key), key < 10 || key > 136) << key;
  EXPECT_TRUE(writer->validate());
}

// Until its commit nobody else sees anything of a change, nor does it outlive its writer.
TEST_F(SharedWriter, stagesChangesInItsOwnMemory) {
  std::unique_ptr<Writer> writer = start();
  for (std::uint32_t i = 0; i < 64; ++i) writer->write(Record(RecordKey{i}, i), true);
  const auto before = contents(*writer);
  for (const std::uint32_t key : {3, 64}) {  // the second one needs a larger table
    SCOPED_TRACE(key);
    *writer->directWrite(RecordKey{key}) = Record(RecordKey{key}, 1000);
    EXPECT_TRUE(writer->validate());
    EXPECT_EQ(contents(*writer), before);
    EXPECT_EQ(writer->members(), 64u);
    Record removed;
    EXPECT_THROW(writer->remove(RecordKey{5}, removed), Pelto::AssertionException);
    EXPECT_THAT(log, HasSubstr(key == 3 ? "remove() unbalanced directSlot:3 containing value:3: 3 "
                                        : "unbalanced directSlot:64 containing value:64: 1000 "));
    writer.reset();
    writer = start();
    EXPECT_EQ(contents(*writer), before);
  }
  writer->directWrite(RecordKey{64});
  Damage{"slots", slotOf(3) + 8, 4, ""}.happen(path);
  EXPECT_FALSE(writer->validate());
}

// Whatever a start lacks, it is refused or has all records, and the next one has them too. So it is
// with whole files, those of a writer that was killed while it changed the key 3, and a queue that
// must be made anew.
TEST_F(SharedWriter, losesNoRecordForWantOfAnything) {
  std::unique_ptr<Writer> writer = start();
  for (std::uint32_t i = 0; i < 300; ++i) writer->write(Record(RecordKey{i}, i), true);
  writer->write(Record(RecordKey{3}, 4), true);
  const Contents before = contents(*writer);
  const Damage states[] = {
      {"buckets", 28, 0, ""}, {"slots", slotOf(3) + 8, 11, ""}, {"conquer.1", 0, 1, ""}};
  std::vector<Limit::Resource> resources{RLIMIT_NOFILE, RLIMIT_FSIZE};
#if !defined __SANITIZE_ADDRESS__ && !defined __SANITIZE_THREAD__  // which need much memory
  resources.push_back(RLIMIT_AS);
#endif
  const auto limitFor = [](Limit::Resource resource, rlim_t more) {
    rlim_t pages = 0;
    if (resource == RLIMIT_AS) std::ifstream("/proc/self/statm") >> pages;
    return resource == RLIMIT_NOFILE ? limitForDescriptors(more) : (pages + more) * Mem::pageSize_;
  };
  const FileSizeLimit none(RLIM_INFINITY);  // lets no signal end the process
  Kiv::traceLevelsIs("writer", 0);          // traces take memory too
  for (const Limit::Resource resource : resources)
    for (const Damage& state : states) {
      bool isRefused = true;
      for (rlim_t more = 0; isRefused; ++more) {
        SCOPED_TRACE(Pelto::Util::text(state.file, ", resource ", resource, ", ", more));
        writer.reset();
        state.happen(path);
        try {
          const Limit few(resource, limitFor(resource, more));
          writer = start();
          isRefused = false;
        } catch (const std::exception&) {
          writer = start();
        }
        ASSERT_EQ(contents(*writer), before);
      }
    }
}

// What there is stays usable, also for the next writer.
TEST_F(SharedWriter, doesWithoutRoom) {
  const MapDescriptor options{.maxSize = 1000, .shrinkSlots = false};
  std::unique_ptr<Writer> writer = start(options);
  for (std::uint32_t i = 0; i < 300; ++i) writer->write(Record(RecordKey{i}, i), true);
  Record removed;
  for (std::uint32_t i = 0; i < 200; ++i) writer->remove(RecordKey{i}, removed);
  const FileSizeLimit full(0);
  for (std::uint32_t i = 0; i < 200; ++i) writer->write(Record(RecordKey{i}, i), true);
  const std::size_t told = log.find("goes on with 256 buckets");
  EXPECT_NE(told, log.npos);
  EXPECT_EQ(log.find("goes on with", told + 1), log.npos) << "it tries again at each record";
  for (std::uint32_t i = 0; i < 290; ++i) writer->remove(RecordKey{i}, removed);
  for (std::uint32_t i = 0; i < 290; ++i) writer->write(Record(RecordKey{i}, i), true);
  EXPECT_EQ(numBuckets(), 256u) << "there is room for so many";
  EXPECT_TRUE(writer->remove(RecordKey{1}, removed));
  const Contents before = contents(*writer);
  EXPECT_EQ(before.size(), 299u);
  writer.reset();
  writer = start(options);
  EXPECT_EQ(contents(*writer), before);
}

/// Lies over a folder while this exists.
struct SmallFileSystem {
  SmallFileSystem(const std::string& folder, const char* size)
      : place(folder), isThere(::mount("small", place.c_str(), "tmpfs", 0, size) == 0) {}
  ~SmallFileSystem() {
    if (isThere) ::umount2(place.c_str(), MNT_DETACH);
  }
  const std::string place;
  const bool isThere;
};

struct Follower : Klast::KlastMap<RecordKey, Record> {
  Follower() {
    name_ = "table";
    traceHandleIs("follower");
    startLocally();
    init(Klast::KlastType::shadow, false, 0);
  }
};

// The file system is full. So there is no room for new files before those who follow the damaged
// ones have let go of them.
TEST_F(SharedWriter, findsRoomWhenDamagedFilesHaveGone) {
  const SmallFileSystem small(folder.base(), "size=100k");
  if (!small.isThere) GTEST_SKIP() << "only root can have one";
  start()->write(Record(RecordKey{1}, 1), true);
  const Follower follower;
  EXPECT_EQ(follower.members(), 1u);
  std::ofstream(folder.base() + "/rest") << std::string(100'000, 'x');
  Damage{"slots", 0, 1, ""}.happen(path);
  EXPECT_THROW(start(), Pelto::InvalidInitializeException);
  settle(loop);
  EXPECT_EQ(follower.members(), 0u);
  EXPECT_EQ(start()->members(), 0u);
}

/// Has room in the same slot.
struct LongerRecord : Record {
  using Record::Record;
  std::uint32_t more = 7;
};

// To read them would answer what nobody has written.
TEST_F(SharedWriter, takesNoRecordsOfAnotherSize) {
  using Ops = Klast::Ops<RecordKey, LongerRecord>;
  static_assert(sizeof(Klast::Slot<LongerRecord>) == sizeof(Klast::Slot<Record>));
  start()->write(Record(RecordKey{1}, 1), true);
  EXPECT_FALSE((Klast::KlastReader<RecordKey, LongerRecord>(handler, "table", Ops()).initialize()));
  EXPECT_THAT(log, HasSubstr("another type of record, valueSize:12 slotSize:32 wanted:16 and 32"));
  Klast::KlastWriter<RecordKey, LongerRecord> next(handler, "table", Ops(),
                                                   {.localMem = false, .maxSize = 9}, "");
  next.initialize();
  EXPECT_EQ(next.members(), 0u);
  EXPECT_THAT(log, HasSubstr("will be lost"));
}

// A name can't be written over: what is there belongs to somebody.
TEST_F(SharedWriter, isTheOnlyOne) {
  std::unique_ptr<Writer> first = start();
  first->write(Record(RecordKey{1}, 1), true);
  EXPECT_THROW(start(), Pelto::InvalidInitializeException);
  Writer detached(handler, "table", RecordOps(), {.localMem = false, .maxSize = 9}, "");
  EXPECT_THROW(detached.cleanup(), Pelto::InvalidInitializeException);
  EXPECT_EQ(contents(*first).size(), 1u);
  inAChild([&] { first->cleanup(); });
  EXPECT_TRUE(Mem::connectToKickSocket(path));
  first->cleanup();
  EXPECT_FALSE(path.open());
}

// Once the files are removed, the name is free. Whatever the old writer does then, the next one has
// its files.
TEST_F(SharedWriter, leavesTheNextOneAlone) {
  std::unique_ptr<Writer> old = start();
  old->cleanup();
  const std::unique_ptr<Writer> next = start();
  EXPECT_THROW(old->cleanup(), Pelto::InvalidInitializeException);
  old.reset();
  EXPECT_NE(SharedMem::FenixFile::read(path), 0u);
  EXPECT_TRUE(Mem::connectToKickSocket(path));
}

/// A shadow that says how far it has read, and does nothing else.
struct SlowShadow : Mem::ReaderKickSm {
  SlowShadow(Pelto::Platform::DebugHandler& handler, const Klast::RootPath& path,
             const Writer& writer)
      : ReaderKickSm(handler, path) {
    doConnect(writer.fenixId());
    sendSequence(writer.sequence());
  }
  void readerKicksCounterInc(std::uint32_t) override {}
  std::uint64_t doProcessNotifications() override { return 0; }
  void handleConnected() override {}
  void handleAck() override {}
  void handleEnabled() override {}
};

/// Removes the first of the keys up to 499, until so many are left.
void removeTo(Writer& writer, std::uint32_t left) {
  Record removed;
  for (std::uint32_t key = 500 - writer.members(); key < 500 - left; ++key)
    writer.remove(RecordKey{key}, removed);
}

// As long as a shadow has to hear of a shrink, there is no other one; and the table outlives its
// writer in each state.
TEST_F(SharedWriter, keepsItsRecordsThroughAShrink) {
  for (const bool hasReadAll : {false, true}) {
    std::unique_ptr<Writer> writer = start();
    for (std::uint32_t i = 0; i < 500; ++i) writer->write(Record(RecordKey{i}, i), true);
    SlowShadow shadow(handler, path, *writer);
    settle(loop);
    removeTo(*writer, 100);
    const std::uint32_t capacity = writer->capacity();
    EXPECT_LT(capacity, 500u);
    removeTo(*writer, 31);
    EXPECT_EQ(writer->capacity(), capacity);
    if (hasReadAll) {
      shadow.sendSequence(writer->sequence());
      settle(loop);
      EXPECT_EQ(writer->capacity(), 64u);
      EXPECT_FALSE(writer->quiesced());
      for (std::uint32_t i = 0; i < 30; ++i) writer->write(Record(RecordKey{i}, i), true);
      shadow.sendSequence(writer->sequence());
      settle(loop);
    }
    EXPECT_TRUE(writer->validate());
    const auto before = contents(*writer);
    writer.reset();
    writer = start();
    EXPECT_EQ(contents(*writer), before);
    writer->cleanup();
  }
}

// The shadows of the writer before have to hear of a shrink too, until they leave, or have been
// awaited for long enough.
TEST_F(SharedWriter, waitsForShadowsToComeBack) {
  const TestClock clock;
  for (const bool comesBack : {false, true}) {
    std::unique_ptr<Writer> writer = start();
    for (std::uint32_t i = 0; i < 500; ++i) writer->write(Record(RecordKey{i}, i), true);
    std::optional<SlowShadow> shadow(std::in_place, handler, path, *writer);
    settle(loop);
    writer.reset();
    shadow.reset();
    writer = start();
    if (comesBack) shadow.emplace(handler, path, *writer);
    settle(loop);
    removeTo(*writer, 100);
    const std::uint32_t capacity = writer->capacity();
    removeTo(*writer, 31);
    EXPECT_EQ(writer->capacity(), capacity);
    EXPECT_FALSE(writer->quiesced());
    comesBack ? shadow.reset() : clock.pass(std::chrono::minutes(1));
    settle(loop);
    EXPECT_EQ(writer->capacity(), 64u);
    EXPECT_TRUE(writer->quiesced());
    EXPECT_TRUE(writer->validate());
    writer->cleanup();
  }
}

// Somebody writes over one of many changes that wait for a shadow. Later the queue is shorter than
// the writer remembers that change's place.
TEST_F(SharedWriter, findsThatAWaitingChangeIsGone) {
  const std::unique_ptr<Writer> writer = start();
  SlowShadow shadow(handler, path, *writer);
  settle(loop);
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(Record(RecordKey{i}, i), true);
  Damage{"conquer.1", 68 + 12 * 900 + 8, 7, ""}.happen(path);
  shadow.sendSequence(writer->sequence());
  settle(loop);
  for (std::uint32_t i = 0; i < 1000; ++i) writer->write(Record(RecordKey{7}, i), true);
  EXPECT_THAT([&] { writer->write(Record(RecordKey{900}, 1), true); },
              testing::ThrowsMessage<Pelto::CorruptionDetectedException>(
                  HasSubstr("tombstone() conquer index out-of-range, tomb:900 max:")));
}

}  // namespace
}  // namespace Test
