/*
 * Works out what the schemas leave unsaid about types and attributes, such as numbers, keys,
 * constructor arguments, header paths and flag words. complete() makes two passes. The first takes
 * the types in their order and builds each on its base, which must stand before it. The second
 * copies into the attributes what they need from the types that they mention, which may stand
 * further down, and derives the flag words from that. Constructor arguments are appended, so a
 * second run would double them.
 */
#include <algorithm>
#include <iterator>

#include "generator/steps.h"

namespace schema {

namespace {

// The first attribute of an entity at level 2 gets 2 * 128 + 2 = 258, at level 3 it gets 386. So
// level 2 has room for 128 attributes, 258 to 385; one more would take the first number of level
// 3.
constexpr int numbersPerLevel = 128;
constexpr int firstOfLevel = 2;
constexpr int ownLevel = 2;  // of the entities that derive from Kiv::Entity itself

/// What may be set, and what the constructor must be given, where no word says it.
void completeWords(const Type& type, Attribute& attribute) {
  if (type.category == Type::Category::value && attribute.kind == Kind::scalar)
    attribute.isArgument |= !attribute.isSettable;
  else if (attribute.isStored() && attribute.kind != Kind::pointer && !attribute.isArgument)
    attribute.isSettable = true;
}

bool travels(const Type& type, const Attribute& attribute) {
  return type.category == Type::Category::entity && attribute.isStored() && attribute.isSettable &&
         attribute.kind != Kind::pointer && attribute.kind != Kind::table;
}

void completeNumbers(Type& type) {
  const bool isEnumeration = type.category == Type::Category::enumeration;
  int id = isEnumeration ? 0 : type.level * numbersPerLevel + firstOfLevel;
  for (Attribute& attribute : type.attributes) {
    // Numbers follow the order in the schema: an attribute put in the middle moves all those
    // behind it.
    attribute.id = id++;
    if (isEnumeration) continue;
    // Goes before travels(), which reads isSettable.
    completeWords(type, attribute);
    attribute.isStreamed = travels(type, attribute);
  }
}

/// The base's arguments without those that the type leaves empty, then the type's own.
void completeConstructor(Type& type, const Attribute& name) {
  // The inherited key holds until the type marks one of its own. If the base takes (name, vlan)
  // and nullArguments holds vlan, just name is passed on.
  if (type.base) {
    type.key = type.base->key;
    std::ranges::remove_copy_if(type.base->constructorArguments,
                                std::back_inserter(type.constructorArguments),
                                [&](const Argument& argument) {
                                  return std::ranges::count(type.nullArguments, argument.name) > 0;
                                });
  }
  for (const Attribute& attribute : type.attributes)
    if (attribute.isKey) type.key = &attribute;
  // An entity that has neither inherited nor marked a key gets the root's name as its key. It is
  // pushed here, before the loop below, so that it stands in front of the type's own arguments.
  if (type.category == Type::Category::entity && !type.isKeyless && !type.key) {
    type.key = &name;
    type.constructorArguments.push_back({name.name, name.type});
  }
  for (const Attribute& attribute : type.attributes)
    if (attribute.isArgument) type.constructorArguments.push_back({attribute.name, attribute.type});
}

/// Every class has a header of its name; what is nested in it stands there, too.
std::string header(const Type& type) {
  // A nested type takes the header of the outermost one. There, 'A::B' gives 'A/B.h'.
  if (type.scope) return header(*type.scope);
  std::string path = type.name;
  for (std::size_t at; (at = path.find("::")) != path.npos;) path.replace(at, 2, 1, '/');
  return path + ".h";
}

void completeType(Type& type, const Type& root) {
  if (type.category == Type::Category::entity) {
    // An entity without a written base derives from the root. This is settled before the level and
    // the constructor, which read the base.
    if (type.base.written.empty()) type.base = {root.name, type.position, &root};
    // A base that isn't complete stands further down, which checkType reports.
    type.level = type.base && type.base->level ? type.base->level + 1 : ownLevel;
  }
  const bool isHashed = std::ranges::count(type.attributes, "hash", &Attribute::name) > 0;
  type.canBeKey = type.isOrdered && isHashed;
  completeNumbers(type);
  completeConstructor(type, root.attributes[0]);
  // The base's attributes come first, so they keep their indexes in the derived type. The list
  // holds pointers, so the types' attributes must stay where they are from now on.
  if (type.base) type.allAttributes = type.base->allAttributes;
  for (const Attribute& attribute : type.attributes) type.allAttributes.push_back(&attribute);
}

/// What an attribute knows from the types that it mentions.
void completeFromOthers(Attribute& attribute) {
  if (!attribute.type) return;
  const Type& other = *attribute.type;
  // If the key field that the schema names isn't the child's key, the key stays unset and checkKey
  // reports it.
  if (attribute.kind == Kind::childMap && other.key && other.key->name == attribute.keyField)
    attribute.key = other.key->type;
  if (attribute.kind == Kind::elementMap || attribute.kind == Kind::table)
    for (const Attribute& field : other.attributes)
      if (field.kind == Kind::scalar && field.name == attribute.keyField)
        attribute.key = field.type;
  if (attribute.isChild()) attribute.arguments = other.constructorArguments;
}

/// The framework reads these words; the library only hands them over. All that occur follow this
/// pattern.
std::uint32_t flags(const Type& type, const Attribute& attribute) {
  // A stored plain value that the constructor takes and that can't be set gives 0x100000ff |
  // 0x08000200 | 0x40000000 = 0x580002ff. A settable one that is streamed gives 0xb80003ff.
  const Kind kind = attribute.kind;
  const bool isFixed = kind == Kind::constant || kind == Kind::enumerator ||
                       (attribute.isArgument && !attribute.isSettable);
  std::uint32_t flags = 0x100000ff;
  if (attribute.isStored()) flags |= 0x08000200;
  if (attribute.isSettable) flags |= 0x20000000;
  if (isFixed) flags |= 0x40000000;
  if (attribute.isStreamed) flags |= 0x80000100;
  if (attribute.isChild()) flags |= 0x01000000;
  if (attribute.isDirectory) flags |= 0x04000000;
  if (attribute.key) flags |= 0x00010000;
  if (attribute.type && attribute.type->category == Type::Category::entity) flags |= 0x00200000;
  if (kind == Kind::constant) flags |= 0x00080000;
  if (kind == Kind::function) flags |= 0x00100000;
  if (kind == Kind::enumerator) flags |= 0x00800000;
  // Two departures.
  if (kind == Kind::childMap) flags &= ~0xffu;
  if (kind == Kind::singleChild && !type.hasVirtualMutators) flags &= ~0x08000000u;
  return flags;
}

std::uint32_t kindWord(const Type& type) {
  if (type.category == Type::Category::enumeration) return 0x0011ffff;
  if (type.category == Type::Category::value) {
    const bool isNumber = type.isBare && !type.attributes.empty() && type.attributes[0].type &&
                          type.attributes[0].type->category == Type::Category::builtin;
    return isNumber ? kindOfNumbers : 0x0081ffff;
  }
  const auto directory = std::ranges::find_if(type.allAttributes, &Attribute::isDirectory);
  const bool isDirectory = directory != type.allAttributes.end();
  // Inherited attributes count, too. A directory at index 3 gives 0x008203ff and no directory
  // 0x0082ffff, so an index must stay below 0xff.
  const auto index = static_cast<std::uint32_t>(directory - type.allAttributes.begin());
  return 0x008200ff | (isDirectory ? index : 0xff) << 8;
}

bool isInMap(const Schema& schema, const Type& type) {
  return std::ranges::any_of(schema.types, [&](const Type& owner) {
    return std::ranges::any_of(owner.attributes, [&](const Attribute& attribute) {
      return attribute.kind == Kind::childMap && attribute.type.type == &type;
    });
  });
}

}  // namespace

void complete(Schema& schema) {
  // The root must be among the types, with the name as its first attribute: completeType hands
  // that one to completeConstructor.
  const Type& root = *schema.find("Kiv::Entity");
  for (Type& type : schema.types) {
    if (type.cppName.empty()) {  // not of the language
      type.cppName = type.name;
      type.header = header(type);
    }
    if (!type.isImported) completeType(type, root);
  }
  for (Type& type : schema.types) {
    for (Attribute& attribute : type.attributes) {
      completeFromOthers(attribute);
      attribute.flags = flags(type, attribute);
    }
    type.kindWord = kindWord(type);
    type.isInMap = isInMap(schema, type);
  }
}

}  // namespace schema
