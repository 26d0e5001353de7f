// Made from the schema Pattern. Changes belong there.
#include "Test/Code.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfCode {
namespace {

using Kiv::kivTypeOf;

// Describes Code, a plain value and not an entity, for reflection. Its record has no base and uses
// the GenericIfValue hooks, where the entity records use those for pointers. The access table
// reads the one stored field directly and gets twice and hash by calling the member functions.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Code";
constexpr const Kiv::KivType* type = &Code::_kivType;
// Spells the type as text, while the attribute row below refers to the type record of
// std::uint16_t.
constexpr Kiv::KivArgument constructorArguments[] = {{"value", "U16"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"value", 2, type, &kivTypeOf<std::uint16_t>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"twice", 3, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0x101000ff},
    {"hash", 4, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0x100000ff},
};

}  // namespace
}  // namespace recordOfCode

// The hooks for iterators, notifiees and new entities are left out, so those members keep their
// defaults. Code has neither keyed attributes nor callbacks for them to serve.
constinit const Kiv::KivClass Code::_kivType = {
    {
        .name = recordOfCode::name,
        .size = sizeof(Code),
        .base = nullptr,
        .attributes = recordOfCode::attributes,
        .attributeCount = std::size(recordOfCode::attributes),
        .constructorArguments = recordOfCode::constructorArguments,
        .kind = 0x0081ff00,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfValue<Code>::FromVoidPointer,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Code, std::uint16_t>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfValue<Code>::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Code>,
    },
    kivAccess,
};

// Same order as the rows 2, 3 and 4. None of the entries names a setter, so a Code is changed by
// replacing the whole value.
constinit const Kiv::AttributeAccess Code::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Code::value_>::access,
    Kiv::attribute::Computed<&Code::twice>::access,
    Kiv::attribute::Computed<&Code::hash>::access,
};

}  // namespace Test
