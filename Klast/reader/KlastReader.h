#pragma once

#include <string>
#include <utility>

#include "Klast/KlastBase.h"
#include "Klast/RootPath.h"
#include "Klast/Tracer.h"
#include "Klast/Util.h"
#include "Klast/reader/BucketReaderTable.h"
#include "Klast/reader/SlotReaderTable.h"
#include "Pelto/Exception.h"
#include "SharedMem/FenixFile.h"

namespace Klast {

// The writer changes a table while others read it, and neither waits for the other. Each load of a
// reader may come between any two stores of the writer; tests/orders/ tries them all. What makes
// the answers right:
//
// 1. All records are one list; SlotLink.h says how it is sorted. What was read behind a link, the
// next link included, was in the list if the link has the same version afterwards.
//
// 2. A record is complete, and its status says that it is there, before one store links it. It is
// unlinked before its slot is free. So the words of a slot change only while no link leads there,
// or by rule 3.
//
// 3. A record that changes is complete in the header's image before its status sends readers there,
// and in its slot before the status calls them back. So a copy is one record if the status was the
// same before and behind it.
//
// 4. New buckets lead to their records, and new slots are free, before their number is told. Only
// then do the runs of the old buckets end earlier. When there are fewer, the runs are joined and
// the records moved first, then the number is told, and only then does the rest go.
//
// 5. Slots and buckets that come back may begin the versions of their links anew. So only the
// versions of both numbers tell that something has been away: each operation ends by comparing
// them, and is done again if one has changed. What contradicts itself is damage only if none has.

/// Reads the table of another process in its memory: without a copy of it, without locks, and
/// without waiting for the writer. One thread uses it. Once the writer has left or started anew, it
/// goes on reading the files that it has.
template <class K, class V>
class KlastReader final : public KlastBase<K, V> {
 public:
  KlastReader(Pelto::Platform::DebugHandler& handler, const std::string& name, const Ops<K, V>& ops)
      : KlastBase<K, V>(ops),
        log_(handler, "Klast/KlastReader", "KlastReader::"),
        path_(name),
        buckets_(handler, path_, counters_),
        slots_(handler, path_, counters_) {}
  ~KlastReader() override { detach(); }

  bool initialize() override;
  void detach() override;

  // All of these throw Pelto::CorruptionDetectedException if the table contradicts itself, and
  // Pelto::MemoryResourceException if it can't be mapped.

  const V& lookup(const K& key, bool& found, V* out = nullptr) const override;
  bool first(V& value, IterHint& hint) const override;
  bool next(const K& key, V& value, IterHint& hint) const override;

  std::uint32_t members() const override { return live(&SlotTable::Header::occupiedSlots); }
  std::uint32_t minSize() const override { return 0; }
  std::uint32_t maxSize() const override { return live(&SlotTable::Header::maxSlots); }
  std::uint32_t capacity() const override { return slots_.count(); }
  KlastType type() const override { return KlastType::reader; }
  Reader::Counters readerCounters() const override { return counters_; }
  bool quiesced() const override { return this->initialized_; }
  RootPath rootPath() const override { return path_; }
  std::string klastName() const override { return path_.klastName(); }
  int mountStatus() const override { return this->initialized_; }
  std::uint32_t fenixId() const override { return fenixId_; }
  bool filesAreRemoved() const override { return buckets_.isRemoved() || slots_.isRemoved(); }
  void validateVersionAnchor() const override { slots_.validateAnchor(); }
  Mem::CacheVersionAnchor getCacheVersionAnchor() const override;

  // For shadows, which know records by their slots.

  /// False if the slot has no record; `value` is then anything.
  bool getValue(std::uint32_t slot, V& value) const;
  /// The same, and false as well if the table contradicts itself.
  bool safeValue(std::uint32_t slot, V& value) const;
  /// Where the key's record is, or Ref::end. That too if the table contradicts itself.
  std::uint32_t slotOf(const K& key) const;
  /// Follows the size of the files. Answers whether it had changed.
  bool remap() const {
    const bool slotsHaveChanged = slots_.doResize();
    return buckets_.doResize() || slotsHaveChanged;
  }
  /// How many slots the writer has now.
  std::uint32_t numSlots() const { return slots_.header() ? slots_.liveCount().value : 0; }
  /// Which record was answered last. A shadow that answers one in its place says so.
  const Mem::VersionAnchor& anchor() const noexcept { return slots_.anchor(); }
  void anchorIs(const Mem::VersionAnchor& anchor) const noexcept { slots_.anchorIs(anchor); }
  /// Those of the shadow too.
  Reader::Counters& counters() const noexcept { return counters_; }

 private:
  using CorruptionDetectedException = Pelto::CorruptionDetectedException;

  /// A link that was followed, as it was then.
  class Followed {
   public:
    explicit Followed(const SlotLink& link) : link_(&link), then_(link.loadAtomic()) {}
    std::uint32_t ref() const noexcept { return then_.ref(); }
    bool holds() const noexcept { return link_->loadAtomic().version == then_.version; }

   private:
    const SlotLink* link_;
    SlotLink then_;
  };
  /// Where a search ends: at a record of this bucket, or at what follows the bucket's last one.
  struct Place {
    std::uint32_t ref;
    std::uint32_t bucket;
    std::uint32_t status = 0;  // of the record

    bool isRecord() const noexcept { return Ref::isSlot(ref); }
    IterHint hint() const noexcept { return {status, ref, bucket}; }
  };
  enum class Wanted { same, following };

  /// Finds the key, or the first record that sorts behind it, in the run of the key's bucket.
  template <Wanted wanted>
  Place search(const K& key, V& value) const;
  // One attempt each.
  bool doLookup(const K& key, V& value) const;
  Place doFirst(std::uint32_t bucket, V& value) const;
  bool doNext(const K& key, V& value, IterHint& hint) const;
  bool follow(const IterHint& hint, const K& key, V& value, Place& next) const;

  /// Repeats an attempt until it was one on the files as they are.
  template <class Attempt>
  auto settled(Attempt attempt) const;
  std::uint32_t copy(std::uint32_t slot, V& value) const {
    return slots_.read(slots_[slot], [&](const Slot<V>& image) { image.copyValue(value); });
  }
  /// Remembers which record is answered.
  void foundAt(const Place& place) const { slots_.anchorIs(slots_[place.ref], place.status); }
  bool answer(bool found) const {
    if (!found) slots_.anchorDel();
    return found;
  }

  /// What the list leads to is a record, and one of its bucket. Two of the words depend on who
  /// asks.
  void require(const Place& place, const V& value, const char* function, const char* keyIs,
               const char* bucketIs) const;
  void verifyNextBucket(std::uint32_t bucket, std::uint32_t next) const;
  /// The writer may be about to double or halve the number of buckets: then a run is still, or
  /// already, that of half as many.
  bool belongs(const K& key, std::uint32_t bucket) const {
    const std::uint32_t hash = this->ops_.hash(key), count = buckets_.count();
    return Buckets::of(hash, count) == bucket || Buckets::of(hash, count / 2) == bucket;
  }
  std::uint32_t live(std::uint32_t SlotTable::Header::*word) const {
    return slots_.header() ? Mem::Atomics::load32(&(slots_.header()->*word)) : 0;
  }

  template <class... Parts>
  [[noreturn, gnu::cold]] static void fail(const char* function, const Parts&... parts) {
    throw CorruptionDetectedException(
        Pelto::Util::text("KlastReader::", function, "() ", parts...));
  }

  const Tracer log_;
  const RootPath path_;
  std::uint32_t fenixId_ = 0;
  // Reading changes what is mapped, not what the table says.
  mutable Reader::Counters counters_;
  mutable BucketReaderTable buckets_;
  mutable SlotReaderTable<V> slots_;
  mutable V result_{};
};

template <class K, class V>
bool KlastReader<K, V>::initialize() {
  constexpr char function[] = "initialize";
  if (!Mem::Atomics::checkCpuSupport()) {
    constexpr char reason[] = "Hardware does not support Atomics";
    Pelto::Platform::log(log_.handler(), 0, "Klast/KlastReader", function, reason);
    throw Pelto::InvalidInitializeException(reason);
  }
  if (this->initialized_) return true;
  const auto fails = [&](const char* why) {
    log_(0, function, "failed to ", why);
    buckets_.detach();
    slots_.detach();
    return false;
  };
  if (!buckets_.attach()) return fails("attach to buckets");
  if (!slots_.attach()) return fails("attach to slots");
  fenixId_ = SharedMem::FenixFile::read(path_);
  if (fenixId_ == 0) return fails("read fenix file");
  std::string reason;
  const char* const unsound = !buckets_.validate(fenixId_, reason) ? "validate buckets"
                              : !slots_.validate(fenixId_, reason) ? "validate slots"
                                                                   : nullptr;
  if (unsound) {
    Util::writeCorruptionFile(log_.handler(), path_, reason);
    return fails(unsound);
  }
  this->initialized_ = true;
  log_(1, function, "success ", path_, " capacity: ", capacity(), " fenixId: ", fenixId_);
  return true;
}

template <class K, class V>
void KlastReader<K, V>::detach() {
  if (!this->initialized_) return log_(5, "detach", "already detached");
  buckets_.detach();
  slots_.detach();
  this->initialized_ = false;
  log_(1, "detach", path_, " detached");
}

// The same place in other files can have had as many changes, and those can have the same identity.
// So an anchor holds for one attachment.
template <class K, class V>
Mem::CacheVersionAnchor KlastReader<K, V>::getCacheVersionAnchor() const {
  Mem::CacheVersionAnchor anchor = slots_.anchor();
  const std::uint32_t attachment = slots_.attachment();
  if (anchor.offset != Mem::CacheVersionAnchor::unset)
    anchor.version ^=
        Pelto::Util::hash(reinterpret_cast<const char*>(&attachment), sizeof attachment);
  return anchor;
}

template <class K, class V>
template <class Attempt>
auto KlastReader<K, V>::settled(Attempt attempt) const {
  for (;;) {
    try {
      const auto result = attempt();
      if (!remap()) [[likely]]
        return result;
    } catch (const CorruptionDetectedException&) {
      if (!remap()) throw;
    }
  }
}

template <class K, class V>
const V& KlastReader<K, V>::lookup(const K& key, bool& found, V* out) const {
  V& value = out ? *out : result_;
  const K wanted = key;  // it may lie in `out`
  found = settled([&] { return doLookup(wanted, value); });
  if (found) [[likely]]
    return value;
  slots_.anchorDel();
  if (out) *out = this->ops_.defaultValue();
  return this->ops_.defaultValue();
}

template <class K, class V>
bool KlastReader<K, V>::first(V& value, IterHint& hint) const {
  const bool found = settled([&] {
    const Place place = doFirst(0, value);
    if (!place.isRecord()) return false;
    foundAt(place);
    hint = place.hint();
    return true;
  });
  if (!found) value = this->ops_.defaultValue();
  return answer(found);
}

template <class K, class V>
bool KlastReader<K, V>::next(const K& key, V& value, IterHint& hint) const {
  const K behind = key;  // it may lie in `value`
  bool isRepeated = false;
  return answer(settled([&] {
    if (std::exchange(isRepeated, true)) hint.bucket = IterHint::stale;
    return doNext(behind, value, hint);
  }));
}

template <class K, class V>
bool KlastReader<K, V>::getValue(std::uint32_t slot, V& value) const {
  return answer(settled([&] {
    const std::uint32_t status = slot < capacity() ? copy(slot, value) : 0;
    const bool isThere = status & Slot<V>::occupied;
    if (isThere) slots_.anchorIs(slots_[slot], status);
    return isThere;
  }));
}

template <class K, class V>
bool KlastReader<K, V>::safeValue(std::uint32_t slot, V& value) const {
  const std::uint32_t there = numSlots();
  if (slot >= there)
    log_(5, "safeValue", "slotIndex:", slot, " shmemCapacity:", there, ", returning not found");
  else
    try {
      return getValue(slot, value);
    } catch (const CorruptionDetectedException&) {
      log_(5, "safeValue", "unable to retrieve slotIndex:", slot, ", returning not found");
    }
  return answer(false);
}

template <class K, class V>
std::uint32_t KlastReader<K, V>::slotOf(const K& key) const try {
  V value;
  const std::uint32_t found =
      settled([&] { return buckets_.count() ? search<Wanted::same>(key, value).ref : Ref::end; });
  return Ref::isSlot(found) ? found : Ref::end;
} catch (const CorruptionDetectedException&) {
  log_(5, "slotOf", "unable to look up ", key, ", returning not found");
  return Ref::end;
}

template <class K, class V>
template <typename KlastReader<K, V>::Wanted wanted>
[[gnu::always_inline]] inline auto KlastReader<K, V>::search(const K& key, V& value) const
    -> Place {
  constexpr bool isLookup = wanted == Wanted::same;
  constexpr char const* function = isLookup ? "doLookup" : "doNext";
  const std::uint32_t bucket = Buckets::of(this->ops_.hash(key), buckets_.count());
  for (;; ++counters_.chainRetries) {
    Followed link(buckets_[bucket]);
    for (std::uint32_t steps = 1;; ++steps) {
      const std::uint32_t at = link.ref();
      if (!Ref::isSlot(at)) return {at, bucket};
      if (steps > capacity())
        fail(function, "hash chain cycle detected, slotCount:", steps, " capacity:", capacity());

      const Slot<V>& slot = slots_[at];
      K found = key;
      bool isSame = false, isPast = false;
      // Most often the first record is the one. So nothing else is looked at before its key.
      const std::uint32_t status = slots_.read(slot, [&](const Slot<V>& image) {
        found = image.template key<K>();
        isSame = this->ops_.equal(found, key);
        isPast = !isSame && this->ops_.isBehind(found, key);
        if (isLookup ? isSame : isPast) image.copyValue(value);
      });
      const Followed next(slot.link);
      if constexpr (!isLookup) log_(9, function, key, " comparing slot ", at, ' ', found);
      if (!link.holds()) break;
      if (!(status & Slot<V>::occupied))
        fail(function, "slot:", at, " not marked as occupied key:", found);
      if (isLookup && isSame) return {at, bucket, status};
      if (!belongs(found, bucket))
        fail(function, "corrupt key detected key:", found,
             isLookup ? " bucketIndex:" : " bucketIndex ", bucket);
      if (isPast) return isLookup ? Place{Ref::end, bucket} : Place{at, bucket, status};
      link = next;
    }
  }
}

template <class K, class V>
bool KlastReader<K, V>::doLookup(const K& key, V& value) const {
  if (buckets_.count() == 0) {
    log_(5, "doLookup", "bucket table detached");
    return false;
  }
  const Place place = search<Wanted::same>(key, value);
  if (place.isRecord()) [[likely]] {
    foundAt(place);
    return true;
  }
  if (place.ref != Ref::end) (void)buckets_[Ref::bucket(place.ref)];
  buckets_.checkResize();
  return false;
}

/// The first record of this bucket or, if that is empty, of the next one that isn't.
template <class K, class V>
auto KlastReader<K, V>::doFirst(std::uint32_t bucket, V& value) const -> Place {
  const std::uint32_t count = buckets_.count();
  for (std::uint32_t hops = 0; count != 0;) {
    const Followed link(buckets_[bucket]);
    const std::uint32_t at = link.ref();
    if (Ref::isSlot(at)) {
      const Place place{at, bucket, copy(at, value)};
      if (link.holds()) {
        require(place, value, "first", "corrupt key detected, key:", " bucket:");
        log_(9, "first", value, " found at bucket ", bucket, ", saving ", place.hint());
        return place;
      }
      ++counters_.chainRetries;
      continue;
    }
    verifyNextBucket(bucket, Ref::bucket(at));
    if (at == Ref::end) break;
    if (++hops >= count)
      fail("first", "has bucket cycle detected, bucketCount: ", hops, " numBuckets: ", count);
    bucket = Ref::bucket(at);
  }
  log_(8, "first", "none found!");
  return {Ref::end, bucket};
}

template <class K, class V>
bool KlastReader<K, V>::doNext(const K& key, V& value, IterHint& hint) const {
  if (buckets_.count() == 0) return false;
  Place next{Ref::end, hint.bucket};
  const bool isFollowed = follow(hint, key, value, next);
  if (!isFollowed) {
    ++counters_.shadowHintMisses;
    next = search<Wanted::following>(key, value);
  }
  if (!next.isRecord()) {
    const std::uint32_t bucket = Ref::bucket(next.ref);
    verifyNextBucket(next.bucket, bucket);
    if (next.ref != Ref::end) {
      log_(9, "doNext", key, " next bucket ", bucket);
      next = doFirst(bucket, value);
    }
  }
  if (!next.isRecord()) {
    log_(9, "doNext", key, " failed");
    return false;
  }
  // Or an iteration over a damaged table might never end.
  if (!this->ops_.isBehind(this->ops_.keyOf(value), key))
    fail("doNext", "corrupt order detected key:", this->ops_.keyOf(value), " behind key:", key);
  if (isFollowed)
    log_(9, "doNext", key, " success ", value, " using ", hint, ", saving new slot hint ",
         next.ref);
  else
    log_(9, "doNext", key, " success ", value, ", saving ", next.hint());
  foundAt(next);
  hint = next.hint();
  return true;
}

/// Takes the step that the hint makes possible. False if the record there isn't the one it was.
template <class K, class V>
bool KlastReader<K, V>::follow(const IterHint& hint, const K& key, V& value, Place& next) const {
  const std::uint32_t bucket = Buckets::of(this->ops_.hash(key), buckets_.count());
  if (hint.slot >= capacity() || hint.bucket != bucket) return false;
  const Slot<V>& slot = slots_[hint.slot];
  const Followed link(slot.link);
  // The key too: the hint can be from the files of another writer.
  const bool isSame = this->ops_.equal(slot.template key<K>(), key);
  if (!isSame || slot.status() != hint.version) return false;
  next = {link.ref(), hint.bucket};
  if (!next.isRecord()) return true;
  next.status = copy(next.ref, value);
  if (!link.holds()) return false;
  require(next, value, "doNext", "corrupt key detected key:", " bucketIndex ");
  return true;
}

template <class K, class V>
void KlastReader<K, V>::require(const Place& place, const V& value, const char* function,
                                const char* keyIs, const char* bucketIs) const {
  const K& key = this->ops_.keyOf(value);
  if (!(place.status & Slot<V>::occupied))
    fail(function, "slot:", place.ref, " not marked as occupied key:", key);
  if (!belongs(key, place.bucket)) fail(function, keyIs, key, bucketIs, place.bucket);
}

template <class K, class V>
void KlastReader<K, V>::verifyNextBucket(std::uint32_t bucket, std::uint32_t next) const {
  const std::uint32_t count = buckets_.count();
  for (const std::uint32_t possible : {count, count / 2, count * 2})
    if (next == Buckets::next(bucket, possible)) return;
  fail("verifyNextBucket", "has bucket: ", bucket, " with next bucket: ", next,
       " and numBuckets: ", count);
}

}  // namespace Klast
