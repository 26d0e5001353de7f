#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "Klast/RootPath.h"
#include "Mem/SharedMemWrapper.h"
#include "Mem/VersionedRef.h"

namespace Klast {

/// The queue by which shadows hear of changes: which slot has changed, each time with a greater
/// sequence number. It lies in one of the files "conquer.1" and "conquer.2". When that is full, the
/// writer copies what is still needed to the other one, and switches. What the writer and the
/// readers of a queue have in common.
class Conquer {
 public:
  enum class ConquerTableId : std::uint32_t { primary, secondary };

  /// A change of a slot. It is complete before currentPos covers it. Its slot may still become a
  /// tombstone: then a later change of the slot is in the queue.
  struct Notification {
    static constexpr std::uint32_t tombstone = 0xffffffff;

    std::array<std::uint32_t, 2> sequenceWords;
    std::uint32_t slotWord;

    std::uint64_t sequence() const noexcept {
      return Mem::Atomics::load32(&sequenceWords[0]) |
             std::uint64_t{Mem::Atomics::load32(&sequenceWords[1])} << 32;
    }
    std::uint32_t slot() const noexcept { return Mem::Atomics::load32(&slotWord); }
    void write(std::uint64_t sequence, std::uint32_t slot) noexcept {
      Mem::Atomics::store32(&sequenceWords[0], static_cast<std::uint32_t>(sequence));
      Mem::Atomics::store32(&sequenceWords[1], static_cast<std::uint32_t>(sequence >> 32));
      slotIs(slot);
    }
    void slotIs(std::uint32_t slot) noexcept { Mem::Atomics::store32(&slotWord, slot); }
  };

  /// Which file holds the queue: stored whole, once that file is complete. Who has read from the
  /// other one meanwhile, and finds another generation here, has read nonsense.
  struct Switch : Mem::VersionedWord {
    std::uint32_t generation() const noexcept { return version; }
    std::uint32_t currentTable() const noexcept { return value; }
  };

  struct Header {
    std::array<char, 8> magic;
    std::uint32_t version;
    std::uint32_t fenix;  // the writer that formatted the file
    // About the queue as a whole; only those of "conquer.1" count.
    std::uint64_t minSeqWord;  // changes up to this one may be missing
    std::uint32_t numReaders;
    std::uint32_t reserved;
    Switch current;
    std::uint64_t corralStart;  // while slots move: the first change, 0 without a corral
    std::uint64_t corralEnd;    // the last one, 0 while they move
    // Of this file.
    Mem::VerU32 notifications;  // for which there is room
    std::uint32_t currentPosWord;

    std::uint64_t minSeq() const noexcept { return Mem::Atomics::load64(&minSeqWord); }
    void minSeqIs(std::uint64_t sequence) noexcept { Mem::Atomics::store64(&minSeqWord, sequence); }
    /// How many notifications there are.
    std::uint32_t currentPos() const noexcept { return Mem::Atomics::load32(&currentPosWord); }
    void currentPosIs(std::uint32_t pos) noexcept { Mem::Atomics::store32(&currentPosWord, pos); }
    Notification& operator[](std::uint32_t pos) noexcept { return entries()[pos]; }
    const Notification& operator[](std::uint32_t pos) const noexcept {
      return const_cast<Header*>(this)->entries()[pos];
    }
    bool isInCorral(std::uint64_t sequence) const noexcept {
      return corralStart && sequence >= corralStart && (!corralEnd || sequence <= corralEnd);
    }

    void format(std::uint32_t fenixId, std::uint32_t capacity);
    /// Whether a file of this size can have this header; `reason` then says why not. Any writer's
    /// will do if `wanted` is 0.
    bool validate(Pelto::Platform::DebugHandler& handler, std::uint32_t fileSize,
                  std::uint32_t wanted, std::string& reason) const;
    void trace(Pelto::Platform::DebugHandler& handler) const;

   private:
    Notification* entries() noexcept {
      return reinterpret_cast<Notification*>(reinterpret_cast<char*>(this) + entriesOffset);
    }
  };

  static constexpr std::size_t entriesOffset = 68;
  /// How long a file is with room for so many notifications.
  static constexpr std::uint64_t size(std::uint64_t notifications) noexcept {
    return sizeof(Header) + notifications * sizeof(Notification);
  }

 protected:
  Conquer(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem)
      : handler_(handler),
        path_(path),
        regions_{Mem::SharedMemWrapper(handler, path, "conquer.1", localMem),
                 Mem::SharedMemWrapper(handler, path, "conquer.2", localMem)} {}
  Conquer(const Conquer&) = delete;
  ~Conquer() = default;

  /// Looks which file holds the queue now. Throws Pelto::CorruptionDetectedException if neither.
  void getTable();
  void detachTables() noexcept;

  Header* header(ConquerTableId id) const noexcept {
    return reinterpret_cast<Header*>(region(id).base());
  }
  /// That of "conquer.1", which speaks for the whole queue.
  Header* queue() const noexcept { return header(ConquerTableId::primary); }
  Header* current() const noexcept { return header(currentId_); }
  ConquerTableId otherId() const noexcept {
    return currentId_ == ConquerTableId::primary ? ConquerTableId::secondary
                                                 : ConquerTableId::primary;
  }
  Mem::SharedMemWrapper& region(ConquerTableId id) noexcept {
    return regions_[static_cast<std::size_t>(id)];
  }
  const Mem::SharedMemWrapper& region(ConquerTableId id) const noexcept {
    return regions_[static_cast<std::size_t>(id)];
  }

  Pelto::Platform::DebugHandler& handler_;
  const RootPath& path_;
  std::array<Mem::SharedMemWrapper, 2> regions_;
  std::uint32_t generation_ = 0;
  ConquerTableId currentId_ = ConquerTableId::primary;
};
static_assert(sizeof(Conquer::Notification) == 12 && alignof(Conquer::Notification) == 4);
static_assert(offsetof(Conquer::Header, minSeqWord) == 16 &&
              offsetof(Conquer::Header, current) == 32 &&
              offsetof(Conquer::Header, corralStart) == 40 &&
              offsetof(Conquer::Header, notifications) == 56 &&
              offsetof(Conquer::Header, currentPosWord) == 64 && sizeof(Conquer::Header) == 72);

}  // namespace Klast
