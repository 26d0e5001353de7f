// A HashMap with an observer, used as the accessors of an entity use it.
#pragma once

#include <maps.hpp>

#include "Kiv/HashMap.h"

class OwnMap {
  struct OwnKey {
    // OwnKey wraps the number to supply the hash and the comparisons under the names used here.
    std::uint32_t reversedHash() const { return Kiv::reversedHashU64(number); }
    friend bool operator==(OwnKey, OwnKey) = default;
    friend auto operator<=>(OwnKey, OwnKey) = default;

    Key number;
  };
  struct OwnEntry : Kiv::ValueEntry<OwnEntry, OwnKey, Value> {
    using ValueEntry::ValueEntry;
  };

 public:
  explicit OwnMap(Observer& observer) : observer_(observer) {}

  void insert(Key key, const Value& value) {
    // A known key ends here, before an entry is allocated, so the old value stays and the observer
    // hears nothing.
    if (map_[{key}]) return;
    map_.newMember(Kiv::allocate<OwnEntry>(OwnKey{key}, value));
    observer_.inserted(key);
  }
  const Value* find(Key key) const {
    const OwnEntry* entry = map_[{key}];
    return entry ? &entry->value : nullptr;
  }
  void erase(Key key) {
    // removed is null for an absent key. Otherwise it holds on to the entry until erased() has
    // returned.
    if (const Kiv::Ptr<OwnEntry> removed = map_.deleteMember({key})) observer_.erased(key);
  }

 private:
  Observer& observer_;
  Kiv::HashMap<OwnEntry, OwnKey, Value> map_;
};
