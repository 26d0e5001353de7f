// Made from the schema Pattern. Changes belong there.
#include "Test/Part.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace {
// Describes the value type Part and its enumeration Shape to the framework. Two separate records
// result: _kivType_Shape, built from the table of enumerators, and _kivType, built from the
// attribute and argument tables. kivAccess says for each attribute how generic code may reach it:
// read only, as a plain field, through the address collection or by a computation.
[[gnu::section(".kiv.type")]] constexpr char nameOfShape[] = "Test::Part::Shape";
// Pairs each name with its value. An enumerator added to Part::Shape needs a row here as well, or
// the record won't know it.
constexpr Kiv::KivAttr enumeratorsOfShape[] = {
    Corvel::enumerator("round", Part::Shape::round),
    Corvel::enumerator("square", Part::Shape::square),
};
}  // namespace

constinit const Kiv::KivType Part::_kivType_Shape =
    Corvel::enumerationType(nameOfShape, enumeratorsOfShape);

namespace recordOfPart {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Part";
constexpr const Kiv::KivType* type = &Part::_kivType;
// Same order as the constructor Part(place, colour) and as the types given to construct below. All
// three must change together.
constexpr Kiv::KivArgument constructorArguments[] =
    {{"place", "Test::Place"}, {"colour", "Test::Colour"}, {}};
// Belongs to the isBeside row, which is a method with one argument and not a stored value.
constexpr Kiv::KivArgument argumentsOfIsBeside[] = {{"other", "Test::Part"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"place", 2, type, &kivTypeOf<Test::Place>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"colour", 3, type, &kivTypeOf<Test::Colour>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"shape", 4, type, &kivTypeOf<Test::Part::Shape>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"label", 5, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"weight", 6, type, &kivTypeOf<double>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"address", 7, type, &kivTypeOf<bool>(), &kivTypeOf<Corvel::IpGenAddr>(), nullptr, nullptr,
        0x380102ff},
    {"isSpare", 8, type, &kivTypeOf<bool>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"isBeside", 9, type, &kivTypeOf<bool>(), nullptr, nullptr, argumentsOfIsBeside, 0x101000ff},
};

}  // namespace
}  // namespace recordOfPart

// Part is a value and not an entity: it has no base record, no hooks to create entities and none
// for notifiees. Its pointers are converted with FromVoidPointer, where the entities use
// FromPtrInterface.
constinit const Kiv::KivClass Part::_kivType = {
    {
        .name = recordOfPart::name,
        .size = sizeof(Part),
        .base = nullptr,
        .attributes = recordOfPart::attributes,
        .attributeCount = std::size(recordOfPart::attributes),
        .constructorArguments = recordOfPart::constructorArguments,
        .kind = 0x0081ffff,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfValue<Part>::FromVoidPointer,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Part, Place, Colour>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfValue<Part>::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Part>,
        .genericIfIterator = Kiv::reflection::iterator<Part>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Part>,
    },
    kivAccess,
};

// Eight elements in the order of the eight attribute rows, identifiers 2 to 9. The place is
// ReadOnly, which matches the lack of a setter in the class and keeps it usable as a key in Host.
constinit const Kiv::AttributeAccess Part::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Part::place_>::access,
    Kiv::attribute::Field<&Part::colour_>::access,
    Kiv::attribute::Field<&Part::shape_>::access,
    Kiv::attribute::Field<&Part::label_>::access,
    Kiv::attribute::Field<&Part::weight_>::access,
    Attribute::address::access,
    Kiv::attribute::Field<&Part::isSpare_>::access,
    Kiv::attribute::Computed<&Part::isBeside>::access,
};

}  // namespace Test
