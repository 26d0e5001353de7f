/*
 * Checks one attribute against the rules that its words, its type and its key must keep.
 * checkAttribute goes from the general to the particular: the words first, then whether the type
 * has the right meaning, then key and value. A missing or unsuitable type ends the checks, because
 * the later ones dereference it and build on its meaning. They also rely on complete(), which has
 * filled in keys, constructor arguments and canBeKey.
 */
#include <algorithm>

#include "generator/steps.h"

namespace schema {

namespace {

using Category = Type::Category;

bool isEntity(const TypeName& name) { return name && name->category == Category::entity; }

bool isOneOf(Kind kind, std::initializer_list<Kind> kinds) {
  return std::ranges::count(kinds, kind) > 0;
}

/// Whether the attribute's type must be an entity's. All other attributes have values.
bool meansEntity(Kind kind) {
  return isOneOf(kind, {Kind::childMap, Kind::singleChild, Kind::reference, Kind::referenceMap,
                        Kind::pointer});
}

// These errors don't exclude each other, so one attribute can get several. None of the rules looks
// at the resolved type, which may still be missing here.
void checkWords(const Type& owner, const Attribute& attribute, Errors& errors) {
  const Kind kind = attribute.kind;
  const bool isValue = owner.category == Category::value;
  // A set is written as a map to bool: its keys are the elements.
  const bool isSet = kind == Kind::valueMap && attribute.type.written == "bool";
  const auto refuse = [&](const std::string& what) { errors.add(attribute.position, what); };
  if (isValue && !isSet && !isOneOf(kind, {Kind::scalar, Kind::derived, Kind::function}))
    refuse("a value holds only plain values and sets of them");
  if (isValue && attribute.isKey) refuse("only entities have a key");
  if (attribute.isArgument && !isOneOf(kind, {Kind::scalar, Kind::reference}))
    refuse("the constructor takes only values and references");
  // Values are exempt: a scalar of theirs can be an argument and settable at once.
  if (attribute.isArgument && attribute.isSettable && !isValue)
    refuse("what an entity is created with can't be 'settable'");
  if (attribute.isVirtual && !isOneOf(kind, {Kind::function, Kind::pointer}))
    refuse("only functions and pointers can be 'virtual'");
}

/// False if the type has the wrong meaning altogether.
bool checkMeaning(const Type& owner, const Attribute& attribute, Errors& errors) {
  // The order counts: at most one error is added, and the two questions about children come after
  // the type is known to fit the kind.
  const TypeName& type = attribute.type;
  if (meansEntity(attribute.kind) && !isEntity(type))
    errors.add(type.position, quoted(type.written) + " is no entity");
  else if (!meansEntity(attribute.kind) && isEntity(type))
    errors.add(type.position,
               quoted(type.written) +
                   " is an entity: attributes hold it as a 'child', a 'reference' or a 'pointer'");
  else if (attribute.isChild() && type->isBase)
    errors.add(type.position, quoted(type.written) + " is a base and can't be created");
  else if (attribute.isChild() && &*type == &owner)
    errors.add(type.position, "an entity can't have children of its own type");
  else
    return true;
  return false;
}

/// Parents give a child its key first, and then no more than one argument.
bool isMadeFromKey(const Type& child) {
  // With the key 'name', the arguments (name, vlan) pass, while (vlan, name), three arguments or
  // none do not.
  const std::vector<Argument>& arguments = child.constructorArguments;
  return !arguments.empty() && arguments.size() <= 2 && arguments.front().name == child.key->name;
}

// Reports one error at most. A key field that was named but not found comes before the questions
// that need the key.
void checkKey(const Attribute& attribute, Errors& errors) {
  const Type& type = *attribute.type;
  const Position& where = attribute.type.position;
  if (attribute.kind == Kind::singleChild) {
    if (!isMadeFromName(type))
      errors.add(where, quoted(type.name) + " isn't created from a name alone");
  } else if (!attribute.keyField.empty() && !attribute.key) {
    errors.add(where, attribute.kind == Kind::childMap
                          ? quoted(attribute.keyField) + " isn't the key of " + quoted(type.name)
                          : quoted(type.name) + " has no field " + quoted(attribute.keyField));
  } else if (attribute.kind == Kind::childMap && !isMadeFromKey(type)) {
    errors.add(where, quoted(type.name) + " isn't created from its key and one argument at most");
  } else if (attribute.key && !attribute.key->canBeKey) {
    // Builtin types get a hint at what to write instead.
    const bool isNumber = attribute.key->category == Category::builtin;
    errors.add(where, quoted(attribute.key->name) +
                          " can't be a key: it needs a hash and an order" +
                          (isNumber ? ". Write " + keyOfNumber : ""));
  }
}

void checkValue(const Attribute& attribute, Errors& errors) {
  const Type& type = *attribute.type;
  const bool isInteger = type.category == Category::builtin && type.literal == Literal::number;
  if (attribute.isCounter && !isInteger)
    errors.add(attribute.type.position, "only integers can be a 'counter'");
  if (attribute.kind == Kind::table && !type.packedSize)
    errors.add(attribute.type.position, "a value in shared memory must be 'packed'");
  if (attribute.value.empty()) return;
  if (type.literal == Literal::none)
    errors.add(attribute.position, "a schema can't write values of " + quoted(type.name));
  else if (!isValueOf(attribute.value, type))
    errors.add(attribute.position, quoted(attribute.value) + " is no " + quoted(type.name));
}

}  // namespace

void checkAttribute(const Type& owner, const Attribute& attribute, Errors& errors) {
  if (attribute.kind == Kind::enumerator) return;
  checkWords(owner, attribute, errors);
  // A function without a type stops here, as does an attribute whose written key has no type
  // behind it. checkMeaning and the steps after it dereference the attribute's type.
  const bool isKnown = attribute.type && (attribute.key || attribute.key.written.empty());
  if (!isKnown || !checkMeaning(owner, attribute, errors)) return;
  if (attribute.isStored()) checkKey(attribute, errors);
  checkValue(attribute, errors);
}

}  // namespace schema
