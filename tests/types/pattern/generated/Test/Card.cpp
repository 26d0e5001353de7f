// Made from the schema Pattern. Changes belong there.
#include "Test/Card.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfCard {
namespace {

using Kiv::kivTypeOf;

// Describes Card for reflection and defines its out-of-line members. The attribute table repeats
// the rows of Device under the same identifiers and adds voltage and load, with Card as the owner
// of every row. The access table holds just the two additions, and the record names Device as its
// base. The forwarding notifiee reports both the inherited and the added attributes, so a new
// identifier in Device has to be carried over here as well.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Card";
constexpr const Kiv::KivType* type = &Card::_kivType;
// Has to agree in order and type with the Card constructor and with the template arguments of the
// construct and newEntityForAttrLog hooks below.
constexpr Kiv::KivArgument constructorArguments[] =
    {{"slot", "Corvel::IntfId"}, {"model", "Kiv::String"}, {}};
// Belongs to the follow row, which has a null type because follow returns nothing.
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
    {"voltage", 386, type, &kivTypeOf<std::uint16_t>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"load", 387, type, &kivTypeOf<double>(), &kivTypeOf<Bridging::VlanId>(), nullptr, nullptr,
        0xb80103ff},
};

}  // namespace
}  // namespace recordOfCard

// Unlike the record of Device, this one fills newEntityForAttrLog and genericIfFromCtorArgs, since
// a Card can be created through its public constructor.
constinit const Kiv::KivClass Card::_kivType = {
    {
        .name = recordOfCard::name,
        .size = sizeof(Card),
        .base = &Kiv::kivTypeOf<Test::Device>(),
        .attributes = recordOfCard::attributes,
        .attributeCount = std::size(recordOfCard::attributes),
        .constructorArguments = recordOfCard::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Card, Corvel::IntfId, Kiv::String>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Card, Corvel::IntfId, Kiv::String>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Card>,
        .genericIfIterator = Kiv::reflection::iterator<Card>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Card>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Card>,
    },
    kivAccess,
};

// Covers rows 386 and 387 only. The fields behind 258 to 266 are private to Device, which lists
// them in its own kivAccess. Card's first identifier is 128 above Device's first, 258, so 267 to
// 385 do not occur in this table.
constinit const Kiv::AttributeAccess Card::kivAccess[] = {
    Attribute::voltage::access,
    Attribute::load::access,
};

// Card keeps neither argument itself. They go up through Tracked because slot_ and model_ are
// private fields of Device.
Card::Card(Corvel::IntfId slot, Kiv::String model) : Tracked(slot, model) {}
Card::~Card() = default;
Card::NotifieeConst::~NotifieeConst() = default;

// Derives from Card::Notifiee and not from the forwarding class of Device, so the callbacks for
// neighbour, speed and port are written out again with Device's identifiers.
class Card::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Card::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onNeighbour() override { changed(260); }
  void onSpeed() override { changed(261); }
  void onPort(Bridging::VlanId key) override { changed(266, &key); }
  void onPort() override { changed(266); }
  void onVoltage() override { changed(386); }
  // Takes the address of the by-value parameter, which ends with this call, so the key must not be
  // kept by pointer.
  void onLoad(Bridging::VlanId key) override { changed(387, &key); }
  void onLoad() override { changed(387); }
};
// Takes the same two arguments as the constructor and returns the new Card in a ValidPtr.
Kiv::ValidPtr<Card> cardFactory(Corvel::IntfId slot, Kiv::String model) {
  return Kiv::allocate<Card>(slot, model);
}

}  // namespace Test
