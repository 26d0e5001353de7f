#pragma once

#include <bit>
#include <cassert>
#include <concepts>
#include <cstddef>
#include <cstdint>

#include "Kiv/HashMapEntry.h"
#include "Kiv/HashMapGeneric.h"
#include "Kiv/allocate.h"
#include "Kiv/hash.h"

namespace Kiv {

/// The access table that all maps of one entry class and key type share.
template <class Entry, class Key>
class HashMapVTable final : public HashMapVTableGeneric {
 public:
  static const HashMapVTable instance;

  std::uint32_t hash(const PtrInterface* entry) const override { return rhash2(keyOf(entry)); }
  bool keyEquals(const void* key, const PtrInterface* entry) const override {
    return *static_cast<const Key*>(key) == keyOf(entry);
  }
  bool keyLessThan(const void* key, const PtrInterface* a, const PtrInterface* b) const override {
    if (b) return less(keyOf(b), keyOf(a));
    return !key || less(*static_cast<const Key*>(key), keyOf(a));
  }
  void setNext(PtrInterface* entry, PtrInterface* next) const override {
    static_cast<Entry*>(entry)->mapNext.ptrAssign(next);
  }

 private:
  static decltype(auto) keyOf(const PtrInterface* entry) noexcept {
    return static_cast<const Entry*>(entry)->mapKey();
  }
  // A key type without an order of its own is ordered by its hash.
  static bool less(const Key& a, const Key& b) {
    if constexpr (requires { a < b; })
      return a < b;
    else
      return a.hash() < b.hash();
  }
};

template <class Entry, class Key>
constinit inline const HashMapVTable<Entry, Key> HashMapVTable<Entry, Key>::instance;

/// The keyed collection of this library: a table of counted entries (see HashMapEntry) that are
/// reached through it, and live on as long as anyone holds a handle to them. It belongs to one
/// thread at a time.
///
/// Iteration order depends on the keys alone, not on the order of insertion or the size of the
/// table: two processes that hold the same keys walk them in the same order.
template <class Entry, class Key, class Value>
class HashMap : public HashMapGeneric {
 public:
  using EntryType = Entry;
  using KeyType = Key;
  using ValueType = Value;
  class IteratorConst;
  class Iterator;

  explicit HashMap(std::uint32_t sizeHint = 4) noexcept
      : HashMapGeneric(sizeHint, HashMapVTable<Entry, Key>::instance, nextOffset()) {
    static_assert(HashMapEntry<Entry, Key>);
  }
  HashMap(const HashMap& other) : HashMap(0) { cloneG(other, clone); }
  HashMap(HashMap&& other) noexcept : HashMap(0) { swap(other); }
  /// A copy that fails leaves the map as it was.
  HashMap& operator=(const HashMap& other) {
    if (this != &other) HashMap(other).swap(*this);
    return *this;
  }
  HashMap& operator=(HashMap&& other) noexcept {
    swap(other);
    return *this;
  }

  /// The entry with this key, or null. Valid while the entry stays in the map. That of a temporary
  /// map is held.
  EntryToRead<Entry>* operator[](const Key& key) const& noexcept { return find(key); }
  Entry* operator[](const Key& key) & noexcept { return find(key); }
  Ptr<EntryToRead<Entry>> operator[](const Key& key) && noexcept { return find(key); }

  /// Inserts an entry whose key is not in the map.
  void newMember(const Ptr<Entry>& entry) {
    const Key key = entry->mapKey();
    newMemberG(entry, &key);
  }

  /// Takes the entry with this key out of the map and returns it, or null.
  Ptr<Entry> deleteMember(const Key& key) {
    Link* place = &linkOf(bucketOf(rhash2(key)));
    while (*place && !(entryAt(*place)->mapKey() == key)) place = &entryAt(*place)->mapNext;
    return *place ? Ptr<Entry>::adopt(static_cast<Entry*>(unlink(*place).detach())) : nullptr;
  }

 private:
  Entry* find(const Key& key) const noexcept {
    PtrInterface* entry = firstOf(bucketOf(rhash2(key)));
    while (entry && !(static_cast<Entry*>(entry)->mapKey() == key))
      entry = static_cast<Entry*>(entry)->mapNext.get();
    return static_cast<Entry*>(entry);
  }
  static Entry* entryAt(const Link& link) noexcept { return static_cast<Entry*>(link.get()); }
  // A pointer to a data member is the member's offset.
  static std::uint16_t nextOffset() noexcept {
    return static_cast<std::uint16_t>(
        std::bit_cast<std::ptrdiff_t>(static_cast<Ptr<PtrInterface> Entry::*>(&Entry::mapNext)));
  }
  static Ptr<PtrInterface> clone(const PtrInterface& entry) {
    return allocate<Entry>(static_cast<const Entry&>(entry));
  }
};

// For those who walk a map without an iterator of its type.

/// The entry with this key or, without one, that which follows its place. For null the first one.
template <class Entry, class Key, class Value>
PtrInterface* fromKey(const HashMap<Entry, Key, Value>& map, const Key* key) {
  std::int32_t bucket;
  return key ? map.startAtHash(key, rhash2(*key), &bucket) : map.findNextG(nullptr, &bucket);
}
/// The entry that follows the place of this key.
template <class Entry, class Key, class Value>
PtrInterface* behindKey(const HashMap<Entry, Key, Value>& map, const Key& key) {
  PtrInterface* entry = fromKey(map, &key);
  const bool isFound = entry && static_cast<Entry*>(entry)->mapKey() == key;
  return isFound ? map.findNextG(entry, nullptr) : entry;
}

/// Walks a map and survives every change of it: an entry that leaves the map while the iterator
/// stands on it stays valid until the next step, which goes on behind its place. An entry that is
/// added is met if it lies ahead. The map must outlive the iterator.
///     for (HashMap<…>::IteratorConst i(&map); i; ++i) use(i->key, i->value);
template <class Entry, class Key, class Value>
class HashMap<Entry, Key, Value>::IteratorConst {
 public:
  /// At the first entry; for a null map at the end.
  explicit IteratorConst(const HashMap* map) : map_(map) {
    if (!map) return;
    generation_ = map->generation();
    hold(map->findNextG(nullptr, &bucket_));
  }
  /// At the entry with this key or, without one, at that which follows its place.
  IteratorConst(const HashMap* map, const Key& key) : map_(map) {
    hold(map->startAtHash(&key, rhash2(key), &bucket_));
    generation_ = map->generation();
  }

  explicit operator bool() const noexcept { return static_cast<bool>(current_); }
  EntryToRead<Entry>* get() const noexcept { return current_.get(); }
  EntryToRead<Entry>* operator->() const noexcept { return current_.get(); }
  EntryToRead<Entry>& operator*() const noexcept { return *current_; }

  /// The iterator must stand on an entry.
  void advance() {
    assert(current_);
    if (!current_) return;
    if (generation_ != map_->generation()) return resynchronise();
    PtrInterface* next = current_->mapNext.get();
    hold(next ? next : map_->findNextBucket(&bucket_));
  }
  IteratorConst& operator++() {
    advance();
    return *this;
  }

 private:
  void hold(PtrInterface* entry) noexcept { current_.ptrAssign(static_cast<Entry*>(entry)); }

  // An observer may have put a new entry in the place of the removed one: it was met already.
  void resynchronise() {
    PtrInterface* next = map_->findNextG(current_.get(), &bucket_);
    if (next && static_cast<Entry*>(next)->mapKey() == current_->mapKey())
      next = map_->findNextG(next, &bucket_);
    generation_ = map_->generation();
    hold(next);  // may end the removed entry, and its end may change the map again
  }

  std::uint32_t generation_ = 0;
  std::int32_t bucket_ = -1;
  const HashMap* map_;
  Ptr<Entry> current_;
};

/// The iterator with which an owner deletes entries while it walks.
template <class Entry, class Key, class Value>
class HashMap<Entry, Key, Value>::Iterator : public IteratorConst {
 public:
  explicit Iterator(const HashMap* map) : IteratorConst(map) {}
};

}  // namespace Kiv
