/*
 * Wraps a plain value of type T for reflection. A wrapper is made from an address or from a text,
 * and holds its own copy. Questions about the whole value are answered by T's operators, and what
 * T can't do is found out at compile time but raised as an error only when asked for.
 */
#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

#include "Kiv/GenericIfImpl.h"
#include "Kiv/text.h"

namespace Kiv::GenericIfImpl {

/// Holds a value of type T. Its static functions are for T's record.
template <class T>
class GenericIfValue final : public GenericIf {
 public:
  GenericIfValue(const KivType& type, T value, bool isConst)
      : GenericIf(isConst), type_(type), value_(std::move(value)) {}

  static Ptr<GenericIf> FromVoidPointer(const KivType* type, const void* value, bool isConst) {
    // No address means the default value, T().
    return wrapped(*type, value ? *static_cast<const T*>(value) : T(), isConst);
  }
  static Ptr<GenericIf> FromStrRep(const KivType* type, const String& text, bool isConst) {
    String::IteratorConst cursor = text.begin();
    // The null pointer carries only the type, to choose the overload. The cursor moves past what
    // was read, and the next call gets it for the end of the text.
    T value = sequenceToValue(cursor, text.end(), static_cast<T*>(nullptr));
    strepToValueEnd(text, cursor);
    return wrapped(*type, std::move(value), isConst);
  }
  /// Answers what is asked of the value as a whole. An attribute is not its business.
  static Ptr<GenericIf> attributeOp(void* object, bool, const GenericAttributeOp& op, void*,
                                    void* other, bool* notMine) {
    // Declining makes askLevels() try the base level, or raise its error if there is none.
    if (op.attribute) {
      *notMine = true;
      return nullptr;
    }
    const T& value = *static_cast<const T*>(object);
    if (op.code == GenericAttributeOp::isDefault) return wrapBool(value == T());
    if (op.code == GenericAttributeOp::equals)
      return wrapBool(value == *static_cast<const T*>(other));
    // The test is at compile time because the comparison wouldn't compile for a T without an
    // order. Such a T gets the error below, like any code not handled here.
    if constexpr (requires { value < value; })
      if (op.code == GenericAttributeOp::lessThan)
        return wrapBool(value < *static_cast<const T*>(other));
    throwOpNotSupportedException(op);
  }

  const KivType& type() const override { return type_; }
  void* voidPtrIs(const KivType* asked) const override {
    // Only the exact record counts, unlike for entities, where a base will do.
    if (asked != &type_) throwTypeException(*asked, this);
    return const_cast<T*>(&value_);
  }
  // A hash of T's own comes first. A wider integer keeps its low 32 bits: 4294967301 gives 5.
  std::uint32_t hash() const override {
    if constexpr (requires { value_.hash(); })
      return value_.hash();
    else if constexpr (std::is_integral_v<T>)
      return static_cast<std::uint32_t>(value_);
    else
      throwUnhashableException(type_);
  }
  String strRep() const override { return valueToStrep(value_); }

 private:
  static Ptr<GenericIf> wrapped(const KivType& type, T value, bool isConst) {
    return Ptr<GenericIf>::adopt(new GenericIfValue(type, std::move(value), isConst));
  }

  const KivType& type_;
  T value_;
};

}  // namespace Kiv::GenericIfImpl
