/*
 * Carries out operations on attributes given by name. The name leads to a record in the object's
 * type, the arguments are converted to the types that the record asks for, and their bare
 * addresses go to the type's own function, from the derived level to its bases. Iterators,
 * observers and creation by type name find their functions in the type records, too.
 */
#include "Kiv/GenericIf.h"

#include "Kiv/Builtin.h"

namespace Kiv {

using namespace GenericIfImpl;
using Op = GenericAttributeOp;

namespace {

const KivAttr& attributeOf(const KivType& type, std::string_view name) {
  if (const KivAttr* attribute = type.attribute(name)) return *attribute;
  throwInternalException(format("%s has no attribute \"%s\"", String(type.name), String(name)));
}

Ptr<GenericIf> ask(const GenericIf& object, const Op& op, void* key, void* value) {
  const KivType& type = object.type();
  return askLevels(type, object.voidPtrIs(&type), object.isConst(), op, key, value);
}

}  // namespace

// A key comes first, then a value. What a child is created from, and what a function is called
// with, only the type itself can tell: it gets them as they are. A function without a result is
// there for what it changes.
Ptr<GenericIf> GenericIf::attributeOp(Op::Code code, std::string_view name,
                                      const Arguments& given) const {
  const KivAttr& attribute = attributeOf(type(), name);
  const Op op{&attribute, code};
  const bool isSet = code == Op::set;
  const bool isChange = isSet || code == Op::del || !attribute.type;
  // A function without a result counts as a change, so a const handle refuses it like set and del.
  if (isConst_ && isChange) throwConstException(op);
  if (code == Op::call || (isSet && attribute.flags & KivAttr::child))
    return ask(*this, op, nullptr, const_cast<Arguments*>(&given));
  if (!attribute.type) throwOpNotSupportedException(op);
  const bool holdsKey = isSet && attribute.keyField;
  // {key, value} becomes {value} and comes round again with one argument, so the given key isn't
  // even converted.
  if (holdsKey && given.size() == 2) return attributeOp(code, name, {given.back()});

  const bool hasKey = attribute.keyType && code != Op::count && code != Op::generation && !holdsKey;
  // The span cuts out what the operation takes: a collection's set both, its get the key, count
  // nothing. A plain set runs from both + 1 to both + 2, the value alone.
  const Parameter both[] = {{"key", attribute.keyType}, {"value", attribute.type}};
  const Arguments arguments =
      unwrapArguments(op, std::span(both + !hasKey, both + 1 + isSet), given);
  // The addresses point into what the handles in arguments hold, so the list must live until the
  // call is over.
  return ask(*this, op, hasKey ? valueAddress(arguments.front()) : nullptr,
             isSet ? valueAddress(arguments.back()) : nullptr);
}

bool GenericIf::contains(std::string_view attribute, const Arguments& key) const {
  return valueOf<bool>(*attributeOp(Op::contains, attribute, key));
}
std::uint32_t GenericIf::count(std::string_view attribute) const {
  return valueOf<std::uint32_t>(*attributeOp(Op::count, attribute, {}));
}

// An enumeration's value is compared as the number that it is.
bool GenericIf::valueOp(Op::Code code, const GenericIf* other) const {
  // The number is read from the value's own address, so a type without this function must be
  // stored in 32 bits.
  const KivType& asked = type().genericIfAttributeOp ? type() : kivTypeOf<std::uint32_t>();
  bool notMine = false;
  return valueOf<bool>(
      *asked.genericIfAttributeOp(voidPtrIs(&type()), isConst_, {nullptr, code, &type()}, nullptr,
                                  other ? other->voidPtrIs(&type()) : nullptr, &notMine));
}

Ptr<PtrInterface> GenericIf::notifiee(NotifieeConst* target) const {
  if (!type().genericIfNotifiee) throwInternalException(String(type().name) + " can't be observed");
  Ptr<PtrInterface> notifiee = type().genericIfNotifiee(target);
  auto& made = static_cast<PtrInterface::NotifieeConst&>(*notifiee);
  // The address is that of an Entity, so it must become an Entity* again before it turns into a
  // pointer to a base.
  made.notifierIs(Ptr<const PtrInterface>(static_cast<Entity*>(voidPtrIs(&type()))));
  made.isRegisteredNotifieeIs(true);
  return notifiee;
}

Ptr<GenericIf> createGenericIf(std::string_view typeName, const GenericArguments& arguments) {
  const KivType* type = typeNode(typeName);
  if (!type) throwInternalException("no type is called " + String(typeName));
  if (!type->genericIfFromCtorArgs)
    throwInternalException(String(typeName) + " can't be created from arguments");
  return type->genericIfFromCtorArgs(type, arguments, false);
}

GenericIf::Iterator::Iterator(const Ptr<const GenericIf>& owner, std::string_view attribute,
                              const Ptr<const GenericIf>& key)
    : owner_(owner), attribute_(&attributeOf(owner->type(), attribute)) {
  const auto none = [&](const char* why) {
    throwInternalException(
        format("%s.%s %s", String(attribute_->owner->name), String(attribute_->name), String(why)));
  };
  if (!attribute_->keyType) none("is no collection");
  Arguments keys;
  if (key) keys = unwrapArguments({attribute_, Op::get}, {{{"key", attribute_->keyType}}}, {key});
  void* address = owner->voidPtrIs(&owner->type());
  // The first level that sets table_ ends the search. A level without iterators is skipped,
  // whereas askLevels() stops at a level without its function.
  for (const KivType* level = &owner->type(); level && !table_; level = level->base) {
    if (!level->genericIfIterator) continue;
    position_ =
        key ? level->genericIfIteratorKey(address, attribute_, valueAddress(keys[0]), &table_)
            : level->genericIfIterator(address, attribute_, &table_);
  }
  // The destructor needs table_. It doesn't run when the constructor throws, so an iterator that
  // exists has one.
  if (!table_) none("can't be walked");
}

}  // namespace Kiv
