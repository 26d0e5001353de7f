#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "Klast/IterHint.h"
#include "Klast/Ops.h"
#include "Klast/Tracer.h"
#include "Klast/writer/BucketWriterTable.h"
#include "Klast/writer/SlotWriterTable.h"
#include "Pelto/Exception.h"

namespace Klast {

/// The list of a table's records, as its writer sees and changes it. SlotLink.h says how it is
/// sorted. Damage that a walk meets throws Pelto::CorruptionDetectedException; none goes on for
/// ever.
template <class K, class V>
class WriterHashMap {
 public:
  /// Where a key is, or belongs. Both stay right when a file moves.
  struct Place {
    std::uint32_t before;  // the slot or bucket whose link leads there, written as a reference
    std::uint32_t slot;    // that of the key, or none
    bool isFound() const noexcept { return Ref::isSlot(slot); }
  };

  WriterHashMap(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem,
                Writer::Counters& counters, SlotWriterTable& slots)
      : log_(handler, "Klast/WriterHashMap", "WriterHashMap::"),
        buckets_(handler, path, localMem, counters),
        counters_(counters),
        slots_(slots) {}

  BucketWriterTable& buckets() noexcept { return buckets_; }

  /// `function` names it in the text of an exception.
  Place find(const K& key, std::uint32_t hash, const char* function = "find") const;
  SlotLink& linkAt(std::uint32_t reference) const {
    return Ref::isSlot(reference) ? slots_[reference].link : buckets_[Ref::bucket(reference)];
  }

  /// The first record from the start of a bucket on. There may have been more buckets when that was
  /// found.
  bool first(std::uint32_t bucket, V& value, IterHint& hint) const;
  /// The first one behind a key, which may be gone.
  bool next(const K& key, V& value, IterHint& hint) const;

  // These keep the runs of the buckets short, whatever the number of records.
  /// After a new record.
  void maybeGrowBuckets() {
    if (slots_.header()->occupiedSlots > buckets_.numBuckets()) [[unlikely]]
      growBuckets();
  }
  void maybeShrinkBuckets() {
    if (slots_.header()->occupiedSlots < buckets_.numBuckets() / 4) [[unlikely]]
      shrinkBuckets();
  }
  /// Lets the runs of the first half of the buckets end where those of the second half begin.
  void endRuns();

 private:
  std::uint32_t bucketOf(const K& key) const {
    return Buckets::of(Ops<K, V>::hash(key), buckets_.numBuckets());
  }
  const K& keyAt(std::uint32_t slot) const { return Ops<K, V>::keyOf(slots_.at<V>(slot).value); }
  void growBuckets();
  void shrinkBuckets();
  /// The reference that holds the end of a bucket's run: of what belongs to it with so many
  /// buckets.
  std::uint32_t endOfRun(std::uint32_t bucket, std::uint32_t buckets) const;
  const Slot<V>& soundSlot(std::uint32_t index, std::uint32_t bucket, std::uint32_t steps,
                           const char* function) const;
  bool step(const K& key, V& value, IterHint& hint) const;
  bool answer(std::uint32_t slot, std::uint32_t bucket, V& value, IterHint& hint,
              const char* function) const;
  bool isEnd(std::uint32_t reference, std::uint32_t bucket, const char* function) const;

  template <class... Parts>
  [[noreturn, gnu::cold]] static void corrupt(const char* function, const Parts&... parts) {
    throw Pelto::CorruptionDetectedException(
        Pelto::Util::text("WriterHashMap::", function, "() ", parts...));
  }

  const Tracer log_;
  BucketWriterTable buckets_;
  Writer::Counters& counters_;
  SlotWriterTable& slots_;
  std::uint32_t postponed_ = 0;  // new records until it is tried again to have more buckets
};

/// The slot that a walk through a bucket's run has come to.
template <class K, class V>
const Slot<V>& WriterHashMap<K, V>::soundSlot(std::uint32_t index, std::uint32_t bucket,
                                              std::uint32_t steps, const char* function) const {
  if (steps > slots_.capacity()) [[unlikely]]
    corrupt(function, "hash chain cycle detected, slotCount:", steps,
            " capacity:", slots_.capacity());
  const auto& slot = slots_.template at<V>(index);
  if (!(slot.status() & Slot<V>::occupied)) [[unlikely]]
    corrupt(function, "slot: ", index, " not marked as occupied");
  if (bucketOf(Ops<K, V>::keyOf(slot.value)) != bucket) [[unlikely]]
    corrupt(function, "corrupt key detected, slot: ", index);
  return slot;
}

template <class K, class V>
typename WriterHashMap<K, V>::Place WriterHashMap<K, V>::find(const K& key, std::uint32_t hash,
                                                              const char* function) const {
  const std::uint32_t bucket = Buckets::of(hash, buckets_.numBuckets());
  Place place{Ref::toBucket(bucket), buckets_[bucket].ref()};
  for (std::uint32_t steps = 1; Ref::isSlot(place.slot); ++steps) {
    const auto& slot = soundSlot(place.slot, bucket, steps, function);
    const K& found = Ops<K, V>::keyOf(slot.value);
    if (Ops<K, V>::equal(found, key)) return place;
    if (Ops<K, V>::isBehind(found, key)) break;
    place = {place.slot, slot.link.ref()};
  }
  return {place.before, Ref::end};
}

// Iteration.

template <class K, class V>
bool WriterHashMap<K, V>::answer(std::uint32_t index, std::uint32_t bucket, V& value,
                                 IterHint& hint, const char* function) const {
  const auto& slot = soundSlot(index, bucket, 0, function);
  const std::uint32_t rhash = Pelto::Util::reverse(Ops<K, V>::hash(Ops<K, V>::keyOf(slot.value)));
  if (slot.rhash() != rhash)
    corrupt(function, "corrupt rhash detected, slot: ", index, " slot.rhash:", std::hex,
            slot.rhash(), " rhash:", rhash);
  value = slot.value;
  hint = {slot.status(), index, bucket};
  return true;
}

/// Whether a reference that leads to no slot, and out of this bucket, ends the list. Otherwise it
/// leads to the next bucket.
template <class K, class V>
bool WriterHashMap<K, V>::isEnd(std::uint32_t reference, std::uint32_t bucket,
                                const char* function) const {
  const std::uint32_t buckets = buckets_.numBuckets(), next = Buckets::next(bucket, buckets);
  if (reference == Ref::end && next == 0) return true;
  if (reference == Ref::end)
    corrupt(function, "thinks we've reached the end of the table, but we're in bucket ", bucket,
            " when there are numBuckets: ", buckets);
  if (Ref::bucket(reference) != next || next == 0)
    corrupt("verifyNextBucket", "has bucket: ", bucket,
            " with next bucket: ", Ref::bucket(reference), " and numBuckets: ", buckets);
  return false;
}

template <class K, class V>
bool WriterHashMap<K, V>::first(std::uint32_t bucket, V& value, IterHint& hint) const {
  constexpr char function[] = "first";
  bucket = Buckets::of(bucket, buckets_.numBuckets());
  std::uint32_t reference = buckets_[bucket].ref();
  while (!Ref::isSlot(reference)) {
    if (isEnd(reference, bucket, function)) return false;
    bucket = Ref::bucket(reference);
    reference = buckets_[bucket].ref();
  }
  if (!(slots_[reference].status() & Slot<V>::occupied))
    corrupt(function, "slot: ", reference, " from bucket: ", bucket, " not marked as occupied");
  return answer(reference, bucket, value, hint, function);
}

template <class K, class V>
bool WriterHashMap<K, V>::next(const K& key, V& value, IterHint& hint) const {
  const K before = key;  // it may lie in `value`
  if (!step(key, value, hint)) return false;
  const K& found = Ops<K, V>::keyOf(value);
  if (!Ops<K, V>::isBehind(found, before))  // or a walk over a damaged table might never end
    corrupt("next", "corrupt order detected key:", found, " behind key:", before);
  return true;
}

// As long as the record that was answered last is where it was, its link leads to the next one.
template <class K, class V>
bool WriterHashMap<K, V>::step(const K& key, V& value, IterHint& hint) const {
  constexpr char function[] = "next";
  const bool isUsable = hint.slot < slots_.capacity() && hint.bucket < buckets_.numBuckets();
  std::uint32_t bucket = hint.bucket, before = hint.slot;
  if (!isUsable || slots_[hint.slot].status() != hint.version ||
      !Ops<K, V>::equal(keyAt(hint.slot), key) || bucketOf(key) != bucket) {
    ++counters_.nextSlowPaths;
    const Place place = find(key, Ops<K, V>::hash(key), function);
    bucket = bucketOf(key);
    before = place.isFound() ? place.slot : place.before;
  }
  const std::uint32_t reference = linkAt(before).ref();
  if (Ref::isSlot(reference)) return answer(reference, bucket, value, hint, function);
  return !isEnd(reference, bucket, function) && first(Ref::bucket(reference), value, hint);
}

// Buckets.

template <class K, class V>
std::uint32_t WriterHashMap<K, V>::endOfRun(std::uint32_t bucket, std::uint32_t buckets) const {
  std::uint32_t before = Ref::toBucket(bucket);
  for (std::uint32_t steps = 0;; ++steps) {
    const std::uint32_t slot = linkAt(before).ref();
    if (!Ref::isSlot(slot) || Buckets::of(Ops<K, V>::hash(keyAt(slot)), buckets) != bucket)
      return before;
    if (steps > slots_.capacity())
      corrupt("endOfRun", "hash chain cycle detected, slotCount:", steps,
              " capacity:", slots_.capacity());
    before = slot;
  }
}

// The new buckets begin where their half of the old runs does. Without room for them the runs get
// longer, and nobody lacks a record. It is tried again after as many new ones as there are.
template <class K, class V>
void WriterHashMap<K, V>::growBuckets() {
  const std::uint32_t old = buckets_.numBuckets(), buckets = old * 2;
  const std::uint32_t records = slots_.header()->occupiedSlots;
  if (records > slots_.capacity())
    corrupt("growBuckets", "bad occupiedSlots: ", records, " capacity:", slots_.capacity());
  postponed_ = std::min(postponed_, records);  // there may have been many more
  if (postponed_ > 0) return void(--postponed_);
  log_(2, "growBuckets", "growing from: ", old, " to: ", buckets);
  try {
    buckets_.resize(buckets);
  } catch (const Pelto::MemoryResourceException& full) {
    postponed_ = records;
    return log_(0, "growBuckets", "goes on with ", old, " buckets: ", full.msg());
  }
  for (std::uint32_t bucket = 0; bucket < old; ++bucket)
    buckets_[bucket + old].setRefAtomic(linkAt(endOfRun(bucket, buckets)).ref(),
                                        Ref::versionIncrement);
  buckets_.publish(buckets);
  endRuns();
}

// A writer can be killed in the middle of this, or when it has joined some of them again.
template <class K, class V>
void WriterHashMap<K, V>::endRuns() {
  const std::uint32_t buckets = buckets_.numBuckets(), half = buckets / 2;
  for (std::uint32_t bucket = 0; bucket < half; ++bucket)
    linkAt(endOfRun(bucket, buckets))
        .setRefAtomic(Ref::toBucket(bucket + half), Ref::versionIncrement);
}

template <class K, class V>
void WriterHashMap<K, V>::shrinkBuckets() {
  const std::uint32_t old = buckets_.numBuckets(), buckets = old / 2;
  for (std::uint32_t bucket = 0; bucket < buckets; ++bucket)
    linkAt(endOfRun(bucket, old))
        .setRefAtomic(buckets_[bucket + buckets].ref(), Ref::versionIncrement);
  buckets_.publish(buckets);
  buckets_.resize(buckets);
  log_(2, "shrinkBuckets", "shrunk to numBuckets: ", buckets);
}

}  // namespace Klast
