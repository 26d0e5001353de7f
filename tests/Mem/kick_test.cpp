#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>

#include <memory>
#include <vector>

#include "Klast/RootPath.h"
#include "Klast/Util.h"
#include "Mem/ReaderKickSm.h"
#include "Mem/WatchDescriptor.h"
#include "Mem/WriterKickSm.h"
#include "Mem/WriterSentry.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "tables.h"

namespace Test {
namespace {

using testing::ElementsAre;

void settle(Pelto::EventLoop& loop) {
  pollfd waiting{loop.descriptor(), POLLIN, 0};
  while (loop.timeout() == 0 || ::poll(&waiting, 1, 0) > 0) loop.dispatch();
}

struct Kicks : testing::Test {
  struct Writer : Mem::WriterKickSm {
    Writer(Kicks& test, std::uint32_t readersBefore = 0)
        : WriterKickSm(test.handler, test.path, false), counted(readersBefore) {
      createKickSocket();
      doEnableListen(7);
    }
    void append(std::uint64_t changes = 1) {
      sequence_ += changes;
      doKickSleepers();
    }
    bool isWaiting() const { return isWaiting_; }
    std::uint32_t numReaders() const override { return counted; }
    void updateNumReaders() override {
      if (isWaiting_ && readers_ == counted) isWaiting_ = false;
      if (!isWaiting_) counted = readers_;
    }
    void updateSequence(std::uint64_t, std::uint64_t sequence) override {
      sequences.push_back(sequence);
    }
    std::uint32_t counted;
    std::vector<std::uint64_t> sequences;
  };
  /// One whose queue the writer's sequence stands for.
  struct Reader : Mem::ReaderKickSm {
    Reader(Kicks& test, const Writer*& itsWriter, SharedMem::FenixId id = 7)
        : ReaderKickSm(test.handler, test.path), writer(itsWriter) {
      doConnect(id);
      if (connected) sendSequence(0);
    }
    void readerKicksCounterInc(std::uint32_t count) override { kicks += count; }
    std::uint64_t doProcessNotifications() override {
      ++runs;
      const std::uint64_t newest = writer->newest();
      yield = read + 10 < newest;
      return read = yield ? read + 10 : newest;
    }
    void handleConnected() override { ++connections; }
    void handleAck() override { enabled = true; }
    void handleEnabled() override {}
    using ReaderKickSm::connected;
    using ReaderKickSm::stop;

    const Writer*& writer;
    std::uint64_t read = 0;
    unsigned kicks = 0, runs = 0, connections = 0;
  };

  const TablesFolder folder;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler{"kicks"};
  const Klast::RootPath path{"table"};
};

}  // namespace
}  // namespace Test
