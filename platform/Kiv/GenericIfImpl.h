#pragma once

#include <span>

#include "Kiv/Entity.h"
#include "Kiv/GenericIf.h"

// What the type records' functions for reflection have in common.
namespace Kiv::GenericIfImpl {

/// A copy of the attribute's value or, without one, its type's default. An entity is passed as an
/// Entity*; the absence of one is a null handle.
Ptr<GenericIf> wrapAttrValue(const KivAttr& attribute, const void* value, bool isConst);
/// The same for the key of a collection.
Ptr<GenericIf> wrapAttrIndex(const KivAttr& attribute, const void* key, bool isConst);

Ptr<GenericIf> wrapBool(bool value);
Ptr<GenericIf> wrapU32(std::uint32_t value);

/// What is expected in the place of an argument.
struct Parameter {
  const char* name;
  const KivType* type;
};
/// The arguments of an operation. Each has the expected type then, and valueAddress() finds it.
GenericArguments unwrapArguments(const GenericAttributeOp& op, std::span<const Parameter> expected,
                                 const GenericArguments& given);
/// Those of a type's constructor.
GenericArguments unwrapConstructorArgs(const KivType& type, const GenericArguments& given);
/// Those from which a child is created.
GenericArguments unwrapMutatorArgs(const GenericAttributeOp& op, const GenericArguments& given);
/// Asks the type and, where the attribute isn't of its own level, its bases.
Ptr<GenericIf> askLevels(const KivType& type, void* object, bool isConst,
                         const GenericAttributeOp& op, void* key, void* value);
/// Null for an absent entity.
inline void* valueAddress(const Ptr<const GenericIf>& value) {
  return value ? value->voidPtrIs(&value->type()) : nullptr;
}

[[noreturn]] void throwOpNotSupportedException(const GenericAttributeOp& op);
[[noreturn]] void throwConstException(const GenericAttributeOp& op);
/// `found` is where a value of type `expected` should be.
[[noreturn]] void throwTypeException(const KivType& expected, const GenericIf* found);
[[noreturn]] void throwUnhashableException(const KivType& type);

/// Holds an entity. Its static functions are for the records of all entities.
class GenericIfPtrInterface final : public GenericIf {
 public:
  GenericIfPtrInterface(Entity* entity, bool isConst) : GenericIf(isConst), entity_(entity) {}

  static Ptr<GenericIf> FromPtrInterface(const KivType* type, const void* entity, bool isConst);
  /// Refuses: an entity can't be made from its text.
  static Ptr<GenericIf> FromStrRep(const KivType* type, const String& text, bool isConst);

  const KivType& type() const override;
  void* voidPtrIs(const KivType* type) const override;
  std::uint32_t hash() const override { throwUnhashableException(type()); }
  String strRep() const override;

 private:
  const Ptr<Entity> entity_;
};

}  // namespace Kiv::GenericIfImpl
