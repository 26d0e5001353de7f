/*
 * Gives the value types listed here their one compiled record and defines the record of Entity by
 * hand. That record lists the attributes and names attributeOp as the function that answers for
 * them. The functions at the end lead pointers, literals and texts to the record that makes their
 * holder.
 */
#include "Kiv/Builtin.h"

namespace Kiv {

// Pairs with the extern template lines of the header: a type listed only there would leave its
// users without a definition at link time.
template struct Builtin<bool>;
template struct Builtin<std::uint8_t>;
template struct Builtin<std::uint16_t>;
template struct Builtin<std::uint32_t>;
template struct Builtin<std::uint64_t>;
template struct Builtin<double>;
template struct Builtin<String>;
template struct Builtin<Name>;

namespace {

enum : AttributeId { name = 130, parent = 138, parentAttrName = 139, fullName = 141, entity = 143 };

// Only the address is needed here, so the record can follow below and point back to these
// attributes.
constexpr const KivType* root = &kivTypeOf<Entity>();

constexpr KivAttr attributes[] = {
    {"name", name, root, &kivTypeOf<Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", fullName, root, &kivTypeOf<Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", parent, root, root, nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", parentAttrName, root, &kivTypeOf<String>(), nullptr, nullptr, nullptr,
     0x100000ff},
    {"entity", entity, root, root, &kivTypeOf<String>(), nullptr, nullptr, 0x102100ff},
};

// They are only read: a name never changes, and the parent is set by the parent alone.
Ptr<GenericIf> attributeOp(void* object, bool isConst, const GenericAttributeOp& op, void*, void*,
                           bool*) {
  const Entity& asked = *static_cast<const Entity*>(object);
  if (op.attribute && op.code == GenericAttributeOp::get) {
    if (op.attribute->id == name) return genericIf(asked.name());
    if (op.attribute->id == fullName) return genericIf(asked.fullName());
    // The parent goes out as a handle that takes over isConst, whereas the names go out as values.
    if (op.attribute->id == parent) return root->genericIf(asked.parent().get(), isConst);
    if (op.attribute->id == parentAttrName) return genericIf(asked.parentAttrName());
  }
  GenericIfImpl::throwOpNotSupportedException(op);
}

}  // namespace

template <>
constinit const KivType Builtin<Entity>::_kivType = {
    .name = "Kiv::Entity",
    .size = sizeof(Entity),
    .attributes = attributes,
    .attributeCount = std::size(attributes),
    .kind = KivType::entityKind,
    .FromPtrInterface = GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
    .FromStrRep = GenericIfImpl::GenericIfPtrInterface::FromStrRep,
    .genericIfAttributeOp = attributeOp,
};

// Without the conversion to String this overload would choose itself again and recurse without
// end.
Ptr<GenericIf> genericIf(const char* text) { return genericIf(String(text)); }
Ptr<GenericIf> genericIf(Entity* entity) { return root->genericIf(entity, false); }
Ptr<GenericIf> genericIf(const Entity* entity) { return root->genericIf(entity, true); }
Ptr<GenericIf> genericIfFromStrRep(const KivType& type, const String& text) {
  return type.FromStrRep(&type, text, false);
}

}  // namespace Kiv
