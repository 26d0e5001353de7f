#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Klast/MapDescriptor.h"
#include "Klast/Tracer.h"
#include "Klast/WriterCounters.h"
#include "Klast/files/SlotTable.h"

namespace Klast {

/// The writer's view of the slots: hands them out, and makes the file longer when there are none
/// left. It doesn't know the records. Each call that may resize the file may also move it.
class SlotWriterTable : public SlotTable {
 public:
  /// What a slot has besides its record.
  using AnySlot = Slot<std::uint32_t>;

  SlotWriterTable(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                  const MapDescriptor& options, Writer::Counters& counters, Sizes sizes,
                  std::string valueType, std::string classType);

  /// Takes over the file of a writer of this identity. False if there is none, or it can't be.
  bool attach(std::uint32_t fenixId);
  /// Puts a new one in its place.
  void create(std::uint32_t fenixId);
  void detach();

  /// The slot that alloc() takes next. Makes the table larger if there is none. Throws
  /// TableFullException, or Pelto::MemoryResourceException without room to grow.
  std::uint32_t nextFree();
  /// Takes a free slot for a key with this hash.
  std::uint32_t alloc(std::uint32_t hash);
  /// Gives back a slot that no list leads to any more.
  void free(std::uint32_t slot) noexcept;

  /// Gives back all slots but these, and lists them anew.
  void freeAllBut(const std::vector<bool>& records) noexcept;

  // For a shrink.
  /// Takes the slots from `threshold` on off the list of free ones.
  void purgeFreeSlots(std::uint32_t threshold);
  /// Takes the first free slot, which must lie before `from`.
  std::uint32_t takeFreeSlotBefore(std::uint32_t from);
  /// Tells the readers first that there are fewer slots.
  void shrinkTo(std::uint32_t slots);

  /// Null while detached.
  Header* header() const noexcept { return header_; }
  std::uint32_t capacity() const noexcept { return numSlots_; }
  std::uint32_t initialCapacity() const noexcept { return initialCapacity_; }
  std::uint32_t maxSize() const noexcept { return maxSize_; }
  /// How few records are few: a shrink is due below half of this. 0 if there is none.
  std::uint32_t shrinkThreshold() const noexcept { return shrinkThreshold_; }
  /// Whether the header is sound; `reason` then says why not.
  bool validate(std::uint32_t fenixId, std::string& reason) const {
    return isSound(*header_, region_.memSize(), fenixId, reason);
  }
  /// Whether there is a file, of whatever kind.
  bool hasFile() const { return region_.memSize() > 0; }
  void removeFile() const;

  template <class V>
  Slot<V>& at(std::uint32_t index) const {
    return *reinterpret_cast<Slot<V>*>(addressOf(index));
  }
  AnySlot& operator[](std::uint32_t index) const { return at<std::uint32_t>(index); }
  /// The image of the slot that is being changed.
  template <class V>
  Slot<V>& lookaside() const noexcept {
    return *reinterpret_cast<Slot<V>*>(header_ + 1);
  }

 private:
  char* addressOf(std::uint32_t index) const {
    if (index >= numSlots_) [[unlikely]]
      throwOutOfRange(index);
    return reinterpret_cast<char*>(header_ + 1) + (std::size_t{index} + 1) * sizes_.slot;
  }
  [[noreturn]] void throwOutOfRange(std::uint32_t index) const;
  std::uint32_t slotsIn(std::uint32_t fileSize, std::uint32_t fenixId);
  void map(std::uint32_t slots);
  void format(std::uint32_t fenixId);
  void resize(std::uint32_t slots);
  bool grow();
  /// Chains new slots into a list of free ones.
  void addFreeSlots(std::uint32_t start, std::uint32_t end);
  void clear(AnySlot& slot) const noexcept;
  void numSlotsIs(std::uint32_t slots);

  const std::string valueType_;
  const std::string classType_;
  const std::uint32_t maxSize_;
  const bool fixedCapacity_;
  const bool shrinkSlots_;
  const std::uint32_t initialCapacity_;
  const Tracer log_;
  Writer::Counters& counters_;
  std::uint32_t numSlots_ = 0;
  std::uint32_t shrinkThreshold_ = 0;
};

}  // namespace Klast
