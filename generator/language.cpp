/*
 * Sets up a schema with the types that exist before a file is parsed: numbers, two texts and the
 * root entity. The constructor builds them through small makers, keeps them in the deque and marks
 * them as imported, so that nothing is generated for them. The root's attributes mention their
 * types only by written name here, still without a pointer.
 */
#include "generator/model.h"

// The types that every schema knows without an import.
namespace schema {

namespace {

struct Known {
  const char* name;
  const char* cppName;
  Literal literal;
  std::uint64_t greatest;
  bool isPassedByValue;
};

// Literal::none makes isValueOf() refuse every text, so double takes no written value. The bounds
// count for Literal::number alone.
constexpr Known numbers[] = {
    {"bool", "bool", Literal::boolean, 1, true},
    {"U8", "std::uint8_t", Literal::number, UINT8_MAX, true},
    {"U16", "std::uint16_t", Literal::number, UINT16_MAX, true},
    {"U32", "std::uint32_t", Literal::number, UINT32_MAX, true},
    {"U64", "std::uint64_t", Literal::number, UINT64_MAX, false},
    {"double", "double", Literal::none, 0, false},
};

Type number(const Known& known) {
  Type type;
  type.category = Type::Category::builtin;
  type.name = known.name;
  type.cppName = known.cppName;
  type.literal = known.literal;
  type.greatest = known.greatest;
  type.isPassedByValue = known.isPassedByValue;
  type.isOrdered = true;
  return type;
}

Type text(const char* name) {
  Type type;
  type.name = type.cppName = name;
  type.header = "Kiv/String.h";
  type.isPassedByValue = type.isOrdered = type.canBeKey = true;
  return type;
}

/// The root of all entities, with the attributes that each of them has. They come first in every
/// record, in this order, which isn't that of their numbers.
Type entity() {
  const auto attribute = [](const char* name, int id, Kind kind, const char* type) {
    Attribute made;
    made.name = name;
    made.id = id;
    made.kind = kind;
    made.type.written = type;
    return made;
  };
  Type type;
  type.category = Type::Category::entity;
  type.name = type.cppName = "Kiv::Entity";
  type.header = "Kiv/Entity.h";
  type.isBase = true;
  type.level = 1;
  type.attributes = {
      attribute("name", 130, Kind::scalar, "Kiv::Name"),
      attribute("fullName", 141, Kind::derived, "Kiv::Name"),
      attribute("parent", 138, Kind::pointer, "Kiv::Entity"),
      attribute("parentAttrName", 139, Kind::derived, "Kiv::String"),
      attribute("entity", 143, Kind::derived, "Kiv::Entity"),
  };
  // These two go by position: 2 is parent, 4 is entity. The indices must follow if the list above
  // changes.
  type.attributes[2].isSettable = true;
  type.attributes[4].key.written = "Kiv::String";
  return type;
}

}  // namespace

Schema::Schema() {
  for (const Known& known : numbers) types.push_back(number(known));
  types.push_back(text("Kiv::String"));
  types.push_back(text("Kiv::Name"));
  types.push_back(entity());
  // The pointers are taken from the type in the deque, whose elements keep their address when
  // others are added at its end.
  for (const Attribute& attribute : types.back().attributes)
    types.back().allAttributes.push_back(&attribute);
  for (Type& type : types) type.isImported = true;
}

// The first match wins, so the types from the constructor hide later ones of the same name. The
// result is null if there is none.
const Type* Schema::find(std::string_view name) const {
  for (const Type& type : types)
    if (type.name == name) return &type;
  return nullptr;
}

}  // namespace schema
