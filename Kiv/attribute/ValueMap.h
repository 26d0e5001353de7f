#pragma once

#include <type_traits>
#include <utility>

#include "Kiv/allocate.h"
#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// A map from keys to values: hashed, or ordered by key. In a set, whose values are bool, false is
/// a stored entry too. One that is part of a value has nobody to notify.
template <auto field, auto is, auto del, auto notifyKey = nullptr>
struct ValueMap {
  using Owner = OwnerOf<field>;
  using Map = TypeOf<field>;
  using Entry = typename Map::EntryType;
  using Key = typename Map::KeyType;
  using Value = typename Map::ValueType;

  static Value get(const Owner& owner, const Key& key) {
    const Entry* entry = (owner.*field)[key];
    return entry ? entry->value : Value();
  }

  /// Inserts an entry whose key is absent, silently.
  static Ptr<Entry> create(Owner& owner, const Key& key, const Value& value) {
    Ptr<Entry> entry;
    if constexpr (std::is_constructible_v<Entry, Key, Value>)
      entry = allocate<Entry>(key, value);
    else
      entry = allocate<Entry>(value);  // which holds the key
    (owner.*field).newMember(entry);
    return entry;
  }

  static void set(Owner& owner, const Key& key, const Value& value) {
    if (Entry* known = (owner.*field)[key]) {
      if (known->value == value) return;
      known->value = value;
    } else {
      create(owner, key, value);
    }
    changed(owner, key);
  }

  static Value add(Owner& owner, const Key& key, Value summand) {
    Entry* entry = (owner.*field)[key];
    if (!entry) entry = create(owner, key, Value()).get();
    const auto sum = static_cast<Value>(entry->value + summand);
    if (std::exchange(entry->value, sum) != sum) changed(owner, key);
    return sum;
  }

  static Value remove(Owner& owner, const Key& key) {
    const Ptr<Entry> entry = (owner.*field).deleteMember(key);
    if (!entry) return Value();
    changed(owner, key);
    return entry->value;
  }
  /// Removes what the iterator stands on.
  static Value remove(Owner& owner, const typename Map::Iterator& iterator) {
    return iterator ? (owner.*del)(iterator->mapKey()) : Value();
  }

  static void changed([[maybe_unused]] Owner& owner, [[maybe_unused]] const Key& key) {
    if constexpr (!std::is_null_pointer_v<decltype(notifyKey)>) (owner.*notifyKey)(key);
  }

  static constexpr AttributeAccess access = {
      .key = &valueOps<Key>,
      .value = opsOf<Value>,
      .collection = &collectionAccess<field>,
      .get = [](const void* owner, const void* key) -> const void* {
        const Entry* entry = (ownerAt<Owner>(owner).*field)[valueAt<Key>(key)];
        return entry ? addressOf(entry->value) : nullptr;
      },
      .set =
          [](void* owner, const void* key, const void* value) {
            if constexpr (requires(Owner & o, Key k, Value v) { (o.*is)(k, v); })
              (ownerAt<Owner>(owner).*is)(valueAt<Key>(key), valueAt<Value>(value));
            else
              (ownerAt<Owner>(owner).*is)(valueAt<Value>(value));  // an element holds its key
          },
      .del = [](void* owner, const void* key) { (ownerAt<Owner>(owner).*del)(valueAt<Key>(key)); },
  };
};

/// A map of elements that hold their own key.
template <auto field, auto is, auto del, auto notifyKey>
struct ElementMap : ValueMap<field, is, del, notifyKey> {
  using Base = ValueMap<field, is, del, notifyKey>;

  static auto create(typename Base::Owner& owner, const typename Base::Value& element) {
    return Base::create(owner, Base::Entry::keyOf(element), element);
  }
  static void set(typename Base::Owner& owner, const typename Base::Value& element) {
    Base::set(owner, Base::Entry::keyOf(element), element);
  }

  static constexpr AttributeAccess access = [] {
    AttributeAccess made = Base::access;
    made.keyIn = [](const void* element) -> const void* {
      return &Base::Entry::keyOf(valueAt<typename Base::Value>(element));
    };
    return made;
  }();
};

}  // namespace Kiv::attribute
