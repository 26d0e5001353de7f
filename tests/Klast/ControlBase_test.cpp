/*
 * Tests which implementation a front has in place after each init, attach and detach, and what its
 * owner hears. The factory methods of Front hand out Fakes, whose initialize() runs the function
 * that a test has put in front_.start, so a start can succeed, fail, throw or call back into the
 * front. An asynchronous reader waits behind a placeholder until attach(), while a writer starts
 * within init().
 */
#include "Klast/ControlBase.h"

#include <gmock/gmock.h>

#include "Klast/RootPath.h"
#include "Pelto/EventLoop.h"
#include "Pelto/Exception.h"
#include "tests/Mem/tables.h"

// What the front does when an implementation fails, or calls back while it is called.
namespace {

using Klast::Implementation;
using Klast::KlastType;
using Klast::MapDescriptor;
using testing::ElementsAre;

// Counts its living objects, so that a test sees when the front lets go of one. As a placeholder
// it owns what it is given.
class Fake final : public Implementation {
 public:
  Fake(KlastType type, std::function<bool()> start, std::unique_ptr<Implementation> held = nullptr)
      : type_(type), start_(std::move(start)), held_(std::move(held)) {
    ++living;
  }
  ~Fake() override { --living; }

  bool initialize() override { return start_(); }
  void detach() override {}
  std::uint32_t members() const override { return 0; }
  std::uint32_t minSize() const override { return 0; }
  std::uint32_t maxSize() const override { return 0; }
  std::uint32_t capacity() const override { return 0; }
  KlastType type() const override { return type_; }
  Klast::RootPath rootPath() const override { return Klast::RootPath("fake"); }
  std::string klastName() const override { return "fake"; }
  int mountStatus() const override { return 0; }

  static inline int living = 0;
  bool isPlaceholder = false;

 private:
  const KlastType type_;
  // Copied when the Fake is made, so another front_.start changes only the Fakes to come. It ends
  // with its Fake, which therefore must outlive its own initialize().
  const std::function<bool()> start_;
  const std::unique_ptr<Implementation> held_;
};

class Front final : public Klast::ControlBase {
 public:
  Front() {
    traceHandleIs("fake");
    startLocally();
  }

  bool isPlaceholder() const { return static_cast<const Fake&>(*impl_).isPlaceholder; }

  std::function<bool()> start = [] { return true; };  // of the next writer or reader
  std::vector<std::string> heard;

 private:
  std::unique_ptr<Implementation> newTemporary() override {
    return std::make_unique<Fake>(KlastType::writer, [] { return true; });
  }
  std::unique_ptr<Implementation> newWriter() override {
    return std::make_unique<Fake>(KlastType::writer, start);
  }
  std::unique_ptr<Implementation> newReader() override {
    return std::make_unique<Fake>(mode(), start);
  }
  std::unique_ptr<Implementation> newPlaceholder(std::unique_ptr<Implementation> held) override {
    auto made = std::make_unique<Fake>(
        KlastType::reader, [] { return true; }, std::move(held));
    made->isPlaceholder = true;
    return made;
  }
  void ownerHears(bool isHearing) override { heard.push_back(isHearing ? "hears" : "is deaf"); }
  void collectionChanged() override { heard.push_back("collection"); }
};

class ControlBaseTest : public testing::Test {
 protected:
  void readyAs(KlastType mode) {
    MapDescriptor descriptor{.mode = mode, .localMem = false, .asynchronous = true};
    // Captures the fixture, for ready_, and not the local descriptor, so it may still be called
    // after readyAs() has returned.
    descriptor.onReadyFn = [&](auto*, bool isReady) { ready_.push_back(isReady); };
    front_.init(descriptor);
  }

  const ::Test::TablesFolder folder_;
  Pelto::EventLoop loop_;
  std::vector<bool> ready_;
  // Declared last and so destroyed first, while the loop, the folder and the vector its callback
  // fills still exist.
  Front front_;
};

TEST_F(ControlBaseTest, PutsAReaderInPlaceOfThePlaceholder) {
  readyAs(KlastType::reader);
  EXPECT_TRUE(front_.isPlaceholder());
  front_.attach();
  EXPECT_FALSE(front_.isPlaceholder());
  EXPECT_THAT(ready_, ElementsAre(true));
  front_.detach();
  EXPECT_TRUE(front_.isPlaceholder());
  EXPECT_THAT(ready_, ElementsAre(true, false));
}

TEST_F(ControlBaseTest, KeepsThePlaceholderIfAReaderFails) {
  readyAs(KlastType::reader);
  // A start that returns false ends quietly in attach(), one that throws comes out of it. In both
  // cases the front stays initialized and onReadyFn isn't called.
  front_.start = [] { return false; };
  front_.attach();
  EXPECT_TRUE(front_.isPlaceholder());
  front_.start = []() -> bool { throw Pelto::MemoryResourceException("full"); };
  EXPECT_THROW(front_.attach(), Pelto::MemoryResourceException);
  EXPECT_TRUE(front_.isPlaceholder());
  EXPECT_TRUE(front_.initialized());
  EXPECT_THAT(ready_, ElementsAre());
}

TEST_F(ControlBaseTest, AnnouncesNoTableThatWasDetachedWhileItAttached) {
  readyAs(KlastType::reader);
  // The start succeeds, but the table was given up meanwhile. If attach() went by the result
  // alone, it would announce true after false.
  front_.start = [&] {
    front_.corruptionDetected("damaged");
    return true;
  };
  front_.attach();
  EXPECT_TRUE(front_.isPlaceholder());
  EXPECT_THAT(ready_, ElementsAre(false));
}

TEST_F(ControlBaseTest, EndsAReaderOnlyWhenItCantBeCallingAnyMore) {
  readyAs(KlastType::shadow);
  // Runs inside the initialize() of the very reader that it drops. Ending that one here would
  // destroy the function being executed, so the count mustn't fall yet.
  front_.start = [&] {
    const int living = Fake::living;
    front_.controlDetach();
    readyAs(KlastType::shadow);  // drops it for good
    EXPECT_GE(Fake::living, living);
    return false;
  };
  front_.attach();
  // The placeholder and something dropped that still waits for the event loop, which then leaves
  // only the placeholder.
  EXPECT_GT(Fake::living, 1);
  loop_.dispatch();
  EXPECT_EQ(Fake::living, 1);
}

TEST_F(ControlBaseTest, StaysUsableIfAWriterFails) {
  const MapDescriptor writer{.localMem = false, .maxSize = 10};
  front_.start = [] { return false; };
  EXPECT_THROW(front_.init(writer), Pelto::InvalidInitializeException);
  front_.start = []() -> bool { throw Pelto::MemoryResourceException("full"); };
  EXPECT_THROW(front_.init(writer), Pelto::MemoryResourceException);
  EXPECT_FALSE(front_.initialized());
  EXPECT_TRUE(front_.isPlaceholder());
  EXPECT_EQ(front_.members(), 0u);
  front_.start = [] { return true; };
  MapDescriptor asynchronous{.localMem = false, .maxSize = 10, .asynchronous = true};
  // This time the start succeeds and the callback throws: init() has to take the writer out again.
  asynchronous.onReadyFn = [](auto*, bool) { throw std::runtime_error("not ready"); };
  EXPECT_THROW(front_.init(asynchronous), std::runtime_error);
  EXPECT_FALSE(front_.initialized());
  EXPECT_TRUE(front_.isPlaceholder());
  front_.init(writer);
  EXPECT_FALSE(front_.isPlaceholder());
}

TEST_F(ControlBaseTest, TellsTheOwnerOnceThatAnAsynchronousTableIsComplete) {
  front_.init({.mode = KlastType::reader, .localMem = false, .asynchronous = true});
  EXPECT_THAT(front_.heard, ElementsAre("is deaf"));
  front_.attach();
  EXPECT_THAT(front_.heard, ElementsAre("is deaf", "hears", "collection"));
  // Neither the detach nor the second attach adds an entry, as the owner has already been told.
  front_.detach();
  front_.attach();
  EXPECT_EQ(front_.heard.size(), 3u);
}

TEST_F(ControlBaseTest, TellsTheWriterOfDamageAndAWritersCaller) {
  front_.init(KlastType::writer, true, 10);
  const std::string path = front_.rootPath();
  try {
    front_.corruptionDetected("damaged");
    FAIL();
  } catch (const Pelto::CorruptionDetectedException& error) {
    EXPECT_EQ(error.what(), "KlastMap::corruptionDetected() " + path + " damaged");
  }
  EXPECT_FALSE(front_.isPlaceholder());
}

}  // namespace
