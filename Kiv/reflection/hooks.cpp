#include "Kiv/reflection/hooks.h"

// One implementation for all types. What differs from attribute to attribute is in the type's
// table of accesses; an operation that an attribute doesn't have is missing there.
namespace Kiv::reflection {

using namespace GenericIfImpl;
using Op = GenericAttributeOp;

namespace {

/// What an attribute holds: an entity itself, but of a value a copy, which is const, since a change
/// of it would get lost.
Ptr<GenericIf> held(const KivAttr& attribute, const void* value, bool isConst) {
  return wrapAttrValue(attribute, value, isConst || !attribute.type->isEntity());
}

struct Asked {
  const AttributeAccess& access;
  void* object;
  bool isConst;
  const Op& op;

  Ptr<GenericIf> stored(const void* key) const {
    return held(*op.attribute, access.get(object, key), isConst);
  }
  void require(bool isSupported) const {
    if (!isSupported) throwOpNotSupportedException(op);
  }

  Ptr<GenericIf> get(const void* key) const {
    if (access.get) return stored(key);
    require(access.call && !(op.attribute->flags & KivAttr::function));
    const Ptr<GenericIf> computed = access.call(object, op, {});
    return held(*op.attribute, valueAddress(computed), isConst);
  }

  Ptr<GenericIf> set(const void* key, const void* value) const {
    if (!access.setChild) {
      require(access.set);
      access.set(object, key, value);
      return nullptr;
    }
    const GenericArguments arguments =
        unwrapMutatorArgs(op, *static_cast<const GenericArguments*>(value));
    const void* further = arguments.size() > 1 ? valueAddress(arguments[1]) : nullptr;
    const Ptr<Entity> child = access.setChild(object, valueAddress(arguments.front()), further);
    return held(*op.attribute, child.get(), isConst);
  }

  Ptr<GenericIf> del(const void* key) const {
    require(access.del);
    Ptr<GenericIf> removed = stored(key);
    access.del(object, key);
    return removed;
  }

  Ptr<GenericIf> call(const void* arguments) const {
    require(access.call && op.attribute->flags & KivAttr::function);
    return access.call(object, op, *static_cast<const GenericArguments*>(arguments));
  }

  bool contains(const void* key) const { return access.get(object, key); }
};

}  // namespace

Ptr<GenericIf> attributeOpOf(const KivClass& type, void* object, bool isConst, const Op& op,
                             void* key, void* value, bool* notMine) {
  if (!op.attribute) throwOpNotSupportedException(op);  // an entity isn't compared
  const AttributeAccess* access = type.accessOf(*op.attribute);
  if (!access) {
    *notMine = true;
    return nullptr;
  }
  const Asked asked{*access, object, isConst, op};
  if (op.code == Op::get) return asked.get(key);
  if (op.code == Op::set) return asked.set(key, value);
  if (op.code == Op::del) return asked.del(key);
  if (op.code == Op::call) return asked.call(value);
  asked.require(access->collection);
  if (op.code == Op::count) return wrapU32(access->collection->count(object));
  if (op.code == Op::generation) return wrapU32(access->collection->generation(object));
  asked.require(op.code == Op::contains);
  return wrapBool(asked.contains(key));
}

Ptr<GenericIf> constructWith(Make make, const KivType& type, const GenericArguments& given,
                             bool isConst) {
  const GenericArguments arguments = unwrapConstructorArgs(type, given);
  boost::container::small_vector<void*, 8> addresses;
  for (const Ptr<const GenericIf>& argument : arguments)
    addresses.push_back(valueAddress(argument));
  return make(type, addresses.data(), isConst);
}

namespace {

/// Where an iterator stands. It holds its entry, and finds the next one by that entry's key: so it
/// survives every change. At the end it has none, and answers the defaults of its types.
struct Position {
  const CollectionAccess& collection;
  const void* object;
  Ptr<PtrInterface> entry;

  const void* key() const { return entry ? collection.keyOf(entry.get()) : nullptr; }
  const void* value() const { return entry ? collection.valueOf(entry.get()) : nullptr; }
};

Ptr<PtrInterface> entryOf(const CollectionAccess& collection, PtrInterface* entry) {
  return collection.givesCopies ? Ptr<PtrInterface>::adopt(entry) : Ptr<PtrInterface>(entry);
}

Position* positionOf(const GenericIf::Iterator& iterator) {
  return static_cast<Position*>(iterator.position());
}

constexpr GenericIteratorVTable walk = {
    .iterObj =
        [](const GenericIf::Iterator& iterator) {
          return held(iterator.attribute(), positionOf(iterator)->value(), iterator.isConst());
        },
    .iterKey =
        [](const GenericIf::Iterator& iterator) {
          return wrapAttrIndex(iterator.attribute(), positionOf(iterator)->key(), true);
        },
    .iterNonnull =
        [](const GenericIf::Iterator& iterator) {
          return static_cast<bool>(positionOf(iterator)->entry);
        },
    .iterInc =
        [](GenericIf::Iterator& iterator) {
          Position& at = *positionOf(iterator);
          if (at.entry)
            at.entry = entryOf(at.collection, at.collection.behind(at.object, at.key()));
        },
    .iterDel = [](GenericIf::Iterator& iterator) noexcept { delete positionOf(iterator); },
};

}  // namespace

void* iteratorOf(const KivClass& type, void* object, const KivAttr& attribute, const void* key,
                 const GenericIteratorVTable** table) {
  const AttributeAccess* access = type.accessOf(attribute);
  if (!access || !access->collection) return nullptr;
  *table = &walk;
  const bool isAbsent = key && !access->get(object, key);
  const CollectionAccess& collection = *access->collection;
  PtrInterface* entry = isAbsent ? nullptr : collection.from(object, key);
  return new Position{collection, object, entryOf(collection, entry)};
}

}  // namespace Kiv::reflection
