#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "Klast/Notify.h"
#include "Klast/Tracer.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/shadow/ConquerReader.h"
#include "Klast/shadow/ShadowCopy.h"
#include "Klast/shadow/ShadowHashMap.h"

namespace Klast {

/// A shadow's copy with what its front asks it.
template <class K, class V>
class ShadowStoreBase : public ShadowCopy {
 public:
  virtual const V& lookup(const K& key, bool& found, V* out) const = 0;
  virtual bool first(V& value, IterHint& hint) const = 0;
  virtual bool next(const K& key, V& value, IterHint& hint) const = 0;
};

/// What a shadow keeps of a record: all of it.
template <class K, class V>
struct ValueShadowSlot : ShadowLink {
  V value;

  const K& key() const { return value.fwkKey(); }
  bool holdsSameAs(const ValueShadowSlot& other) const { return value == other.value; }
  /// Answers whether the record has changed. Without `compares`, it has.
  bool take(const V& record, bool compares) {
    if (compares && value == record) return false;
    value = record;
    return true;
  }
  /// The record, or null if the writer has another one there by now.
  const V* record(const KlastReader<K, V>&, std::uint32_t, V&) const { return &value; }
  /// What the owner is hearing of. Only what isn't kept here is copied for who asks.
  static const V& answer(const V& told, V*) { return told; }
  static void tell(const Notify<K, V>& owner, const V& record) { owner.valueFn(record); }
};

/// A copy of each of the writer's slots, at the same place, with an index to find them by key.
template <class K, class V, class Copy = ValueShadowSlot<K, V>>
class ShadowStore : public ShadowStoreBase<K, V> {
 public:
  /// The owner's callbacks may change.
  ShadowStore(Pelto::Platform::DebugHandler& handler, const Ops<K, V>& ops,
              const KlastReader<K, V>& reader, const SharedNotify<K, V>& owner, bool notifyFlush)
      : ops_(ops),
        log_(handler, "Klast/KlastShadow", "ShadowStore::"),
        reader_(reader),
        owner_(owner),
        notifyFlush_(notifyFlush) {}

  bool initialize() override { return initialized_ = index_.initialize(); }
  void flush() override;
  bool doSlot(std::uint32_t slot, const ConquerReader* queue, bool compares) override;
  bool isHalfway() const override { return isHalfway_; }
  std::uint32_t numSlots() const override { return slots_.size(); }
  bool remap() override { return reader_.remap(); }

  const V& lookup(const K& key, bool& found, V* out) const override;
  bool first(V& value, IterHint& hint) const override {
    return firstOf(index_.first(), value, hint);
  }
  bool next(const K& key, V& value, IterHint& hint) const override {
    return firstOf(index_.next(key, hint.slot), value, hint);
  }

 private:
  static constexpr std::uint32_t none = ShadowHashMap<K, Copy>::none;

  bool read(std::uint32_t slot);
  bool holdsOther(std::uint32_t slot, bool isThere) const;
  bool followMoved(std::uint32_t slot);
  void tellOfRecord(const Mem::VersionAnchor& anchor);
  void tellOfRemoved(const K& key);
  /// Answers the first record from this slot on that the writer still has.
  bool firstOf(std::uint32_t slot, V& value, IterHint& hint) const;

  bool grow(std::uint32_t slot);
  void growFor(std::uint32_t slot);
  void tryShrink();
  void resize(const char* function, std::uint32_t numSlots);

  const Ops<K, V>& ops_;
  const Tracer log_;
  const KlastReader<K, V>& reader_;
  const SharedNotify<K, V>& owner_;
  const bool notifyFlush_;
  bool initialized_ = false;
  LocalArray<Copy> slots_;
  ShadowHashMap<K, Copy> index_{
      log_.handler(), slots_, reader_.counters(),
      SlotCounters(log_.handler(), sizeof(SlotTable::Header) + sizeof(Slot<V>), sizeof(Slot<V>))};
  V record_{};          // the writer's, as it was read last
  mutable V result_{};  // what a lookup has answered

  // While the owner hears of a change: what it is about. A lookup of that is answered from here.
  const K* toldKey_ = nullptr;
  bool isToldRemoved_ = false;
  bool isHalfway_ = false;
  Mem::VersionAnchor toldAnchor_;
};

template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::doSlot(std::uint32_t slot, const ConquerReader* queue,
                                     bool compares) {
  if (slot >= slots_.size() && !grow(slot)) return true;
  bool isThere = read(slot);
  while (compares && holdsOther(slot, isThere) && followMoved(slot)) isThere = read(slot);
  const Mem::VersionAnchor anchor = reader_.anchor();
  if (holdsOther(slot, isThere)) {
    if (queue && !queue->validateNotif()) {
      log_(5, "doSlot", "failed because sequence:", reader_.counters().shadowSeq,
           " may have been tombstoned");
      return false;
    }
    const K removed = slots_[slot].key();
    index_.remove(slot);
    isHalfway_ = isThere;
    tellOfRemoved(removed);
    isHalfway_ = false;
    if (!initialized_) return true;  // the owner has detached the table
    if (!isThere) tryShrink();
  }
  if (!isThere) return true;
  const bool isChanged = slots_[slot].take(record_, compares);
  if (index_.write(slot, isChanged)) tellOfRecord(anchor);
  return true;
}

/// A slot that can't be read counts as free.
template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::read(std::uint32_t slot) try {
  return reader_.getValue(slot, record_);
} catch (const Pelto::CorruptionDetectedException&) {
  return false;
}

/// Whether the copy has a record there that isn't the writer's, as it was read last.
template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::holdsOther(std::uint32_t slot, bool isThere) const {
  return index_.has(slot) && !(isThere && ops_.equal(slots_[slot].key(), ops_.keyOf(record_)));
}

/// The writer may have moved the record to a slot that the comparison had passed, and tells of that
/// only those who have connected to it. If so, lets it change places with what is there, and
/// answers true: then that one has to be looked for.
template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::followMoved(std::uint32_t slot) {
  const std::uint32_t to = reader_.slotOf(slots_[slot].key());
  if (to == Ref::end) return false;
  if (to == slot) return true;  // it has moved once more
  if (to >= slots_.size()) growFor(to);
  const Copy other = slots_[to];
  const bool isOther = index_.remove(to);
  slots_[to] = slots_[slot];
  index_.write(to, false);
  if (!isOther) return true;
  slots_[slot] = other;
  index_.write(slot, false);
  return true;
}

template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::tellOfRecord(const Mem::VersionAnchor& anchor) {
  toldKey_ = &ops_.keyOf(record_);
  toldAnchor_ = anchor;
  tellOwner([this, owner = owner_] { Copy::tell(*owner, record_); });
  toldKey_ = nullptr;
}

template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::tellOfRemoved(const K& key) {
  toldKey_ = &key;
  toldAnchor_ = {};
  isToldRemoved_ = true;
  tellOwner([&key, owner = owner_] { owner->keyDelFn(key); });
  isToldRemoved_ = false;
  toldKey_ = nullptr;
}

template <class K, class V, class Copy>
const V& ShadowStore<K, V, Copy>::lookup(const K& key, bool& found, V* out) const {
  if (toldKey_) {
    Reader::Counters& counters = reader_.counters();
    if (ops_.equal(*toldKey_, key)) {
      ++counters.shadowCacheHits;
      reader_.anchorIs(toldAnchor_);
      found = !isToldRemoved_;
      return Copy::answer(found ? record_ : ops_.defaultValue(), out);
    }
    ++counters.shadowCacheMisses;
  }
  const std::uint32_t slot = index_.find(key);
  const V* const record =
      slot != none ? slots_[slot].record(reader_, slot, out ? *out : result_) : nullptr;
  found = record;
  return found ? *record : ops_.defaultValue();
}

template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::firstOf(std::uint32_t slot, V& value, IterHint& hint) const {
  for (; slot != none; slot = index_.next(slots_[slot].key(), slot)) {
    const V* const record = slots_[slot].record(reader_, slot, value);
    if (!record) continue;
    hint.slot = slot;
    value = *record;
    return true;
  }
  value = ops_.defaultValue();
  return false;
}

template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::flush() {
  for (std::uint32_t slot = 0; slot < slots_.size(); ++slot) {
    if (!index_.has(slot)) continue;
    const K key = slots_[slot].key();
    log_(9, "flush", "slotIndex ", slot, " key: ", key);
    index_.remove(slot);
    if (notifyFlush_) tellOfRemoved(key);
  }
  initialized_ = false;
  resize("shrink", 0);
}

/// Makes room for all slots of the writer. False if it doesn't have this one any more.
template <class K, class V, class Copy>
bool ShadowStore<K, V, Copy>::grow(std::uint32_t slot) {
  constexpr char function[] = "grow";
  if (const std::uint32_t there = reader_.numSlots(); slot >= there) {
    log_(5, "doSlot", "skip growing of shadow table to accomodate slotIndex:", slot,
         " because shared memory has shrunk to ", there, " slots");
    return false;
  }
  log_(5, function, "for slotIndex:", slot);
  reader_.remap();
  if (slot >= reader_.capacity()) {
    log_(5, function, "complete. Never learned of slotIndex:", slot, " so it is safe to ignore.");
    log_(5, "doSlot", "discarding notification for slotIndex:", slot);
    return false;
  }
  growFor(slot);
  return true;
}

/// The same for a slot that the reader has mapped.
template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::growFor(std::uint32_t slot) {
  constexpr char function[] = "grow";
  const std::uint32_t wanted = reader_.capacity();
  log_(2, function, "resize shadow slots from ", slots_.size(), " to ", wanted,
       " due to out of range slot ", slot);
  resize(function, wanted);
  ++reader_.counters().shadowGrows;
  log_(5, function, "complete.");
}

/// Gives memory back if at most a quarter of the slots is occupied, but keeps as many as the writer
/// has.
template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::tryShrink() {
  constexpr char function[] = "tryShrink";
  const std::uint32_t old = slots_.size();
  if (old / 4 < reader_.counters().shadowMembers) return;
  const std::uint32_t wanted = index_.largestOccupied();
  if (wanted >= old) return;
  log_(5, function, "shadow slot occupancy <= 25% and can shrink to ", wanted, " slots.");
  const std::uint32_t there = reader_.numSlots();
  if (wanted != 0 && wanted < there)
    return log_(5, function, "skip shrinking of shadow table to ", wanted,
                " slots because shared memory has grown to ", there, " slots");
  log_(5, "shrink", "newNumSlots:", wanted);
  log_(2, "shrink", "resize shadow slots from ", old, " to ", wanted);
  resize("shrink", wanted);
  ++reader_.counters().shadowShrinks;
  log_(5, "shrink", "complete.");
}

template <class K, class V, class Copy>
void ShadowStore<K, V, Copy>::resize(const char* function, std::uint32_t numSlots) {
  const char* const old = reinterpret_cast<const char*>(slots_.data());
  if (!slots_.resize(numSlots))
    throw Pelto::MemoryResourceException(
        Pelto::Util::text("ShadowStore::", function, "() failed to resize ", slots_.name(),
                          " from ", slots_.size(), " to ", numSlots, " slots - ", slots_.reason()));
  const char* const now = reinterpret_cast<const char*>(slots_.data());
  log_(5, function, "Passed resize ", numSlots, " and got ", static_cast<const void*>(now),
       " back.");
  if (old && now && now != old) index_.patch(now - old);
}

}  // namespace Klast
