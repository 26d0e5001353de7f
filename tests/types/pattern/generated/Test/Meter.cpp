// Made from the schema Pattern. Changes belong there.
#include "Test/Meter.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfMeter {
namespace {

using Kiv::kivTypeOf;

// Describes Meter to the framework and connects its sample table to the object that owns it. The
// constant tables give the attributes, the constructor argument and the hooks for generic access,
// and _kivType gathers them for fwkType. The constructor then tells sample_ its name, its owner
// and the two methods to call back. Changes to samples come in by that route and not through typed
// notifiee callbacks.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Meter";
constexpr const Kiv::KivType* type = &Meter::_kivType;
constexpr Kiv::KivArgument constructorArguments[] = {{"name", "Kiv::Name"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"sample", 258, type, &kivTypeOf<Test::Sample>(), &kivTypeOf<Test::Code>(), "code", nullptr,
        0x380102ff},
    {"sampleControl", 259, type, &kivTypeOf<KivKlast::CollectionControl>(), nullptr, nullptr,
        nullptr, 0x101000ff},
};

}  // namespace
}  // namespace recordOfMeter

// Designated initializers must keep the order in which the members are declared, and members left
// out get their defaults. Unlike the record of Log, this one also fills newEntityForDir. The
// attribute count comes from std::size, here 7, so it follows the table when a row is added.
constinit const Kiv::KivClass Meter::_kivType = {
    {
        .name = recordOfMeter::name,
        .size = sizeof(Meter),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfMeter::attributes,
        .attributeCount = std::size(recordOfMeter::attributes),
        .constructorArguments = recordOfMeter::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForDir = Kiv::reflection::newEntityForDir<Meter>,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Meter, Kiv::Name>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Meter, Kiv::Name>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Meter>,
        .genericIfIterator = Kiv::reflection::iterator<Meter>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Meter>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Meter>,
    },
    kivAccess,
};

// Follows the order of Meter's own rows, sample and then sampleControl. Keep the two tables in
// step. The second is computed by a method, so no field stands behind it.
constinit const Kiv::AttributeAccess Meter::kivAccess[] = {
    Attribute::sample::access,
    Kiv::attribute::Computed<&Meter::sampleControl>::access,
};

// By the time the body runs, sample_ is constructed but doesn't know its owner yet. This call
// supplies it, with the same name that the attribute row uses.
Meter::Meter(Kiv::Name name) : Tracked(name) {
  sample_.entity("sample", this, &Meter::sampleNotify, &Meter::sampleNotifyCollection);
}
Meter::~Meter() = default;
Meter::NotifieeConst::~NotifieeConst() = default;

// Has no overrides, because Meter's notifiee classes declare no callbacks of their own.
class Meter::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Meter::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;
};
Kiv::ValidPtr<Meter> meterFactory(Kiv::Name name) { return Kiv::allocate<Meter>(name); }

}  // namespace Test
