#pragma once

#include "generator/Errors.h"
#include "generator/model.h"

// The steps of `check`, in their order.
namespace schema {

/// Finds the type that each mention of one means.
void resolve(Schema& schema, Errors& errors);

/// Fills in what follows from what is written, as far as the types could be found.
void complete(Schema& schema);

/// The kind word of values that are only a number.
constexpr std::uint32_t kindOfNumbers = 0x0081ff00;

inline std::string quoted(const std::string& name) { return "'" + name + "'"; }

/// How messages describe a key that is a number.
inline const std::string keyOfNumber =
    "a value of its own, 'ordered bare', with one number and 'hash function() -> U32', like "
    "'Vxlan::VxlanCounterId'";

/// Whether the entity's constructor takes a name and nothing else.
inline bool isMadeFromName(const Type& type) {
  return type.key && type.key->name == "name" && type.constructorArguments.size() == 1;
}

/// Whether a default or constant of this type can be written like this.
bool isValueOf(const std::string& text, const Type& type);

void checkNames(const Type& type, Errors& errors);
void checkType(const Type& type, Errors& errors);
void checkAttribute(const Type& owner, const Attribute& attribute, Errors& errors);

}  // namespace schema
