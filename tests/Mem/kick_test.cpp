/*
 * Checks how a table's writer wakes its readers over a socket, how they tell it how far they have
 * read, and how watches report changes to the table's files. Writer and Reader complete the two
 * ends of the socket and record what reaches them; both live in one process and share the
 * fixture's loop. Nothing arrives until settle() runs that loop, so the tests act, settle and only
 * then look. Where time matters, a TestClock is moved by hand.
 */
#include <fcntl.h>
#include <gmock/gmock.h>

#include <memory>
#include <optional>
#include <stdexcept>
#include <vector>

#include "Klast/RootPath.h"
#include "Klast/Util.h"
#include "Mem/ReaderKickSm.h"
#include "Mem/WatchDescriptor.h"
#include "Mem/WriterKickSm.h"
#include "Mem/WriterSentry.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "SharedMem/FenixFile.h"
#include "tables.h"
#include "tests/inAChild.h"

namespace Test {
namespace {

using testing::ElementsAre;

struct Writer : Mem::WriterKickSm {
  // Listens from the start, and takes only readers that name the id 7 in their hello. With
  // readersBefore it begins as a writer that still counts the readers of one before it.
  explicit Writer(Pelto::Platform::DebugHandler& handler, const Klast::RootPath& path,
                  std::uint32_t readersBefore = 0)
      : WriterKickSm(handler, path, false), counted(readersBefore) {
    createKickSocket();
    doEnableListen(7);
  }
  void append(std::uint64_t changes = 1) {
    sequence_ += changes;
    doKickSleepers();
  }
  std::uint32_t numReaders() const override { return counted; }
  // While it waits, counted keeps the number from before, and the wait ends early once that many
  // are connected. With 2 before and 1 back, counted stays 2 until something else clears
  // isWaiting_; the next call then sets it to 1.
  void updateNumReaders() override {
    if (isWaiting_ && readers_ == counted) isWaiting_ = false;
    if (!isWaiting_) counted = readers_;
  }
  void updateSequence(std::uint64_t, std::uint64_t sequence) override {
    sequences.push_back(sequence);
  }
  using WriterKickSm::isWaiting_;
  using WriterKickSm::sequence_;

  std::uint32_t counted;
  std::vector<std::uint64_t> sequences;
};

/// Reads at most ten changes at a time.
struct Reader : Mem::ReaderKickSm {
  Reader(Pelto::Platform::DebugHandler& handler, const Klast::RootPath& path,
         const Writer& itsWriter, std::uint32_t id = 7)
      : ReaderKickSm(handler, path), writer(itsWriter) {
    doConnect(id);
    if (connected) sendSequence(0);
  }
  void readerKicksCounterInc(std::uint32_t count) override { kicks += count; }
  // Goes on by ten, or to the writer's number if no more than ten are left, and sets yield only
  // when something remains. From 0 to 33 the steps are 10, 20, 30 and 33: at 30 the sum 40 isn't
  // below 33, so the last step takes what is there.
  std::uint64_t doProcessNotifications() override {
    yield = read + 10 < writer.sequence_;
    return read = yield ? read + 10 : writer.sequence_;
  }
  void handleConnected() override { isLost = !connected; }
  void handleAck() override { enabled = true; }
  void handleEnabled() override {}

  const Writer& writer;
  std::uint64_t read = 0;
  unsigned kicks = 0;
  bool isLost = false;
};

struct Kicks : testing::Test {
  const TablesFolder folder;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler{"kicks"};
  const Klast::RootPath path{"table"};
};

TEST_F(Kicks, wakeReadersThatSleep) {
  Writer writer(handler, path);
  EXPECT_EQ(writer.lowestSequence(""), ~std::uint64_t{0});
  Reader reader(handler, path, writer);
  settle(loop);
  EXPECT_EQ(writer.counted, 1u);
  // Both changes happen before the loop runs, so one kick may serve for the two, and the test asks
  // for at least one.
  writer.append(3);
  writer.append(30);
  settle(loop);
  EXPECT_GE(reader.kicks, 1u);
  EXPECT_EQ(reader.read, 33u);
  EXPECT_EQ(writer.lowestSequence(Mem::processName()), 33u);
  EXPECT_THAT(writer.sequences, ElementsAre(0, 10, 20, 30, 33)) << "tells it when it catches up";

  // What is appended in between isn't lost: the reader stays at 33 and catches up when it is
  // switched on again, without another append().
  reader.notifying(false);
  writer.append();
  settle(loop);
  EXPECT_EQ(reader.read, 33u);
  reader.notifying(true);
  settle(loop);
  EXPECT_EQ(reader.read, 34u);
  reader.doCloseWriterConnection();
  settle(loop);
  EXPECT_EQ(writer.counted, 0u);
}

// However much a busy writer has left unread, it answers a shadow no more than that can take.
TEST_F(Kicks, keepReadersThatAreBusyToo) {
  Writer writer(handler, path);
  const Mem::Descriptor reader = Mem::connectToKickSocket(path);
  Mem::KickMessage{Mem::KickMessage::hello, 0, 7, "busy"}.sendTo(reader);
  settle(loop);
  // Numbers 0 to sent - 1 go in until the socket is full. The writer is moved past them before it
  // reads any, because a number ahead of its own would count as nonsense. If 100 fit, it stands at
  // 101 and the last number heard is 99.
  std::uint64_t sent = 0;
  while (Mem::KickMessage{Mem::KickMessage::sequence, 0, sent}.sendTo(reader)) ++sent;
  writer.append(sent + 1);
  settle(loop);
  EXPECT_EQ(writer.counted, 1u);
  EXPECT_EQ(writer.lowestSequence("busy"), sent - 1);
}

// A writer that is busy for long reads less than its socket holds. What doesn't fit is told later.
TEST_F(Kicks, wakeReadersThatCouldntTellHowFarTheyAre) {
  Writer writer(handler, path);
  Reader reader(handler, path, writer);
  settle(loop);
  // The loop doesn't run in here, so the writer reads nothing while the reader goes on telling.
  for (int i = 0; i < 2000; ++i) {
    writer.append();
    reader.sendSequence(reader.read = writer.sequence_);
  }
  settle(loop);
  EXPECT_EQ(writer.lowestSequence(""), writer.sequence_);
  writer.append();
  settle(loop);
  EXPECT_EQ(reader.read, 2001u);
  EXPECT_EQ(writer.lowestSequence(""), 2001u);
}

// Neither nonsense nor another writer's reader costs more than its own connection.
TEST_F(Kicks, refuseWhoeverDoesntBelongToThem) {
  Writer writer(handler, path);
  Reader good(handler, path, writer), stranger(handler, path, writer, 8);
  settle(loop);
  EXPECT_TRUE(stranger.isLost);
  const Mem::Descriptor liar = Mem::connectToKickSocket(path);
  // The liar has the right id but claims to have read change 1 while the writer is at 0. Both
  // messages already wait in the socket when the writer first looks.
  Mem::KickMessage{Mem::KickMessage::hello, 0, 7, "liar"}.sendTo(liar);
  Mem::KickMessage{Mem::KickMessage::sequence, 0, 1}.sendTo(liar);
  settle(loop);
  EXPECT_EQ(writer.counted, 1u);
  EXPECT_EQ(writer.lowestSequence(""), 0u);
  EXPECT_FALSE(good.isLost);
}

// Without a free descriptor a connection can't be accepted, and stays to be accepted. The first one
// also teaches a sanitizer the types that it meets here: it would need a descriptor for that.
TEST_F(Kicks, restWithoutDescriptors) {
  const TestClock clock;
  Writer writer(handler, path);
  Reader first(handler, path, writer);
  settle(loop);
  // It connects before the limit falls, since it needs a descriptor of its own; only accepting it
  // is left to fail. A second later the writer tries again.
  Reader second(handler, path, writer);
  {
    const Limit none(RLIMIT_NOFILE, 1);  // poll() needs that much
    settle(loop);                        // and doesn't try for ever
  }
  EXPECT_EQ(writer.counted, 1u);
  clock.pass(std::chrono::seconds(1));
  settle(loop);
  EXPECT_EQ(writer.counted, 2u);
}

TEST_F(Kicks, waitForTheReadersOfTheWriterBefore) {
  const TestClock clock;
  // With both readers back the wait is over at once. With one it lasts until the clock has passed
  // a minute, and then the writer counts who is really there.
  for (const std::uint32_t comingBack : {1u, 2u}) {
    Writer writer(handler, path, 2);
    std::vector<std::unique_ptr<Reader>> readers;
    while (readers.size() < comingBack)
      readers.push_back(std::make_unique<Reader>(handler, path, writer));
    settle(loop);
    EXPECT_EQ(writer.isWaiting_, comingBack < 2);
    clock.pass(std::chrono::minutes(1));
    settle(loop);
    EXPECT_FALSE(writer.isWaiting_);
    EXPECT_EQ(writer.counted, comingBack);
  }
}

// Also in a directory that isn't there yet, and one that has come in place of another.
TEST_F(Kicks, watchTheFilesOfATable) {
  std::vector<std::string> files;
  Mem::WatchDescriptor watch(path, [&](const std::string& file, auto) { files.push_back(file); });
  ASSERT_TRUE(watch.initialize());
  for (int round = 0; round < 2; ++round) {
    files.clear();
    ASSERT_TRUE(path.open(true));
    SharedMem::FenixFile::write(path, 5);
    settle(loop);
    EXPECT_EQ(SharedMem::FenixFile::read(path), 5u);
    EXPECT_THAT(files, testing::Contains("fenix"));
    files.clear();
    SharedMem::FenixFile::write(path, 5);
    Klast::Util::writeCorruptionFile(handler, path, "reason");
    Klast::Util::writeCorruptionFile(handler, path, "again");
    settle(loop);
    EXPECT_THAT(files, ElementsAre("fenix", "corruption-detected"));
    files.clear();
    path.removeFile("corruption-detected");
    settle(loop);
    EXPECT_THAT(files, ElementsAre());
    {
      // With no room at all, writing the number that is already there still works, and a different
      // one throws. The two attempts together are heard once.
      const FileSizeLimit full(0);
      SharedMem::FenixFile::write(path, 5);
      EXPECT_THROW(SharedMem::FenixFile::write(path, 6), Pelto::InvalidInitializeException);
    }
    settle(loop);
    EXPECT_THAT(files, ElementsAre("fenix"));
    std::filesystem::remove_all(folder.base() + "/klast");
    settle(loop);
  }
}

// The last watch of a loop takes the loop's descriptor with it.
TEST_F(Kicks, endAWatchThatCalls) {
  std::unique_ptr<Mem::WatchDescriptor> watches[2];
  unsigned calls = 0;
  for (auto& watch : watches) {
    watch = std::make_unique<Mem::WatchDescriptor>(path, [&](const std::string&, auto) {
      ++calls;
      // This destroys the watch inside its own call, so calls is counted first and nothing after
      // it touches the captures.
      watch = nullptr;
      throw std::runtime_error("of a handler, which the other watch must not feel");
    });
    ASSERT_TRUE(watch->initialize());
  }
  ASSERT_TRUE(path.open(true));
  SharedMem::FenixFile::write(path, 5);
  settle(loop);
  EXPECT_EQ(calls, 2u);
}

TEST_F(Kicks, areTheParentsInAChildThatEnds) {
  auto writer = std::make_unique<Writer>(handler, path);
  std::vector<std::string> files;
  auto watch = std::make_unique<Mem::WatchDescriptor>(
      path, [&](const std::string& file, auto) { files.push_back(file); });
  ASSERT_TRUE(watch->initialize());
  const auto end = [&] {
    watch = nullptr;
    writer = nullptr;
  };
  // Destroying both in a child that hasn't run the loop must leave the parent's socket and watch
  // alone. The second child runs the loop first, and then its clean-up does remove the socket,
  // although the parent's writer still exists.
  inAChild(end);
  EXPECT_TRUE(Mem::connectToKickSocket(path));
  SharedMem::FenixFile::write(path, 5);
  settle(loop);
  EXPECT_THAT(files, ElementsAre("fenix"));
  inAChild([&] {
    loop.dispatch();  // so it has taken over
    end();
  });
  EXPECT_FALSE(Mem::connectToKickSocket(path));
}

struct Table final : Mem::WriterSentry::Notifiee {
  std::uint32_t fenixId() const override { return 7; }
  bool validate() override { return ++checks; }
  bool validateFiles() override { return true; }
  unsigned checks = 0;
};

TEST_F(Kicks, letAWriterCheckItsTable) {
  Table table;
  const TestClock clock;
  ASSERT_TRUE(path.open(true));
  Klast::Util::writeCorruptionFile(handler, path, "while the writer was away");
  Mem::WriterSentry sentry(handler, table, path);
  sentry.notify("start", 0);
  for (const unsigned expected : {1u, 2u}) {
    clock.pass(std::chrono::seconds(1));
    settle(loop);
    EXPECT_EQ(table.checks, expected);
    // Five new files in the same second add no check of their own. The next round passes one
    // second, and a single check answers for all five.
    for (int i = 0; i < 5; ++i) {
      path.removeFile("corruption-detected");
      Klast::Util::writeCorruptionFile(handler, path, "again");
      settle(loop);
    }
    EXPECT_EQ(table.checks, expected) << "more than one a second";
  }
}

// What the system refuses is tried again once a minute. The first sentry teaches a sanitizer the
// types, as above.
TEST_F(Kicks, watchAsSoonAsTheyCan) {
  Table table;
  const TestClock clock;
  const auto pass = [&](std::chrono::seconds time) {
    clock.pass(time);
    settle(loop);
  };
  ASSERT_TRUE(path.open(true));
  Mem::WriterSentry(handler, table, path).notify("start", 0);
  std::optional<Limit> noDescriptors(std::in_place, RLIMIT_NOFILE, 1);
  const Mem::WriterSentry sentry(handler, table, path);
  pass(std::chrono::minutes(1));
  noDescriptors.reset();
  Klast::Util::writeCorruptionFile(handler, path, "while nobody watches");
  // The retry after the first minute still failed, as the limit was on. 59 seconds later the next
  // one isn't due; one more second brings the watch, and another the check of the file that was
  // already there.
  pass(std::chrono::seconds(59));
  EXPECT_EQ(table.checks, 0u);
  for (const unsigned checks : {1u, 2u}) {
    pass(std::chrono::seconds(1));
    pass(std::chrono::seconds(1));
    EXPECT_EQ(table.checks, checks);
    path.removeFile("corruption-detected");
    Klast::Util::writeCorruptionFile(handler, path, "again");
    settle(loop);
  }
}

}  // namespace
}  // namespace Test
