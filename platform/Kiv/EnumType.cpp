#include "Kiv/EnumType.h"

#include <ostream>
#include <span>

#include "Kiv/text.h"

namespace Kiv {

namespace {

std::span<const KivAttr> enumerators(const KivType& type) {
  return {type.attributes, type.attributeCount};
}

const KivAttr* find(unsigned int value, const KivType& type) {
  for (const KivAttr& enumerator : enumerators(type))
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

unsigned int Enum::instance(const char* name, const KivType& type) {
  for (const KivAttr& enumerator : enumerators(type))
    if (std::string_view(enumerator.name) == name) return static_cast<unsigned int>(enumerator.id);
  throwRangeException(
      format("%s: no enumerator is called \"%s\"", String(type.name), String(name)));
}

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
  if (!cursor.viewTo(end).starts_with('\''))
    return Kiv::sequenceToValue(cursor, end, static_cast<unsigned int*>(nullptr));
  String::IteratorConst behind = cursor;
  const String name = Kiv::sequenceToValue(behind, end, static_cast<String*>(nullptr));
  const unsigned int value = instance(name.characters(), type);
  cursor = behind;
  return value;
}

}  // namespace Kiv
