#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"
#include "Kiv/String.h"

namespace Kiv {

class Entity;
class GenericIf;
struct GenericArguments;
struct GenericAttributeOp;
struct GenericIteratorVTable;
class GenericNotifieeConst;
class StreamAdapter;
namespace NboAttrLog {
class In;
class Out;
}  // namespace NboAttrLog

using AttributeId = std::int32_t;
struct KivType;

/// An argument of a constructor or function, with its type's name. A list ends with a null name.
struct KivArgument {
  const char* name;
  const char* type;
};

/// What the process knows of an attribute. All members are as wide as a pointer.
struct KivAttr {
  // Bits of `flags`.
  static constexpr std::uintptr_t collection = 0x10000;
  static constexpr std::uintptr_t function = 0x100000;
  static constexpr std::uintptr_t entity = 0x200000;
  static constexpr std::uintptr_t child = 0x1000000;
  static constexpr std::uintptr_t stored = 0x8000000;
  static constexpr std::uintptr_t streamed = 0x80000000;

  const char* name = nullptr;
  std::intptr_t id = 0;              // an enumerator's number
  const KivType* owner = nullptr;    // in whose table this stands, also if a base declares it
  const KivType* type = nullptr;     // bool for a set, the entity's type for a child or reference
  const KivType* keyType = nullptr;  // null unless it is a collection
  const char* keyField = nullptr;    // where a collection's members hold their own key
  const KivArgument* arguments = nullptr;  // of a child's constructor or of a function
  std::uintptr_t flags = 0;
};

/// What the process knows of a type: a constant table, with the functions that reach the type's
/// objects for those who don't know it at compile time. What a type doesn't have is null.
struct KivType {
  // The upper half of `kind` says what the type is.
  static constexpr std::uintptr_t valueKind = 0x0081ffff;
  static constexpr std::uintptr_t entityKind = 0x0082ffff;

  const char* name = nullptr;
  std::size_t size = 0;
  const KivType* base = nullptr;
  const KivAttr* attributes = nullptr;
  std::size_t attributeCount = 0;
  const KivArgument* constructorArguments = nullptr;
  std::uintptr_t kind = 0;

  ValidPtr<Entity> (*newEntityForDir)(const Name& name, const Ptr<Entity>& dir) = nullptr;
  ValidPtr<Entity> (*newEntityForAttrLog)(NboAttrLog::In* in, std::uint32_t bits,
                                          std::uint32_t word) = nullptr;
  Ptr<StreamAdapter> (*childAttrLogIs)(const KivType* type, const String& attribute, Entity* child,
                                       const Ptr<NboAttrLog::Out>& out) = nullptr;
  Ptr<GenericIf> (*FromPtrInterface)(const KivType* type, const void* object,
                                     bool isConst) = nullptr;
  Ptr<GenericIf> (*genericIfFromCtorArgs)(const KivType* type, const GenericArguments& arguments,
                                          bool isConst) = nullptr;
  Ptr<GenericIf> (*FromStrRep)(const KivType* type, const String& text, bool isConst) = nullptr;
  Ptr<GenericIf> (*genericIfAttributeOp)(void* object, bool isConst, const GenericAttributeOp& op,
                                         void* key, void* value, bool* notMine) = nullptr;
  void* (*genericIfIterator)(void* object, const KivAttr* attribute,
                             const GenericIteratorVTable** table) = nullptr;
  void* (*genericIfIteratorKey)(void* object, const KivAttr* attribute, const void* key,
                                const GenericIteratorVTable** table) = nullptr;
  Ptr<PtrInterface> (*genericIfNotifiee)(GenericNotifieeConst* target) = nullptr;

  bool isEntity() const noexcept { return kind >> 16 == entityKind >> 16; }
  /// Those of its bases too, which come first. An enumeration's are its enumerators.
  std::span<const KivAttr> allAttributes() const noexcept { return {attributes, attributeCount}; }
  /// Without those of its bases.
  std::span<const KivAttr> ownAttributes() const noexcept {
    return allAttributes().subspan(base ? base->attributeCount : 0);
  }
  /// Null if none has this name.
  const KivAttr* attribute(std::string_view attributeName) const noexcept;
  /// Whether it is this type or derives from it.
  bool is(const KivType& other) const noexcept {
    return this == &other || (base && base->is(other));
  }
  /// A handle for reflection to a copy of the value at this address, or to an Entity.
  Ptr<GenericIf> genericIf(const void* value, bool isConst) const;
};

/// Makes a type known by its name, as each library does while it loads. No other thread may ask for
/// types meanwhile.
void typeNodeIs(const KivType* type);
/// Null for an unknown name.
const KivType* typeNode(std::string_view name);
/// In the order in which they became known.
std::span<const KivType* const> typeNodes();

}  // namespace Kiv
