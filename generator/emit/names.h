#pragma once

#include <string>
#include <vector>

#include "generator/emit/text.h"
#include "generator/model.h"

// How the generated code calls things.
namespace schema {

/// The last part of a type's name.
std::string ownName(const Type& type);
/// The namespace, also of a type that is nested in a class.
std::string space(const Type& type);
/// The type as the code of `user` writes it.
std::string cppName(const Type& type, const Type& user);
/// A type as a parameter: small ones by value. An entity is a counted handle.
std::string parameter(const Type& type, const Type& user);
std::string raised(std::string name);
std::string lowered(std::string name);
/// A default or a constant as C++ has it.
std::string literal(const std::string& text, const Type& type, const Type& user);

/// The schema's comment as that of a declaration.
std::string comment(const std::string& text);

/// Parameters or arguments, with commas between them.
template <class Arguments, class Write>
std::string list(const Arguments& arguments, const Write& write) {
  std::string text;
  for (const auto& argument : arguments) {
    const std::string written = write(argument);
    if (!text.empty() && !written.empty()) text += ", ";
    text += written;
  }
  return text;
}
std::string parameters(const std::vector<Argument>& arguments, const Type& user);
/// What a type's constructor takes, as further arguments of a template.
std::string argumentTypes(const Type& type);

}  // namespace schema
