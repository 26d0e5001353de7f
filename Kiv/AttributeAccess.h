#pragma once

#include <cstdint>

#include "Kiv/ValueOps.h"

namespace Kiv {

/// How to walk a collection whose class isn't known. Its entries are counted objects; for children
/// they are the entities themselves.
struct CollectionAccess {
  bool givesCopies;  // from() and behind() make entries, whose one count is the caller's
  /// Whether one key comes before another. Null for a hashed collection.
  bool (*isBefore)(const void* key, const void* other) = nullptr;
  std::uint32_t (*count)(const void* owner);
  std::uint32_t (*generation)(const void* owner);
  /// The entry with this key or, without one, that which follows its place. For null the first one.
  PtrInterface* (*from)(const void* owner, const void* key);
  /// The entry that follows the place of this key.
  PtrInterface* (*behind)(const void* owner, const void* key);
  const void* (*keyOf)(const PtrInterface* entry);
  const void* (*valueOf)(const PtrInterface* entry);
};

/// How the attribute log and reflection reach an attribute of an object whose class they don't
/// know. A class has one for each of its own attributes, in the order of its type record. `owner`
/// is the address of the object; keys and values are passed by their address, entities as an
/// Entity*. Changes go through the class's members of the attribute's name, which a user may have
/// overridden.
struct AttributeAccess {
  const ValueOps* key = nullptr;    // of a collection; of a single child its name
  const ValueOps* value = nullptr;  // null for an entity
  /// What a child's constructor takes besides the key.
  const ValueOps* further = nullptr;
  const CollectionAccess* collection = nullptr;
  /// The key that a value holds itself. Null for other values.
  const void* (*keyIn)(const void* value) = nullptr;

  /// The value, or null if it is absent.
  const void* (*get)(const void* owner, const void* key) = nullptr;
  void (*set)(void* owner, const void* key, const void* value) = nullptr;
  /// Of a child, in place of set(): creates it if it is absent, and returns it.
  Ptr<Entity> (*setChild)(void* owner, const void* key, const void* further) = nullptr;
  void (*del)(void* owner, const void* key) = nullptr;
  void (*writeFurther)(NboAttrLog::OutHandle out, const Entity* child) = nullptr;
  /// Computes what isn't stored: a constant, a derived attribute, or a function's result.
  Ptr<GenericIf> (*call)(void* owner, const GenericAttributeOp& op,
                         const GenericArguments& arguments) = nullptr;
};

/// The record of a type with attributes. The hand-written runtime reaches all objects through it.
struct KivClass : KivType {
  const AttributeAccess* access;  // of the type's own attributes

  /// Null if another level of inheritance declares the attribute.
  const AttributeAccess* accessOf(const KivAttr& attribute) const noexcept {
    const std::span<const KivAttr> own = ownAttributes();
    for (std::size_t i = 0; i < own.size(); ++i)
      if (own[i].id == attribute.id) return &access[i];
    return nullptr;
  }
};

}  // namespace Kiv
