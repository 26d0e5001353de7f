#pragma once

#include <string>

#include "generator/emit/names.h"

namespace schema {

/// What an attribute adds to the class of its owner, each part without indentation.
struct AttributeCode {
  std::string members;  // in the order of their virtual slots, if they are virtual
  std::string setters;  // of what doesn't travel on the log: they come behind all other members
  std::string field;
  std::string accessors;  // the name by which the members reach the runtime
  std::string access;     // the entry in the class's table
  std::string handlers;   // of the observers
  std::string forwards;   // the same, for observers that don't know the type
};

AttributeCode emit(const Attribute& attribute, const Type& owner);

// In all patterns x is the attribute, X the same with a capital, T its owner, Type the type of its
// value or of the entity that it holds, and KeyType that of its key. Value and Key are how those
// two are passed.

AttributeCode valueMap(const Attribute& attribute, Holes holes);
AttributeCode elementMap(const Attribute& attribute, Holes holes);
AttributeCode orderedMap(const Attribute& attribute, Holes holes);
AttributeCode referenceMap(const Attribute& attribute, Holes holes);
AttributeCode childMap(const Attribute& attribute, Holes holes);
/// A set in a value has no observers.
AttributeCode setInValue(const Attribute& attribute, Holes holes);
AttributeCode table(const Attribute& attribute, Holes holes);

}  // namespace schema
