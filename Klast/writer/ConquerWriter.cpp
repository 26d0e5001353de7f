/*
 * Keeps a queue of changed slots in shared memory, in two files that take turns. notify() appends
 * a slot with the next sequence number and turns the slot's older notification into a tombstone;
 * when the file is full, compact() copies what is still needed to the other file and switches to
 * it. positions_ leads from a slot to its notification in the file in use, so it has to follow
 * each copy. Changes made while the table shrinks lie in the corral, a range of sequences whose
 * notifications aren't replaced. The progress of readers arrives in updateSequence(), which may
 * compact the corral away and then lets the shrinker go on.
 */
#include "Klast/writer/ConquerWriter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "Kiv/Exception.h"
#include "Klast/writer/files.h"
#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

namespace Klast {

using Pelto::Util::text;

template <class... Parts>
[[noreturn, gnu::cold]] static void corrupt(const Parts&... parts) {
  throw Pelto::CorruptionDetectedException(text("ConquerWriter::", parts...));
}

/// For how many notifications a file of this many bytes has room.
static std::uint32_t capacityOf(std::uint64_t bytes) {
  // What a file without notifications takes. One that is no larger has room for 0, where the
  // subtraction would wrap around.
  const std::uint64_t none = Conquer::size(0);
  return bytes > none ? static_cast<std::uint32_t>((bytes - none) / sizeof(Conquer::Notification))
                      : 0;
}

// Files.

static std::uint32_t leastCapacity() { return capacityOf(Mem::pageSize_); }

bool ConquerWriter::attach(std::uint32_t fenixId) {
  detach();
  // Stops at the first file that can't be taken over. The table in use is looked up only once both
  // are mapped.
  if (!attachConquer(ConquerTableId::primary, fenixId) ||
      !attachConquer(ConquerTableId::secondary, fenixId))
    return false;
  getTable();
  return true;
}

bool ConquerWriter::attachConquer(ConquerTableId id, std::uint32_t fenixId) {
  const auto itemsIn = [&](std::uint32_t fileSize) {
    std::string reason;
    const Header& found = *header(id);
    // The id is compared first, so a header with another one isn't validated at all. 0 turns the
    // file down.
    if (found.fenix != fenixId || !found.validate(log_.handler(), fileSize, fenixId, reason))
      return 0u;
    log_(2, "attachConquer", "to existing ", region(id).getFilename());
    return found.notifications.value;
  };
  const bool isKept = takeOverFile(
      region(id), leastCapacity(), [&](std::uint32_t capacity) { map(id, capacity); }, itemsIn);
  if (isKept) header(id)->trace(log_.handler());
  return isKept;
}

void ConquerWriter::create(std::uint32_t fenixId) {
  for (const ConquerTableId id : {ConquerTableId::primary, ConquerTableId::secondary}) {
    makeFile(log_, "attachConquer", region(id), [&] {
      map(id, leastCapacity());
      header(id)->format(fenixId, leastCapacity());
    });
    header(id)->trace(log_.handler());
  }
  getTable();
  goOnFrom({});
}

void ConquerWriter::map(ConquerTableId id, std::uint64_t notifications) {
  Mem::SharedMemWrapper& file = region(id);
  const std::uint32_t bytes = Mem::clamped(size(notifications));
  const bool isMapped = file.base();
  const char* const base = isMapped ? file.resize(bytes) : file.attach(bytes, Mem::Mode::writer);
  if (!base && isMapped)
    throw Pelto::MemoryResourceException(text("ConquerWriter::attachConquer() failed to resize ",
                                              file.getFilename(), " to size ", bytes, " : ",
                                              file.reason()));
  if (!base)
    throw Pelto::InvalidInitializeException(
        text("ConquerWriter::attachConquer() cannot attach to shmem ", file.getFilename(),
             " of size:", bytes, ": ", file.reason()));
  // Goes by the bytes that were asked for after clamping, not by the number of notifications
  // wanted. The mark for shrinking stays as it was.
  room(id).capacity = capacityOf(bytes);
}

void ConquerWriter::detach() noexcept {
  isWaiting_ = false;
  detachTables();
}

void ConquerWriter::removeFiles() const {
  log_(3, "cleanup");
  for (const Mem::SharedMemWrapper& each : regions_) each.removeFile();
}

// Whole pages are used up. Wherever the writer is killed, the file has room for what its header
// says.
void ConquerWriter::resize(ConquerTableId id, std::uint32_t notifications) {
  Mem::SharedMemWrapper& file = region(id);
  const std::uint32_t whole = Mem::roundUpToWholePage(size(notifications));
  const std::uint32_t capacity = capacityOf(whole), old = room(id).capacity;
  log_(2, "resize", file.getFilename(), " from ", old, " to ", capacity, " notifications");
  const void* const before = file.base();
  // Looks up the header when it is called, since the file may have moved by then.
  const auto publish = [&] { header(id)->notifications.storeAtomic(capacity, 1); };
  // A smaller capacity is told before the file is cut, a larger one only after it has grown. The
  // other way round, the header would for a while promise more than the file holds.
  if (capacity < old) publish();
  if (!file.resize(Mem::clamped(size(capacity))))
    throw Pelto::MemoryResourceException(
        text("ConquerWriter::resize() failed to resize ", file.getFilename(), " from ", old, " to ",
             capacity, " slots, needed ", size(capacity), " bytes. Reason: ", file.reason()));
  if (file.base() != before) {
    log_(5, "resize", "remap base address changed from ", before, " to ",
         static_cast<void*>(file.base()));
    ++counters_.conquerRemaps;
  }
  if (capacity > old) publish();
  // The mark below which makeRoom() shrinks the file is half of it, in whole pages: 4 pages for a
  // file of 8, and 2 for one of 3. A single page has the mark 0 and so is never cut.
  room(id) = {capacity,
              whole == Mem::pageSize_ ? 0 : capacityOf(Mem::roundUpToWholePage(whole / 2))};
  ++counters_.conquerResizes;
}

// Notifications.

void ConquerWriter::growPositions(std::uint32_t slots) try {
  // Never gets shorter, so known positions survive. New entries are none.
  positions_.resize(std::max<std::size_t>(slots, positions_.size()), none);
} catch (const std::bad_alloc&) {
  throw Pelto::MemoryResourceException(
      text("ConquerPos::resize() unable to allocate memory for ", slots, " slots"));
}

/// Where the notification is that the slot's next one replaces, or none.
// notify() needs it for each change, and most often that is next to nothing: a call would cost
// more.
[[gnu::always_inline]] inline std::uint32_t ConquerWriter::replaceable(std::uint32_t slot) const {
  // A slot without a notification has none, which counts as beyond the capacity. So one comparison
  // handles both the usual case and a position outside the file.
  const std::uint32_t pos = positionOf(slot, positions_), capacity = room(currentId_).capacity;
  if (pos >= capacity) {
    // Somebody wrote over the notification, so it wasn't copied when the queue got shorter.
    if (pos != none) [[unlikely]]
      corrupt("tombstone() conquer index out-of-range, tomb:", pos, " max:", capacity,
              " slot:", slot);
    log_(9, "tombstone", "slot:", slot, " not in conquer");
    return none;
  }
  const Header& table = *current();
  // The entry must name the slot that led to it, or else positions_ and the queue disagree and a
  // tombstone would hit another slot's change.
  if (table[pos].slot() != slot)
    corrupt("tombstone() conquer slot mismatch, slot:", table[pos].slot(), " index:", slot);
  // What is in the corral stays. notify() gets none here, and so counts the new notification as
  // one more instead of as a replacement.
  if (queue()->isInCorral(table[pos].sequence())) {
    log_(9, "tombstone", "ignoring tomb.seq:", table[pos].sequence(),
         " corralStart:", queue()->corralStart, " corralEnd: ", queue()->corralEnd);
    return none;
  }
  log_(9, "tombstone", "tombstoning ", pos, " with sequence:", table[pos].sequence(), " for slot ",
       slot, " currentPos ", table.currentPos());
  return pos;
}

// Overwrites just the slot. The entry keeps its place and its sequence, as forEach() demands an
// ascending order without regard to tombstones.
void ConquerWriter::tombstone(std::uint32_t pos) noexcept {
  (*current())[pos].slotIs(Notification::tombstone);
  ++counters_.tombstones;
}

// Takes back a slot's notification without appending another. If there is none that can be
// replaced, the counter stays as it is too.
void ConquerWriter::withdraw(std::uint32_t slot) {
  const std::uint32_t pos = replaceable(slot);
  if (pos == none) return;
  tombstone(pos);
  positions_[slot] = none;
  --counters_.uniqueNotifications;
}

// All that can fail comes before the first change. The new notification is there before the old one
// goes: or a shadow that passes over that would believe to have all.
void ConquerWriter::notify(std::uint32_t slot) {
  log_(9, "notify", "notifying slot ", slot);
  // Doubles, so that rising slot numbers don't cause a new allocation each time: slot 100 makes
  // room for 200. For slot 0 doubling gives nothing, and slot + 1 makes it 1.
  if (slot >= positions_.size()) growPositions(std::max(slot + 1, 2 * slot));
  Header* table = current();
  if (table->currentPos() >= room(currentId_).capacity) {
    compact(prune());
    // The compaction has switched files, so the old pointer leads to the one no longer in use.
    table = current();
  }
  // Asked only now, since a compaction gives the slots new positions.
  const std::uint32_t replaced = replaceable(slot), pos = table->currentPos();
  (*table)[pos].write(++sequence_, slot);
  // From here on the entry belongs to the queue, as whatever walks it stops at currentPos(). So it
  // has to be written before.
  table->currentPosIs(pos + 1);
  ++counters_.notifies;
  // A start without an end means that the corral is open and this change falls into it. Its
  // position isn't kept, so the slot's next change leaves it standing.
  const bool isCorralOpen = queue()->corralStart && !queue()->corralEnd;
  positions_[slot] = isCorralOpen ? none : pos;
  if (replaced == none)
    ++counters_.uniqueNotifications;
  else
    tombstone(replaced);
  counters_.sequence = sequence_;
  doKickSleepers();
}

// Compaction.

/// Up to which change none is needed any more.
std::uint64_t ConquerWriter::prune() const {
  if (!pruneConquer_) return 0;
  const std::uint64_t old = queue()->minSeq();
  // As long as readers are awaited, their progress isn't known, so the limit stays where it was.
  if (isWaiting_) {
    log_(9, "prune", "cannot prune, waiting for readers");
    return old;
  }
  // Held to the newest change and, below, to the old limit, so it neither runs ahead nor goes
  // back. With an old limit of 50 and sequence_ 75, a lowest of 20 gives 50, and one of 80 gives
  // 75.
  const std::uint64_t lowest = std::min(lowestSequence(""), sequence_);
  log_(9, "prune", "pruning up to minSeq:", lowest, " (old minSeq:", old,
       ") current sequence: ", sequence_);
  return std::max(old, lowest);
}

// What is needed is copied to the other file. Nothing has changed until that has room.
void ConquerWriter::compact(std::uint64_t minSeq) {
  const std::uint32_t end = current()->currentPos(), capacity = room(currentId_).capacity;
  log_(5, "compact", "compacting ", currentId_ == ConquerTableId::primary ? "primary" : "secondary",
       " table conquerPos:", end, " minSeq:", minSeq, " sequence_:", sequence_);
  // The position comes from shared memory, and the loops below read up to it.
  if (end > capacity) corrupt("notify() conquer index out-of-range, pos:", end, " max:", capacity);
  std::uint32_t first = firstToKeep(minSeq), live = liveFrom(first);
  try {
    makeRoom(live);
  } catch (const Pelto::MemoryResourceException& full) {
    // The change must be told. So the shadows that are behind have to compare their whole copies.
    log_(1, "compact", "forgets all changes: ", full.msg());
    // With the newest sequence as the limit just the last entry is kept, so live is 0 or 1. If
    // there is no room even for that, the exception leaves with the queue unchanged.
    first = firstToKeep(minSeq = sequence_);
    makeRoom(live = liveFrom(first));
  }
  // The order matters. drop() compares with positions in the old file, which copyFrom()
  // overwrites, and copyFrom() asks for the corral as adjustCorral() has left it. The switch comes
  // last, when the other file is complete.
  drop(first, minSeq);
  adjustCorral(minSeq);
  copyFrom(first);
  queue()->minSeqIs(std::max(minSeq, queue()->minSeq()));
  switchTo(otherId());
  counters_.uniqueNotifications = live;
  ++counters_.compactions;
}

/// Calls `use` with the position, sequence and slot of these notifications. One that somebody has
/// written over must not lead out of the queue.
template <class Use>
void ConquerWriter::forEach(std::uint32_t first, std::uint32_t end, Use use) const {
  const Header& from = *current();
  const std::size_t slots = positions_.size();
  // Begins with the entry before the first, so the order is checked across that border too. At the
  // start of the queue it is 0, which makes a sequence of 0 a fault.
  std::uint64_t previous = first ? from[first - 1].sequence() : 0;
  for (std::uint32_t pos = first; pos < end; ++pos) {
    const std::uint64_t sequence = from[pos].sequence();
    const std::uint32_t slot = from[pos].slot();
    if (sequence <= previous) [[unlikely]]
      corrupt("compact() prevNot:", previous, " not in ascending order n.sequence:", sequence,
              " at position:", pos);
    if (slot + 1 > slots) [[unlikely]]  // a tombstone's is 0
      corrupt("notify() conquer index out-of-range, slot:", slot, " max:", slots);
    use(pos, sequence, slot);
    previous = sequence;
  }
}

// The newest one always stays: readers learn from it how far the writer is.
std::uint32_t ConquerWriter::firstToKeep(std::uint64_t minSeq) const {
  const Header& from = *current();
  const std::uint32_t end = from.currentPos();
  // Finds the first sequence above minSeq by halving, which needs ascending order. With 10, 12 and
  // 15, a minSeq of 12 gives position 2. One of 15 gives 3, the end, and so is taken back to 2. An
  // empty queue gives 0.
  std::uint32_t low = 0, high = end;
  while (low < high) {
    const std::uint32_t middle = low + (high - low) / 2;
    if (from[middle].sequence() <= minSeq)
      low = middle + 1;
    else
      high = middle;
  }
  return end && low == end ? end - 1 : low;
}

// Counts the notifications that aren't tombstones. As it walks with forEach(), a broken entry in
// this range is found before compact() has changed anything.
std::uint32_t ConquerWriter::liveFrom(std::uint32_t first) const {
  std::uint32_t live = 0;
  forEach(first, current()->currentPos(),
          [&](auto, auto, std::uint32_t slot) { live += slot != Notification::tombstone; });
  return live;
}

// Half of it is for what comes. On a full file system one place will do.
void ConquerWriter::makeRoom(std::uint32_t live) {
  const ConquerTableId other = otherId();
  // Copies, so the old capacity is still at hand if resize() fails.
  const auto [capacity, shrinkBelow] = room(other);
  const std::uint64_t wanted = std::uint64_t{live} * 2;
  // Between the two marks the file is left alone, so small ups and downs don't resize it each
  // time. 100 live ones want 200 places.
  if (wanted <= capacity && wanted >= shrinkBelow) return;
  try {
    resize(other, Mem::clamped(wanted));
  } catch (const Pelto::MemoryResourceException&) {
    // Besides the live ones there may be a tombstone at the end, which copyFrom() keeps, and the
    // new notification needs a place. So 10 live ones can do with a capacity of 12, but not of 11.
    if (std::uint64_t{live} + 2 > capacity) throw;
  }
}

/// The changes up to `minSeq`, which come before this position, aren't needed any more.
void ConquerWriter::drop(std::uint32_t first, std::uint64_t minSeq) {
  std::uint32_t dropped = 0;
  forEach(0, first, [&](std::uint32_t pos, auto, std::uint32_t slot) {
    if (slot == Notification::tombstone) return;
    ++dropped;
    // The slot may have a newer notification further on, whose position must stay.
    if (positions_[slot] == pos) positions_[slot] = none;
  });
  if (dropped == 0) return;
  ++counters_.prunes;
  counters_.pruned += dropped;
  const Header& from = *current();
  const std::uint32_t last = from.currentPos() - 1;
  // If the newest change is itself the limit, nothing was left waiting and there is nothing to
  // log.
  if (from[last].sequence() == minSeq) return;
  Pelto::Platform::log(log_.handler(), 4, "Klast/ConquerWriter", "compact",
                       "Conquer::compact() pruned:", dropped, " minSeq:", minSeq,
                       " seq[0]:", from[0].sequence(), " lastPos: ", last,
                       " seq[lastPos]:", from[last].sequence(), " copyPos:", first,
                       " seq[copyPos]:", from[first].sequence());
}

void ConquerWriter::copyFrom(std::uint32_t first) {
  Header& to = *header(otherId());
  const std::uint32_t end = current()->currentPos();
  log_(5, "compact", "copyPos:", first, " currentPos:", end);
  std::uint32_t next = 0;
  forEach(first, end, [&](std::uint32_t pos, std::uint64_t sequence, std::uint32_t slot) {
    const bool isTombstone = slot == Notification::tombstone;
    // Tombstones are left behind, except the last entry, which carries the newest sequence.
    // Sequences 5, 6, 7 and 8, with tombstones at 6 and 8, become 5, 7 and 8.
    if (isTombstone && pos + 1 < end) return;
    to[next].write(sequence, slot);
    // From now on the position means the other file. Those in the corral get none, so that no
    // later change replaces them.
    if (!isTombstone) positions_[slot] = queue()->isInCorral(sequence) ? none : next;
    ++next;
  });
  to.currentPosIs(next);
}

// The corral.

void ConquerWriter::markShrinkStart() {
  if (readers_ == 0 && !isWaiting_) return;
  // The corral begins with the next change: with sequence_ at 41 it is 42. An end of 0 keeps it
  // open.
  queue()->corralStart = sequence_ + 1;
  queue()->corralEnd = 0;
  log_(5, "markShrinkStart", "corralStart:", queue()->corralStart);
}

// Also if its readers have gone meanwhile: one that stays open would keep the table from ever
// shrinking again.
void ConquerWriter::markShrinkEnd() {
  Header& shared = *queue();
  if (!shared.corralStart) return;
  // With a start of 42 and sequence_ at 45, the corral closes as 42 to 45. If sequence_ is still
  // 41, nothing was changed meanwhile and the corral is dropped.
  if (sequence_ >= shared.corralStart)
    shared.corralEnd = sequence_;
  else
    shared.corralStart = shared.corralEnd = 0;
  log_(5, "markShrinkEnd", "corralStart:", shared.corralStart, " corralEnd:", shared.corralEnd);
}

void ConquerWriter::adjustCorral(std::uint64_t minSeq) {
  Header& shared = *queue();
  if (!shared.corralStart) return;
  // For a corral from 42 to 45, a minSeq of 45 clears it, one of 43 moves its start to 44, and one
  // of 41 leaves it alone. An open one has no end yet, so it can only be moved. This keeps the
  // start above minSeq, as findFault() demands.
  if (shared.corralEnd && shared.corralEnd <= minSeq) {
    log_(5, "adjustCorral", "cleared corralStart:", shared.corralStart,
         " corralEnd:", shared.corralEnd, " minSeq:", minSeq);
    shared.corralStart = shared.corralEnd = 0;
  } else if (shared.corralStart <= minSeq) {
    log_(5, "adjustCorral", "adjusted corralStart from:", shared.corralStart, " to:", minSeq + 1,
         " minSeq:", minSeq);
    shared.corralStart = minSeq + 1;
  }
}

// Readers.

// One that has left, or doesn't come back, holds up a shrink no more than one that has read all of
// it. A timer calls this too, and nobody there handles an exception.
void ConquerWriter::updateNumReaders() try {
  log_(5, "updateNumReaders", "waitingForReaders:", isWaiting_, " readers:", readers_,
       " numReaders:", queue()->numReaders);
  // While readers are awaited, the shared number stays at what it was and serves as the goal. If
  // it is 3, the wait ends when readers_ gets to 3.
  if (!isWaiting_)
    queue()->numReaders = readers_;
  else if (queue()->numReaders == readers_)
    isWaiting_ = false;  // all are back
  // Acts like a reader that goes from 0 to the newest change at once, so it passes the end of any
  // closed corral.
  updateSequence(0, sequence_);
} catch (...) {
  Kiv::traceException("ConquerWriter::updateNumReaders");
}

/// Whether a shadow compares its copy, since it has connected anew or has missed changes.
bool ConquerWriter::isBeingCompared() const {
  // At least 1, so that a reader at 0 counts even when minSeq is 0. With a minSeq of 50, one at 49
  // is being compared and one at 50 isn't.
  return lowestSequence("") < std::max(std::uint64_t{1}, queue()->minSeq());
}

void ConquerWriter::updateSequence(std::uint64_t previous, std::uint64_t sequence) {
  const std::uint64_t corralEnd = queue()->corralEnd;
  log_(9, "updateSequence", "prevSeq:", previous, " seq:", sequence, " corralEnd:", corralEnd);
  // True for the step that reaches the corral's end. If that is 45, going from 43 to 46 does it,
  // but going from 45 to 46 doesn't. Without a corral the end is 0 and this is false.
  if (previous < corralEnd && corralEnd <= sequence) {
    const std::uint64_t minSeq = prune();
    // prune() goes by the slowest reader. If that one hasn't passed the corral yet, the shrinker
    // isn't asked either.
    if (corralEnd > minSeq)
      return log_(9, "updateSequence", "updated seq:", sequence,
                  " from reader NOT prune entire corralEnd:", corralEnd);
    log_(5, "updateSequence", "updated seq:", sequence,
         " from reader will prune entire corralEnd:", corralEnd, " via pruneSeq:", minSeq);
    // As minSeq has reached the corral's end, adjustCorral() clears it in here.
    compact(minSeq);
  }
  shrinker_.shrink();
}

bool ConquerWriter::quiesced() const {
  const std::uint64_t lowest = lowestSequence("");
  log_(5, "quiesced", "sequence_:", sequence_, " lowestSeq:", lowest);
  // While readers are awaited the answer is no, however far the present ones are.
  return !isWaiting_ && lowest >= sequence_;
}

bool ConquerWriter::clientQuiesced(const std::string& reader) const {
  const std::uint64_t lowest = lowestSequence(reader);
  log_(5, "clientQuiesced", "readerName:", reader, " sequence_:", sequence_, " lowestSeq:", lowest);
  return lowest == sequence_;
}

// Validation.

bool ConquerWriter::validate(std::uint32_t fenixId, std::uint32_t mostSlots, Contents& found,
                             std::string& reason) const {
  // `found` is filled along the way, so it is of use only if the result is true. `reason` is set
  // only on a fault.
  const std::string fault = findFault(fenixId, mostSlots, found);
  if (fault.empty()) return true;
  reason = fault;
  Pelto::Platform::log(log_.handler(), 0, "Klast/ConquerWriter", "validate", reason);
  return false;
}

std::string ConquerWriter::findFault(std::uint32_t fenixId, std::uint32_t mostSlots,
                                     Contents& found) const {
  std::string reason;
  // Both headers come first, as what follows relies on their fields.
  for (const ConquerTableId id : {ConquerTableId::primary, ConquerTableId::secondary}) {
    if (header(id)->validate(log_.handler(), region(id).memSize(), fenixId, reason)) continue;
    log_(0, "validate", region(id).getFilename(), " header validation failed");
    return reason;
  }
  const Header &table = *current(), &shared = *queue();
  const auto fault = [](const auto&... parts) {
    return text("ConquerWriter::validate() ", parts...);
  };
  if (!isSwitchRight())
    return fault("tableId:", shared.current.currentTable(), " is not the one in use");
  if (const std::uint32_t capacity = room(currentId_).capacity; table.currentPos() > capacity)
    return fault("table->currentPos:", table.currentPos(), " out of range: ", capacity);

  // `found` must come in empty: the loop adds to its count and takes a position that is already
  // there for a duplicate.
  auto& [positions, live, newest] = found;
  std::uint64_t previous = 0;
  for (std::uint32_t pos = 0; pos < table.currentPos(); ++pos) {
    const std::uint64_t sequence = table[pos].sequence();
    const std::uint32_t slot = table[pos].slot();
    if (sequence <= previous)
      return fault("pos:", pos, " prevSeq:", previous, " bad order: ", sequence);
    // After the highest number the next one would wrap around to 0 and break the ascending order.
    if (sequence == ~std::uint64_t{0}) return fault("pos:", pos, " sequence:", sequence);
    previous = sequence;
    if (slot == Notification::tombstone) continue;
    if (slot >= mostSlots) return fault("pos:", pos, " slotId:", slot, " mostSlots:", mostSlots);
    ++live;
    if (slot >= positions.size()) positions.resize(std::size_t{slot} + 1, none);
    if (positions[slot] != none)
      return fault("pos:", pos, " sequence:", sequence,
                   " duplicate notification at pos:", positions[slot]);
    // One in the corral isn't noted, so a later notification of the same slot is no duplicate.
    // Outside the corral a second one is a fault.
    if (!shared.isInCorral(sequence)) positions[slot] = pos;
  }
  if (counters_.uniqueNotifications && counters_.uniqueNotifications != live)
    return fault("unique notifications mismatch, old:", counters_.uniqueNotifications,
                 " new:", live);
  // An empty queue tells nothing of the newest change, so the writer's own number stands.
  newest = table.currentPos() ? previous : sequence_;
  if (shared.minSeq() > newest) return fault("minSeq:", shared.minSeq(), " sequence:", newest);
  // This turns down a corral that was left open too: a start of 42 is above an end of 0.
  if (shared.corralStart > shared.corralEnd || (!shared.corralStart && shared.corralEnd))
    return fault("bad corralStart:", shared.corralStart, " corralEnd:", shared.corralEnd);
  if (shared.corralStart && shared.corralStart < shared.minSeq())
    return text("ConquerTable::validate() corralStart:", shared.corralStart,
                " less than minSeq:", shared.minSeq());
  if (shared.corralEnd > newest) return fault("corralEnd:", shared.corralEnd, " sequence:", newest);
  return {};
}

void ConquerWriter::goOnFrom(Contents found) noexcept {
  positions_ = std::move(found.positions);
  counters_.uniqueNotifications = found.live;
  // The next notification gets the number after this one, so the sequence goes on ascending.
  counters_.sequence = sequence_ = found.newest;
}

// The newest one stays, as ever, but names no slot.
void ConquerWriter::forget(std::uint32_t fenixId) {
  const std::uint32_t end = current()->currentPos();
  // The position is checked before the entry is read, as it may lie outside the file. If no usable
  // sequence is found, both files are made anew.
  const bool isPossible = end > 0 && end <= room(currentId_).capacity;
  const std::uint64_t newest = isPossible ? (*current())[end - 1].sequence() : 0;
  if (newest == 0 || newest < queue()->minSeq()) return create(fenixId);
  Header& next = *header(otherId());
  next[0].write(newest, Notification::tombstone);
  next.currentPosIs(1);
  queue()->corralStart = queue()->corralEnd = 0;
  // A reader that is behind the newest change is now below minSeq, so it counts as being compared.
  queue()->minSeqIs(newest);
  switchTo(otherId());
  goOnFrom({.positions = {}, .newest = newest});
}

bool ConquerWriter::isSwitchRight() const noexcept {
  return queue()->current.currentTable() == static_cast<std::uint32_t>(currentId_);
}

// Shadows that somebody had led to the wrong file may have looked there for a change, and wait.
void ConquerWriter::switchTo(ConquerTableId id) {
  // To be asked before the store, which changes the field it looks at.
  const bool wasRight = isSwitchRight();
  queue()->current.storeAtomic(static_cast<std::uint32_t>(id), 1);
  getTable();
  if (!wasRight) kickAll();
}

void ConquerWriter::mendSwitch() {
  // Stores the writer's own choice again. No notification is copied, but the readers are woken.
  if (!isSwitchRight()) switchTo(currentId_);
}

}  // namespace Klast
