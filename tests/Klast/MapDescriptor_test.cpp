/*
 * Pins down how a MapDescriptor reads when streamed and which of its fields count in a comparison,
 * where localMem and then the mode decide whether a difference in maxSize or notifyFlush matters.
 */
#include "Klast/MapDescriptor.h"

#include <gmock/gmock.h>

#include <sstream>

namespace {

using Klast::KlastType;
using Klast::MapDescriptor;

std::string text(const MapDescriptor& descriptor) {
  std::ostringstream out;
  out << descriptor;
  return out.str();
}

TEST(MapDescriptor, IsWrittenFieldByField) {
  MapDescriptor descriptor;
  EXPECT_EQ(text(descriptor),
            "md{ mode:writer localMem:1 maxSize:0 fixedCapacity:0 shrinkSlots:1 pruneConquer:1 "
            "asynchronous:0 onReadyFn:0 notifyFlush:1 useHeap:0 heapCheckEnabled:0 }");
  // A mode without a name is written as nothing, but its label stays. Of the callback only 0 or 1
  // is written, for whether one is set.
  descriptor.mode = KlastType{7};
  descriptor.onReadyFn = [](Klast::ControlBase*, bool) {};
  EXPECT_THAT(text(descriptor), testing::HasSubstr(" mode: localMem:1 "));
  EXPECT_THAT(text(descriptor), testing::HasSubstr(" onReadyFn:1 "));
}

TEST(MapDescriptor, ComparesWhatMattersForItsKind) {
  const auto with = [](KlastType mode, bool localMem, auto change) {
    MapDescriptor descriptor{.mode = mode, .localMem = localMem};
    change(descriptor);
    return descriptor;
  };
  const auto same = [](MapDescriptor&) {};
  const auto larger = [](MapDescriptor& d) { d.maxSize = 100; };
  const auto flushing = [](MapDescriptor& d) { d.notifyFlush = false; };
  const auto ready = [](MapDescriptor& d) { d.onReadyFn = [](Klast::ControlBase*, bool) {}; };
  const auto heap = [](MapDescriptor& d) { d.useHeap = true; };

  const auto writer = KlastType::writer, reader = KlastType::reader;
  // With local memory, neither mode, maxSize nor notifyFlush counts: a writer with 100 and true
  // equals a reader with 0 and false.
  EXPECT_EQ(with(writer, true, larger), with(reader, true, flushing));
  EXPECT_NE(with(writer, true, same), with(writer, true, heap));
  EXPECT_NE(with(writer, true, same), with(writer, false, same));
  // Without it, the mode counts, and so does a writer's maxSize.
  EXPECT_NE(with(writer, false, same), with(writer, false, larger));
  EXPECT_NE(with(writer, false, same), with(reader, false, same));
  // A reader's maxSize is ignored, so 0 equals 100, but its notifyFlush counts.
  EXPECT_EQ(with(reader, false, same), with(reader, false, larger));
  EXPECT_NE(with(reader, false, same), with(reader, false, flushing));
  for (const bool localMem : {true, false})
    EXPECT_NE(with(reader, localMem, same), with(reader, localMem, ready));
}

}  // namespace
