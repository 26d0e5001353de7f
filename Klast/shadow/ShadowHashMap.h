#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "Klast/ReaderCounters.h"
#include "Klast/Tracer.h"
#include "Klast/shadow/LocalArray.h"
#include "Klast/shadow/SlotCounters.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

namespace Klast {

/// What the index keeps in each slot of a shadow's copy that it has.
struct ShadowLink {
  static constexpr std::uint32_t end = ~0u;  // of a chain

  std::uint32_t next;   // slot, so that the copy can move in memory
  std::uint32_t rhash;  // the key's hash with its bits in reverse order
};

/// Finds the slots of a shadow's copy by their keys, and walks them in an order that doesn't depend
/// on its size.
///
/// The highest bits of a key's rhash name its bucket, and each bucket's chain is ordered by rhash,
/// then key. So the buckets, one after the other, have all keys in this order: a bucket is split by
/// cutting its chain, and two neighbours are merged by joining theirs.
template <class K, class Slot>
class ShadowHashMap {
 public:
  static constexpr std::uint32_t none = ShadowLink::end;

  ShadowHashMap(Pelto::Platform::DebugHandler& handler, LocalArray<Slot>& slots,
                Reader::Counters& counters, const SlotCounters& slotCounters)
      : log_(handler, "Klast/ShadowHashMap", "ShadowHashMap::"),
        slots_(slots),
        counters_(counters),
        slotCounters_(slotCounters) {}

  bool initialize();
  /// Whether the slot is in the index.
  bool has(std::uint32_t slot) const { return slot < isLinked_.size() && isLinked_[slot]; }
  /// The key's slot, or none, here and below.
  std::uint32_t find(const K& key) const;
  std::uint32_t first() const { return firstFrom(0); }
  /// What comes after this key, which needn't be there. The hint is the slot where it was.
  std::uint32_t next(const K& key, std::uint32_t hint) const;

  /// Enters the slot under the key that it holds, in place of another slot with this key. Answers
  /// whether the table has changed: if the slot was there already, `isChanged` says it.
  bool write(std::uint32_t slot, bool isChanged);
  /// False if the slot wasn't in the index.
  bool remove(std::uint32_t slot);
  /// The slots have moved in memory.
  void patch(std::ptrdiff_t offset);

  /// The smallest array that has room for all slots in the index.
  std::uint32_t largestOccupied() const { return slotCounters_.largestOccupied(); }

 private:
  static std::uint32_t rhashOf(const K& key) { return Pelto::Util::reverse(key.hash()); }
  std::uint32_t bucketOf(std::uint32_t rhash) const noexcept { return rhash >> shift_; }
  std::uint32_t& placeOf(std::uint32_t rhash, const K& key) const;
  std::uint32_t firstFrom(std::uint32_t bucket) const;
  void add(std::uint32_t slot);
  void drop(std::uint32_t slot);
  void resize(std::uint32_t count, const char* function);
  void grow();
  void shrink();

  const Tracer log_;
  LocalArray<Slot>& slots_;
  Reader::Counters& counters_;
  SlotCounters slotCounters_;
  LocalArray<std::uint32_t> buckets_;  // the first slot of each
  unsigned shift_ = 31;
  // By slot. They can't say it themselves: to mark the free ones would touch all their memory.
  std::vector<bool> isLinked_;
};

template <class K, class Slot>
bool ShadowHashMap<K, Slot>::initialize() {
  if (!buckets_.resize(2)) {
    log_(0, "initialize", "bucketsMem_.attachAs() failed");
    return false;
  }
  buckets_[0] = buckets_[1] = none;
  shift_ = 31;
  counters_.shadowMembers = 0;
  return true;
}

/// The link to the first slot that doesn't come before the key: to its own, if it has one.
template <class K, class Slot>
std::uint32_t& ShadowHashMap<K, Slot>::placeOf(std::uint32_t rhash, const K& key) const {
  std::uint32_t* link = &buckets_.data()[bucketOf(rhash)];
  while (*link != none) {
    Slot& slot = slots_[*link];
    if (slot.rhash > rhash || (slot.rhash == rhash && !(slot.key() < key))) break;
    link = &slot.next;
  }
  return *link;
}

template <class K, class Slot>
std::uint32_t ShadowHashMap<K, Slot>::firstFrom(std::uint32_t bucket) const {
  for (; bucket < buckets_.size(); ++bucket)
    if (buckets_[bucket] != none) return buckets_[bucket];
  return none;
}

template <class K, class Slot>
std::uint32_t ShadowHashMap<K, Slot>::find(const K& key) const {
  const std::uint32_t slot = placeOf(rhashOf(key), key);
  return slot != none && slots_[slot].key() == key ? slot : none;
}

template <class K, class Slot>
std::uint32_t ShadowHashMap<K, Slot>::next(const K& key, std::uint32_t hint) const {
  const std::uint32_t rhash = rhashOf(key);
  const auto isAt = [&](std::uint32_t slot) { return has(slot) && slots_[slot].key() == key; };
  std::uint32_t slot = hint;
  if (!isAt(slot)) {
    ++counters_.shadowHintMisses;
    slot = placeOf(rhash, key);
  }
  if (isAt(slot)) slot = slots_[slot].next;
  return slot != none ? slot : firstFrom(bucketOf(rhash) + 1);
}

template <class K, class Slot>
void ShadowHashMap<K, Slot>::add(std::uint32_t slot) {
  if (slot >= isLinked_.size()) isLinked_.resize(slots_.size());
  isLinked_[slot] = true;
  slotCounters_.add(slot);
}

template <class K, class Slot>
void ShadowHashMap<K, Slot>::drop(std::uint32_t slot) {
  isLinked_[slot] = false;
  slotCounters_.remove(slot);
}

template <class K, class Slot>
bool ShadowHashMap<K, Slot>::write(std::uint32_t index, bool isChanged) {
  Slot& slot = slots_[index];
  slot.rhash = rhashOf(slot.key());
  ++counters_.shadowMapWrites;
  log_(8, "write", "slotIndex:", index, " key:", slot.key());
  std::uint32_t& place = placeOf(slot.rhash, slot.key());
  const std::uint32_t found = place;
  if (found == index) {
    log_(8, "write", "no index update needed");
    return isChanged;
  }
  add(index);
  place = index;
  if (found != none && slots_[found].key() == slot.key()) {
    Slot& old = slots_[found];
    slot.next = old.next;
    drop(found);
    ++counters_.shadowKeyMoves;
    log_(8, "write", "value updated");
    return !slot.holdsSameAs(old);
  }
  slot.next = found;
  log_(8, "write", "value inserted");
  if (++counters_.shadowMembers > buckets_.size()) grow();
  return true;
}

template <class K, class Slot>
bool ShadowHashMap<K, Slot>::remove(std::uint32_t index) {
  Slot& slot = slots_[index];
  if (!has(index)) {
    log_(9, "remove", "dead slot ", index);
    return false;
  }
  log_(8, "remove", "slot:", index, " prev->next:", index,
       " next:", slot.next == ShadowLink::end ? 0 : slot.next,
       " occupied:", counters_.shadowMembers, " key:", slot.key());
  placeOf(slot.rhash, slot.key()) = slot.next;
  drop(index);
  if (--counters_.shadowMembers <= buckets_.size() / 4 && buckets_.size() > 2) shrink();
  return true;
}

template <class K, class Slot>
void ShadowHashMap<K, Slot>::resize(std::uint32_t count, const char* function) {
  const void* const old = buckets_.data();
  if (!buckets_.resize(count))
    throw Pelto::MemoryResourceException(Pelto::Util::text(
        "ShadowHashMap::", function, "() failed to resize ", buckets_.name(), " from ",
        buckets_.size(), " to ", count, " buckets : ", buckets_.reason()));
  if (const void* const now = buckets_.data(); now != old)
    log_(2, function, "base address moved from 0x", old, " to 0x", now);
}

template <class K, class Slot>
void ShadowHashMap<K, Slot>::patch(std::ptrdiff_t offset) {
  log_(5, "patch", "address offset is ", offset);
  ++counters_.shadowBucketPatches;
}

// From the last bucket down, so that none is overwritten before it is split.
template <class K, class Slot>
void ShadowHashMap<K, Slot>::grow() {
  const std::uint32_t count = buckets_.size();
  log_(2, "grow", "buckets growing from:", count, " to:", 2 * count);
  resize(2 * count, "grow");
  --shift_;
  for (std::uint32_t bucket = count; bucket-- > 0;) {
    std::uint32_t* link = &buckets_[2 * bucket];
    *link = buckets_[bucket];
    while (*link != none && bucketOf(slots_[*link].rhash) == 2 * bucket) link = &slots_[*link].next;
    if (*link != none)
      log_(8, "grow", "splitting bucket ", bucket, " to buckets ", 2 * bucket, " and ",
           2 * bucket + 1);
    buckets_[2 * bucket + 1] = std::exchange(*link, none);
  }
  ++counters_.shadowBucketGrows;
}

template <class K, class Slot>
void ShadowHashMap<K, Slot>::shrink() {
  const std::uint32_t count = buckets_.size() / 2;
  for (std::uint32_t bucket = 0; bucket < count; ++bucket) {
    std::uint32_t* link = &buckets_[2 * bucket];
    while (*link != none) link = &slots_[*link].next;
    *link = buckets_[2 * bucket + 1];
    buckets_[bucket] = buckets_[2 * bucket];
  }
  ++shift_;
  resize(count, "shrink");
  ++counters_.shadowBucketShrinks;
  log_(2, "shrink", "shrunk to numBuckets_:", count, " bucketFactor_:", 32 - shift_);
}

}  // namespace Klast
