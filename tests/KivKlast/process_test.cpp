/*
 * Starts the example program as a writer or reader and watches the same table from this process,
 * in each mode of reading. Commands go through Program, and changes come back through the shared
 * table, so the tests run the event loop until they see them. Each value written encodes its own
 * id, which lets every lookup notice a record mixed from two. The writer is ended, killed or
 * stopped at various points, and the readers must keep what it left.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <vector>

#include "../Random.h"
#include "Pelto/EventLoop.h"
#include "Pelto/Util.h"
#include "Program.h"
#include "Vxlan/VxlanAgentCounter.h"
#include "tests/Mem/tables.h"

// The counters of another process, whatever happens to that one.
namespace Test {
namespace {

using Klast::KlastType;
using Vxlan::VxlanCounterId;
using Counters = Vxlan::VxlanAgentCounter::EntriesOfVxlanCounter;
using Values = std::map<std::uint16_t, std::uint64_t>;

/// The command that writes a counter whose value shows whether all of it is of one record.
std::string write(std::uint16_t id, std::uint32_t value) {
  // The upper half is the value, the lower half the value xor the id. Id 7 with value 1 gives 1 <<
  // 32 | 6, so halves of different writes, or a record under another key, don't match.
  return std::to_string(id) + ' ' + std::to_string(std::uint64_t{value} << 32 | (value ^ id));
}
std::uint32_t valueOf(const Vxlan::VxlanCounter& counter) {
  const std::uint64_t both = counter.counterValue();
  const auto value = static_cast<std::uint32_t>(both >> 32);
  // Undoes the xor: for the example above 6 ^ 1 is 7 again, the key.
  EXPECT_EQ(static_cast<std::uint32_t>(both) ^ value, counter.key().value());
  return value;
}

struct Readers : testing::TestWithParam<std::tuple<KlastType, const char*>> {
  void SetUp() override {
    // The first word may be what runs a program of 32 bits.
    const std::string program = std::get<1>(GetParam());
    // Looks for the file from the first slash on, which leaves out a word before the path.
    if (!std::filesystem::exists(program.substr(program.find('/'))))
      GTEST_SKIP() << "there is no " << program;
    counters->vxlanCounter().init(std::get<0>(GetParam()), false, 0);
  }

  std::unique_ptr<Program> start() const {
    return std::make_unique<Program>(std::get<1>(GetParam()), "writer", "agent");
  }
  // Answers 0 for a counter that isn't there, so the tests wait for other values than 0 to see one
  // arrive, and for 0 to see it go.
  std::uint32_t value(std::uint16_t id) const {
    bool isThere;
    const Vxlan::VxlanCounter& counter = table.safeLookup(VxlanCounterId(id), isThere);
    return isThere ? valueOf(counter) : 0;
  }
  static Values valuesOf(const Counters& table) {
    Values found;
    for (Counters::Iterator i(&table); i; ++i) {
      // Called for its check alone.
      valueOf(*i);
      found[i->key().value()] = i->counterValue();
    }
    return found;
  }
  /// As the writer's `all` says it.
  std::string all() const {
    std::string text;
    for (const auto& [id, its] : valuesOf(table))
      text += std::to_string(id) + ':' + std::to_string(its) + ' ';
    return text;
  }
  /// Lets the event loop run until it is so.
  void until(const auto& isSo) {
    while (!isSo()) loop.dispatch(1);
  }

  const TablesFolder folder;
  Pelto::EventLoop loop;
  const Kiv::Ptr<Vxlan::VxlanAgentCounter> counters = Vxlan::vxlanAgentCounterFactory("agent");
  const Counters& table = counters->vxlanCounter();
};

TEST_P(Readers, followAWriterThatComesBack) {
  EXPECT_EQ(all(), "");
  std::unique_ptr<Program> writer = start();
  EXPECT_EQ(writer->ask(write(7, 1)), std::to_string((std::uint64_t{1} << 32) + 6));
  until([&] { return value(7) == 1; });
  // Ids have 16 bits, so 70000 is refused rather than cut down to another id.
  EXPECT_EQ(writer->ask("70000 1"), "there can't be a counter 70000");

  EXPECT_TRUE(writer->end());
  // The table stays readable when its writer has ended.
  EXPECT_EQ(value(7), 1u);
  writer = start();
  writer->ask(write(8, 2));
  // The new writer adds to what the old one left: counter 7 must still be there.
  until([&] { return value(8) == 2; });
  EXPECT_EQ(value(7), 1u);

  writer->kill();
  writer = start();
  // Deletes counter 7, which the killed writer had not written itself but taken over.
  writer->ask("7 -");
  until([&] { return value(7) == 0; });
  EXPECT_EQ(value(8), 2u);
}

// The same the other way round: so a 32-bit build has a writer of its own for a 64-bit reader.
TEST_P(Readers, canBeTheOtherProcess) {
  const auto writer = Vxlan::vxlanAgentCounterFactory("agent");
  writer->vxlanCounter().init(KlastType::writer, false, 64);
  Program reader(std::get<1>(GetParam()), Pelto::Util::text(std::get<0>(GetParam())), "agent");
  for (std::uint16_t id = 0; id != 200; ++id) {
    Vxlan::VxlanCounter counter{VxlanCounterId(id)};
    counter.counterValueIs(std::uint64_t{1} << 40 | id);
    writer->vxlanCounterIs(counter);
    // Leaves a window of ten: after id 199 has removed 189, those from 190 to 199 remain. No more
    // than 11 are there at once, though 200 go through.
    if (id >= 10) writer->vxlanCounterDel(VxlanCounterId(id - 10));
  }
  std::string expected;
  for (std::uint64_t id = 190; id != 200; ++id)
    expected += Pelto::Util::text(id, ':', std::uint64_t{1} << 40 | id, ' ');
  until([&] { return reader.ask("all") == expected; });
}

// A reader finds what is there all the time, and whole records only. When the writer has gone, all
// readers have the same, except for the record that it was working on; in the end they have what
// the next one has.
TEST_P(Readers, seeWholeRecordsOfAWriterThatIsKilled) {
  Random random;
  // Opened as a plain reader, whatever mode is being tested, to compare the tested table with it.
  const auto files = Vxlan::vxlanAgentCounterFactory("agent");
  files->vxlanCounter().init(KlastType::reader, false, 0);
  const auto hasWhatIsLeft = [&] {
    std::vector<Values::value_type> differing;
    std::ranges::set_symmetric_difference(valuesOf(table), valuesOf(files->vxlanCounter()),
                                          std::back_inserter(differing));
    // The differences are sorted by id, and a changed value gives two with the same id. So equal
    // ids at both ends mean that at most one record differs.
    return differing.empty() || differing.front().first == differing.back().first;
  };
  for (std::uint32_t round = 1; round <= 20; ++round) {
    const std::unique_ptr<Program> writer = start();
    writer->ask(write(0, round));
    // Record 0 marks the round. The commands below use ids from 1 on, so it must stay the same
    // while they run.
    until([&] { return value(0) == round; });
    std::string commands;
    const unsigned ids = 1 + random() % 300;
    for (std::uint32_t i = 0; i != 5000; ++i) {
      const auto id = static_cast<std::uint16_t>(1 + random() % ids);
      // About two thirds write and one third deletes, over few or many ids depending on the round.
      commands += random() % 3 ? write(id, i) : std::to_string(id) + " -";
      commands += '\n';
    }
    const std::size_t last = random() % commands.size();
    // Sends without waiting for answers, so the writer may be anywhere in its work when it is
    // killed. The loop dispatches in between so that this reader follows meanwhile.
    for (std::size_t sent = 0; sent < last; loop.dispatch()) {
      sent += writer->send(std::string_view(commands).substr(sent, 2000));
      ASSERT_EQ(value(0), round);
      all();
    }
    // In every fourth round the writer is killed by its destructor, and the next one starts before
    // this reader has caught up.
    if (round % 4 == 0) continue;
    writer->kill();
    until(hasWhatIsLeft);
  }
  const std::unique_ptr<Program> writer = start();
  const std::string expected = writer->ask("all");
  until([&] { return all() == expected; });
}

TEST_P(Readers, dontWaitForEachOther) {
  const std::unique_ptr<Program> writer = start();
  const Program other(std::get<1>(GetParam()), "shadow", "agent");
  writer->ask(write(1, 1));
  // A shadow that no longer responds must not hold up the writer, which goes on to fill 299
  // records.
  other.signal(SIGSTOP);
  for (std::uint16_t id = 1; id != 300; ++id) writer->ask(write(id, 2));
  until([&] { return value(299) == 2; });
  writer->signal(SIGSTOP);
  // Reading must not need the writer to run either.
  EXPECT_EQ(value(1), 2u);
  // Has to come before the next ask, which waits for an answer.
  writer->signal(SIGCONT);
  for (std::uint16_t id = 2; id != 300; ++id) writer->ask(std::to_string(id) + " -");
  until([&] { return table.members() == 1; });
  EXPECT_EQ(value(1), 2u);
}

// Runs every test in three modes against the program; a build without 64-bit pointers adds a
// second program, for processes of different widths.
INSTANTIATE_TEST_SUITE_P(Modes, Readers,
                         testing::Combine(testing::Values(KlastType::reader, KlastType::shadow,
                                                          KlastType::keyshadow),
                                          testing::Values(COUNTERS
#if !__LP64__
                                                          ,
                                                          OTHER_COUNTERS
#endif
                                                          )));

}  // namespace
}  // namespace Test
