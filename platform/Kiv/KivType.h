#pragma once

#include <cstddef>
#include <cstdint>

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
  static constexpr std::uintptr_t entity = 0x200000;
  static constexpr std::uintptr_t child = 0x1000000;
  static constexpr std::uintptr_t streamed = 0x80000000;

  const char* name;
  std::intptr_t id;              // an enumerator's number
  const KivType* owner;          // the type in whose table this stands, also if a base declares it
  const KivType* type;           // bool for a set, the entity's type for a child or reference
  const KivType* keyType;        // null unless it is a collection
  const char* keyField;          // where a collection's members hold their own key
  const KivArgument* arguments;  // of a child's constructor or of a function
  std::uintptr_t flags;
};

/// What the process knows of a type: a constant table, with the functions that reach the type's
/// objects for those who don't know it at compile time. What a type doesn't have is null.
struct KivType {
  const char* name;
  std::size_t size;
  const KivType* base;
  const KivAttr* attributes;
  std::size_t attributeCount;
  const KivArgument* constructorArguments;
  std::uintptr_t kind;

  ValidPtr<Entity> (*newEntityForDir)(const Name& name, const Ptr<Entity>& dir);
  ValidPtr<Entity> (*newEntityForAttrLog)(NboAttrLog::In* in, std::uint32_t bits,
                                          std::uint32_t word);
  Ptr<StreamAdapter> (*childAttrLogIs)(const KivType* type, const String& attribute, Entity* child,
                                       const Ptr<NboAttrLog::Out>& out);
  Ptr<GenericIf> (*fromPtrInterface)(const KivType* type, const void* object, bool flag);
  Ptr<GenericIf> (*genericIfFromCtorArgs)(const KivType* type, const GenericArguments& arguments,
                                          bool flag);
  Ptr<GenericIf> (*fromStrRep)(const KivType* type, const String& text, bool flag);
  Ptr<GenericIf> (*genericIfAttributeOp)(void* object, bool flag, const GenericAttributeOp& op,
                                         void* key, void* value, bool* notMine);
  void* (*genericIfIterator)(void* object, const KivAttr* attribute,
                             const GenericIteratorVTable** table);
  void* (*genericIfIteratorKey)(void* object, const KivAttr* attribute, const void* key,
                                const GenericIteratorVTable** table);
  Ptr<PtrInterface> (*genericIfNotifiee)(GenericNotifieeConst* target);
};

}  // namespace Kiv
