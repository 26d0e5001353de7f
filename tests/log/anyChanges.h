#pragma once

#include <vector>

#include "anyValues.h"

namespace Test {

using Kiv::GenericArguments;
using Kiv::KivAttr;
using Kiv::KivType;

/// The attributes that travel, except references. With flags only those that have them.
inline std::vector<const KivAttr*> attributesOf(const KivType& type, std::uintptr_t flags = 0) {
  flags |= KivAttr::streamed;
  std::vector<const KivAttr*> found;
  for (const KivAttr& each : type.allAttributes()) {
    const bool isReference = each.flags & KivAttr::entity && !(each.flags & KivAttr::child);
    if ((each.flags & flags) == flags && !isReference) found.push_back(&each);
  }
  return found;
}

/// Gives an attribute a value, or adds an entry.
struct Change {
  const KivAttr& attribute;
  GenericArguments arguments;
  GenericArguments key;  // none for a single value
};

/// Changes objects of any type.
class AnyChanges {
 public:
  /// So many keys come and go in a collection. Texts are shorter than `textEnd`.
  AnyChanges(std::mt19937& random, unsigned keys, unsigned textEnd = 300)
      : random_(random), any_(random, keys), textEnd_(textEnd) {}

  unsigned below(std::size_t limit) { return static_cast<unsigned>(random_() % limit); }
  Value create(const KivType& type) { return createGenericIf(type.name, any_.arguments(type)); }

  /// For any of the attributes.
  Change of(const std::vector<const KivAttr*>& attributes) {
    const KivAttr& attribute = *attributes[below(attributes.size())];
    const bool isChild = attribute.flags & KivAttr::child;
    Change change{attribute, {}, {}};
    change.arguments = isChild ? any_.arguments(*attribute.type) : GenericArguments{any(attribute)};
    if (!attribute.keyType) return change;
    if (!attribute.keyField)
      change.arguments.insert(change.arguments.begin(), any_(*attribute.keyType));
    const Value& first = change.arguments.front();
    change.key = {attribute.keyField && !isChild ? Value(first->get(attribute.keyField)) : first};
    return change;
  }
  /// A child is a new one, in which something is changed too.
  void make(const Value& object, const Change& change) {
    const bool isChild = change.attribute.flags & KivAttr::child;
    if (isChild) object->del(change.attribute.name, change.key);
    const Value child = object->set(change.attribute.name, change.arguments);
    if (!isChild) return;
    if (const auto its = attributesOf(*change.attribute.type); !its.empty()) make(child, of(its));
  }

 private:
  Value any(const KivAttr& attribute) {
    if (attribute.keyType && attribute.type == &Kiv::kivTypeOf<bool>()) return Kiv::genericIf(true);
    const bool isLong = attribute.type == &Kiv::kivTypeOf<Kiv::String>() && below(8) == 0;
    return isLong ? any_.longText(textEnd_) : any_(*attribute.type);
  }

  std::mt19937& random_;
  AnyValues any_;
  const unsigned textEnd_;
};

}  // namespace Test
