#include <gmock/gmock.h>

#include <array>
#include <random>
#include <semaphore>
#include <thread>

#include "../Mem/tables.h"
#include "Klast/KlastReader.h"
#include "Klast/KlastWriter.h"

// A writer and a reader that run in turns. One stops and the other goes on wherever a key is looked
// at: in the middle of a search, and of a change that touches many records. A seed repeats it all.
namespace Test {
namespace {

class Turns {
 public:
  explicit Turns(unsigned seed) : random_(seed) {}

  void begin() { mine().acquire(); }
  void pass() {
    others().release();
    mine().acquire();
  }
  /// Perhaps it is the other one's turn, while both are at work.
  void step() {
    if (areAtWork && random_() % 3 == 0) pass();
  }
  /// The other one ends alone.
  void end() {
    areAtWork = false;
    others().release();
  }

  bool areAtWork = false;

  static inline thread_local int me = 0;
  static inline Turns* current = nullptr;

 private:
  std::binary_semaphore& mine() { return turn_[me]; }
  std::binary_semaphore& others() { return turn_[1 - me]; }

  std::mt19937 random_;
  std::array<std::binary_semaphore, 2> turn_{std::binary_semaphore(0), std::binary_semaphore(0)};
};

struct Key {
  std::uint32_t number = 0;

  std::uint32_t hash() const {
    Turns::current->step();
    return number / 4;
  }
  friend bool operator==(const Key& a, const Key& b) {
    Turns::current->step();
    return a.number == b.number;
  }
  friend bool operator<(const Key& a, const Key& b) { return a.number < b.number; }
  friend std::ostream& operator<<(std::ostream& out, const Key& key) { return out << key.number; }
};

struct Record {
  Key key;
  std::uint32_t value = 0;

  const Key& fwkKey() const noexcept { return key; }
  static const char* typeName() { return "Test::Interleaved"; }
  friend bool operator==(const Record& a, const Record& b) {
    return a.key.number == b.key.number && a.value == b.value;
  }
  friend std::ostream& operator<<(std::ostream& out, const Record& record) {
    return out << record.key << ": " << record.value;
  }
};

using Ops = Klast::Ops<Key, Record>;
using Writer = Klast::KlastWriter<Key, Record>;
using Reader = Klast::KlastReader<Key, Record>;

/// Every seventh key is always there.
constexpr std::uint32_t keys = 250, constant = 7;

Record record(std::uint32_t number) { return {{number}, ~number}; }

/// Fills the table and empties it again, always in the same order: so the last records to go, which
/// move when it shrinks, are neighbours.
void change(const Turns& turns, Writer& writer) {
  for (std::uint32_t i = 0; turns.areAtWork; ++i) {
    const std::uint32_t number = i % keys;
    Record removed;
    if (number % constant == 0 || i / keys % 2 == 0)
      writer.write(record(number), true);
    else
      writer.remove({number}, removed);
  }
}

void look(const Reader& reader) {
  for (std::uint32_t number = 0; number < keys; number += constant) {
    bool found;
    const Record& record = reader.lookup({number}, found);
    ASSERT_TRUE(found) << number;
    ASSERT_EQ(record.value, ~number);
  }
  Record record;
  Klast::IterHint hint;
  std::uint32_t seen = 0;
  for (bool more = reader.first(record, hint); more; more = reader.next(record.key, record, hint)) {
    ASSERT_EQ(record.value, ~record.key.number);
    seen += record.key.number % constant == 0;
  }
  ASSERT_EQ(seen, (keys + constant - 1) / constant);
}

TEST(Interleaved, aReaderFindsAllThatStays) {
  const unsigned seed = std::random_device()();
  SCOPED_TRACE("seed " + std::to_string(seed));
  const TablesFolder folder;
  Turns turns(seed);
  Turns::current = &turns;
  Pelto::EventLoop loop;
  Pelto::Platform::DebugHandler handler("table");
  std::thread other([&] {
    Turns::me = 1;
    turns.begin();
    Pelto::EventLoop itsLoop;
    Writer writer(handler, "table", Ops(), {.localMem = false, .maxSize = 100}, "");
    EXPECT_TRUE(writer.initialize());
    for (std::uint32_t number = 0; number < keys; number += constant)
      writer.write(record(number), true);
    turns.areAtWork = true;
    turns.pass();
    change(turns, writer);
  });
  turns.pass();
  {
    Reader reader(handler, "table", Ops());
    EXPECT_TRUE(reader.initialize());
    for (int round = 0; round < 300 && !testing::Test::HasFailure(); ++round)
      EXPECT_NO_THROW(look(reader));
  }
  turns.end();
  other.join();
}

}  // namespace
}  // namespace Test
