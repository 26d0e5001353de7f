/*
 * Turns types and attributes into lines of words with a single space between them. A released
 * attribute line is its record plus the default, so both kinds of output share record(), and type
 * lines are the same in both.
 */
#include "generator/records.h"

#include <cstdio>

namespace schema {

namespace {

std::string list(const std::vector<Argument>& arguments) {
  std::string text;
  for (const Argument& argument : arguments)
    text += (text.empty() ? " (" : ", ") + argument.name + ' ' + argument.type->name;
  return text.empty() ? text : text + ')';
}

std::string record(const Type& type, const Attribute& attribute) {
  // The identifier has to stay the third word, since the comparison with the released list cuts it
  // out by its place.
  std::string text = type.name + ' ' + attribute.name + ' ' + std::to_string(attribute.id) + ' ' +
                     hexadecimal(attribute.flags);
  if (attribute.type) text += ' ' + attribute.type->name;
  if (attribute.key) text += ' ' + attribute.key->name;
  if (!attribute.keyField.empty()) text += ' ' + attribute.keyField;
  return text + list(attribute.arguments);
}

}  // namespace

std::string hexadecimal(std::uint32_t word) {
  // `sizeof` counts the final null, so the eight digits that `%08x` pads to fit exactly.
  char text[sizeof "0x00000000"];
  std::snprintf(text, sizeof text, "0x%08x", static_cast<unsigned>(word));
  return text;
}

std::string releasedLine(const Type& type) {
  const std::string text = type.name + ' ' + hexadecimal(type.kindWord);
  return type.base ? text + ' ' + type.base->name + list(type.constructorArguments) : text;
}

// A constant doesn't travel, so it may change.
std::string releasedLine(const Type& type, const Attribute& attribute) {
  const bool hasDefault = attribute.isStored() && !attribute.value.empty();
  // The comparison with the released list splits a line at this " = " to tell a changed default
  // from other changes.
  return record(type, attribute) + (hasDefault ? " = " + attribute.value : "");
}

std::string records(const Schema& schema) {
  std::string text;
  for (const Unit& unit : schema.units) {
    for (const Type* type : unit.types) {
      text += releasedLine(*type) + '\n';
      for (const Attribute* attribute : type->allAttributes)
        text += record(*type, *attribute) + '\n';
    }
  }
  return text;
}

}  // namespace schema
