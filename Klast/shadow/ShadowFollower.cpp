#include "Klast/shadow/ShadowFollower.h"

#include <algorithm>
#include <utility>

#include "Kiv/Exception.h"
#include "Klast/ControlBase.h"
#include "Klast/Implementation.h"
#include "Klast/Notify.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

namespace Klast {

using Pelto::CorruptionDetectedException;

ShadowFollower::ShadowFollower(ControlBase& front, Implementation& reader, ShadowCopy& copy,
                               Reader::Counters& counters, const RootPath& path)
    : front_(front),
      log_(front.debugHandler(), "Klast/KlastShadow", "KlastShadow::"),
      logSetting_(front.debugHandler(), "Klast/KlastShadow", "KlastShadow()::"),
      reader_(reader),
      copy_(copy),
      counters_(counters),
      conquer_(*this, front.debugHandler(), path, counters),
      syncer_(*this, front.debugHandler(), counters) {}

bool ShadowFollower::isAsynchronous() const noexcept { return front_.descriptor().asynchronous; }

bool ShadowFollower::initialize() try {
  if (isInitialized()) {
    reconnect();
    return true;
  }
  state_ = State::initializing;
  if (!start() || state_ != State::initializing) return false;
  state_ = State::initialized;
  return true;
} catch (const CorruptionDetectedException& error) {
  log_(0, "initialize", "corruption detected: ", error.msg());
  front_.corruptionDetected(error.msg());
  return false;
}

bool ShadowFollower::start() {
  constexpr char function[] = "initialize";
  const auto fails = [&](const char* part) {
    log_(0, function, part, ".initialize() Failed");
    return false;
  };
  if (!reader_.initialize()) return fails("klast");
  if (!copy_.initialize()) return false;
  if (!conquer_.initialize(reader_.fenixId())) return fails("conquer_");
  latestSeq_ = latestSequence();
  if (isConnected()) conquer_.sendSequence(latestSeq_);
  log_(1, function, "Synchronizing into local shadow, latestSeq:", latestSeq_,
       " numSlots:", reader_.capacity(), " connected:", isConnected(),
       " asynchronous:", isAsynchronous());
  // A writer that was killed may have stored its first record without telling of it.
  const bool isEmpty = latestSeq_ == 0 && reader_.members() == 0;
  if (!isEmpty && reader_.capacity() == 0)
    throw CorruptionDetectedException(
        "KlastShadow::initialize() slot capacity must be greater than 0");
  syncer_.sync(isEmpty ? 0 : reader_.capacity(), false);
  return true;
}

void ShadowFollower::loseWriter(bool isRefused) {
  mustCompare_ = true;
  front_.handleDisconnect(isRefused);
}

// The writer may be there by now, or another one may have come and gone. One that was killed may
// have stored a change without telling of it. So a shadow compares its copy with what the last one
// has left, and once more with the next one's table. Until then it has acknowledged nothing: that
// writer keeps all changes for it, and knows that it isn't in step.
void ShadowFollower::reconnect() {
  if (isConnected()) return;
  conquer_.doConnect(reader_.fenixId());
  const std::uint64_t latest = conquer_.latestSequence(), own = counters_.shadowSeq;
  if (latest < own)
    throw CorruptionDetectedException(Pelto::Util::text(
        "KlastShadow::doInitialize() bad reader sequence:", own, " writer sequence:", latest));
  if (isConnected()) {
    mustCompare_ = true;
    conquer_.sendSequence(0);
    log_(1, "doInitialize", "now connected, seq:", own, " latestSeq:", latest);
  } else if (mustCompare_ || latest != latestSeq_) {
    resync();
  }
}

/// One that belongs to the files as they are mapped.
std::uint64_t ShadowFollower::latestSequence() {
  for (;;) {
    const std::uint64_t latest = conquer_.latestSequence();
    if (!copy_.remap()) return latest;
  }
}

void ShadowFollower::detach() {
  if (std::exchange(state_, State::detached) == State::detached)
    return log_(5, "detach", "already detached");
  syncer_.cancel();
  conquer_.detach();
  reader_.detach();
  const ControlBase::Telling telling(front_);
  copy_.flush();
  log_(2, "detach", "detached");
}

void ShadowFollower::giveUp() noexcept try {
  try {
    throw;
  } catch (const CorruptionDetectedException& error) {
    front_.corruptionDetected(error.msg());
  } catch (...) {
    Kiv::traceException("ShadowFollower::giveUp");
    tellOwner([&] { front_.detach(); });
    front_.handleDisconnect();
  }
} catch (...) {
  Kiv::traceException("ShadowFollower::giveUp");
}

bool ShadowFollower::doSlot(std::uint32_t slot, const ConquerReader* queue, bool compares) {
  const ControlBase::Telling telling(front_);
  struct Scope {
    ShadowFollower& shadow;
    ~Scope() {
      shadow.isApplying_ = false;
      shadow.syncer_.goOn();
    }
  } scope{*this};
  isApplying_ = true;
  return copy_.doSlot(slot, queue, compares);
}

void ShadowFollower::syncComplete() {
  counters_.shadowSeq = counters_.syncSeq = latestSeq_;
  log_(1, "syncComplete", "Synchronization complete, seq:", latestSeq_);
  if (!std::exchange(readyAnnounced_, true)) tellOwner([&] { front_.collectionReadyIs(true); });
  if (state_ != State::detached) maybeEnableConquer();
}

void ShadowFollower::maybeEnableConquer() {
  log_(5, "maybeEnableConquer", "syncer done:", syncer_.isDone(),
       ", conquer ready:", conquer_.isReady());
  if (syncer_.isDone() && conquer_.isReady()) conquer_.enable();
}

void ShadowFollower::resync() {
  latestSeq_ = latestSequence();
  mustCompare_ = false;
  const std::uint32_t slots = std::max(reader_.capacity(), copy_.numSlots());
  ++counters_.resyncs;
  log_(1, "resync", "Out-of-sync, re-synchronizing local shadow  latestSeq:", latestSeq_,
       " numSlots:", slots, " connected:", isConnected());
  syncer_.sync(slots, true);
}

int ShadowFollower::mountStatus() const {
  const int status = isConnected() ? 2 : isInitialized();
  Pelto::Platform::log(log_.handler(), 5, "Klast/KlastShadow", "mountStatus",
                       "KlastShadow::mountStatus(): ", status);
  return status;
}

bool ShadowFollower::quiesced() const {
  const bool hasLostWriter = counters_.connections > 0 && !isConnected();
  return isInitialized() && !hasLostWriter && !mustCompare_ && syncer_.isDone() &&
         !copy_.isHalfway() && conquer_.quiesced();
}

void ShadowFollower::notifying(bool isOn) {
  logSetting_(5, "notifying", "notifying: ", isOn);
  syncer_.notifying(isOn);
  conquer_.notifying(isOn);
}

void ShadowFollower::yieldTimeIs(double seconds) {
  logSetting_(5, "yieldTimeIs", "yieldTime: ", seconds);
  yieldTime_ = seconds;
}

void ShadowFollower::sampleIs(std::uint32_t items) {
  logSetting_(5, "sampleIs", "sample: ", items);
  sample_ = items;
}

}  // namespace Klast
