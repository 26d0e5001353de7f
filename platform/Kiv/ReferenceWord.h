#pragma once

#include <atomic>
#include <cstdint>

namespace Kiv {

/// The process-wide switch of all counted handles. While it is off, as at start, counts change
/// plainly and only one thread may use objects and texts: threads that share no others still share
/// the empty text. While it is on, counts change atomically. Every operation reads it anew.
struct VFPtrInterface {
  static std::atomic<std::uint8_t> enableThreadSafePointers;
};

/// The 32-bit word that counts the handles on an object and carries its flags. Counting adds to and
/// subtracts from the whole word, so it never touches the flags.
class ReferenceWord {
 public:
  static constexpr std::uint32_t countMask = 0x5fffffff;
  static constexpr std::uint32_t notificationActive = 0x20000000;
  static constexpr std::uint32_t ending = 0x40000000;  // a bit of the count, beyond its reach
  static constexpr std::uint32_t markedForDeletion = 0x80000000;

  std::uint32_t count() const noexcept { return word() & countMask; }
  void increment() noexcept { add(1); }
  /// Returns the count that is left.
  std::uint32_t decrement() noexcept { return add(-1) & countMask; }

  bool has(std::uint32_t flag) const noexcept { return word() & flag; }
  /// Loses no count that another thread changes meanwhile.
  void flagIs(std::uint32_t flag, bool on) noexcept {
    if (!isShared())
      word_ = on ? word_ | flag : word_ & ~flag;
    else if (on)
      std::atomic_ref(word_).fetch_or(flag);
    else
      std::atomic_ref(word_).fetch_and(~flag);
  }
  /// For whoever has the only handle: no other thread changes the word then.
  void endingIs() noexcept { word_ |= ending; }

 private:
  static bool isShared() noexcept {
    return VFPtrInterface::enableThreadSafePointers.load(std::memory_order_relaxed);
  }
  std::uint32_t add(int change) noexcept {
    return isShared() ? std::atomic_ref(word_).fetch_add(change) + change : word_ += change;
  }
  std::uint32_t word() const noexcept {
    return std::atomic_ref(const_cast<std::uint32_t&>(word_)).load();
  }

  std::uint32_t word_ = 1;
};

}  // namespace Kiv
