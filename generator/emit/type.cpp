/*
 * Gathers what a type's attributes contribute to its class, and names the runtime headers that
 * types and attributes need. addAttributes() runs over the attributes once, appends their pieces
 * to the holes that a class pattern names, and sets the members last, when their groups are
 * complete. The two runtimeHeaders() choose by category and by kind.
 */
#include "generator/emit/type.h"

#include "generator/emit/attribute.h"

namespace schema {

void addAttributes(const Type& type, Holes& holes) {
  // What can be overridden has its virtual slots in this order.
  const auto place = [](const Attribute& attribute) { return attribute.isVirtual ? 0 : 1; };
  // Index 0 collects the virtual members, index 1 the others; within each the schema's order
  // remains.
  std::string members[2], setters;
  // Naming a hole creates it with an empty text. phrase() asserts that a hole exists, also for a
  // type without attributes.
  for (const char* name : {"fields", "accessors", "access", "handlers"}) holes[name];
  for (const Attribute& attribute : type.attributes) {
    const AttributeCode code = emit(attribute, type);
    members[place(attribute)] += code.members + (code.members.empty() ? "" : "\n");
    setters += code.setters;
    holes["fields"] += code.field;
    holes["accessors"] += code.accessors;
    holes["access"] += code.access + ",\n";
    holes["handlers"] += code.handlers;
  }
  holes["members"] = members[0] + members[1] + setters;
}

std::set<std::string> runtimeHeaders(const Type& type) {
  if (type.category == Type::Category::enumeration) return {"Corvel/enumeration.h"};
  if (type.category == Type::Category::value) return {"Kiv/Value.h"};
  return {"Kiv/NamedEntity.h", "Kiv/NotifieeOf.h", "Kiv/attribute/notify.h"};
}

std::set<std::string> runtimeHeaders(const Attribute& attribute) {
  // Pointers and what stores nothing need no header, so they end in the default.
  switch (attribute.kind) {
    case Kind::scalar:
    case Kind::reference:
      return {"Kiv/attribute/Scalar.h"};
    case Kind::valueMap:
    case Kind::elementMap:
      return {"Kiv/HashMap.h", "Kiv/attribute/ValueMap.h"};
    case Kind::orderedMap:
      return {"Kiv/RbTreeMap.h", "Kiv/attribute/ValueMap.h"};
    case Kind::referenceMap:
      return {"Kiv/HashMap.h", "Kiv/attribute/ReferenceMap.h"};
    case Kind::childMap:
      return {"Kiv/HashMap.h", "Kiv/attribute/Child.h"};
    case Kind::singleChild:
      return {"Kiv/attribute/Child.h"};
    case Kind::table:
      return {"KivKlast/Table.h"};
    default:
      return {};
  }
}

}  // namespace schema
