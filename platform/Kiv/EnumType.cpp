/*
 * Converts between enumerators' numbers, names and value texts by looking them up in the type
 * record, whose attributes are the enumerators. The same code thus serves each enumeration, given
 * its record. Reflection enters through GenericIfEnum, which wraps a number in a Holder, and the
 * Holder writes its text with the same functions.
 */
#include "Kiv/EnumType.h"

#include <ostream>

#include "Kiv/GenericIfImpl.h"
#include "Kiv/text.h"

namespace Kiv {

namespace {

// A linear search in record order: if two enumerators share a number, the first gives the name.
const KivAttr* find(unsigned int value, const KivType& type) {
  for (const KivAttr& enumerator : type.allAttributes())
    if (static_cast<unsigned int>(enumerator.id) == value) return &enumerator;
  return nullptr;
}

}  // namespace

using Enum = EnumType<unsigned int>;

unsigned int Enum::instance(unsigned int value, const KivType& type) {
  if (!find(value, type))
    throwRangeException(
        format("%s: no enumerator has the number %s", String(type.name), Kiv::valueToStrep(value)));
  return value;
}

unsigned int Enum::instance(const String& name, const KivType& type) {
  if (const KivAttr* enumerator = type.attribute(name.view()))
    return static_cast<unsigned int>(enumerator->id);
  throwRangeException(format("%s: no enumerator is called \"%s\"", String(type.name), name));
}

// The bare name, unlike valueToStrep(), which quotes it. For a number without an enumerator, both
// give the same digits.
String Enum::stringValue(unsigned int value, const KivType& type) {
  const KivAttr* enumerator = find(value, type);
  return enumerator ? String(enumerator->name) : Kiv::valueToStrep(value);
}

std::ostream& Enum::operatorLessLess(std::ostream& out, unsigned int value, const KivType& type) {
  return out << stringValue(value, type);
}

String Enum::valueToStrep(unsigned int value, const KivType& type) {
  const KivAttr* enumerator = find(value, type);
  return enumerator ? Kiv::valueToStrep(String(enumerator->name)) : Kiv::valueToStrep(value);
}

unsigned int Enum::sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end,
                                   const KivType& type) {
  // Unquoted text is read as a number and not checked against the enumerators, so what
  // valueToStrep() writes for an unknown number can be read back.
  if (!cursor.viewTo(end).starts_with('\''))
    return Kiv::sequenceToValue(cursor, end, static_cast<unsigned int*>(nullptr));
  // Reads on a copy: if the name is unknown, instance() throws and the caller's cursor still
  // stands before the quote.
  String::IteratorConst behind = cursor;
  const String name = Kiv::sequenceToValue(behind, end, static_cast<String*>(nullptr));
  const unsigned int value = instance(name, type);
  cursor = behind;
  return value;
}

namespace GenericIfImpl {

namespace {

class Holder final : public GenericIf {
 public:
  Holder(const KivType& type, unsigned int value, bool isConst)
      : GenericIf(isConst), type_(type), value_(value) {}

  const KivType& type() const override { return type_; }
  void* voidPtrIs(const KivType* type) const override {
    // Types are compared by the address of their record. The pointer returned has lost its const,
    // but value_ is const and must not be written through it.
    if (type != &type_) throwTypeException(*type, this);
    return const_cast<unsigned int*>(&value_);
  }
  std::uint32_t hash() const override { return value_; }
  String strRep() const override { return Enum::valueToStrep(value_, type_); }

 private:
  const KivType& type_;
  const unsigned int value_;
};

}  // namespace

Ptr<GenericIf> GenericIfEnum<unsigned int>::FromVoidPointer(const KivType* type, const void* value,
                                                            bool isConst) {
  // Null stands for the number 0, whether or not the enumeration has such an enumerator.
  const unsigned int number = value ? *static_cast<const unsigned int*>(value) : 0;
  return Ptr<GenericIf>::adopt(new Holder(*type, number, isConst));
}

Ptr<GenericIf> GenericIfEnum<unsigned int>::FromStrRep(const KivType* type, const String& text,
                                                       bool isConst) {
  String::IteratorConst cursor = text.begin();
  const unsigned int number = Enum::sequenceToValue(cursor, text.end(), *type);
  // Receives the place where reading stopped, before a holder is made.
  strepToValueEnd(text, cursor);
  return FromVoidPointer(type, &number, isConst);
}

}  // namespace GenericIfImpl
}  // namespace Kiv
