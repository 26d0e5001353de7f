// Made from the schema Pattern. Changes belong there.
#include "Test/Switch.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfSwitch {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Switch";
constexpr const Kiv::KivType* type = &Switch::_kivType;
// Ends with an empty entry in place of a count, as the lists below do.
constexpr Kiv::KivArgument constructorArguments[] = {{"name", "Kiv::Name"}, {}};
constexpr Kiv::KivArgument argumentsOfLog[] = {{"name", "Kiv::Name"}, {}};
// Same order as the parameters of cardIs() and newCard(): first the key, slot, then model. The row
// for card names slot again as its key.
constexpr Kiv::KivArgument argumentsOfCard[] =
    {{"slot", "Corvel::IntfId"}, {"model", "Kiv::String"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"state", 258, type, &kivTypeOf<bool>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"vlan", 259, type, &kivTypeOf<bool>(), &kivTypeOf<Bridging::VlanId>(), nullptr, nullptr,
        0xb80103ff},
    {"log", 260, type, &kivTypeOf<Test::Log>(), nullptr, nullptr, argumentsOfLog, 0xb92003ff},
    {"card", 261, type, &kivTypeOf<Test::Card>(), &kivTypeOf<Corvel::IntfId>(), "slot",
        argumentsOfCard, 0xb9210300},
};

}  // namespace
}  // namespace recordOfSwitch

// Only constant addresses are used, so the record does not depend on the order in which files are
// initialised. newEntityForDir is left out and stays null. The iterator functions are set because
// vlan and card are keyed collections, and the notifiee function because Switch is an entity.
constinit const Kiv::KivClass Switch::_kivType = {
    {
        .name = recordOfSwitch::name,
        .size = sizeof(Switch),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfSwitch::attributes,
        .attributeCount = std::size(recordOfSwitch::attributes),
        .constructorArguments = recordOfSwitch::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Switch, Kiv::Name>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Switch, Kiv::Name>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Switch>,
        .genericIfIterator = Kiv::reflection::iterator<Switch>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Switch>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Switch>,
    },
    kivAccess,
};

// Holds the four attributes that Switch declares, in the order of rows 258 to 261. Being part of a
// member's definition, it may name the private Attribute.
constinit const Kiv::AttributeAccess Switch::kivAccess[] = {
    Attribute::state::access,
    Attribute::vlan::access,
    Attribute::log::access,
    Attribute::card::access,
};

// logIs() is virtual, but during construction the call reaches Switch::logIs() even when a
// subclass overrides it. An override therefore does not see this first call.
Switch::Switch(Kiv::Name name) : Tracked(name) {
  logIs("");
}
// Runs while log_ and card_ still exist. Here too the call stays in Switch: a subclass's part is
// already destroyed, so its override is not used.
Switch::~Switch() { kivChildrenDel(); }
// Only log and card hold child objects. state and vlan hold plain bools, which go with their
// members.
void Switch::kivChildrenDel() noexcept {
  Kiv::attribute::deleteChildren<Attribute::log, Attribute::card>(*this);
}
// Needed although the declaration is pure, since the destructor of Notifiee calls it.
Switch::NotifieeConst::~NotifieeConst() = default;

// Passes each typed callback on to changed() under one identifier per attribute. Key 7 in vlan
// arrives as changed(259, &key), and a callback without a key as changed(259). state and log have
// no key, so they have one form each. Both overloads of onVlan and onCard are overridden, so
// neither is hidden or lost. The pointer to the key must not be kept after the call.
class Switch::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Switch::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onState() override { changed(258); }
  void onVlan(Bridging::VlanId key) override { changed(259, &key); }
  void onVlan() override { changed(259); }
  void onLog() override { changed(260); }
  void onCard(Corvel::IntfId key) override { changed(261, &key); }
  void onCard() override { changed(261); }
};
// Passes the name to the explicit constructor, which also sets the log before the caller gets the
// pointer.
Kiv::ValidPtr<Switch> switchFactory(Kiv::Name name) { return Kiv::allocate<Switch>(name); }

}  // namespace Test
