/*
 * Writes the C++ code for one attribute by filling patterns. emit() collects the contents of the
 * holes in holesOf(), lets emitterOf() choose a function by the attribute's kind and calls it.
 * That function has its own copy of the holes and may change them, but must do so before it fills
 * a pattern in which they stand. The parts of the result stay separate, so that they can go to
 * different places in the generated classes.
 */
#include "generator/emit/attribute.h"

#include <algorithm>

namespace schema {

namespace {

/// A key or another argument of an entity's constructor.
AttributeCode fixed(const Attribute& attribute, Holes holes) {
  // The field is const, so there is neither a setter nor an observer: handlers and forwards stay
  // empty.
  AttributeCode code;
  code.members = filled("{Type} {x}() const { return {x}_; }", holes);
  if (attribute.isKey)
    code.members += filled("const {Type}& mapKey() const noexcept { return {x}_; }", holes);
  code.field = filled("const {Type} {x}_;", holes);
  code.access = phrase("Kiv::attribute::ReadOnly<&{T}::{x}_>::access", holes);
  return code;
}

// The handler does nothing until an observer overrides it. With x = mtu and id = 258, observers
// get an empty virtual onMtu(), and the forward overrides it to call changed(258).
void observe(AttributeCode& code, const Holes& holes) {
  code.access = phrase("Attribute::{x}::access", holes);
  code.handlers = filled("virtual void on{X}() {}", holes);
  code.forwards = filled("void on{X}() override { changed({id}); }", holes);
}

// The setter doesn't write the field itself but goes through Attribute::{x}, the alias in the
// accessors, which is given the field, the setter and the observers' handler. For mtu the members
// are mtu(), mtuIs() and, if it is a counter, mtuInc().
constexpr std::string_view scalarMembers = R"(
{Type} {x}() const { return {x}_; }
{increment}
{virtual}void {x}Is({Value} value) { Attribute::{x}::set(*this, value); }
)";

AttributeCode scalar(const Attribute& attribute, Holes holes) {
  if (attribute.isArgument) return fixed(attribute, holes);
  // Filled before scalarMembers, in which it is a hole. For all others holesOf() has left it
  // empty.
  if (attribute.isCounter)
    holes["increment"] = filled(
        "{virtual}{Type} {x}Inc({Value} summand) { return Attribute::{x}::add(*this, summand); }",
        holes);
  AttributeCode code;
  code.members = filled(scalarMembers, holes);
  code.field = filled("{Type} {x}_{initial};", holes);
  code.accessors = filled(
      "using {x} = Kiv::attribute::Scalar<&{T}::{x}_, &{T}::{x}Is, "
      "&NotifieeConst::on{X}{handler}>;",
      holes);
  observe(code, holes);
  return code;
}

AttributeCode reference(const Attribute& attribute, Holes holes) {
  // From here on {Type} is the pointer, so the field and the getter's result are pointers, too,
  // while {Value} stays as holesOf() made it.
  holes["Type"] = phrase("Kiv::Ptr<const {Type}>", holes);
  return scalar(attribute, holes);
}

constexpr std::string_view singleChildMembers = R"(
Kiv::Ptr<{Type}> {x}() const { return {x}_; }
Kiv::ValidPtr<{Type}> new{X}(Kiv::Name name) { return Attribute::{x}::create(name); }
{virtual}Kiv::Ptr<{Type}> {x}Del() { return Attribute::{x}::remove(*this); }
{virtual}{Created}<{Type}> {x}Is(Kiv::Name name) { return Attribute::{x}::set(*this, name); }
)";

AttributeCode singleChild(const Attribute&, Holes holes) {
  AttributeCode code;
  code.members = filled(singleChildMembers, holes);
  code.field = filled("Kiv::Ptr<{Type}> {x}_;", holes);
  code.accessors = filled(
      "using {x} = Kiv::attribute::SingleChild<{id}, &{T}::{x}_, &{T}::{x}Is, &{T}::{x}Del, "
      "&NotifieeConst::on{X}>;",
      holes);
  observe(code, holes);
  return code;
}

constexpr std::string_view virtualPointerMembers = R"(
virtual Kiv::Ptr<const {Type}> {x}() const { return {x}_; }
virtual Kiv::Ptr<{Type}> {x}() { return {x}_; }
)";

// The setter writes the field directly, tells no observer and is there whether or not the
// attribute is settable. That word decides just whether the table's entry knows the setter.
AttributeCode pointer(const Attribute& attribute, Holes holes) {
  AttributeCode code;
  code.members = filled(
      attribute.isVirtual ? virtualPointerMembers : "Kiv::Ptr<{Type}> {x}() const { return {x}_; }",
      holes);
  code.setters =
      filled("{virtual}void {x}Is(const Kiv::Ptr<{Type}>& entity) { {x}_ = entity; }", holes);
  code.field = filled("Kiv::Ptr<{Type}> {x}_;", holes);
  code.access = phrase("Kiv::attribute::ReadOnly<&{T}::{x}_>::access", holes);
  // 'virtual' wins over 'settable': the entry then reads through the getter, so that an override
  // counts, and has no setter.
  if (attribute.isVirtual)
    code.access =
        phrase("Kiv::attribute::Computed<Kiv::attribute::reader(&{T}::{x})>::access", holes);
  else if (attribute.isSettable)
    code.access = phrase("Kiv::attribute::Computed<&{T}::{x}, &{T}::{x}Is>::access", holes);
  return code;
}

AttributeCode constant(const Attribute&, Holes holes) {
  AttributeCode code;
  code.members = filled("static constexpr {Type} {x}() { return {value}; }", holes);
  code.access = phrase("Kiv::attribute::Computed<&{T}::{x}>::access", holes);
  return code;
}

// Getter and setter are declared without a body, so the owner's class needs definitions of them
// elsewhere.
AttributeCode derived(const Attribute& attribute, Holes holes) {
  AttributeCode code;
  code.members = filled("{Type} {x}() const;", holes);
  code.access = phrase("Kiv::attribute::Computed<&{T}::{x}>::access", holes);
  if (!attribute.isSettable) return code;
  code.setters = filled("{virtual}void {x}Is({Value} value);", holes);
  code.access = phrase("Kiv::attribute::Computed<&{T}::{x}, &{T}::{x}Is>::access", holes);
  return code;
}

AttributeCode function(const Attribute& attribute, Holes holes) {
  // holesOf() has filled this from the owner's hasVirtualMutators, which is meant for setters; a
  // function goes by its own word.
  holes["virtual"] = attribute.isVirtual ? "virtual " : "";
  AttributeCode code;
  // A function without a type returns nothing and may change the object, hence it isn't const.
  code.members = filled(attribute.type ? "{virtual}{Type} {x}({parameters}) const;"
                                       : "{virtual}void {x}({parameters});",
                        holes);
  code.access = phrase("Kiv::attribute::Computed<&{T}::{x}>::access", holes);
  return code;
}

/// A plain field of a value.
AttributeCode field(const Attribute& attribute, Holes holes) {
  // Nothing observes a value's field, so the setter writes it directly, and handlers and forwards
  // stay empty.
  AttributeCode code;
  code.members = filled("const {Type}& {x}() const noexcept { return {x}_; }", holes);
  code.field = filled("{Type} {x}_{initial};", holes);
  code.access = phrase("Kiv::attribute::ReadOnly<&{T}::{x}_>::access", holes);
  if (!attribute.isSettable) return code;
  code.members += filled("void {x}Is({Value} value) { {x}_ = value; }", holes);
  code.access = phrase("Kiv::attribute::Field<&{T}::{x}_>::access", holes);
  return code;
}

constexpr std::string_view packedMembers = R"(
{Type} {x}() const noexcept { return {x}_; }
void {x}Is({Value} value) { {x}_ = value; }
)";

/// A number in a packed value that may not be aligned, so that nothing can refer to it.
AttributeCode packedField(const Attribute&, Holes holes) {
  AttributeCode code;
  code.members = filled(packedMembers, holes);
  code.field = filled("Kiv::Packed<{Type}> {x}_{initial};", holes);
  code.access = phrase("Kiv::attribute::Computed<&{T}::{x}, &{T}::{x}Is>::access", holes);
  return code;
}

using Emitter = AttributeCode (*)(const Attribute& attribute, Holes holes);

Emitter emitterOf(const Attribute& attribute, const Type& owner) {
  const bool isInValue = owner.category == Type::Category::value;
  // The switch has no default, so that compilers can warn about a kind without a case.
  switch (attribute.kind) {
    case Kind::scalar:
      if (!isInValue) return scalar;
      // In a packed value just std::uint64_t is wrapped in Kiv::Packed; scalars of other types
      // stay plain fields.
      return owner.packedSize && attribute.type->cppName == "std::uint64_t" ? packedField : field;
    case Kind::valueMap:
      return isInValue ? setInValue : valueMap;
    case Kind::elementMap:
      return elementMap;
    case Kind::orderedMap:
      return orderedMap;
    case Kind::referenceMap:
      return referenceMap;
    case Kind::childMap:
      return childMap;
    case Kind::singleChild:
      return singleChild;
    case Kind::reference:
      return reference;
    case Kind::pointer:
      return pointer;
    case Kind::constant:
      return constant;
    case Kind::derived:
      return derived;
    case Kind::function:
      return function;
    case Kind::table:
    case Kind::enumerator:  // which enumerations emit themselves
      break;
  }
  return table;
}

std::string initial(const Attribute& attribute, const Type& owner) {
  const Type& type = *attribute.type;
  // A written value wins. Without one, builtin types and enumerations get '{}', since a plain
  // number would otherwise start with an indeterminate value. Classes are left to their own
  // default constructor.
  if (!attribute.value.empty()) return " = " + literal(attribute.value, type, owner);
  const bool isPlain =
      type.category == Type::Category::builtin || type.category == Type::Category::enumeration;
  return isPlain ? "{}" : "";
}

/// The owner's function that takes what a setter has replaced, if there is one.
std::string handler(const Attribute& attribute, const Type& owner) {
  // If the owner of mtu also has an attribute handleMtu, the result is ', &T::handleMtu', with T
  // as the owner's name. It brings its own comma, so that it can follow the observers' handler in
  // the pattern or vanish without a trace.
  const std::string name = "handle" + raised(attribute.name);
  const bool isThere = std::ranges::count(owner.attributes, name, &Attribute::name) > 0;
  return isThere ? ", &" + ownName(owner) + "::" + name : "";
}

Holes holesOf(const Attribute& attribute, const Type& owner) {
  Holes holes = {
      {"x", attribute.name},
      {"X", raised(attribute.name)},
      {"T", ownName(owner)},
      {"id", std::to_string(attribute.id)},
      {"parameters", parameters(attribute.arguments, owner)},
      {"virtual", owner.hasVirtualMutators ? "virtual " : ""},
      {"Created", owner.hasVirtualMutators ? "Kiv::Ptr" : "Kiv::ValidPtr"},
      {"increment", ""},
      {"handler", handler(attribute, owner)},
  };
  // A function may have no type. These holes are then missing, and the pattern for such a function
  // doesn't use them.
  if (attribute.type) {
    holes["Type"] = cppName(*attribute.type, owner);
    holes["Value"] = parameter(*attribute.type, owner);
    holes["initial"] = initial(attribute, owner);
    if (attribute.kind == Kind::constant)
      holes["value"] = literal(attribute.value, *attribute.type, owner);
  }
  if (attribute.key) {
    holes["KeyType"] = cppName(*attribute.key, owner);
    holes["Key"] = parameter(*attribute.key, owner);
  }
  return holes;
}

}  // namespace

AttributeCode emit(const Attribute& attribute, const Type& owner) {
  AttributeCode code = emitterOf(attribute, owner)(attribute, holesOf(attribute, owner));
  if (!attribute.comment.empty()) code.members.insert(0, comment(attribute.comment) + '\n');
  return code;
}

}  // namespace schema
