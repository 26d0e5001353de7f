#pragma once

#include <type_traits>
#include <utility>

#include "Kiv/Builtin.h"
#include "Kiv/GenericNotifiee.h"
#include "Kiv/allocate.h"
#include "Kiv/attribute/notify.h"

// What a type's record points to, so that reflection reaches the type's objects. The generator's
// emit/record.cpp says which types have which of these.
namespace Kiv::reflection {

template <class T>
ValidPtr<Entity> newEntityForDir(const Name& name, const Ptr<Entity>&) {
  return ValidPtr<Entity>(allocate<T>(Name(name)));
}

/// Gets the address of each argument, in its parameter's type.
using Make = Ptr<GenericIf> (*)(const KivType& type, void* const* arguments, bool isConst);
Ptr<GenericIf> constructWith(Make make, const KivType& type, const GenericArguments& given,
                             bool isConst);
template <class T, class... Parameters>
Ptr<GenericIf> construct(const KivType* type, const GenericArguments& given, bool isConst) {
  const auto make = [](const KivType& itsType, void* const* arguments, bool itIsConst) {
    return [&]<std::size_t... i>(std::index_sequence<i...>) {
      if constexpr (std::is_base_of_v<Entity, T>) {
        const Ptr<Entity> entity =
            allocate<T>(Parameters(attribute::valueAt<Parameters>(arguments[i]))...);
        return itsType.genericIf(entity.get(), itIsConst);
      } else {
        const T value(attribute::valueAt<Parameters>(arguments[i])...);
        return itsType.genericIf(&value, itIsConst);
      }
    }
    (std::index_sequence_for<Parameters...>());
  };
  return constructWith(make, *type, given, isConst);
}

template <class T>
Ptr<PtrInterface> notifiee(GenericNotifieeConst* target) {
  return allocate<typename T::GenericNotifiee_>(target);
}

Ptr<GenericIf> attributeOpOf(const KivClass& type, void* object, bool isConst,
                             const GenericAttributeOp& op, void* key, void* value, bool* notMine);
template <class T>
Ptr<GenericIf> attributeOp(void* object, bool isConst, const GenericAttributeOp& op, void* key,
                           void* value, bool* notMine) {
  if constexpr (!std::is_base_of_v<Entity, T>)
    if (!op.attribute)
      return GenericIfImpl::GenericIfValue<T>::attributeOp(object, isConst, op, key, value,
                                                           notMine);
  return attributeOpOf(T::_kivType, object, isConst, op, key, value, notMine);
}

/// At the first entry; with a key at its entry, or else at the end.
void* iteratorOf(const KivClass& type, void* object, const KivAttr& attribute, const void* key,
                 const GenericIteratorVTable** table);
template <class T>
void* iterator(void* object, const KivAttr* attribute, const GenericIteratorVTable** table) {
  return iteratorOf(T::_kivType, object, *attribute, nullptr, table);
}
template <class T>
void* iteratorKey(void* object, const KivAttr* attribute, const void* key,
                  const GenericIteratorVTable** table) {
  return iteratorOf(T::_kivType, object, *attribute, key, table);
}

}  // namespace Kiv::reflection
