#pragma once

#include <type_traits>

#include "Kiv/allocate.h"
#include "Kiv/attribute/notify.h"
#include "Kiv/text.h"

namespace Kiv::attribute {

/// What the owner does for each child that it takes in or lets go.
template <class Child, class... Arguments>
ValidPtr<Child> newChild(AttributeId id, const Arguments&... arguments) {
  ValidPtr<Child> child = allocate<Child>(Arguments(arguments)...);
  child->parentAttrIdIs(id);
  return child;
}

/// Does one step of a destructor: an observer that fails must not keep the others from the next
/// one.
template <class Step>
void doGuarded(const Step& step) noexcept try {
  step();
} catch (...) {
  traceException("deleteChildren");
}

/// A map of entities that the owner creates, holds and lets go. They are its entries themselves.
/// `further` reads the constructor arguments that a child has besides its key.
template <AttributeId id, auto field, auto is, auto del, auto notifyKey, auto... further>
struct ChildMap {
  using Owner = OwnerOf<field>;
  using Map = TypeOf<field>;
  using Child = typename Map::EntryType;
  using Key = typename Map::KeyType;
  template <auto reader>
  using ArgumentOf = std::decay_t<std::invoke_result_t<decltype(reader), const Child&>>;

  static Child* get(const Owner& owner, const Key& key) { return (owner.*field)[key]; }

  /// Creates a child whose key is absent, silently.
  template <class... Further>
  static ValidPtr<Child> create(Owner& owner, const Key& key, const Further&... arguments) {
    ValidPtr<Child> child = newChild<Child>(id, key, arguments...);
    (owner.*field).newMember(child);
    child->parentIs(Ptr<Entity>(&owner));
    return child;
  }

  /// The child with this key, created if it is absent. One that was created with other further
  /// arguments is in the way: that raises a name-in-use error.
  template <class... Further>
  static ValidPtr<Child> set(Owner& owner, const Key& key, const Further&... arguments) {
    if (Child* child = get(owner, key)) {
      const KivArgument* name = Child::_kivType.constructorArguments;
      (requireSame(*++name, (child->*further)(), arguments), ...);
      return child;
    }
    ValidPtr<Child> child = create(owner, key, arguments...);
    (owner.*notifyKey)(key);
    return child;
  }

  static Ptr<Child> remove(Owner& owner, const Key& key) {
    Ptr<Child> child = (owner.*field).deleteMember(key);
    if (!child) return nullptr;
    const Ptr<Owner> held(&owner);
    child->parentIs(nullptr);
    (owner.*notifyKey)(key);
    return child;
  }
  /// Removes what the iterator stands on.
  static Ptr<Child> remove(Owner& owner, const typename Map::Iterator& iterator) {
    return iterator ? (owner.*del)(iterator->mapKey()) : nullptr;
  }
  /// Removes each child, whatever the observers of another one do.
  static void removeAll(Owner& owner) noexcept {
    for (typename Map::Iterator child(&(owner.*field)); child; ++child)
      doGuarded([&] { (owner.*del)(child->mapKey()); });
  }

  static constexpr AttributeAccess access = [] {
    AttributeAccess made;
    made.key = &valueOps<Key>;
    made.collection = &collectionAccess<field>;
    made.get = [](const void* owner, const void* key) -> const void* {
      return static_cast<const Entity*>(get(ownerAt<Owner>(owner), valueAt<Key>(key)));
    };
    made.setChild = [](void* owner, const void* key,
                       [[maybe_unused]] const void* argument) -> Ptr<Entity> {
      return (ownerAt<Owner>(owner).*is)(valueAt<Key>(key),
                                         valueAt<ArgumentOf<further>>(argument)...);
    };
    made.del = [](void* owner, const void* key) {
      (ownerAt<Owner>(owner).*del)(valueAt<Key>(key));
    };
    ((made.further = &valueOps<ArgumentOf<further>>), ...);
    if constexpr (sizeof...(further) > 0)
      made.writeFurther = [](NboAttrLog::OutHandle out, const Entity* child) {
        (void)(out << ... << (static_cast<const Child*>(child)->*further)());
      };
    return made;
  }();

 private:
  template <class Argument>
  static void requireSame(const KivArgument& argument, const Argument& current,
                          const Argument& wanted) {
    if (current == wanted) return;
    throwNameInUseException(format(
        "Reinstantiating the entity with name %s where constructor parameter attribute _%s has a "
        "different value of %s than the current value of %s not allowed",
        valueToStrep(Name()), String(argument.name), valueToStrep(wanted), valueToStrep(current)));
  }
};

/// One entity that the owner creates, holds and lets go. Its key is a name.
template <AttributeId id, auto field, auto is, auto del, auto handler>
struct SingleChild {
  using Owner = OwnerOf<field>;
  using Child = std::remove_pointer_t<decltype((std::declval<Owner&>().*field).get())>;

  /// Makes the child that set() stores. It has no parent until then.
  static ValidPtr<Child> create(const Name& name) { return newChild<Child>(id, name); }

  /// The child of this name, created if there is none, in place of any other. That one is let go
  /// only once the new one exists.
  static ValidPtr<Child> set(Owner& owner, const Name& name) {
    if (owner.*field && (owner.*field)->name() == name) return (owner.*field).get();
    ValidPtr<Child> child = create(name);
    const Ptr<Owner> held(&owner);
    child->parentIs(held);
    if (const Ptr<Child> old = std::exchange(owner.*field, child)) old->parentIs(nullptr);
    notify<handler>(owner);
    return child;
  }

  static Ptr<Child> remove(Owner& owner) {
    Ptr<Child> child = std::exchange(owner.*field, nullptr);
    if (!child) return nullptr;
    const Ptr<Owner> held(&owner);
    child->parentIs(nullptr);
    notify<handler>(owner);
    return child;
  }
  static void removeAll(Owner& owner) noexcept {
    doGuarded([&] { (owner.*del)(); });
  }

  static constexpr AttributeAccess access = {
      .key = &valueOps<Name>,
      .get = [](const void* owner, const void*) -> const void* {
        return static_cast<const Entity*>((ownerAt<Owner>(owner).*field).get());
      },
      .setChild = [](void* owner, const void* name, const void*) -> Ptr<Entity> {
        return (ownerAt<Owner>(owner).*is)(valueAt<Name>(name));
      },
      .del = [](void* owner, const void*) { (ownerAt<Owner>(owner).*del)(); },
  };
};

/// Lets the children of each accessor go in turn.
template <class... Accessors, class Owner>
[[gnu::cold]] void deleteChildren(Owner& owner) noexcept {
  (Accessors::removeAll(owner), ...);
}

}  // namespace Kiv::attribute
