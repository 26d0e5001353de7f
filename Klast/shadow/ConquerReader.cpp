#include "Klast/shadow/ConquerReader.h"

#include <algorithm>

#include "Klast/Util.h"
#include "Klast/shadow/ShadowFollower.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"
#include "SharedMem/FenixFile.h"

// The writer may switch to the other file at any time, and then writes over the one that is read
// here. What was read counts only if the generation is still the same afterwards.
namespace Klast {

using Pelto::CorruptionDetectedException;
using Pelto::Util::text;

ConquerReader::ConquerReader(ShadowFollower& shadow, Pelto::Platform::DebugHandler& handler,
                             const RootPath& path, Reader::Counters& counters)
    : Conquer(handler, path, false),
      ReaderKickSm(handler, path),
      log_(handler, "Klast/ConquerReader", "ConquerReader::"),
      shadow_(shadow),
      counters_(counters) {}

bool ConquerReader::initialize(std::uint32_t fenixId) {
  constexpr char function[] = "initialize";
  const auto fails = [&](const auto&... why) {
    log_(0, function, why...);
    return false;
  };
  if (!attachConquer(ConquerTableId::primary) || !attachConquer(ConquerTableId::secondary))
    return fails("failed to attach");
  const std::uint32_t now = SharedMem::FenixFile::read(path_);
  if (now == 0) return fails("failed to read fenix file");
  // The slots are another writer's: there will be an event for this one.
  if (now != fenixId) return fails("found the writer restarted, fenixId: ", now);
  std::string reason;
  if (!isSound(ConquerTableId::primary, fenixId, reason) ||
      !isSound(ConquerTableId::secondary, fenixId, reason)) {
    fails("failed validation, reason: ", reason);
    Util::writeCorruptionFile(log_.handler(), path_, reason);
    return false;
  }
  getTable();
  forgetPosition();
  doConnect(fenixId);
  return true;
}

static Conquer::Header copyOf(const Conquer::Header* header) noexcept {
  Conquer::Header copy;
  Mem::Atomics::load(copy, header);
  return copy;
}

bool ConquerReader::attachConquer(ConquerTableId id) {
  constexpr char function[] = "attachConquer";
  Mem::SharedMemWrapper& file = region(id);
  if (file.memSize() == 0) {
    log_(0, function, file.getFilename(), " no shared memory region yet");
    return false;
  }
  if (!file.attach(sizeof(Header), Mem::Mode::reader)) {
    log_(0, function, "cannot attach to file ", file.getFilename(), " with size:", sizeof(Header));
    return false;
  }
  mapped_[static_cast<std::size_t>(id)] = header(id)->notifications.loadAtomic().outdated();
  copyOf(header(id)).trace(log_.handler());
  return true;
}

bool ConquerReader::isSound(ConquerTableId id, std::uint32_t fenixId, std::string& reason) {
  const Header copy = copyOf(header(id));  // first: the file has room for what its header says
  return copy.validate(log_.handler(), region(id).memSize(), fenixId, reason);
}

void ConquerReader::detach() noexcept {
  doCloseWriterConnection();
  notifying(false);
  detachTables();
}

/// Maps the current file anew if it has room for another number of notifications.
bool ConquerReader::doResize() {
  constexpr char function[] = "doResize";
  Mem::SharedMemWrapper& file = region(currentId_);
  Mem::VerU32& mapped = mapped_[static_cast<std::size_t>(currentId_)];
  Mem::VerU32 wanted;
  for (;;) {
    wanted = current()->notifications.loadAtomic();
    if (wanted.version == mapped.version) return false;
    const std::uint32_t fileSize = file.memSize();
    if (fileSize >= size(wanted.value)) break;
    if (!isCurrent()) return false;
    if (current()->notifications.loadAtomic().version == wanted.version)
      throw CorruptionDetectedException(
          text("ConquerReader::doResize() requesting to map ", file.getFilename(), ' ',
               wanted.value, " conquer notifications. Requested file resize to ",
               size(wanted.value), " but real file size is ", fileSize));
  }
  log_(5, function, file.getFilename(), " from ", mapped, " notifications to ", wanted.value);
  const void* const old = file.base();
  if (!file.resize(static_cast<std::uint32_t>(size(wanted.value))))
    throw Pelto::MemoryResourceException(text("ConquerReader::doResize() failed to resize ",
                                              file.getFilename(), " to size ", size(wanted.value),
                                              " : ", file.reason()));
  if (file.base() != old) {
    log_(5, function, "changed base address mapping from ", old, " to ",
         static_cast<const void*>(file.base()));
    ++counters_.conquerRemaps;
  }
  ++counters_.conquerResizes;
  mapped = wanted;
  forgetPosition();
  log_(5, function, "successful");
  return true;
}

auto ConquerReader::at(std::uint32_t pos) const -> const Notification& {
  const std::uint32_t mapped = mapped_[static_cast<std::size_t>(currentId_)].value;
  if (pos >= mapped) [[unlikely]]
    throw CorruptionDetectedException(
        text("ConquerReader::ConquerSlots::operator[] out-of-range index:", pos, " max:", mapped));
  return (*current())[pos];
}

/// After a switch of files, finds where to go on. False if there is nothing in the queue.
bool ConquerReader::findPosition() {
  while (!isCurrent()) {
    ++counters_.conquerSwaps;
    getTable();
    doResize();
    const std::uint32_t count = current()->currentPos();
    currentPos_ = count ? positionBehind(lastSeq_, count) : 0;
    if (isCurrent()) return count > 0;
    log_(7, "findPosition", "conquerSwapped again");
  }
  return true;
}

/// The position of the first notification behind this sequence. 0 if the sequence isn't between
/// the first and the last: what is read there then tells whether that can be.
std::uint32_t ConquerReader::positionBehind(std::uint64_t sequence, std::uint32_t count) {
  std::uint32_t low = 0, high = count - 1, pos = 0;
  while (low <= high && at(low).sequence() <= sequence && sequence <= at(high).sequence()) {
    ++counters_.conquerSearchSteps;
    const std::uint32_t middle = low + (high - low) / 2;
    const std::uint64_t found = at(middle).sequence();
    if (found == sequence) {
      log_(7, "findPosition", "mid pos:", middle + 1);
      return middle + 1;
    }
    if (found < sequence) {
      pos = low = middle + 1;
    } else {
      pos = middle;
      if (middle == 0) break;
      high = middle - 1;
    }
  }
  log_(9, "findPosition", "low pos:", pos);
  return pos;
}

/// Answers whether the reading went well. What contradicts itself is damage only if the writer
/// hasn't switched files meanwhile.
template <class Reading>
bool ConquerReader::attempt(Reading reading) {
  const std::uint32_t before = generationOfQueue();
  try {
    reading();
    return true;
  } catch (const CorruptionDetectedException&) {
    if (!doResize() && generationOfQueue() == before) throw;
    return false;
  }
}

// Nothing is dropped before there is something newer. Otherwise no scan would ever be enough.
std::uint64_t ConquerReader::latestSequence() {
  const std::uint64_t minSeq = queue()->minSeq();
  std::uint64_t latest = 0;
  const auto read = [&] {
    findPosition();
    const std::uint32_t count = current()->currentPos();
    latest = count ? at(count - 1).sequence() : 0;
  };
  while (!attempt(read) || !isCurrent()) continue;
  if (latest < minSeq)
    throw CorruptionDetectedException(
        text("ConquerReader::latestSequence() bad minSeq:", minSeq, " writer sequence:", latest));
  return latest;
}

bool ConquerReader::validateNotif() const {
  return at(currentPos_).slot() != Notification::tombstone && isCurrent();
}

// The writer may have switched files without a change, and then nobody is told. Who asks may be
// hearing of a notification, so this is no position to go on from.
bool ConquerReader::quiesced() try {
  constexpr char function[] = "quiesced";
  const std::uint32_t before = generation_;
  const std::uint64_t writerSeq = latestSequence();
  if (generation_ != before) {
    log_(5, function, "conquer swapped");
    forgetPosition();
  }
  log_(5, function, "writerSeq:", writerSeq, " shadowSeq:", counters_.shadowSeq);
  return writerSeq == counters_.shadowSeq;
} catch (const Pelto::Exception&) {
  forgetPosition();
  doConquer();  // it will find the same, and knows what to do
  return false;
}

/// Whether the writer may have dropped changes that the shadow has never seen.
bool ConquerReader::isOutOfSync() const noexcept {
  return queue()->minSeq() > std::max(lastSeq_, previousSeqSent);
}

void ConquerReader::handleConnected() {
  if (connected) {
    isAccepted_ = false;
    ++counters_.connections;
    log_(5, "handleConnected", "connections: ", counters_.connections);
  } else {
    shadow_.loseWriter(!isAccepted_);
  }
}

void ConquerReader::handleAck() try {
  log_(1, "handleAck", "minSeq:", queue()->minSeq(), " previousSeqSent:", previousSeqSent);
  isAccepted_ = !shadow_.mustCompare();
  enabled = false;
  if (shadow_.mustCompare() || isOutOfSync())
    shadow_.resync();
  else
    shadow_.maybeEnableConquer();
} catch (...) {
  shadow_.giveUp();
}

void ConquerReader::enable() {
  enabled = true;
  handleEnabled();
}

void ConquerReader::handleEnabled() {
  if (!enabled) return;
  lastSeq_ = counters_.shadowSeq;
  forgetPosition();
  doConquer();
}

// What isn't enabled any more has nothing to tell the writer, either.
std::uint64_t ConquerReader::doProcessNotifications() try {
  if (!shadow_.isApplying()) conquer();
  return enabled ? lastSeq_ : previousSeqSent;
} catch (...) {
  shadow_.giveUp();
  return previousSeqSent;
}

void ConquerReader::conquer() {
  constexpr char function[] = "conquer";
  TimeSlice slice = shadow_.timeSlice();
  std::uint32_t count = 0;
  log_(5, function, "Walking conquer queue, sample:", shadow_.sample(),
       " yieldTime:", shadow_.yieldTime(), " currentPos:", currentPos_, " start:", slice.start());
  for (bool hasMore = true; hasMore && enabled && !stop;) {
    if (slice.isOver()) {
      yield = true;
      ++counters_.conquerYields;
      break;
    }
    attempt([&] { hasMore = applyNext(count); });
  }
  log_(5, function, "Consumed ", count, " notifications in ", slice.seconds(),
       " seconds until sequence:", lastSeq_, " currentPos:", currentPos_, " yield:", yield,
       " stop:", stop);
}

/// Applies the next notification, and passes over what has none. False if there is no more.
bool ConquerReader::applyNext(std::uint32_t& count) {
  if (!findPosition()) {
    ++counters_.conquerEmpty;
    if (lastSeq_ > 0)  // the newest change always stays
      throw CorruptionDetectedException(
          text("ConquerReader::doConquer() empty active queue, lastSeq:", lastSeq_));
    return false;
  }
  if (isOutOfSync()) {
    enabled = false;
    shadow_.resync();
    return false;
  }
  while (const std::optional<Entry> next = readNext()) {
    const bool isApplied = apply(*next);
    if (!isApplied && !isCurrent()) break;
    lastSeq_ = next->sequence;
    ++currentPos_;
    if (isApplied) {
      ++count;
      return true;
    }
    ++counters_.conquerSkipped;
  }
  if (isCurrent()) return false;
  ++counters_.conquerSwaps;
  return true;
}

/// None at the end of the queue, or if that goes on in the other file.
std::optional<ConquerReader::Entry> ConquerReader::readNext() {
  const std::uint32_t tablePos = current()->currentPos();
  if (currentPos_ < tablePos) {
    const Entry next{at(currentPos_).sequence(), at(currentPos_).slot()};
    if (!isCurrent()) return std::nullopt;
    if (next.sequence > lastSeq_) return next;
    throw CorruptionDetectedException(
        text("ConquerReader::doConquer() unexpected sequence in active queue, lastSeq:", lastSeq_,
             " notifSeq:", next.sequence, " notifSlot:", next.slot, " currentPos:", currentPos_,
             " tablePos:", tablePos));
  }
  if (!isCurrent()) return std::nullopt;
  if (currentPos_ > tablePos)
    throw CorruptionDetectedException(text(
        "ConquerReader::doConquer() unexpected position in active queue, currentPos:", currentPos_,
        " tablePos:", tablePos));
  ++counters_.conquerCaughtUp;
  return std::nullopt;
}

/// False if it has no meaning any more: a later one is about its slot, perhaps since that was read.
bool ConquerReader::apply(const Entry& next) {
  constexpr char function[] = "doConquer";
  if (next.slot == Notification::tombstone) {
    log_(9, function, "notifying slot:", next.slot, " is tombstoned");
    return false;
  }
  log_(9, function, "notifying slot:", next.slot, " currentPos:", currentPos_,
       " table currentPos:", current()->currentPos());
  const std::uint64_t before = counters_.shadowSeq;
  counters_.shadowSeq = next.sequence;
  if (shadow_.doSlot(next.slot, this, false)) {
    ++counters_.conquerNotifications;
    return true;
  }
  counters_.shadowSeq = before;
  ++counters_.doSlotFailures;
  log_(9, function, "notifying slot:", next.slot,
       " was tombstoned during doSlot(), or the conquer queue was swapped");
  return false;
}

}  // namespace Klast
