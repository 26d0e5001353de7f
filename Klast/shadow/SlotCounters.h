#pragma once

#include <array>
#include <bit>
#include <cstdint>

namespace Pelto::Platform {
class DebugHandler;
}

namespace Klast {

/// Counts the occupied slots of a shadow's copy by region, each as large as all before it. So the
/// copy knows how far it can shrink without looking at its slots.
class SlotCounters {
 public:
  /// The first region has about half of the slots that fit in the first page of the writer's file.
  SlotCounters(Pelto::Platform::DebugHandler& handler, std::uint32_t fileHeaderSize,
               std::uint32_t fileSlotSize);

  void add(std::uint32_t slot) noexcept;
  void remove(std::uint32_t slot) noexcept;
  /// The end of the last region that has an occupied slot, a power of two; 0 if none has.
  std::uint32_t largestOccupied() const;

 private:
  std::uint32_t regionOf(std::uint32_t slot) const noexcept {
    return std::bit_width(slot >> shift_);
  }

  Pelto::Platform::DebugHandler& handler_;
  const std::uint32_t shift_;
  std::array<std::uint32_t, 32> counters_{};
  std::uint32_t nonZeroCounters_ = 0;  // a bit for each region
};

}  // namespace Klast
