#pragma once

#include <cstdint>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"

namespace Kiv {

/// How a HashMapGeneric reaches its entries and their keys. A key is passed by its address.
class HashMapVTableGeneric {
 public:
  /// The bit-reversed hash of the entry's key.
  virtual std::uint32_t hash(const PtrInterface* entry) const = 0;
  virtual bool keyEquals(const void* key, const PtrInterface* entry) const = 0;
  /// Whether b's key is less than a's; without b, whether `key` is; without both, true.
  virtual bool keyLessThan(const void* key, const PtrInterface* a, const PtrInterface* b) const = 0;
  /// Links `next` behind the entry, in place of what was linked there.
  virtual void setNext(PtrInterface* entry, PtrInterface* next) const = 0;

 protected:
  constexpr HashMapVTableGeneric() = default;
  ~HashMapVTableGeneric() = default;
};

/// The untyped part of HashMap: a table of counted entries that carry their own key and the link to
/// the next one.
class HashMapGeneric {
 public:
  HashMapGeneric(const HashMapGeneric&) = delete;
  HashMapGeneric& operator=(const HashMapGeneric&) = delete;

  /// Changes with every insertion, removal and rebuild.
  std::uint32_t generation() const noexcept { return generation_; }
  std::uint32_t count() const noexcept { return count_; }
  /// The table has 2^lgBuckets buckets.
  std::uint8_t lgBuckets() const noexcept { return lgBuckets_; }

  /// Inserts an entry whose key, at `key`, is not in the table.
  void newMemberG(const Ptr<PtrInterface>& entry, const void* key);
  void deleteMember(const Ptr<PtrInterface>& entry);
  void emptyAllBuckets() noexcept;

  /// The entry that follows the place of `entry`, which may have left the table, and its bucket.
  /// For null the first entry; nothing is stored through a null `bucket`.
  PtrInterface* findNextG(const PtrInterface* entry, std::int32_t* bucket) const;
  /// The first entry behind bucket *bucket, and its bucket.
  PtrInterface* findNextBucket(std::int32_t* bucket) const noexcept;
  /// The entry with this key and bit-reversed hash or, without one, that which follows its place.
  PtrInterface* startAtHash(const void* key, std::uint32_t hash, std::int32_t* bucket) const;

 protected:
  using Link = Ptr<PtrInterface>;
  using Clone = Ptr<PtrInterface> (*)(const PtrInterface& entry);

  /// The size hint is not needed: the first entry brings the first few buckets.
  HashMapGeneric(std::uint32_t sizeHint, const HashMapVTableGeneric& vTable,
                 std::uint16_t nextOffset) noexcept;
  ~HashMapGeneric();
  void swap(HashMapGeneric& other) noexcept;
  /// Gives an empty table at least n buckets.
  void setSize0(std::uint32_t n);
  /// Fills an empty table with clones of the other's entries, in the same buckets and order.
  void cloneG(const HashMapGeneric& other, Clone clone);

  /// The bucket of a bit-reversed hash: its top bits. The shift is done on 64 bits, since a table
  /// of one bucket shifts by 32.
  std::uint32_t bucketOf(std::uint32_t hash) const noexcept {
    return static_cast<std::uint32_t>(std::uint64_t{hash} >> (32 - lgBuckets_));
  }
  PtrInterface* firstOf(std::uint32_t bucket) const noexcept { return buckets_[bucket].get(); }
  Link& linkOf(std::uint32_t bucket) noexcept { return buckets_[bucket]; }
  /// Takes the entry that `place` links out of the table.
  Link unlink(Link& place);

 private:
  Link& next(const PtrInterface* entry) const noexcept {
    return *reinterpret_cast<Link*>(reinterpret_cast<std::uintptr_t>(entry) + nextOffset_);
  }
  void setLgBuckets(std::uint8_t lgBuckets);

  std::uint32_t generation_ = 0;
  std::uint32_t count_ = 0;
  const HashMapVTableGeneric* vTable_;
  std::uint8_t lgBuckets_ = 0;
  std::uint16_t nextOffset_;
  mutable std::uint32_t firstBucket_ = 0;  // that has an entry, or one before
  Link* buckets_;
};

}  // namespace Kiv
