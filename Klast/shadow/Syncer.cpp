#include "Klast/shadow/Syncer.h"

#include <utility>

#include "Klast/shadow/ShadowFollower.h"
#include "Mem/loop.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Klast {

Syncer::Syncer(ShadowFollower& shadow, Pelto::Platform::DebugHandler& handler,
               Reader::Counters& counters)
    : shadow_(shadow),
      log_(handler, "Klast/Syncer", "Syncer::"),
      counters_(counters),
      callback_(Mem::loopOfThread(), [this] {
        try {
          doSync();
        } catch (...) {
          shadow_.giveUp();
        }
      }) {}

void Syncer::sync(std::uint32_t numSlots, bool resync) {
  const bool isRestart = std::exchange(isScanning_, true);
  const bool isLater = !isRestart && shadow_.isAsynchronous();
  log_(1, "sync",
       isRestart ? "Interrupting and restarting synchronization"
       : isLater ? "Scheduling synchronization,"
                 : "Synchronizing,",
       " resync:", resync, " asynchronous:", shadow_.isAsynchronous(), " numSlots:", numSlots);
  numSlots_ = slotsLeft_ = numSlots;
  resync_ = resync;
  if (isLater)
    callback_.schedule();
  else
    doSync();
}

void Syncer::cancel() noexcept {
  callback_.cancel();
  isScanning_ = isAwaiting_ = false;
  slotsLeft_ = 0;
}

void Syncer::notifying(bool isOn) {
  log_(5, "notifying", "notifying: ", isOn);
  stop_ = !isOn;
  if (!isOn)
    callback_.cancel();
  else if (isScanning_)
    callback_.schedule();
}

// A writer moves records to slots before their own. So a new copy begins with the last slot: it
// misses none that moves meanwhile. One that is compared begins with the first: it finds a record
// that has moved before it finds the old slot empty, and nothing has gone.
std::uint32_t Syncer::takeSlot() noexcept {
  const std::uint32_t left = slotsLeft_--;
  return resync_ ? numSlots_ - left : left - 1;
}

/// Scans as many slots as the time allows. A callback may end the scan, or start it anew.
void Syncer::doSync() try {
  constexpr char function[] = "doSync";
  isAwaiting_ = !stop_ && shadow_.isApplying();
  if (stop_) return log_(1, function, "notifications temporarily disabled");
  if (isAwaiting_) return;
  TimeSlice slice = shadow_.timeSlice();
  log_(5, function, "Syncing, resync:", resync_, " asynchronous:", shadow_.isAsynchronous(),
       " sample:", shadow_.sample(), " yieldTime:", shadow_.yieldTime(),
       " currentSlot:", slotsLeft_, " start:", slice.start());
  std::uint32_t synced = 0;
  bool yield = false;
  while (slotsLeft_ > 0 && !stop_ && !(yield = slice.isOver())) {
    if (!shadow_.doSlot(takeSlot(), nullptr, resync_)) ++counters_.doSlotFailures;
    ++synced;
  }
  log_(5, function, "Synced ", synced, " slots in ", slice.seconds(),
       " seconds, currentSlot:", slotsLeft_, " yield:", yield, " stop:", stop_);
  if (!isScanning_) return;
  if (slotsLeft_ > 0) {
    if (stop_ && !shadow_.isInitialized())
      log_(1, function, "Interrupted shadow synchronization, synced ", synced, " slots (",
           slotsLeft_, " slots remaining)");
    counters_.syncYields += yield;
    return callback_.schedule();
  }
  cancel();
  shadow_.syncComplete();
} catch (const Pelto::CorruptionDetectedException& error) {
  log_(0, "doSync", "corruption detected: ", error.msg());
  throw;
}

}  // namespace Klast
