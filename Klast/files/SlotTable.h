#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>

#include "Klast/RootPath.h"
#include "Klast/files/SlotLink.h"
#include "Mem/SharedMemWrapper.h"

namespace Klast {

/// The place of a record in the file "slots". Readers copy records while the writer changes them,
/// by the rules in KlastReader.h. So all words are stored and loaded through the functions here: a
/// reader who has got a word of a change also sees what the writer had stored before it.
template <class V>
struct Slot {
  // Bits of the status. What lies above them counts the changes of the record.
  static constexpr std::uint32_t occupied = 1;
  static constexpr std::uint32_t lookaside = 2;  // being changed: the record is the header's image
  static constexpr std::uint32_t change = 4;
  /// The status behind one more change. No reader goes to the image then, also if damage had said
  /// so.
  static constexpr std::uint32_t changed(std::uint32_t status) noexcept {
    return (status | lookaside) + lookaside;
  }

  SlotLink link{{0, Ref::end}};
  std::uint32_t statusWord = 0;
  std::uint32_t rhashWord = 0;
  V value{};

  std::uint32_t status() const noexcept { return Mem::Atomics::load32(&statusWord); }
  void statusIs(std::uint32_t status) noexcept { Mem::Atomics::store32(&statusWord, status); }
  /// The reversed hash of the key.
  std::uint32_t rhash() const noexcept { return Mem::Atomics::load32(&rhashWord); }
  void rhashIs(std::uint32_t rhash) noexcept { Mem::Atomics::store32(&rhashWord, rhash); }
  void copyValue(V& to) const noexcept { Mem::Atomics::load(to, &value); }
  void valueIs(const V& from) noexcept { Mem::Atomics::store(&value, from); }
  /// The key, which is the first thing in each record.
  template <class K>
  K key() const noexcept {
    std::array<std::uint32_t, (sizeof(K) + 3) / 4> words;
    Mem::Atomics::load(words, &value);
    K key;
    std::memcpy(static_cast<void*>(&key), words.data(), sizeof key);
    return key;
  }
};

/// The file "slots": a header, the image of the one slot that is being changed, and the slots. What
/// the writer and the readers of a table have in common.
class SlotTable {
 public:
  /// Of a record, and of the slot around it.
  struct Sizes {
    std::uint32_t value, slot;
  };

  /// All words behind `hash` change while readers look.
  struct Header {
    std::array<char, 8> magic;
    std::uint32_t version;
    std::uint32_t fenix;  // the writer that formatted the file
    std::array<char, 64> valueType;
    std::array<char, 64> classType;
    std::uint32_t valueSize;
    std::uint32_t slotSize;
    std::uint32_t maxSlots;
    std::uint32_t formatTag;
    std::uint32_t hash;           // of the fields from valueType on
    std::uint32_t occupiedSlots;  // records
    std::uint32_t freeSlots;      // the first one of the list of free slots
    std::uint32_t mostSlots;      // that the file has had
    Mem::VerU32 numSlots;

    /// Fills in a new file's header. Throws Pelto::InvalidInitializeException if a name is too
    /// long.
    void format(Pelto::Platform::DebugHandler& handler, std::uint32_t slots, std::uint32_t maxSize,
                std::uint32_t fenixId, const std::string& valueTypeName, Sizes sizes,
                const std::string& classTypeName);
    /// Whether a file of this size and with records of these sizes can have this header; `reason`
    /// then says why not. Any writer's will do if `wanted` is 0.
    bool validate(Pelto::Platform::DebugHandler& handler, std::uint32_t fileSize, Sizes sizes,
                  std::uint32_t wanted, std::string& reason) const;
    void trace(Pelto::Platform::DebugHandler& handler) const;
    std::uint32_t doHash() const;
  };

  /// How long the file is with so many slots.
  static constexpr std::uint64_t size(std::uint64_t slots, std::uint32_t sizeOfSlot) noexcept {
    return sizeof(Header) + (slots + 1) * sizeOfSlot;
  }
  std::uint64_t size(std::uint64_t slots) const noexcept { return size(slots, sizes_.slot); }

  static constexpr Mem::VerU32 Header::*countWord = &Header::numSlots;

  void detach();

 protected:
  SlotTable(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem,
            Sizes sizes)
      : handler_(handler), path_(path), sizes_(sizes), region_(handler, path, "slots", localMem) {}
  SlotTable(const SlotTable&) = delete;
  ~SlotTable() = default;

  bool isSound(const Header& header, std::uint32_t fileSize, std::uint32_t fenixId,
               std::string& reason) const {
    return header.validate(handler_, fileSize, sizes_, fenixId, reason);
  }

  Pelto::Platform::DebugHandler& handler_;
  const RootPath& path_;
  const Sizes sizes_;
  Mem::SharedMemWrapper region_;
  Header* header_ = nullptr;  // where it is mapped
};
static_assert(offsetof(SlotTable::Header, valueType) == 16 &&
              offsetof(SlotTable::Header, valueSize) == 144 &&
              offsetof(SlotTable::Header, hash) == 160 &&
              offsetof(SlotTable::Header, numSlots) == 176 && sizeof(SlotTable::Header) == 184);

}  // namespace Klast
