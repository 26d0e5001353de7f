#include "Klast/ReaderMounter.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <memory>
#include <optional>

#include "../Mem/tables.h"
#include "Kiv/Trace.h"
#include "Klast/ControlBase.h"
#include "Klast/KlastBaseDummy.h"
#include "Klast/Util.h"
#include "Klast/reader/KlastReader.h"
#include "Mem/VersionAnchor.h"
#include "TableByHand.h"

namespace Test {
namespace {

using Klast::Implementation;
using Klast::KlastType;
using testing::ElementsAre;
using testing::IsEmpty;
using Reader = Klast::KlastReader<RecordKey, Record>;
using Placeholder = Klast::KlastBaseDummy<RecordKey, Record>;

class Front final : public Klast::ControlBase {
 public:
  explicit Front(const std::string& name) {
    nameIs(name);
    traceHandleIs(name);
    startLocally();
    init(KlastType::reader, false, 0);
  }

  bool has(std::uint32_t key) {
    bool found;
    static_cast<Klast::KlastBase<RecordKey, Record>&>(*impl_).lookup(TableByHand::key(key), found);
    return found;
  }

 private:
  std::unique_ptr<Implementation> newTemporary() override { return newPlaceholder(nullptr); }
  std::unique_ptr<Implementation> newWriter() override { return newPlaceholder(nullptr); }
  std::unique_ptr<Implementation> newReader() override {
    return std::make_unique<Reader>(debugHandler(), name(), RecordOps());
  }
  std::unique_ptr<Implementation> newPlaceholder(std::unique_ptr<Implementation> held) override {
    return std::make_unique<Placeholder>(debugHandler(), name(), RecordOps(), std::move(held));
  }
  void ownerHears(bool) override {}
  void collectionChanged() override {}
};

struct ReaderMounter : testing::Test {
  ReaderMounter() {
    now = Pelto::EventLoop::Clock::now();
    Pelto::EventLoop::clockIs([] { return now; });
    Klast::Util::reportsIs([this](const std::string& line) { reports.push_back(line); });
    // A sanitizer takes descriptors to learn what a trace is made of. Some tests then have none.
    Kiv::traceOutputIs([this](const std::string& line) { traces.push_back(line); });
    Pelto::Platform::log(handler, 0, "", "", std::make_unique<Mem::BusyException>("")->what());
    traces.clear();
  }
  ~ReaderMounter() override {
    Pelto::EventLoop::clockIs(nullptr);
    Klast::Util::reportsIs(nullptr);
    Kiv::traceOutputIs(nullptr);
  }

  /// A writer makes its files anew, with this one record.
  void writerHas(std::uint32_t key) {
    for (const char* file : {"slots", "buckets"}) path.removeFile(file);
    table.emplace(handler, path).keysAre({key}, 2);
    settle(*loop);
  }
  void pass(std::chrono::milliseconds time) {
    now += time;
    settle(*loop);
  }

  static inline Pelto::EventLoop::Clock::time_point now;
  const TablesFolder folder;
  std::optional<Pelto::EventLoop> loop{std::in_place};
  Pelto::Platform::DebugHandler handler{"writer"};
  const Klast::RootPath path{"table"};
  std::vector<std::string> reports, traces;
  std::optional<TableByHand> table;
  Front front{"table"};
};

// All of them have the same identity, and the same place for their record.
TEST_F(ReaderMounter, followsTheWriter) {
  EXPECT_FALSE(front.has(1));
  Mem::CacheVersionAnchor anchor;
  for (const std::uint32_t key : {1, 2}) {
    writerHas(key);
    EXPECT_EQ(front.mountStatus(), 1);
    EXPECT_TRUE(front.has(key));
    EXPECT_FALSE(front.compareVersionAnchor(anchor));
    anchor = front.getCacheVersionAnchor();
    EXPECT_TRUE(front.compareVersionAnchor(anchor));
  }
  path.removeFile("fenix");
  settle(*loop);
  EXPECT_EQ(front.mountStatus(), 0);
  EXPECT_FALSE(front.has(2));
}

TEST_F(ReaderMounter, looksOnceAMinuteIfNothingTellsOfTheWriter) {
  for (const std::uint32_t timeouts : {1, 2, 3}) {
    pass(std::chrono::minutes(1));
    EXPECT_EQ(front.readerCounters().remountTimeouts, timeouts);
  }
  writerHas(1);
  EXPECT_EQ(front.readerCounters().remountTimeouts, 0u);
  EXPECT_THAT(reports, IsEmpty());

  front.corruptionDetected("for a test");
  settle(*loop);  // the marker is an event
  EXPECT_EQ(front.mountStatus(), 1);
  front.corruptionDetected("again");
  pass(std::chrono::seconds(59));
  EXPECT_EQ(front.mountStatus(), 0);
  pass(std::chrono::seconds(1));
  EXPECT_EQ(front.mountStatus(), 1);
  EXPECT_THAT(reports,
              ElementsAre("CANARY: table ReaderMounter::timeout() remounted after 1 timeouts"));
  front.detach();
  front.tryAttach();
  EXPECT_EQ(reports.back(), "CANARY: mounted " + path.prefix() + " mountStatus:1");
}

// A writer locks a file while it cuts it, and may be stopped right then.
TEST_F(ReaderMounter, comesBackSoonToAFileThatIsBeingCut) {
  writerHas(1);
  front.detach();
  const Mem::Descriptor file = path.openFile("buckets", O_RDWR);
  struct flock whole {};
  whole.l_type = F_WRLCK;
  ASSERT_EQ(::fcntl(file.get(), F_OFD_SETLK, &whole), 0);
  front.tryAttach();
  pass(std::chrono::milliseconds(100));
  EXPECT_EQ(front.mountStatus(), 0);
  whole.l_type = F_UNLCK;
  ASSERT_EQ(::fcntl(file.get(), F_OFD_SETLK, &whole), 0);
  pass(std::chrono::milliseconds(100));
  EXPECT_TRUE(front.has(1));
}

// Whether there is another writer can't be seen then. It says so once, however often it looks.
TEST_F(ReaderMounter, keepsItsTableForWantOfDescriptors) {
  writerHas(1);
  {
    const Limit none(RLIMIT_NOFILE, limitForDescriptors(0));
    ::utimensat(AT_FDCWD, (path.prefix() + "/fenix").c_str(), nullptr, 0);
    settle(*loop);
    pass(std::chrono::milliseconds(100));
  }
  EXPECT_TRUE(front.has(1));
  EXPECT_THAT(traces, ElementsAre(testing::HasSubstr("Too many open files")));
}

// Whatever is asked of it then, and whoever comes next.
TEST_F(ReaderMounter, outlivesItsEventLoop) {
  loop.emplace();
  Front next("table");
  writerHas(1);
  front.tryAttach();
  front.notifying(true);
  EXPECT_EQ(front.mountStatus(), 0);
  EXPECT_TRUE(next.has(1));
}

// A reader that comes while its process has no free descriptor can't watch anything. Until it can,
// it looks once a minute, also if it has found a table.
TEST_F(ReaderMounter, followsTheWriterAlsoWithoutAWatch) {
  loop.emplace();                  // whose first watch takes a descriptor
  { const Front first("table"); }  // teaches a sanitizer the types, which also takes some
  std::optional<Limit> noDescriptors(std::in_place, RLIMIT_NOFILE, 1);
  Front late("table");
  noDescriptors.reset();
  writerHas(1);
  EXPECT_EQ(late.mountStatus(), 0);
  late.tryAttach();
  reports.clear();
  writerHas(2);
  pass(std::chrono::seconds(59));
  EXPECT_TRUE(late.has(1));
  pass(std::chrono::seconds(1));
  EXPECT_TRUE(late.has(2));
  writerHas(3);
  EXPECT_TRUE(late.has(3));
  EXPECT_EQ(late.readerCounters().remountTimeouts, 0u);
  EXPECT_THAT(reports, IsEmpty());
}

}  // namespace
}  // namespace Test
