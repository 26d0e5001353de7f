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

std::string record(const Type& type) {
  std::string text = releasedLine(type);
  if (type.base) text += ' ' + type.base->name;
  return text + ' ' + std::to_string(type.allAttributes.size()) + list(type.constructorArguments);
}

std::string record(const Type& type, const Attribute& attribute) {
  std::string text = releasedLine(type, attribute);
  if (attribute.type) text += ' ' + attribute.type->name;
  if (attribute.key) text += ' ' + attribute.key->name;
  if (!attribute.keyField.empty()) text += ' ' + attribute.keyField;
  return text + list(attribute.arguments);
}

}  // namespace

std::string hexadecimal(std::uint32_t word) {
  char text[sizeof "0x00000000"];
  std::snprintf(text, sizeof text, "0x%08x", static_cast<unsigned>(word));
  return text;
}

std::string releasedLine(const Type& type) { return type.name + ' ' + hexadecimal(type.kindWord); }

std::string releasedLine(const Type& type, const Attribute& attribute) {
  return type.name + ' ' + attribute.name + ' ' + std::to_string(attribute.id) + ' ' +
         hexadecimal(attribute.flags);
}

std::string records(const Schema& schema) {
  std::string text;
  for (const Unit& unit : schema.units) {
    for (const Type* type : unit.types) {
      text += record(*type) + '\n';
      for (const Attribute* attribute : type->allAttributes)
        text += record(*type, *attribute) + '\n';
    }
  }
  return text;
}

}  // namespace schema
