#pragma once

#include <cstdint>

#include "Klast/Tracer.h"
#include "Klast/shadow/ConquerReader.h"
#include "Klast/shadow/ShadowCopy.h"
#include "Klast/shadow/Syncer.h"
#include "Klast/shadow/TimeSlice.h"

namespace Klast {

class ControlBase;
class Implementation;

/// Keeps a shadow's copy in step with its writer: first scans all slots, then follows the queue of
/// changes. If the shadow may have missed some, it compares its copy with all slots. What the owner
/// is told of changes may detach the table, or stop the notifications.
class ShadowFollower {
 public:
  ShadowFollower(ControlBase& front, Implementation& reader, ShadowCopy& copy,
                 Reader::Counters& counters, const RootPath& path);

  /// Answers whether the shadow can be used. Once it is, tries again to connect to the writer.
  bool initialize();
  void detach();
  bool filesAreRemoved() const { return conquer_.isRemoved(); }
  bool isConnected() const noexcept { return conquer_.isConnected(); }
  int mountStatus() const;
  /// Whether the copy is the writer's table. Who has lost the writer can't know.
  bool quiesced() const;
  void notifying(bool isOn);
  void yieldTimeIs(double seconds);
  void sampleIs(std::uint32_t items);

  // For the scan and for the reading of the queue.

  bool isAsynchronous() const noexcept;
  bool isInitialized() const noexcept { return state_ == State::initialized; }
  double yieldTime() const noexcept { return yieldTime_; }
  std::uint32_t sample() const noexcept { return sample_; }
  /// The shadow's own initialization has all the time that it needs.
  TimeSlice timeSlice() const { return {isInitialized() ? yieldTime_ : 0, sample_}; }
  bool doSlot(std::uint32_t slot, const ConquerReader* queue, bool compares);
  /// Whether a slot is at work: then its owner lets the event loop run while it hears of a change.
  bool isApplying() const noexcept { return isApplying_; }
  void syncComplete();
  void maybeEnableConquer();
  /// The connection is closed; `isRefused` says that the writer had never accepted the copy.
  void loseWriter(bool isRefused);
  /// Whether there may be changes of which the queue doesn't tell.
  bool mustCompare() const noexcept { return mustCompare_; }
  void resync();
  /// In a handler of an exception that nobody else would handle: a copy that can't follow its
  /// writer must not stay. The front tries again.
  void giveUp() noexcept;

 private:
  enum class State { detached, initializing, initialized };

  bool start();
  void reconnect();
  std::uint64_t latestSequence();

  ControlBase& front_;
  const Tracer log_;
  const Tracer logSetting_;
  Implementation& reader_;
  ShadowCopy& copy_;
  Reader::Counters& counters_;
  mutable ConquerReader conquer_;  // maps what it is asked about
  Syncer syncer_;
  double yieldTime_ = 0.05;
  std::uint32_t sample_ = 8;
  std::uint64_t latestSeq_ = 0;  // where the copy is after the scan
  bool mustCompare_ = false;
  State state_ = State::detached;
  bool isApplying_ = false;
  bool readyAnnounced_ = false;
};

}  // namespace Klast
