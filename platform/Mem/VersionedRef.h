#pragma once

#include <bit>
#include <cstdint>
#include <iosfwd>

#include "Mem/Atomics.h"

namespace Mem {

/// A value and how often it has changed, in one 64-bit word of shared memory that is loaded and
/// stored whole. The version lies first in memory.
struct alignas(8) VersionedWord {
  std::uint32_t version = 0;
  std::uint32_t value = 0;

  friend bool operator==(const VersionedWord&, const VersionedWord&) = default;

  VersionedWord loadAtomic() const noexcept {
    return std::bit_cast<VersionedWord>(Atomics::load64(word()));
  }
  /// Only one process stores, so it may look at the old version plainly.
  void storeAtomic(std::uint32_t newValue, std::uint32_t versionIncrement) noexcept {
    const VersionedWord next{version + versionIncrement, newValue};
    Atomics::store64(const_cast<std::uint64_t*>(word()), std::bit_cast<std::uint64_t>(next));
  }

 private:
  const std::uint64_t* word() const noexcept {
    return reinterpret_cast<const std::uint64_t*>(this);
  }
};

/// A reference to a slot or bucket.
template <class Ref>
struct VersionedRef;
template <>
struct VersionedRef<unsigned> : VersionedWord {
  std::uint32_t ref() const noexcept { return value; }
  VersionedRef loadAtomic() const noexcept { return {VersionedWord::loadAtomic()}; }
  void setRefAtomic(std::uint32_t ref, std::uint32_t versionIncrement) noexcept {
    storeAtomic(ref, versionIncrement);
  }
};

/// A count.
struct VerU32 : VersionedWord {
  VerU32 loadAtomic() const noexcept { return {VersionedWord::loadAtomic()}; }
  /// None, of another version: what somebody has who hasn't followed this one yet.
  VerU32 outdated() const noexcept { return {{version - 1, 0}}; }
};
/// The version in hexadecimal, a colon, and the value.
std::ostream& operator<<(std::ostream& out, const VerU32& count);

static_assert(sizeof(VersionedRef<unsigned>) == 8 && sizeof(VerU32) == 8);

}  // namespace Mem
