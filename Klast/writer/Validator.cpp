/*
 * Decides whether a writer can go on with the buckets, slots and queue it finds. The headers are
 * checked first, then the list of records, the list of free slots and at last the queue's entries,
 * since the walks leave counts and marks that later checks compare. A fault travels up as a
 * non-empty text, or as an exception out of the walk's callback, and the first one that a walk
 * meets ends the check. The queue is given what was read from it only if no fault was found.
 */
#include "Klast/writer/Validator.h"

#include <ios>
#include <utility>

#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

namespace Klast {

using Pelto::Util::text;
using AnySlot = SlotWriterTable::AnySlot;

template <class... Parts>
void Validator::log(const char* function, const Parts&... parts) const {
  Pelto::Platform::log(handler_, 0, "Klast/Validator", function, parts...);
}

template <class... Parts>
std::string Validator::fault(const char* function, const Parts&... parts) const {
  const std::string reason = text("Validator::", function, "() ", parts...);
  log(function, reason);
  return reason;
}

bool Validator::validate(std::uint32_t fenixId, const Walk& walk) {
  std::string reason;
  try {
    reason = findFault(fenixId, walk);
  } catch (const Pelto::CorruptionDetectedException& damage) {
    // Other kinds of exception pass through to the caller.
    reason = damage.what();
    log("validate", "Validator::validate caught: ", reason);
  }
  if (reason.empty()) {
    queue_.goOnFrom(std::move(found_));
    return true;
  }
  log("validate", "Validator::validate() Klast ", path_, " validation failed: ", reason);
  queue_.mendSwitch();
  return false;
}

std::string Validator::findFault(std::uint32_t fenixId, const Walk& walk) {
  std::string reason;
  buckets_.header()->validate(handler_, buckets_.region().memSize(), fenixId, reason);
  slots_.validate(fenixId, reason);
  queue_.validate(fenixId, slots_.header()->mostSlots, found_, reason);
  // The walks below take their sizes and starting points from these headers, so they don't begin
  // while one is in doubt.
  if (!reason.empty()) return reason;

  free_.resize(slots_.capacity());
  notified_.resize(queue_.table().currentPos());
  reason = walkOccupiedSlots(walk);
  if (reason.empty()) reason = walkFreeSlots();
  if (!reason.empty()) return reason;
  // A slot on neither list shows only in the sum: of 8 slots, 5 occupied and 2 free make 7, so one
  // is lost.
  if (occupiedCount_ + freeCount_ != slots_.capacity())
    return fault("doValidate", "bad slotCount:", occupiedCount_ + freeCount_,
                 " occupiedSlots:", occupiedCount_, " freeSlots:", freeCount_,
                 " capacity:", slots_.capacity());
  return checkNotifications();
}

std::string Validator::walkOccupiedSlots(const Walk& walk) {
  constexpr char function[] = "walkOccupiedSlots";
  const std::uint32_t expected = slots_.header()->occupiedSlots;
  // Stops at the first record too many: if the header says 3, the fourth makes the count 4 and the
  // answer is false.
  walk([&](std::uint32_t slot) {
    markOccupied(slot);
    return occupiedCount_ <= expected;
  });
  if (occupiedCount_ > expected)
    return fault(function, "walkedSlots:", occupiedCount_,
                 " is greater than header->occupiedSlots:", expected);
  if (occupiedCount_ < expected)
    return fault(function, "mismatch header->occupiedSlots:", expected, " count:", occupiedCount_);
  return {};
}

// The walk itself finds a slot to which the list leads twice.
void Validator::markOccupied(std::uint32_t slot) {
  // Throws because the callback can only answer whether to go on, and has no way to hand back a
  // reason.
  const auto fail = [](const auto&... parts) {
    throw Pelto::CorruptionDetectedException(text("Validator::markOccupied() ", parts...));
  };
  ++occupiedCount_;
  const std::uint32_t status = slots_[slot].status();
  if (!(status & AnySlot::occupied)) fail("missing OCCUPIED bit: 0x", std::hex, status);
  if (status & AnySlot::lookaside) fail("stuck LOOKASIDE bit: 0x", std::hex, status);
  const std::uint32_t pos = positionOf(slot);
  if (pos == ConquerWriter::none) return;  // in the corral, or dropped when all had seen it
  if (pos >= queue_.table().currentPos())
    fail("slot:", slot, " bad conquer index:", pos, " size:", queue_.table().currentPos());
  // The link must hold both ways: the slot names a position, and the entry there names the slot.
  if (queue_.table()[pos].slot() != slot)
    fail("slot:", slot, " bad notification:", pos, " slot:", queue_.table()[pos].slot());
  if (notified_[pos]) fail("slot:", slot, " duplicate conquer position:", pos);
  notified_[pos] = true;
}

std::string Validator::walkFreeSlots() {
  constexpr char function[] = "walkFreeSlots";
  for (std::uint32_t i = slots_.header()->freeSlots; i != Ref::end; i = slots_[i].link.ref()) {
    if (i >= slots_.capacity())
      return fault(function, "corrupted free slot detected with out of bound index: ", i);
    // The marks also end a list that runs in a circle: each round marks a new slot or returns.
    if (free_[i]) return fault(function, "duplicate freeSlot detected: ", i);
    free_[i] = true;
    ++freeCount_;
    // A free slot may still have an entry in the queue, which must then be in range and name this
    // slot.
    const std::uint32_t pos = positionOf(i);
    if (pos != ConquerWriter::none && pos >= queue_.table().currentPos())
      return fault(function, "slot index:", i, " has out of range conquer slot: ", pos);
    if (pos != ConquerWriter::none && queue_.table()[pos].slot() != i)
      return fault(function, "slot index:", i, " has slot:", queue_.table()[pos].slot(),
                   " with wrong conquer slot:", pos);
    if (slots_[i].status() & AnySlot::occupied)
      return fault(function, "corrupted free slot not marked as empty: ", i);
  }
  return {};
}

// What is in the corral is in the queue besides the slots' latest notifications.
std::string Validator::checkNotifications() const {
  constexpr char function[] = "doValidate";
  const Conquer::Header& table = queue_.table();
  for (std::uint32_t pos = 0; pos < table.currentPos(); ++pos) {
    const std::uint32_t slot = table[pos].slot();
    const std::uint64_t sequence = table[pos].sequence();
    if (slot == Conquer::Notification::tombstone) continue;
    const std::uint32_t known = positionOf(slot);
    // The slot's own position must lead to a later check than this one, so it may not be that of
    // an entry in the corral.
    if (queue_.shared().isInCorral(sequence)) {
      if (known == pos)
        return fault(function, "corral pos:", pos, " seq:", sequence, " slot:", slot,
                     " conquerPos:", pos);
      continue;
    }
    // An occupied slot's position was marked by markOccupied(). If slot 3 has position 7 but entry
    // 5 names it too, position 5 is unmarked, which is a fault.
    const bool isOccupied = slot < slots_.capacity() && slots_[slot].status() & AnySlot::occupied;
    if (!notified_[pos] && isOccupied)
      return fault(function, "occupied slot:", slot, " on deleted notification:", pos);
    if (known != pos)
      return fault(function, "conquer pos:", pos, " has slot:", slot, " seq:", sequence,
                   " with wrong conquerSlot:", known);
  }
  return {};
}

}  // namespace Klast
