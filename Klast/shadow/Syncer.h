#pragma once

#include <cstdint>

#include "Klast/ReaderCounters.h"
#include "Klast/Tracer.h"
#include "Pelto/EventLoop.h"

namespace Klast {

class ShadowFollower;

/// Fills a shadow's copy, or compares it: hands it all slots of the writer in slices between which
/// the event loop goes on.
class Syncer {
 public:
  Syncer(ShadowFollower& shadow, Pelto::Platform::DebugHandler& handler,
         Reader::Counters& counters);

  /// Starts anew if it isn't done yet. A resynchronisation calls back only for what has changed.
  void sync(std::uint32_t numSlots, bool resync);
  bool isDone() const noexcept { return !isScanning_; }
  void notifying(bool isOn);
  /// No slot is at work any more.
  void goOn() {
    if (isAwaiting_) callback_.schedule();
  }
  /// Gives up the scan.
  void cancel() noexcept;

 private:
  void doSync();
  std::uint32_t takeSlot() noexcept;

  ShadowFollower& shadow_;
  const Tracer log_;
  Reader::Counters& counters_;
  Pelto::Callback callback_;
  bool isScanning_ = false;
  bool resync_ = false;
  bool stop_ = false;
  bool isAwaiting_ = false;  // a slot that is at work, whose owner lets the event loop run
  std::uint32_t numSlots_ = 0;
  std::uint32_t slotsLeft_ = 0;
};

}  // namespace Klast
