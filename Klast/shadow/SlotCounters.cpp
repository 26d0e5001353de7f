#include "Klast/shadow/SlotCounters.h"

#include <bit>

#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Util.h"

namespace Klast {

static std::uint32_t shiftFor(std::uint32_t fileHeaderSize, std::uint32_t fileSlotSize) noexcept {
  const std::uint32_t page = Mem::pageSize_;
  const std::uint32_t inFirstPage =
      page > fileHeaderSize ? (page - fileHeaderSize) / fileSlotSize : 0;
  return std::bit_width(inFirstPage / 4);
}

SlotCounters::SlotCounters(Pelto::Platform::DebugHandler& handler, std::uint32_t fileHeaderSize,
                           std::uint32_t fileSlotSize)
    : handler_(handler), shift_(shiftFor(fileHeaderSize, fileSlotSize)) {}

void SlotCounters::add(std::uint32_t slot) noexcept {
  const std::uint32_t region = regionOf(slot);
  ++counters_[region];
  nonZeroCounters_ |= 1u << region;
}

void SlotCounters::remove(std::uint32_t slot) noexcept {
  const std::uint32_t region = regionOf(slot);
  if (--counters_[region] == 0) nonZeroCounters_ &= ~(1u << region);
}

std::uint32_t SlotCounters::largestOccupied() const {
  const auto log = [this](const auto&... parts) {
    Pelto::Platform::log(handler_, 9, "Klast/SlotCounters", "largestOccupied",
                         "SlotCounters::largestOccupied() ", parts...);
  };
  if (handler_.enabled(9))
    log("nonZeroCounters_:0x", Pelto::dumpHex(&nonZeroCounters_, sizeof nonZeroCounters_));
  if (nonZeroCounters_ == 0) return 0;
  const std::uint32_t msb = std::bit_width(nonZeroCounters_) - 1;
  const std::uint32_t slots = 1u << (shift_ + msb);
  log("shrinkable to newNumSlots:", slots, " msb:", msb);
  return slots;
}

}  // namespace Klast
