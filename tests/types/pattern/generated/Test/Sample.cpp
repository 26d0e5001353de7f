// Made from the schema Pattern. Changes belong there.
#include "Test/Sample.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfSample {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Sample";
constexpr const Kiv::KivType* type = &Sample::_kivType;
// Only code is an argument. A Sample made through this list therefore starts with a count of 0,
// which comes from the field's own initialiser.
constexpr Kiv::KivArgument constructorArguments[] = {{"code", "Test::Code"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"code", 2, type, &kivTypeOf<Test::Code>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"count", 3, type, &kivTypeOf<std::uint64_t>(), nullptr, nullptr, nullptr, 0x380002ff},
    {"reset", 4, type, nullptr, nullptr, nullptr, nullptr, 0x101000ff},
};

}  // namespace
}  // namespace recordOfSample

// attributeCount is taken from the array, so a new row is counted without further change. size
// depends on the packed layout that the header asserts, 12 bytes. There is no base, and the
// functions for iterators and notifiees are left out, as Sample has neither collections nor
// watchers.
constinit const Kiv::KivClass Sample::_kivType = {
    {
        .name = recordOfSample::name,
        .size = sizeof(Sample),
        .base = nullptr,
        .attributes = recordOfSample::attributes,
        .attributeCount = std::size(recordOfSample::attributes),
        .constructorArguments = recordOfSample::constructorArguments,
        .kind = 0x0081ffff,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfValue<Sample>::FromVoidPointer,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Sample, Code>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfValue<Sample>::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Sample>,
    },
    kivAccess,
};

// code is read straight from its field. count goes through its getter and setter, because the
// field is a Kiv::Packed and not the std::uint64_t that its row promises. reset is a method
// without a result, which is why its row has a null type.
constinit const Kiv::AttributeAccess Sample::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Sample::code_>::access,
    Kiv::attribute::Computed<&Sample::count, &Sample::countIs>::access,
    Kiv::attribute::Computed<&Sample::reset>::access,
};

}  // namespace Test
