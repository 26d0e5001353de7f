/*
 * Drives a meter and its table of samples through storing, changing, initializing, detaching and
 * reflection. Records go in whole by sampleIs, or in two steps: directWrite or directUpdate hands
 * out a staged record, and sampleCommit puts it in the table. Much of what is tested is what may
 * happen between those steps, and what the table keeps when its options or its parent change. The
 * fixture gives each test a fresh meter named power; the last test uses shared tables and an event
 * loop instead.
 */
#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "Kiv/Builtin.h"
#include "Kiv/Trace.h"
#include "Ombra/Writer.h"
#include "Pelto/EventLoop.h"
#include "Pelto/Exception.h"
#include "Test/Meter.h"
#include "Test/Rack.h"
#include "tests/Mem/tables.h"

// An entity with a table in process memory: what all such entities have in common.
namespace {

using Klast::KlastType;
using Klast::MapDescriptor;
using Test::Code;
using Test::Meter;
using Test::Sample;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

Sample sample(std::uint16_t code, std::uint64_t count) {
  Sample made{Code(code)};
  made.countIs(count);
  return made;
}

// Answers "" when nothing was thrown, so a comparison with an expected message fails then too.
std::string textOf(const auto& call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
}

// The table is part of the meter, so meter_ has to be declared before the reference to it.
class MeterTest : public testing::Test {
 protected:
  std::vector<std::uint64_t> counts() const {
    std::vector<std::uint64_t> all;
    for (Meter::EntriesOfSample::Iterator i(&meter_->sample()); i; ++i) all.push_back(i->count());
    // The tests compare contents, not the order in which the table iterates.
    std::ranges::sort(all);
    return all;
  }

  const Kiv::Ptr<Meter> meter_ = ::Test::meterFactory("power");
  Meter::EntriesOfSample& table_ = meter_->sample();
};

TEST_F(MeterTest, StoresRecordsByTheirKey) {
  meter_->sampleIs(sample(1, 10));
  meter_->sampleIs(sample(2, 20));
  meter_->sampleIs(sample(1, 11));
  EXPECT_THAT(counts(), ElementsAre(11, 20));
  EXPECT_EQ(table_.members(), 2u);

  // directWrite makes a record for a key that isn't there, whereas directUpdate below answers null
  // for one.
  table_.directWrite(Code(3))->countIs(30);
  meter_->sampleCommit(nullptr);
  EXPECT_THAT(counts(), ElementsAre(11, 20, 30));
  EXPECT_FALSE(table_.directUpdate(Code(4)));

  EXPECT_EQ(meter_->sampleDel(Code(2)), sample(2, 20));
  // Deleting what isn't there is no error and answers an empty record.
  EXPECT_EQ(meter_->sampleDel(Code(2)), Sample());
  EXPECT_THAT(counts(), ElementsAre(11, 30));
  meter_->sampleDelAll();
  EXPECT_EQ(table_.members(), 0u);
}

TEST_F(MeterTest, KeepsTheKeyOfAChangeWhateverIsAssigned) {
  meter_->sampleIs(sample(1, 10));
  *table_.directUpdate(Code(1)) = Sample();
  // The assignment has overwritten the staged key with that of an empty record; the commit must
  // still store under code 1.
  meter_->sampleCommit(nullptr);
  *table_.directWrite(Code(2)) = sample(1, 20);
  meter_->sampleCommit(nullptr);
  // The count was replaced by 0, the key was not.
  EXPECT_EQ(meter_->sampleDel(Code(1)), sample(1, 0));
  EXPECT_EQ(meter_->sampleDel(Code(2)), sample(2, 20));
}

TEST_F(MeterTest, CountsCallsForTheWholeProcess) {
  const auto counter = [](const char* name) { return Ombra::writer().counter(name); };
  // The numbers belong to the process and may include the calls of earlier tests, so differences
  // are compared.
  const auto was =
      std::array{*counter("sampleIs"), *counter("sampleDel"), *counter("sampleNotify")};
  for (std::uint16_t code = 0; code != 3; ++code) meter_->sampleIs(sample(code, 1));
  meter_->newSample(sample(0, 2));  // isn't counted
  meter_->sampleDelAll();           // counts each record twice
  meter_->sampleDel(Code(0));
  meter_->sampleNotify(Code(0));
  EXPECT_EQ(*counter("sampleIs") - was[0], 3u);
  // Three records counted twice make 6, and the deletion of the absent code 0 adds 1.
  EXPECT_EQ(*counter("sampleDel") - was[1], 7u);
  EXPECT_EQ(*counter("sampleNotify") - was[2], 1u);
}

// Each thread has a meter of its own, and all of them the same numbers.
TEST(Meters, CountCallsInAllThreads) {
  constexpr std::uint64_t calls = 500'000;
  // Has to be on before the second thread starts and stay on until it has ended, since both
  // threads use counted pointers.
  Kiv::VFPtrInterface::enableThreadSafePointers = 1;
  const std::uint64_t* const counter = Ombra::writer().counter("sampleIs");
  const std::uint64_t before = *counter;
  std::latch start(2);
  const auto call = [&] {
    const auto meter = ::Test::meterFactory("power");
    // Both threads have made their meters before either begins to count, so that their calls
    // overlap.
    start.arrive_and_wait();
    for (std::uint64_t i = 0; i != calls; ++i) meter->sampleIs(sample(1, i));
  };
  std::thread other(call);
  call();
  other.join();
  Kiv::VFPtrInterface::enableThreadSafePointers = 0;
  // The sum is exact, 1,000,000: an increment lost between the threads would show.
  EXPECT_EQ(*counter - before, 2 * calls);
}

TEST_F(MeterTest, NamesItsTableByItsFirstParent) {
  EXPECT_EQ(table_.name(), "power/sample");
  EXPECT_EQ(table_.classType(), "Test::Meter");
  meter_->sampleIs(sample(1, 10));
  // Options can still be given after the table was used without them, as long as they fit.
  table_.init(MapDescriptor{.maxSize = 10});

  const Kiv::Ptr<::Test::Rack> rack = ::Test::rackFactory("rack");
  meter_->parentIs(rack);
  // With a parent the table has another name, and under that it starts empty and without options.
  EXPECT_EQ(table_.name(), std::string(rack->fullName().view()) + "/power/sample");
  EXPECT_EQ(table_.members(), 0u);
  EXPECT_FALSE(table_.initialized());
  meter_->sampleIs(sample(1, 10));

  meter_->parentIs(nullptr);
  EXPECT_EQ(table_.name(), "power/sample");
  // Once a parent has been taken away, the table no longer comes into being by mere use.
  EXPECT_THROW(meter_->sampleIs(sample(1, 10)), Pelto::NoPermissionException);
  EXPECT_THAT(counts(), ElementsAre());
  // Nor can the meter get a parent a second time.
  EXPECT_EQ(textOf([&] { meter_->parentIs(rack); }), "Entity power already initialized");
}

TEST_F(MeterTest, RefusesOptionsThatDontGoTogether) {
  // A callback for readiness makes sense only with an asynchronous table, which the last case
  // doesn't ask for.
  const auto ready = [](Klast::ControlBase*, bool) {};
  const struct {
    MapDescriptor descriptor;
    const char* text;
  } cases[] = {
      {{},
       "KlastMap::init() 0 is not a valid initialization size for collection power/sample in "
       "writer mode"},
      {{.localMem = false, .maxSize = 1, .useHeap = true},
       "KlastMap::init() cannot initialize collection power/sample heap allocation in non-local "
       "mode not allowed"},
      {{.maxSize = 1, .onReadyFn = ready},
       "KlastMap::init() onReadyFn specified in synchronous mode"},
  };
  // The table is in use before the refused calls, so that the end can show that they leave its
  // record alone.
  meter_->sampleIs(sample(1, 10));
  for (const auto& [descriptor, text] : cases)
    EXPECT_EQ(textOf([&] { table_.init(descriptor); }), text);
  EXPECT_FALSE(table_.initialized());
  EXPECT_THAT(counts(), ElementsAre(10));
}

TEST_F(MeterTest, KeepsItsOptionsUntilItIsDetached) {
  table_.init(KlastType::writer, true, 100);
  meter_->sampleIs(sample(1, 10));
  // In process memory neither the mode nor the size makes a difference here, so this is accepted
  // and the record stays.
  table_.init(KlastType::reader, true, 200);  // the same, in process memory
  EXPECT_THAT(counts(), ElementsAre(10));
  // The heap option does make a difference, and is refused until the table is detached.
  const std::string text =
      textOf([&] { table_.init(MapDescriptor{.maxSize = 100, .useHeap = true}); });
  EXPECT_THAT(text, StartsWith("KlastMap::init() name:power/sample already initialized with md{ "));

  // Detaching drops the records along with the options, so the next init starts afresh with
  // others.
  table_.controlDetach();
  EXPECT_THAT(counts(), ElementsAre());
  table_.init(MapDescriptor{.maxSize = 100, .useHeap = true});
  meter_->sampleIs(sample(2, 20));
  EXPECT_THAT(counts(), ElementsAre(20));
}

TEST_F(MeterTest, RefusesToBeLeftInTheMiddleOfAChange) {
  const auto init = [&] { table_.init(KlastType::writer, true, 100); };
  const auto unbalanced = [](const std::string& operation) {
    return StartsWith("KlastWriter::" + operation + "() unbalanced directSlot:");
  };
  meter_->sampleIs(sample(1, 10));
  for (const std::uint16_t code : {1, 2}) {  // one that is there, and a new one
    table_.directWrite(Code(code))->countIs(20);
    // A staged record points into the table, so anything that would replace the table is refused
    // until the commit.
    EXPECT_THAT(textOf(init), unbalanced("init"));
    EXPECT_FALSE(table_.initialized());
    EXPECT_THAT(textOf([&] { table_.controlDetach(); }), unbalanced("detach"));
    EXPECT_THAT(textOf([&] { table_.cleanup(); }), unbalanced("cleanup"));
    meter_->sampleCommit(nullptr);
  }
  // The refused calls have not harmed the staged changes: both were committed.
  EXPECT_THAT(counts(), ElementsAre(20, 20));
  init();
  EXPECT_TRUE(table_.initialized());
}

// Nothing can refuse a parent. So the change is lost, but not the memory that its caller fills in.
TEST_F(MeterTest, GivesUpAChangeForItsParent) {
  std::string log;
  Kiv::traceOutputIs([&](const std::string& line) { log += line; });
  const Kiv::Ptr<::Test::Rack> rack = ::Test::rackFactory("rack");
  meter_->sampleIs(sample(1, 10));
  // The pointer is kept across the change of parent and written through afterwards, so its memory
  // must outlive the table's change.
  Sample* staged = table_.directUpdate(Code(1));
  meter_->parentIs(rack);
  staged->countIs(20);
  // The change was dropped with the old table, so there is nothing to commit.
  EXPECT_THROW(meter_->sampleCommit(nullptr), Pelto::AssertionException);
  EXPECT_THAT(log, HasSubstr("directDrop() slot: 0 lost the staged value:"));

  table_.init(KlastType::writer, true, 100);
  // The same with a table that was initialized explicitly, and with the parent taken away instead
  // of given.
  staged = table_.directWrite(Code(1));
  meter_->parentIs(nullptr);
  staged->countIs(20);
  EXPECT_FALSE(table_.initialized());
  // Another exception than above: without its parent the table may not be used at all.
  EXPECT_THROW(meter_->sampleCommit(nullptr), Pelto::NoPermissionException);
  EXPECT_THAT(counts(), ElementsAre());
  // The output refers to the local log, so it has to go before this test returns.
  Kiv::traceOutputIs(nullptr);
}

TEST_F(MeterTest, LetsItsOwnerSayWhenAnAsynchronousTableIsComplete) {
  std::vector<bool> heard;
  MapDescriptor descriptor{.maxSize = 10, .asynchronous = true};
  descriptor.onReadyFn = [&](Klast::ControlBase* control, bool isReady) {
    EXPECT_EQ(control, &table_);
    heard.push_back(isReady);
  };
  table_.init(descriptor);
  // An asynchronous table in process memory is ready within init, without an event loop.
  EXPECT_THAT(heard, ElementsAre(true));
  // Ready isn't advertised: that is left to the owner, and until then notifying is refused.
  EXPECT_FALSE(table_.isAdvertised());
  EXPECT_THAT(textOf([&] { table_.notifying(false); }), EndsWith("initialized:1 advertised:0"));
  table_.advertiseCollectionReady();
  EXPECT_TRUE(table_.isAdvertised());
  EXPECT_THAT(textOf([&] { table_.advertiseCollectionReady(); }),
              EndsWith("collection already advertised"));
  table_.controlDetach();
  // The same callback hears of the end, with false.
  EXPECT_THAT(heard, ElementsAre(true, false));
}

struct OwnMeter : Meter {
  explicit OwnMeter(Kiv::Name name) : Meter(name) {
    // Registers again in place of what Meter registered, so that the table calls the members of
    // the derived class.
    sample().entity("sample", this, &OwnMeter::changed, &OwnMeter::complete);
  }
  void changed(const Code&) {}
  void complete() { isComplete = true; }
  bool isComplete = false;
};

TEST_F(MeterTest, TellsAnOwnerThatIsDerivedFromIt) {
  const auto meter = Kiv::allocate<OwnMeter>("own");
  meter->sample().init(MapDescriptor{.maxSize = 10, .asynchronous = true});
  // No onReadyFn is given here, so the owner's own member is what hears of it.
  EXPECT_TRUE(meter->isComplete);
}

TEST_F(MeterTest, IsReachedByReflection) {
  using Kiv::genericIf;
  const auto meter = genericIf(meter_.get());
  meter->set("sample", {genericIf(sample(1, 10))});
  meter->set("sample", {genericIf(sample(2, 20))});
  EXPECT_EQ(meter->count("sample"), 2u);
  EXPECT_TRUE(meter->contains("sample", {genericIf(Code(1))}));
  EXPECT_FALSE(meter->contains("sample", {genericIf(Code(3))}));
  EXPECT_EQ(Kiv::valueOf<Sample>(*meter->get("sample", {genericIf(Code(2))})), sample(2, 20));
  EXPECT_EQ(Kiv::valueOf<Sample>(*meter->get("sample", {genericIf(Code(3))})), Sample());

  std::vector<std::string> keys;
  for (Kiv::GenericIf::Iterator i(meter, "sample"); i; ++i) {
    keys.emplace_back(i.key()->strRep().view());
    // Deletes the record that the iterator is at; the iteration has to go on to the other one.
    meter->del("sample", {i.key()});
  }
  EXPECT_THAT(keys, testing::UnorderedElementsAre("1", "2"));
  EXPECT_THAT(counts(), ElementsAre());
  // Starts at a key that is gone. Stepping on finds the end, where key and value are empty ones
  // rather than leftovers.
  Kiv::GenericIf::Iterator end(meter, "sample", genericIf(Code(1)));
  EXPECT_FALSE(++end);
  EXPECT_EQ(end.key()->strRep(), "0");
  EXPECT_EQ(Kiv::valueOf<Sample>(*end.value()), Sample());
}

TEST_F(MeterTest, HandsOutTheControlOfItsTable) {
  using Kiv::genericIf;
  Kiv::Ptr<Meter> meter = ::Test::meterFactory("heat");
  const auto control = genericIf(meter.get())->call("sampleControl");
  // The control has to keep the meter alive, since nothing else refers to it from here on.
  meter = nullptr;
  control->call("init", {genericIf("writer"), genericIf(true), genericIf(std::uint32_t{7})});
  EXPECT_EQ(control->call("maxSize")->strRep(), "7");
  EXPECT_EQ(control->call("mode")->strRep(), "'writer'");
  EXPECT_EQ(control->strRep(), "'heat/sample'");
}

// When its table tells it of a record: of one that was there, or of a new one.
TEST(MeterShadow, MayLetItselfEnd) {
  struct Listener : Meter {
    Listener(const Kiv::Name& name, bool& itsEnd) : Meter(name), hasEnded(itsEnd) {
      sample().entity("sample", this, &Listener::changed, &Listener::complete);
    }
    ~Listener() override { hasEnded = true; }
    // Drops the last reference, so the listener is destroyed while its table is still calling it.
    // Nothing may touch the listener after this.
    void changed(const Code&) { kept = nullptr; }
    void complete() {}

    bool& hasEnded;
    Kiv::Ptr<Listener> kept;
  };
  const ::Test::TablesFolder folder;
  Pelto::EventLoop loop;
  const Kiv::Ptr<Meter> writer = ::Test::meterFactory("power");
  writer->sample().init(KlastType::writer, false, 16);
  // In the first round the table is empty and the record comes later; in the second that record is
  // already there when the listener attaches.
  for (const bool isNew : {true, false}) {
    bool hasEnded = false;
    Listener* const listener = Kiv::allocate<Listener>(Kiv::Name("power"), hasEnded).detach();
    // Takes over the reference that detach gave up, without adding one: the listener now holds
    // itself alone.
    listener->kept = Kiv::Ptr<Listener>::adopt(listener);
    // Comes after kept is set, as the table may tell of a record from here on.
    listener->sample().init(KlastType::shadow, false, 0);
    if (isNew) writer->sampleIs(sample(1, 10));
    while (!hasEnded) loop.dispatch(1);
  }
}

}  // namespace
