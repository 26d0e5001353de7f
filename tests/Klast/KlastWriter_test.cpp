#include "Klast/KlastWriter.h"

#include <gmock/gmock.h>

#include <map>
#include <memory>
#include <random>

#include "../Mem/tables.h"
#include "Kiv/Trace.h"
#include "Klast/KlastTemporary.h"
#include "records.h"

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

std::map<std::uint32_t, std::uint32_t> contents(const Writer& writer) {
  std::map<std::uint32_t, std::uint32_t> found;
  Record record;
  IterHint hint;
  for (bool isThere = writer.first(record, hint); isThere;
       isThere = writer.next(record.key, record, hint)) {
    EXPECT_TRUE(record.isSound());
    EXPECT_TRUE(found.emplace(record.key.number, record.value).second);
  }
  return found;
}

// Every operation at random, through growth and shrinking, against a plain map. The files of a
// writer that has ended are gone on with.
TEST_P(Writers, doWhatAMapDoes) {
  const unsigned seed = std::random_device()();
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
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
          expected[key.number] = staged->value;
          writer->directCommit();
        }
        writer->lookup(key, isThere);
        EXPECT_EQ(isThere, expected.contains(key.number));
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

}  // namespace
}  // namespace Test
