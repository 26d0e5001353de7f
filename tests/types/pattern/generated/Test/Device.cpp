// Made from the schema Pattern. Changes belong there.
#include "Test/Device.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfDevice {
namespace {

using Kiv::kivTypeOf;

// Describes Device for reflection and defines its out-of-line members. The record offers no way to
// create a Device, because the class is meant as a base and its constructor is protected.
// Attributes are reached through kivAccess, partly as stored fields and partly by calling member
// functions. Identifiers 258 to 266 appear in the table and, for those that notify, in the
// forwarding notifiee, and the table of Card repeats them.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Device";
constexpr const Kiv::KivType* type = &Device::_kivType;
// Still lists the arguments that a derived class has to supply, although this record has no hook
// that takes them.
constexpr Kiv::KivArgument constructorArguments[] =
    {{"slot", "Corvel::IntfId"}, {"model", "Kiv::String"}, {}};
// Used by the follow row, the only one here with arguments. The type in that row is null because
// follow returns void.
constexpr Kiv::KivArgument argumentsOfFollow[] = {{"other", "Test::Device"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"slot", 258, type, &kivTypeOf<Corvel::IntfId>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"model", 259, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"neighbour", 260, type, &kivTypeOf<Test::Device>(), nullptr, nullptr, nullptr, 0xb82003ff},
    {"speed", 261, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"isFast", 262, type, &kivTypeOf<bool>(), nullptr, nullptr, nullptr, 0x300000ff},
    {"fastSpeed", 263, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0x500800ff},
    {"follow", 264, type, nullptr, nullptr, nullptr, argumentsOfFollow, 0x101000ff},
    {"controller", 265, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x182002ff},
    {"port", 266, type, &kivTypeOf<bool>(), &kivTypeOf<Bridging::VlanId>(), nullptr, nullptr,
        0xb80103ff},
};

}  // namespace
}  // namespace recordOfDevice

// Leaves out newEntityForAttrLog and genericIfFromCtorArgs, which the record of Card does fill.
// The attribute and iterator hooks are present, as they work on an object that already exists.
constinit const Kiv::KivClass Device::_kivType = {
    {
        .name = recordOfDevice::name,
        .size = sizeof(Device),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfDevice::attributes,
        .attributeCount = std::size(recordOfDevice::attributes),
        .constructorArguments = recordOfDevice::constructorArguments,
        .kind = 0x0082ffff,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Device>,
        .genericIfIterator = Kiv::reflection::iterator<Device>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Device>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Device>,
    },
    kivAccess,
};

// Follows the order of rows 258 to 266. isFast has no field of its own but names a setter,
// isFastIs, beside its getter. controller is overloaded on const, so reader has to settle which
// form is meant. Its setter controllerIs is not named here.
constinit const Kiv::AttributeAccess Device::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Device::slot_>::access,
    Kiv::attribute::ReadOnly<&Device::model_>::access,
    Attribute::neighbour::access,
    Attribute::speed::access,
    Kiv::attribute::Computed<&Device::isFast, &Device::isFastIs>::access,
    Kiv::attribute::Computed<&Device::fastSpeed>::access,
    Kiv::attribute::Computed<&Device::follow>::access,
    Kiv::attribute::Computed<Kiv::attribute::reader(&Device::controller)>::access,
    Attribute::port::access,
};

// slot_ and model_ are const, so the initialiser list is the only place where they can get their
// values.
Device::Device(Corvel::IntfId slot, Kiv::String model) : slot_(slot), model_(model) {}
Device::~Device() = default;
// Needed although the destructor is declared pure, since destroying any derived notifiee ends up
// calling it.
Device::NotifieeConst::~NotifieeConst() = default;

// Turns typed callbacks into one call with the identifier from the attribute table. slot and model
// have no callback because they never change after construction.
class Device::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Device::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onNeighbour() override { changed(260); }
  void onSpeed() override { changed(261); }
  // Passes the key by address, and that address is valid only during this call.
  void onPort(Bridging::VlanId key) override { changed(266, &key); }
  void onPort() override { changed(266); }
};

}  // namespace Test
