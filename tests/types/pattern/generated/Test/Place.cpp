// Made from the schema Pattern. Changes belong there.
#include "Test/Place.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfPlace {
namespace {

using Kiv::kivTypeOf;

// An array, not a pointer, so that the characters themselves are placed in the .kiv.type section.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Place";
constexpr const Kiv::KivType* type = &Place::_kivType;
// The empty entry ends the list, which carries no count. The others must agree in number and order
// with construct<Place, std::uint16_t, std::uint16_t> in the record below.
constexpr Kiv::KivArgument constructorArguments[] = {{"row", "U16"}, {"column", "U16"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"row", 2, type, &kivTypeOf<std::uint16_t>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"column", 3, type, &kivTypeOf<std::uint16_t>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"hash", 4, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0x100000ff},
};

}  // namespace
}  // namespace recordOfPlace

// constinit makes the record ready before any dynamic initialiser runs. Functions not named here,
// such as genericIfIterator, stay null because Place has no keyed attribute.
constinit const Kiv::KivClass Place::_kivType = {
    {
        .name = recordOfPlace::name,
        .size = sizeof(Place),
        .base = nullptr,
        .attributes = recordOfPlace::attributes,
        .attributeCount = std::size(recordOfPlace::attributes),
        .constructorArguments = recordOfPlace::constructorArguments,
        .kind = 0x0081ffff,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfValue<Place>::FromVoidPointer,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Place, std::uint16_t, std::uint16_t>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfValue<Place>::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Place>,
    },
    kivAccess,
};

// Same order as the rows of attributes: row, column, hash. No field holds the hash, so it is read
// by calling the method, and no setter is given.
constinit const Kiv::AttributeAccess Place::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Place::row_>::access,
    Kiv::attribute::ReadOnly<&Place::column_>::access,
    Kiv::attribute::Computed<&Place::hash>::access,
};

}  // namespace Test
