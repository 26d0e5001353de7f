#pragma once

#include "Kiv/AttributeAccess.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMapEntry.h"

// The accessors of an entity's attributes, one file per kind of attribute. The generated classes
// hand over to them, and name the members of the entity through which everyone reaches the
// attribute: a class may let its users override them. All follow three rules:
// - The change is stored, then the observers are told, then the accessor returns. If an observer
//   raises an exception, the change stays.
// - A value that equals the stored one changes nothing and is told to nobody.
// - Observers may remove the entry that they hear of, and let its owner end. An accessor holds what
//   it goes on with after others were called.
namespace Kiv::attribute {

template <class Member>
struct MemberOf;
template <class Class, class Type>
struct MemberOf<Type Class::*> {
  using Owner = Class;
  using Member = Type;
};
template <auto field>
using OwnerOf = typename MemberOf<decltype(field)>::Owner;
template <auto field>
using TypeOf = std::remove_const_t<typename MemberOf<decltype(field)>::Member>;

/// Of a collection's handlers of one name, the one that is called with a key.
template <class Notifiee, class Key>
constexpr auto keyed(void (Notifiee::*handler)(Key)) {
  return handler;
}

/// Of a collection's deleters of one name, the one that is called with a key, not an iterator.
template <class Key, class Owner, class Result>
constexpr auto byKey(Result (Owner::*del)(Key)) {
  return del;
}

/// Of the readers of one name, the const one.
template <class Owner, class Result>
constexpr auto reader(Result (Owner::*function)() const) {
  return function;
}

/// Calls a handler of all notifiees that have it: those that know only a base of the owner don't.
template <auto handler, class... Key>
void notify(const Entity& owner, const Key&... key) {
  const NotifieeList& notifiees = *owner.Entity::notifieeList();
  if (notifiees.empty()) return;
  notifiees.doVisit(
      [](PtrInterface::NotifieeConst* member, [[maybe_unused]] const void* itsKey) {
        using Notifiee = OwnerOf<handler>;
        if constexpr (Notifiee::itsLevel > Entity::NotifieeConst::itsLevel + 1)
          if (static_cast<Entity::NotifieeConst*>(member)->level() < Notifiee::itsLevel) return;
        (static_cast<Notifiee*>(member)->*handler)(*static_cast<const Key*>(itsKey)...);
      },
      static_cast<const void*>(&key)...);
}

/// Calls `remove` with an iterator on each entry of the owner's map.
template <class Owner, class Map, class Remove>
void removeAll(const Owner& owner, const Map& map, const Remove& remove) {
  using Held = std::conditional_t<std::is_base_of_v<Entity, Owner>, Ptr<const Owner>, const Owner*>;
  [[maybe_unused]] const Held held = &owner;
  for (typename Map::Iterator entry(&map); entry; ++entry) remove(entry);
}

/// An object whose address the attribute log or reflection has.
template <class Owner>
Owner& ownerAt(void* owner) {
  if constexpr (std::is_base_of_v<Entity, Owner>)
    return *static_cast<Owner*>(static_cast<Entity*>(owner));
  else
    return *static_cast<Owner*>(owner);
}
template <class Owner>
const Owner& ownerAt(const void* owner) {
  return ownerAt<Owner>(const_cast<void*>(owner));
}

/// Passes a value by its address, and a handle as the Entity* that it holds.
template <class T>
const void* addressOf(const T& value) {
  return &value;
}
template <class Class>
const void* addressOf(const Ptr<Class>& entity) {
  return static_cast<const Entity*>(entity.get());
}
template <class T>
struct ValueAt {
  static const T& get(const void* value) { return *static_cast<const T*>(value); }
};
template <class Class>
struct ValueAt<Ptr<Class>> {
  static Ptr<Class> get(const void* entity) {
    return static_cast<Class*>(static_cast<Entity*>(const_cast<void*>(entity)));
  }
};
template <class T>
decltype(auto) valueAt(const void* value) {
  return ValueAt<T>::get(value);
}

template <class T>
constexpr bool isHandle = false;
template <class Class>
constexpr bool isHandle<Ptr<Class>> = true;

/// Null for a handle: how an entity is sent only the attribute log knows.
template <class T>
constexpr const ValueOps* opsOf = &valueOps<T>;
template <class Class>
constexpr const ValueOps* opsOf<Ptr<Class>> = nullptr;

template <auto field>
constexpr CollectionAccess collectionAccess = [] {
  using Owner = OwnerOf<field>;
  using Map = TypeOf<field>;
  using Entry = typename Map::EntryType;
  using Key = typename Map::KeyType;
  CollectionAccess access{};
  if constexpr (!HashMapEntry<Entry, Key>)
    access.isBefore = [](const void* key, const void* other) {
      return valueAt<Key>(key) < valueAt<Key>(other);
    };
  access.count = [](const void* owner) { return (ownerAt<Owner>(owner).*field).count(); };
  access.generation = [](const void* owner) { return (ownerAt<Owner>(owner).*field).generation(); };
  access.from = [](const void* owner, const void* key) -> PtrInterface* {
    return fromKey(ownerAt<Owner>(owner).*field, static_cast<const Key*>(key));
  };
  access.behind = [](const void* owner, const void* key) -> PtrInterface* {
    return behindKey(ownerAt<Owner>(owner).*field, valueAt<Key>(key));
  };
  access.keyOf = [](const PtrInterface* entry) -> const void* {
    return &static_cast<const Entry*>(entry)->mapKey();
  };
  access.valueOf = [](const PtrInterface* entry) -> const void* {
    if constexpr (std::is_base_of_v<Entity, Entry>)
      return static_cast<const Entity*>(entry);
    else
      return addressOf(static_cast<const Entry*>(entry)->value);
  };
  return access;
}();

}  // namespace Kiv::attribute
