/*
 * Hands out the slots of a table's array and takes them back, through a free list that runs
 * through the slots' own links and starts in the header. Either attach() takes over what is there
 * or create() formats anew, and one of them has to succeed before slots are used. An empty list
 * makes the array grow. A shrink goes in a fixed order: purgeFreeSlots(), takeFreeSlotBefore() for
 * each record beyond the new end, then shrinkTo(). Outside a shrink, occupied slots and the length
 * of the free list add up to numSlots_.
 */
#include "Klast/writer/SlotWriterTable.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "Klast/TableFullException.h"
#include "Klast/writer/files.h"
#include "Mem/page.h"
#include "Pelto/DebugHandler.h"

namespace Klast {

using Pelto::Util::text;

/// A word of the header, which readers copy at any time.
static void store(std::uint32_t& word, std::uint32_t value) noexcept {
  Mem::Atomics::store32(&word, value);
}

/// As many as fill a page, in powers of two.
static std::uint32_t capacityOfPage(std::uint32_t slotSize) {
  const std::uint64_t header = SlotTable::size(0, slotSize);
  const std::uint64_t slots = Mem::pageSize_ > header ? (Mem::pageSize_ - header) / slotSize : 0;
  // If 100 slots fit, the table gets 64. The lower bound of 1 matters for slots larger than the
  // page, as bit_floor(0) would give a table without slots, which doubling could never enlarge.
  return std::bit_floor(static_cast<std::uint32_t>(std::max<std::uint64_t>(slots, 1)));
}

// A table of fixed capacity has maxSize slots from the start. initialCapacity_ is computed from
// fixedCapacity_, maxSize_ and the base's sizes_, so the first two must stay declared before it in
// the class.
SlotWriterTable::SlotWriterTable(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                                 const MapDescriptor& options, Writer::Counters& counters,
                                 Sizes sizes, std::string valueType, std::string classType)
    : SlotTable(handler, path, options.localMem, sizes),
      valueType_(std::move(valueType)),
      classType_(std::move(classType)),
      maxSize_(options.maxSize),
      fixedCapacity_(options.fixedCapacity),
      shrinkSlots_(options.shrinkSlots),
      initialCapacity_(fixedCapacity_ ? maxSize_ : capacityOfPage(sizes_.slot)),
      log_(handler, "Klast/SlotWriter", "SlotWriter::"),
      counters_(counters) {
  region_.useHeapIs(options.useHeap);
  if (options.heapCheckEnabled) region_.enableHeapCheck();
}

bool SlotWriterTable::attach(std::uint32_t fenixId) {
  detach();
  // slotsIn() reads the header through header_, which only map() sets, so the mapping has to come
  // first.
  const bool isKept = takeOverFile(
      region_, initialCapacity_, [this](std::uint32_t slots) { map(slots); },
      [&](std::uint32_t fileSize) { return slotsIn(fileSize, fenixId); });
  if (!isKept) return false;
  numSlotsIs(header_->numSlots.value);
  header_->trace(handler_);
  return true;
}

void SlotWriterTable::create(std::uint32_t fenixId) {
  makeFile(log_, "attach", region_, [&] {
    map(initialCapacity_);
    format(fenixId);
  });
  numSlotsIs(initialCapacity_);
  header_->trace(handler_);
}

/// How many slots the file has, or 0 if it can't be taken over.
std::uint32_t SlotWriterTable::slotsIn(std::uint32_t fileSize, std::uint32_t fenixId) {
  std::string reason;
  if (header_->fenix != fenixId || !isSound(*header_, fileSize, fenixId, reason)) return 0;
  // A fixed table accepts no other capacity than its own, while any other table goes on with
  // whatever size the header gives.
  const std::uint32_t slots = header_->numSlots.value;
  if (fixedCapacity_ && slots != initialCapacity_) {
    log_(1, "attach", "wanted capacity:", initialCapacity_,
         " for fixed-size table, but existing file has capacity:", header_->numSlots);
    return 0;
  }
  log_(2, "attach", "to existing ", region_.getFilename());
  return slots;
}

void SlotWriterTable::map(std::uint32_t slots) {
  const std::uint32_t bytes = Mem::clamped(size(slots));
  // Serves both the first mapping and a later change of size, and the exception tells which one
  // failed. The base may differ after a resize, so header_ is set anew each time.
  const bool isMapped = region_.base();
  char* const base = isMapped ? region_.resize(bytes) : region_.attach(bytes, Mem::Mode::writer);
  if (!base && isMapped)
    throw Pelto::MemoryResourceException(text("SlotWriter::attach() failed to resize ",
                                              region_.getFilename(), " to size ", bytes, " : ",
                                              region_.reason()));
  if (!base)
    throw Pelto::InvalidInitializeException(text("SlotWriter::attach() cannot attach to shmem ",
                                                 region_.getFilename(), " size:", bytes, ": ",
                                                 region_.reason()));
  header_ = reinterpret_cast<Header*>(base);
  numSlots_ = slots;
}

void SlotWriterTable::format(std::uint32_t fenixId) {
  header_->format(handler_, initialCapacity_, maxSize_, fenixId, valueType_, sizes_, classType_);
  // The type given to lookaside() doesn't matter here, since clear() goes by sizes_.slot.
  clear(lookaside<std::uint32_t>());
  lookaside<std::uint32_t>().link.value = Ref::end;
  addFreeSlots(0, initialCapacity_);
  store(header_->freeSlots, 0);
}

void SlotWriterTable::detach() {
  log_(5, "detach");
  numSlots_ = 0;
  SlotTable::detach();
}

void SlotWriterTable::removeFile() const {
  log_(3, "cleanup", "removing file: ", region_.getFilename());
  region_.removeFile();
}

void SlotWriterTable::numSlotsIs(std::uint32_t slots) {
  numSlots_ = slots;
  const bool canShrink = shrinkSlots_ && !fixedCapacity_ && slots > initialCapacity_;
  // The largest power of two below the slot count: 64 for 100 slots and also for 128.
  // KlastWriter::shrink() acts when there are fewer records than half of it, here 32. With 0 it
  // never acts, as no count is below 0.
  shrinkThreshold_ = canShrink ? std::bit_floor(slots - 1) : 0;
  Pelto::Platform::log(handler_, 5, "Klast/SlotWriter", "shrinkThreshold",
                       "SlotWriter::shrinkThreshold(): shrinkThreshold_:", shrinkThreshold_);
}

// Only looks at the head of the list and leaves the slot there, so a staged change that is dropped
// costs no slot. Growing happens here too, so directWrite() of a new key meets a full table before
// anything is staged. grow() returns false only for a fixed capacity.
std::uint32_t SlotWriterTable::nextFree() {
  if (header_->freeSlots == Ref::end && !grow()) {
    const std::string reason =
        text("SlotWriter::alloc() Klast table full (occupancy:", header_->occupiedSlots,
             " tableSize:", maxSize_, ") ", path_);
    Pelto::Platform::log(handler_, 0, "Klast/SlotWriter", "alloc", reason);
    throw TableFullException(reason);
  }
  return header_->freeSlots;
}

std::uint32_t SlotWriterTable::alloc(std::uint32_t hash) {
  // This may grow the array and move its base, so a reference to a slot must not be taken before
  // it. The slot isn't marked occupied yet: the caller does that once the value is complete.
  const std::uint32_t index = nextFree();
  AnySlot& slot = (*this)[index];
  slot.rhashIs(Pelto::Util::reverse(hash));
  store(header_->freeSlots, slot.link.ref());
  store(header_->occupiedSlots, header_->occupiedSlots + 1);
  ++counters_.slotAllocs;
  return index;
}

// The slot must be occupied and already out of its bucket's list. Freed twice, it would be linked
// to itself and counted out twice. It becomes the head of the list, so the next alloc() takes it
// first.
void SlotWriterTable::free(std::uint32_t index) noexcept {
  AnySlot& slot = (*this)[index];
  slot.statusIs(slot.status() & ~AnySlot::occupied);
  slot.link.setRefAtomic(header_->freeSlots, Ref::versionIncrement);
  store(header_->freeSlots, index);
  store(header_->occupiedSlots, header_->occupiedSlots - 1);
}

void SlotWriterTable::freeAllBut(const std::vector<bool>& records) noexcept {
  std::uint32_t next = Ref::end, kept = 0;
  // Going backwards makes the new list ascend. Of four slots where only slot 1 has a record, the
  // list becomes 0, 2, 3 and the occupied count 1. The old list and count aren't consulted, so
  // they may be in any state; `records` needs an entry for each slot.
  for (std::uint32_t i = numSlots_; i-- > 0;) {
    if (records[i]) {
      ++kept;
      continue;
    }
    AnySlot& slot = (*this)[i];
    slot.statusIs(slot.status() & ~AnySlot::occupied);
    slot.link.setRefAtomic(next, Ref::versionIncrement);
    next = i;
  }
  store(header_->freeSlots, next);
  store(header_->occupiedSlots, kept);
}

// Beyond maxSize by a tenth, rounded up: the factor is 1.1 as a single-precision number.
static std::uint32_t grown(std::uint32_t slots, std::uint32_t maxSize) {
  // With maxSize 100, 64 slots become 100 and not 128.
  if (slots < maxSize)
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(2ull * slots, maxSize));
  // The factor is slightly above 1.1, so even exact tenths are rounded up: 100 slots become 111,
  // not 110.
  return Mem::clamped((std::uint64_t{slots} * 9227469 + 8388607) >> 23);
}

// The slots are complete before readers hear of them.
bool SlotWriterTable::grow() {
  // An empty free list means that each slot has a record. If the count disagrees, slots have been
  // lost from the list, and growing would only hide it.
  if (header_->occupiedSlots != header_->numSlots.value)
    throw Pelto::CorruptionDetectedException(
        text("SlotWriter::grow() the slot table is full but numSlots: ", header_->numSlots,
             " and occupiedSlots: ", header_->occupiedSlots, " are not equal"));
  if (fixedCapacity_) return false;
  const std::uint32_t old = numSlots_, slots = grown(old, maxSize_);
  resize(slots);
  // Has to precede addFreeSlots(), which reaches the new slots by an index that is checked against
  // numSlots_. mostSlots is raised only after that call, which still needs the former maximum to
  // tell slots that existed before from new ones.
  numSlotsIs(slots);
  addFreeSlots(old, slots);
  store(header_->mostSlots, std::max(header_->mostSlots, slots));
  const Mem::VerU32 before = header_->numSlots;
  header_->numSlots.storeAtomic(slots, 1);
  store(header_->freeSlots, old);
  log_(2, "grow", path_, " from ", before, " slots to ", header_->numSlots);
  ++counters_.slotGrows;
  return true;
}

// Word by word, like all that a reader may look at: it may still have a longer table than this one
// had last.
void SlotWriterTable::clear(AnySlot& slot) const noexcept {
  auto* const words = reinterpret_cast<std::uint32_t*>(&slot);
  for (std::uint32_t i = 0; i < sizes_.slot / 4; ++i) Mem::Atomics::store32(words + i, 0);
}

// Who has read a record knows it by its slot and by the slot's changes. One that comes back begins
// with the number of all changes of the table, which is more than it had before.
void SlotWriterTable::addFreeSlots(std::uint32_t start, std::uint32_t end) {
  for (std::uint32_t i = start; i < end; ++i) {
    clear((*this)[i]);
    if (i < header_->mostSlots)
      (*this)[i].statusIs(static_cast<std::uint32_t>(counters_.sequence) * AnySlot::change);
    (*this)[i].link.setRefAtomic(i + 1 < end ? i + 1 : Ref::end, Ref::versionIncrement);
  }
}

// Leaves numSlots_ to the caller. Pointers and references to slots are invalid afterwards, as the
// base may have moved.
void SlotWriterTable::resize(std::uint32_t slots) {
  log_(5, "resize", path_, " from ", numSlots_, " to ", slots, " slots");
  const std::uint32_t bytes = Mem::clamped(size(slots));
  if (slots > maxSize_) log_(5, "resize", "overflowing by ", slots - maxSize_, " slots");
  const void* const before = region_.base();
  char* const base = region_.resize(bytes);
  if (!base)
    throw Pelto::MemoryResourceException(
        text("SlotWriter::resize() failed to resize ", region_.getFilename(), " from ", numSlots_,
             " to ", slots, " slots, needed ", bytes, " bytes. Reason: ", region_.reason()));
  if (base != before) {
    log_(5, "resize", "remap base address changed from ", before, " to ", static_cast<void*>(base));
    ++counters_.slotRemaps;
  }
  header_ = reinterpret_cast<Header*>(base);
  log_(5, "resize", "to ", slots, " successfully");
}

// Takes the slots from `threshold` on out of the free list, so that moved records can't land in
// the part that is cut off. `kept` is the last slot that stays. With threshold 4, the list 5, 1,
// 6, 2 becomes 1, 2: dropping 5 moves the head, dropping 6 changes the link of 1.
void SlotWriterTable::purgeFreeSlots(std::uint32_t threshold) {
  std::uint32_t length = 0, kept = Ref::end;
  for (std::uint32_t i = header_->freeSlots; i != Ref::end; ++length) {
    // Ends the walk if a damaged list runs in a circle.
    if (length == numSlots_) break;
    const std::uint32_t next = (*this)[i].link.ref();
    if (i < threshold) {
      kept = i;
    } else if (kept == Ref::end) {
      store(header_->freeSlots, next);
    } else {
      (*this)[kept].link.setRefAtomic(next, Ref::versionIncrement);
    }
    i = next;
  }
  // `length` counts the dropped slots too, so the sum is that of the table before the shrink.
  if (header_->occupiedSlots + length != numSlots_)
    throw Pelto::CorruptionDetectedException(
        text("SlotWriter::purgeFreeSlots() numSlots mismatch, length of freeList: ", length,
             ", occupiedSlots: ", header_->occupiedSlots,
             " do not add up to numSlots: ", header_->numSlots));
}

// Unlike alloc(), it leaves occupiedSlots alone: a record that moves doesn't change their number.
// The slot it leaves isn't put into the free list either, since shrinkTo() cuts it off.
std::uint32_t SlotWriterTable::takeFreeSlotBefore(std::uint32_t from) {
  const std::uint32_t to = header_->freeSlots;
  if (to >= from)
    Pelto::debugAndThrowAssertException(
        &handler_, "Klast/SlotWriter", "move",
        text("SlotWriter::move() should always move entries to lower section fromSlotId:", from,
             " toSlotId:", to));
  store(header_->freeSlots, (*this)[to].link.ref());
  return to;
}

// By now neither a record nor the free list may use a slot from `slots` on. The order is the
// reverse of grow(): readers are told the smaller number before the memory goes.
void SlotWriterTable::shrinkTo(std::uint32_t slots) {
  log_(5, "shrink", "newNumSlots:", slots);
  const Mem::VerU32 before = header_->numSlots;
  header_->numSlots.storeAtomic(slots, 1);
  resize(slots);
  numSlotsIs(slots);
  ++counters_.slotShrinks;
  log_(2, "shrink", path_, " from ", before, " slots to ", header_->numSlots);
}

void SlotWriterTable::throwOutOfRange(std::uint32_t index) const {
  throw Pelto::CorruptionDetectedException(
      text("SlotWriter::Slots::operator[] out-of-range index: ", index,
           " max:", numSlots_ ? numSlots_ - 1 : 0));
}

}  // namespace Klast
