#pragma once

#include <bit>
#include <cstdint>

#include "Mem/VersionedRef.h"
#include "Pelto/Util.h"

// All records of a table are one list. It is sorted by the reversed hash of their keys, and by the
// keys where that is the same. A bucket is a place to enter the list; the bucket of a key is its
// hash modulo the number of buckets, a power of two. So all records of a bucket follow each other:
// its run. At the end of a run the link names the next bucket instead of the next record, so that
// whoever looks for a key needn't look further. To double or halve the number of buckets only takes
// or adds such marks; no record changes its place.
namespace Klast {

/// Leads to the next record: a word of a bucket or of a slot. Only the writer stores it, always
/// whole and with a greater version. KlastReader.h says what that tells its readers.
using SlotLink = Mem::VersionedRef<unsigned>;

/// What the reference of a link means.
struct Ref {
  /// The list ends. A slot that is in no list has this too.
  static constexpr std::uint32_t end = 0xffffffff;
  /// How much each change adds to a link's version.
  static constexpr std::uint32_t versionIncrement = 4;

  static constexpr bool isSlot(std::uint32_t ref) noexcept { return ref >> 31 == 0; }
  /// The list goes on in a bucket.
  static constexpr std::uint32_t toBucket(std::uint32_t bucket) noexcept {
    return bucket | 0x80000000;
  }
  /// Of an end, the one that follows the last bucket: the first.
  static constexpr std::uint32_t bucket(std::uint32_t ref) noexcept {
    return ref == end ? 0 : ref & 0x7fffffff;
  }
};

struct Buckets {
  /// Fewer are never there: the first one and the last one.
  static constexpr std::uint32_t least = 2;
  static constexpr std::uint32_t most = 0x80000000;

  static constexpr bool isPossible(std::uint32_t count) noexcept {
    return count >= least && std::has_single_bit(count);
  }
  static constexpr std::uint32_t of(std::uint32_t hash, std::uint32_t count) noexcept {
    return hash & (count - 1);
  }
  /// The bucket behind this one in the list, which begins again behind the last one.
  static constexpr std::uint32_t next(std::uint32_t bucket, std::uint32_t count) noexcept {
    // The upper bits of the reversed hash count the buckets in the order of the list.
    const std::uint32_t one = count > 1 ? 0x80000000 / (count / 2) : 0;
    return Pelto::Util::reverse(Pelto::Util::reverse(of(bucket, count)) + one);
  }
};

}  // namespace Klast
