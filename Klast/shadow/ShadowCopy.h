#pragma once

#include <cstdint>

namespace Klast {

class ConquerReader;

/// A shadow's copy of its writer's table, as those see it who keep it up to date.
class ShadowCopy {
 public:
  ShadowCopy() = default;
  ShadowCopy(const ShadowCopy&) = delete;
  virtual ~ShadowCopy() = default;

  virtual bool initialize() = 0;
  /// Drops all records, and tells the owner if it wants to know.
  virtual void flush() = 0;

  /// Brings a slot up to date, and tells the owner what has changed. False if the notification that
  /// named the slot has lost its meaning; there is no queue if all slots are scanned. With
  /// `compares`, a record that is as it was hasn't changed.
  virtual bool doSlot(std::uint32_t slot, const ConquerReader* queue, bool compares) = 0;
  /// Whether a slot's old record has gone, and its new one isn't there yet.
  virtual bool isHalfway() const = 0;
  virtual std::uint32_t numSlots() const = 0;
  /// Follows the size of the writer's files. Answers whether it had changed.
  virtual bool remap() = 0;
};

}  // namespace Klast
