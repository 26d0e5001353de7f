#pragma once

#include <algorithm>
#include <cstdint>

#include "Pelto/EventLoop.h"

namespace Klast {

/// How long a shadow may work before the process's event loop goes on.
class TimeSlice {
 public:
  /// Without a limit if that is 0 seconds. Looks at the clock after so many items, at least one:
  /// else a slice could be over before it has done anything.
  TimeSlice(double yieldTime, std::uint32_t sample)
      : yieldTime_(yieldTime), sample_(std::max(sample, 1u)) {}

  /// To be asked once before each item, which it counts.
  bool isOver() {
    if (yieldTime_ == 0 || items_++ < sample_) return false;
    items_ = 1;
    return seconds() > yieldTime_;
  }
  double start() const noexcept { return start_; }
  double seconds() const { return Pelto::time() - start_; }

 private:
  const double yieldTime_;
  const std::uint32_t sample_;
  const double start_ = Pelto::time();
  std::uint32_t items_ = 0;
};

}  // namespace Klast
