/*
 * Does the common work behind reflection: it turns loosely typed arguments into exactly typed
 * ones, passes an operation through the levels of a type, and words the errors. Arguments are
 * first counted, then converted one by one, and a failure is reported with the operation and the
 * parameter that it belongs to. Constructors and children take the same path, with their
 * parameters read from the type record. The handle for entities is here as well.
 */
#include "Kiv/GenericIfImpl.h"

#include <string>

#include "Kiv/Builtin.h"

namespace Kiv::GenericIfImpl {

namespace {

const char* nameOf(GenericAttributeOp::Code code) {
  switch (code) {
    case GenericAttributeOp::get:
      return "get";
    case GenericAttributeOp::set:
      return "set";
    case GenericAttributeOp::del:
      return "delete";
    case GenericAttributeOp::count:
      return "count";
    case GenericAttributeOp::generation:
      return "generation";
    case GenericAttributeOp::contains:
      return "contains";
    case GenericAttributeOp::call:
      return "call";
    case GenericAttributeOp::isDefault:
      return "default test";
    case GenericAttributeOp::equals:
      return "equality";
    case GenericAttributeOp::lessThan:
      return "order";
  }
  // The enumeration has a fixed underlying type, so a code without an enumerator, such as 6, is a
  // valid value and ends here.
  return "unknown operation";
}

// "set of Vxlan::VtiConfig.udpPort"
std::string textOf(const GenericAttributeOp& op) {
  const std::string name = nameOf(op.code);
  if (op.attribute) return name + " of " + op.attribute->owner->name + '.' + op.attribute->name;
  // Without an attribute, a call means construction: the text is then "constructor of" and the
  // type's name.
  const char* type = op.type ? op.type->name : "a value";
  return (op.code == GenericAttributeOp::call ? "constructor" : name) + " of " + type;
}

// For a key of type A and a value of type B the text is "(key A, value B)", and for no parameters
// "()".
std::string listOf(std::span<const Parameter> parameters) {
  std::string text;
  for (const Parameter& parameter : parameters)
    text += (text.empty() ? "" : ", ") + std::string(parameter.name) + ' ' + parameter.type->name;
  return '(' + text + ')';
}

Ptr<const GenericIf> unwrapArgument(const KivType& expected, const Ptr<const GenericIf>& given) {
  if (expected.isEntity()) {
    // Called only for its check: it raises a type error unless the entity is of the expected type
    // or one derived from it. A null handle passes, as the absence of an entity.
    if (given) given->voidPtrIs(&expected);
    return given;
  }
  if (!given) throwTypeException(expected, nullptr);
  // Each type is known by the address of its record. The same handle goes on, without a copy.
  if (&given->type() == &expected) return given;
  // A value with attributes of its own isn't converted by way of its text. Others are: the number
  // 10 is written as text and read again as the expected type.
  if (given->type().attributeCount > 0) throwTypeException(expected, given.get());
  return expected.FromStrRep(&expected, given->strRep(), true);
}

/// Each argument of a constructor is an attribute of the same name, too.
const KivType& typeOf(const KivType& constructed, const KivArgument& argument) {
  if (const KivAttr* attribute = constructed.attribute(argument.name)) return *attribute->type;
  throwInternalException(format("%s has no attribute for its constructor's argument %s",
                                String(constructed.name), String(argument.name)));
}

GenericArguments unwrapForConstructor(const GenericAttributeOp& op, const KivType& constructed,
                                      const GenericArguments& given) {
  boost::container::small_vector<Parameter, 4> expected;
  // The list ends at an entry without a name. A type without a list expects no arguments, so any
  // given one is an error.
  const KivArgument* argument = constructed.constructorArguments;
  for (; argument && argument->name; ++argument)
    expected.push_back({argument->name, &typeOf(constructed, *argument)});
  return unwrapArguments(op, {expected.data(), expected.size()}, given);
}

}  // namespace

Ptr<GenericIf> wrapAttrValue(const KivAttr& attribute, const void* value, bool isConst) {
  return attribute.type->genericIf(value, isConst);
}
Ptr<GenericIf> wrapAttrIndex(const KivAttr& attribute, const void* key, bool isConst) {
  return attribute.keyType->genericIf(key, isConst);
}
Ptr<GenericIf> wrapBool(bool value) { return Kiv::genericIf(value); }
Ptr<GenericIf> wrapU32(std::uint32_t value) { return Kiv::genericIf(value); }

GenericArguments unwrapArguments(const GenericAttributeOp& op, std::span<const Parameter> expected,
                                 const GenericArguments& given) {
  // This check comes first because the loop below indexes given by position without looking at its
  // size.
  if (given.size() != expected.size())
    throwInternalException(String(textOf(op) + ": expected the arguments " + listOf(expected) +
                                  ", found " + std::to_string(given.size())));
  GenericArguments unwrapped;
  for (const Parameter& parameter : expected) {
    try {
      // The size of unwrapped is the position of the current parameter: 0 for the first, 1 for the
      // second.
      unwrapped.push_back(unwrapArgument(*parameter.type, given[unwrapped.size()]));
    } catch (const RangeException& error) {
      // Type errors are range errors too, so both kinds get a place such as "set of
      // Vxlan::VtiConfig.udpPort, value". Internal errors pass through unchanged.
      rethrowFromDeserializeAttr(error, (textOf(op) + ", " + parameter.name).c_str());
    }
  }
  return unwrapped;
}

GenericArguments unwrapConstructorArgs(const KivType& type, const GenericArguments& given) {
  return unwrapForConstructor({nullptr, GenericAttributeOp::call, &type}, type, given);
}
// The child's type tells which arguments are expected, but errors name the attribute that it is
// created in.
GenericArguments unwrapMutatorArgs(const GenericAttributeOp& op, const GenericArguments& given) {
  return unwrapForConstructor(op, *op.attribute->type, given);
}

Ptr<GenericIf> askLevels(const KivType& type, void* object, bool isConst,
                         const GenericAttributeOp& op, void* key, void* value) {
  for (const KivType* level = &type; level && level->genericIfAttributeOp; level = level->base) {
    // A null answer is a valid one, for instance an absent entity, so only this flag tells that a
    // level has declined. It starts anew for each level.
    bool notMine = false;
    Ptr<GenericIf> answer = level->genericIfAttributeOp(object, isConst, op, key, value, &notMine);
    if (!notMine) return answer;
  }
  throwOpNotSupportedException(op);
}

void throwOpNotSupportedException(const GenericAttributeOp& op) {
  throwInternalException(String(textOf(op) + " is not supported"));
}

void throwConstException(const GenericAttributeOp& op) {
  throwInternalException(String(textOf(op) + ": the object is const"));
}

// A range error, not an internal one, so that unwrapArguments() catches it and adds the
// parameter's name. Without a found value the text ends in "None".
void throwTypeException(const KivType& expected, const GenericIf* found) {
  throwRangeException(format("expected %s, found %s", String(expected.name),
                             found ? String(found->type().name) + " " + found->strRep() : "None"));
}

void throwUnhashableException(const KivType& type) {
  throwInternalException(String(type.name) + " has no hash");
}

Ptr<GenericIf> GenericIfPtrInterface::FromPtrInterface(const KivType*, const void* entity,
                                                       bool isConst) {
  if (!entity) return nullptr;
  // The handle's isConst flag takes over what the cast removes from the pointer.
  auto* held = static_cast<Entity*>(const_cast<void*>(entity));
  return Ptr<GenericIf>::adopt(new GenericIfPtrInterface(held, isConst));
}

// unwrapArgument() deals with entities before it reads any text, so it doesn't come here.
Ptr<GenericIf> GenericIfPtrInterface::FromStrRep(const KivType* type, const String& text, bool) {
  throwExpected(std::string("an entity of type ") + type->name, text.view());
}

const KivType& GenericIfPtrInterface::type() const {
  const KivType* type = entity_->fwkType();
  return type ? *type : kivTypeOf<Entity>();
}

// Bases of the entity's type are accepted as well, but the address is that of the Entity whichever
// type is asked for. Callers must cast it to Entity* first.
void* GenericIfPtrInterface::voidPtrIs(const KivType* asked) const {
  if (!type().is(*asked)) throwTypeException(*asked, this);
  return entity_.get();
}

String GenericIfPtrInterface::strRep() const { return valueToStrep(entity_->fullName()); }

}  // namespace Kiv::GenericIfImpl
