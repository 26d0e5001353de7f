/*
 * Checks the rules that concern a type as a whole, with checkType() as the way in. Values and
 * enumerations are checked for what they hold, entities for base, key and the room for attributes;
 * both for headers that would include each other. Nothing is changed, and a broken rule doesn't
 * stop the checks after it. Types of mentions can still be null here, so they are tested before
 * use.
 */
#include <algorithm>
#include <set>

#include "generator/steps.h"

namespace schema {

namespace {

using Category = Type::Category;

constexpr std::size_t numbersOfLevel = 126;  // from 2 to 127
constexpr int mostStreamed = 64;             // NboAttrLog::Layout has a bit for each

// Needs a base that was found: the caller tests that.
void checkBase(const Type& type, Errors& errors) {
  const TypeName& base = type.base;
  if (!base->isBase)
    errors.add(base.position, quoted(base->name) + " is no 'base'");
  else if (base->level >= type.level)
    errors.add(base.position, quoted(base->name) + " must stand before what derives from it");
  for (const std::string& name : type.nullArguments)
    if (std::ranges::count(base->constructorArguments, name, &Argument::name) == 0)
      errors.add(base.position, quoted(base->name) + " has no argument " + quoted(name));
  // A base may keep arguments that are entities, because a type derived from it can still set them
  // to null. Only a type that is itself created must have none left.
  if (type.isBase) return;
  for (const Argument& argument : type.constructorArguments)
    if (argument.type && argument.type->category == Category::entity)
      errors.add(type.position, "an entity that is created can't take " + quoted(argument.name) +
                                    ": say '(" + argument.name + " = null)' behind its base");
}

void checkKeys(const Type& type, Errors& errors) {
  // Starting with the key of the base makes a key of the type's own a second one.
  const Attribute* key = type.base ? type.base->key : nullptr;
  for (const Attribute& attribute : type.attributes) {
    if (!attribute.isKey) continue;
    if (key)
      errors.add(attribute.position, quoted(attribute.name) + " is a second key", key->position,
                 "the first one is here");
    key = &attribute;
  }
  if (type.isKeyless && key)
    errors.add(type.position,
               "an entity with the key " + quoted(key->name) + " isn't 'without key'");
  if (type.isPlaceable && !isMadeFromName(type))
    errors.add(type.position,
               "only an entity that is created from a name alone can be 'placeable'");
}

void checkRoom(const Type& type, Errors& errors) {
  // This counts the type's own attributes only, while the two limits below include inherited ones.
  // Index 126 is the 127th attribute, the first without room.
  if (type.attributes.size() > numbersOfLevel)
    errors.add(type.attributes[numbersOfLevel].position, "a type has room for 126 attributes");
  if (std::ranges::count_if(type.allAttributes, &Attribute::isStreamed) > mostStreamed)
    errors.add(
        type.position,
        "the attribute log has room for 64 attributes of a type, those of its bases included");
  if (std::ranges::count_if(type.allAttributes, &Attribute::isDirectory) > 1)
    errors.add(type.position, "an entity opens as one directory only");
}

/// Whether a value of type `part` holds one of type `whole`, at any depth.
bool holds(const Type& part, const Type& whole, std::set<const Type*>& seen) {
  // Each type is searched once, which ends the recursion where types refer to each other in a
  // circle.
  if (!seen.insert(&part).second) return false;
  const auto leadsThere = [&](const TypeName& name) {
    // The comparison comes before the recursion: when a type is checked against itself, it is in
    // `seen` from the start and the recursion alone would miss it.
    return name && (&*name == &whole || holds(*name, whole, seen));
  };
  return std::ranges::any_of(part.attributes, [&](const Attribute& field) {
    return field.isStored() && (leadsThere(field.type) || leadsThere(field.key));
  });
}

/// The mention by which the header of this type includes that of `first`, at any depth.
const TypeName* wayTo(const Type& first, const Type& type, std::set<const Type*>& seen) {
  const TypeName* way = nullptr;
  if (!seen.insert(&type).second) return way;
  eachMention(type, [&](const TypeName& name) {
    // eachMention() goes on after a hit, so `way` keeps the first one.
    if (way || !name || name->isImported) return;
    // If A mentions B and B mentions A, the search from A goes into B and finds A's header there,
    // so A's mention of B is returned. Types that share the header of `first` can mention it and
    // each other freely.
    const bool isThere = name->header == first.header && type.header != first.header;
    if (isThere || wayTo(first, *name, seen)) way = &name;
  });
  return way;
}

void checkHeader(const Type& type, Errors& errors) {
  std::set<const Type*> seen;
  if (const TypeName* way = wayTo(type, type, seen))
    errors.add(way->position, quoted(way->written) + " mentions " + quoted(type.name) +
                                  " in turn, directly or through others: C++ can't declare both");
}

void checkFields(const Type& type, Errors& errors) {
  std::set<const Type*> seen;
  // A type that holds itself gets this message alone, without a second one about headers.
  if (holds(type, type, seen))
    errors.add(type.position, quoted(type.name) + " holds itself");
  else
    checkHeader(type, errors);
  if (type.isBare && std::ranges::count_if(type.attributes, &Attribute::isStored) != 1)
    errors.add(type.position, "only a value with one field can be 'bare'");
  for (const Attribute& field : type.attributes) {
    if (!field.isStored() || !field.type) continue;
    // A number is a builtin type or a value with the kind word of numbers. A field with a key is a
    // container and is refused below even if its values are numbers.
    const bool isNumber =
        field.type->category == Category::builtin || field.type->kindWord == kindOfNumbers;
    if (type.packedSize && (field.key || !isNumber))
      errors.add(field.position, "a 'packed' value holds only numbers. Its key is " + keyOfNumber);
    if (type.isOrdered && !type.isOrderedByHand && (field.key || !field.type->isOrdered))
      errors.add(field.position, quoted(field.name) + " has no order: write 'ordered by hand'");
  }
}

}  // namespace

void checkType(const Type& type, Errors& errors) {
  if (type.category != Category::entity) {
    // An enumeration has enumerators instead of stored fields, and either will do.
    const auto isHeld = [](const Attribute& attribute) {
      return attribute.isStored() || attribute.kind == Kind::enumerator;
    };
    if (std::ranges::none_of(type.attributes, isHeld))
      errors.add(type.position, quoted(type.name) + " holds nothing");
    return checkFields(type, errors);
  }
  if (type.base) checkBase(type, errors);
  // An entity isn't tested with holds(): a mention of its own type, as in a reference, is allowed.
  checkHeader(type, errors);
  checkKeys(type, errors);
  checkRoom(type, errors);
}

}  // namespace schema
