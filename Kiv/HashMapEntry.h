#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"

namespace Kiv {

/// What a HashMap asks of its entries, apart from being counted: their key, and a place for the
/// link to the next one. Objects that have both, such as the children of an entity, are entries
/// themselves. For the others there are the classes below, each to be derived from by the class
/// that names the collection:
///     struct KivVlanToVniMap : ValueEntry<KivVlanToVniMap, VlanId, VniOrNone> {
///       using ValueEntry::ValueEntry;
///     };
template <class Entry, class Key>
concept HashMapEntry = requires(const Entry& entry, Entry& changed) {
  { entry.mapKey() } -> std::convertible_to<Key>;
  { changed.mapNext } -> std::same_as<Ptr<PtrInterface>&>;
};

class Entity;

/// What those get who may only read a map: a changed value would tell nobody. Children tell their
/// own observers.
template <class Entry>
using EntryToRead = std::conditional_t<std::is_base_of_v<Entity, Entry>, Entry, const Entry>;

/// An entry of a map from keys to values, or of a set, whose values are bool.
template <class Self, class Key, class Value>
struct ValueEntry : Tracked<Self, PtrInterface> {
  ValueEntry(Key itsKey, Value itsValue) : key(std::move(itsKey)), value(std::move(itsValue)) {}
  ValueEntry(const ValueEntry& other)
      : Tracked<Self, PtrInterface>(other), key(other.key), value(other.value) {}

  const Key& mapKey() const noexcept { return key; }

  const Key key;
  Value value;
  Ptr<PtrInterface> mapNext;
};

/// An entry whose value holds the key in one of its fields, which `keyField` reads.
template <class Self, class Value, auto keyField>
struct ElementEntry : Tracked<Self, PtrInterface> {
  explicit ElementEntry(Value itsValue) : value(std::move(itsValue)) {}
  ElementEntry(const ElementEntry& other)
      : Tracked<Self, PtrInterface>(other), value(other.value) {}

  static decltype(auto) keyOf(const Value& element) noexcept { return (element.*keyField)(); }
  decltype(auto) mapKey() const noexcept { return keyOf(value); }

  Value value;
  Ptr<PtrInterface> mapNext;
};

}  // namespace Kiv
