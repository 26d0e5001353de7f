#include <gmock/gmock.h>

#include <atomic>
#include <set>
#include <thread>

#include "../Mem/tables.h"
#include "Kiv/Trace.h"
#include "Klast/KlastMap.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/writer/KlastWriter.h"
#include "records.h"

// While a table shrinks, its records move to other slots, and the last ones go with what they were.
namespace Test {
namespace {

using Writer = Klast::KlastWriter<RecordKey, Record>;
using Keys = std::set<std::uint32_t>;

struct Shadow final : Klast::KlastMap<RecordKey, Record> {
  Shadow() {
    name_ = "table";
    traceHandleIs("shadow");
    entityNotify_.keyDelFn = [this](RecordKey key) { gone.insert(key.number); };
    startLocally();
    init(Klast::KlastType::shadow, false, 0);
  }

  Keys gone;
};

/// A shadow in a thread of its own, which does nothing until it is let.
class WaitingShadow {
 public:
  WaitingShadow() { look(); }
  ~WaitingShadow() {
    isOver_ = true;
    ++turns_;
    turns_.notify_one();
    thread_.join();
  }

  /// Lets it catch up with its writer, and waits for that.
  void look() {
    const int turn = ++turns_;
    turns_.notify_one();
    while (done_ != turn) done_.wait(turn - 1);
  }
  /// What its owner has heard.
  const Keys& gone() const { return gone_; }

 private:
  void run() {
    Pelto::EventLoop loop;
    Shadow shadow;
    for (int turn = 1;; ++turn) {
      turns_.wait(turn - 1);
      if (isOver_) return;
      settle(loop);
      gone_ = shadow.gone;
      done_ = turn;
      done_.notify_one();
    }
  }

  std::atomic<int> turns_ = 0, done_ = 0;
  std::atomic<bool> isOver_ = false;
  Keys gone_;
  std::thread thread_{[this] { run(); }};
};

// What has only moved has never gone, whenever the shadow looks: once, behind any step of the
// shrink that the writer traces.
TEST(Moves, areNoRemovals) {
  const Keys staying{97, 98};  // in the slots of these numbers, which the shrink cuts off
  Pelto::Platform::DebugHandler handler("writer");
  bool isOver = false;
  for (int step = 1; !isOver && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const TablesFolder folder;
    Pelto::EventLoop loop;
    Writer writer(handler, "table", RecordOps(), {.localMem = false, .maxSize = 1000}, "");
    writer.initialize();
    for (std::uint32_t key = 0; key < 100; ++key) writer.write(Record({key}, key), true);
    WaitingShadow shadow;
    settle(loop);  // the writer knows that it has read all
    for (const std::uint32_t key : staying) writer.write(Record({key}, 1000), true);
    int steps = 0;
    Kiv::traceOutputIs([&](const std::string&) {
      if (++steps == step) shadow.look();
    });
    Record removed;
    for (std::uint32_t key = 99; writer.capacity() > 64; --key) {
      if (writer.members() == 32) Kiv::traceLevelsIs("writer", 1 << 9);
      if (!staying.contains(key)) writer.remove({key}, removed);
    }
    Kiv::traceLevelsIs("writer", 1);
    Kiv::traceOutputIs(nullptr);
    isOver = steps < step;
    shadow.look();
    EXPECT_THAT(shadow.gone(), testing::Not(testing::Contains(testing::AnyOfArray(staying))));
  }
}

// Slots come back when the table grows again, and so do files after a clean-up. No record is taken
// for one that was there before.
TEST(Moves, leaveNoVersionForAnotherRecord) {
  const TablesFolder folder;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler("writer");
  std::set<std::pair<std::uint32_t, std::uint32_t>> versions;
  for (int files = 0; files < 2; ++files) {
    Writer writer(handler, "table", RecordOps(), {.localMem = false, .maxSize = 1000}, "");
    writer.initialize();
    Klast::KlastReader<RecordKey, Record> reader(handler, "table", RecordOps());
    ASSERT_TRUE(reader.initialize());
    for (int life = 0; life < 3; ++life) {
      for (std::uint32_t key = 0; key < 100; ++key) writer.write(Record({key}, key), true);
      if (life > 0) {
        EXPECT_THROW(reader.validateVersionAnchor(), Mem::VersionMismatchException);
      }
      for (std::uint32_t key = 0; key < 100; ++key) {
        bool found;
        reader.lookup({key}, found);
        const auto [version, offset] = reader.getCacheVersionAnchor();
        EXPECT_TRUE(versions.emplace(version, offset).second) << files << life << key;
      }
      Record removed;
      for (std::uint32_t key = 0; key < 100; ++key) writer.remove({key}, removed);
    }
    writer.cleanup();
  }
}

}  // namespace
}  // namespace Test
