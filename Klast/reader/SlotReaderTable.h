#pragma once

#include "Klast/reader/FollowedTable.h"
#include "Mem/VersionAnchor.h"

namespace Klast {

/// A reader's view of the slots of records V.
template <class V>
class SlotReaderTable : public FollowedTable<SlotTable> {
 public:
  SlotReaderTable(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                  Reader::Counters& counters)
      : FollowedTable(handler, path, counters, Sizes{sizeof(V), sizeof(Slot<V>)}) {}

  /// Null while nothing is mapped. What it says is as new as the look at it.
  const Header* header() const noexcept { return header_; }

  /// Throws Pelto::CorruptionDetectedException if there is no such slot.
  const Slot<V>& operator[](std::uint32_t index) const {
    if (index >= count()) [[unlikely]]
      throwOutOfRange(index);
    return images()[index + 1];
  }

  /// Answers the slot's status. `copy` is called with the slot, or with the image in its place, and
  /// takes what it needs. It is called again until all of that belongs to this status.
  template <class Copy>
  std::uint32_t read(const Slot<V>& slot, Copy copy) const {
    for (std::uint32_t status = slot.status();;) {
      const bool isChanging = status & Slot<V>::lookaside;
      if (isChanging) ++counters_.lookasideReads;
      copy(isChanging ? *images() : slot);
      const std::uint32_t after = slot.status();
      if (after == status) [[likely]]
        return status;
      status = after;
    }
  }

  /// What the reader has answered last: the record that had this status, or none.
  void anchorIs(const Slot<V>& slot, std::uint32_t status) noexcept {
    const char* const base = region_.base();
    const auto* const word = reinterpret_cast<const char*>(&slot.statusWord);
    anchor_ = {{status, static_cast<std::uint32_t>(word - base)}, base};
  }
  void anchorIs(const Mem::VersionAnchor& anchor) noexcept { anchor_ = anchor; }
  void anchorDel() noexcept { anchor_ = {}; }
  const Mem::VersionAnchor& anchor() const noexcept { return anchor_; }
  void validateAnchor() const { anchor_.validate(region_.base(), region_.mappedSize()); }

 private:
  /// The one of the slot that is being changed, and behind it the slots.
  const Slot<V>* images() const noexcept { return reinterpret_cast<const Slot<V>*>(header_ + 1); }

  Mem::VersionAnchor anchor_;
};

}  // namespace Klast
