#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <map>
#include <mutex>
#include <random>
#include <thread>

#include "../Mem/tables.h"
#include "../Random.h"
#include "Kiv/PtrInterface.h"
#include "Klast/KlastBaseDummy.h"
#include "Klast/KlastMap.h"
#include "Klast/shadow/KlastShadow.h"
#include "Klast/writer/KlastTemporary.h"
#include "records.h"

// A writer that changes its table without a pause, and readers that look at it meanwhile.
namespace Test {
namespace {

using Klast::IterHint;
using Klast::KlastType;

/// These keys are always there, and their values only grow. The others come and go.
constexpr std::uint32_t constantKeys = 20;

struct Table final : Klast::KlastMap<RecordKey, Record> {
  explicit Table(KlastType mode) {
    name_ = "table";
    traceHandleIs("table");
    startLocally();
    init(mode, false, 100);
  }
};

/// Lets the table grow and shrink until somebody has seen enough of it.
void change(std::atomic<int>& starts, const std::atomic<bool>& isOver) {
  Pelto::EventLoop loop;
  Table table(KlastType::writer);
  std::mt19937 random(static_cast<unsigned>(starts));
  std::uint32_t value = 0;
  bool found;
  for (std::uint32_t key = 0; key < constantKeys; ++key)
    value = std::max(value, table.safeLookup({key}, found).value);
  const auto write = [&](RecordKey key) {
    const Record record(key, ++value);
    if (value % 3) return table.safeWrite(record);
    *table.directWrite(key) = record;
    table.directCommit();
  };
  for (std::uint32_t key = 0; key < constantKeys; ++key) write({key});
  ++starts;
  while (!isOver) {
    const unsigned keys = 1 + random() % 2000, removals = random() % 10;
    for (unsigned step = 0; step < keys && !isOver; ++step) {
      const RecordKey key{constantKeys + static_cast<std::uint32_t>(random() % keys)};
      if (random() % 10 < removals)
        table.safeRemove(key);
      else
        write(key);
      write({step % constantKeys});
    }
    loop.dispatch();
  }
}

class Reader {
 public:
  explicit Reader(KlastType mode = KlastType::reader) : table_(mode) {}

  /// Looks at single records, then at all of them in their order.
  void check() {
    for (std::uint32_t key = 0; key < constantKeys + 20; ++key) {
      bool found;
      const Record record = table_.safeLookup({key}, found);
      ASSERT_TRUE(found || key >= constantKeys || isShadow()) << key;
      if (found) see(record);
    }
    Record record;
    Table::BaseIterator iterator(table_);
    std::uint32_t constant = 0, previous = 0;
    for (bool more = iterator.first(record); more; more = iterator.next(record.key, record)) {
      see(record);
      constant += record.key.number < constantKeys;
      const std::uint32_t position = Pelto::Util::reverse(record.key.hash());
      ASSERT_GE(position, previous);
      previous = position;
    }
    ASSERT_TRUE(constant == constantKeys || isShadow());
    ASSERT_NE(table_.mountStatus(), 0);
  }
  void forget() { newest_.fill(0); }

 private:
  /// Its copy may lag.
  bool isShadow() const { return table_.mode() != KlastType::reader; }
  void see(const Record& record) {
    ASSERT_TRUE(record.isSound()) << record;
    if (record.key.number >= constantKeys) return;
    ASSERT_GE(record.value, newest_[record.key.number]);
    newest_[record.key.number] = record.value;
  }

  Table table_;
  std::array<std::uint32_t, constantKeys> newest_{};
};

struct Concurrent : testing::Test {
  const TablesFolder folder;
  Pelto::EventLoop loop;
};

/// One for each file, with room to grow.
void* placeOf(int file) {
  static std::mutex mutex;
  static std::map<ino_t, void*> places;
  const std::lock_guard lock(mutex);
  struct stat status;
  ::fstat(file, &status);
  void*& place = places[status.st_ino];
  for (const int access : {PROT_READ | PROT_WRITE, PROT_READ})  // a reader can't write
    if (!place || place == MAP_FAILED)
      place = ::mmap(nullptr, 1 << 24, access, MAP_SHARED, file, 0);
  return place;
}

// The thread sanitizer knows addresses, not pages: between two mappings of a file it sees nothing.
struct ConcurrentThreads : Concurrent, testing::WithParamInterface<KlastType> {};
TEST_P(ConcurrentThreads, seeWholeRecords) {
  Mem::Shared::placesAre(placeOf);
  Kiv::VFPtrInterface::enableThreadSafePointers = 1;
  std::atomic<int> starts = 0;
  std::atomic<bool> isOver = false;
  std::thread writer([&] { change(starts, isOver); });
  while (starts == 0) std::this_thread::yield();
  Reader reader(GetParam());
  for (int round = 0; round < 5000 && !HasFatalFailure(); ++round) {
    reader.check();
    loop.dispatch();
  }
  isOver = true;
  writer.join();
  Kiv::VFPtrInterface::enableThreadSafePointers = 0;
  Mem::Shared::placesAre(nullptr);
}

INSTANTIATE_TEST_SUITE_P(Modes, ConcurrentThreads,
                         testing::Values(KlastType::reader, KlastType::shadow,
                                         KlastType::keyshadow));

// A stopped writer stands still in the middle of any change. It goes on, or is killed there.
TEST_F(Concurrent, readersGoOnWhateverBecomesOfTheWriter) {
  struct Shared {
    std::atomic<int> starts;
    std::atomic<bool> isOver;
  };
  void* const memory =
      ::mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Shared& shared = *new (memory) Shared{};
  Reader reader;
  Random random;
  for (int kills = 1; kills <= 30 && !HasFatalFailure(); ++kills) {
    const pid_t writer = ::fork();
    if (writer == 0) {
      change(shared.starts, shared.isOver);
      ::_exit(0);
    }
    while (shared.starts < kills) std::this_thread::yield();
    settle(loop);
    reader.forget();
    for (int stops = 0; stops < 50 && !HasFatalFailure(); ++stops) {
      ::kill(writer, SIGCONT);
      reader.check();
      ::usleep(random() % 300);
      int status;
      ::kill(writer, SIGSTOP);
      ::waitpid(writer, &status, WUNTRACED);
      reader.check();
    }
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);
    reader.check();
  }
  ::munmap(memory, sizeof(Shared));
}

}  // namespace
}  // namespace Test
