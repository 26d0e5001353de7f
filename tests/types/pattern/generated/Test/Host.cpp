// Made from the schema Pattern. Changes belong there.
#include "Test/Host.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfHost {
namespace {

using Kiv::kivTypeOf;

// Describes Host for reflection and defines its construction, its teardown and its forwarding
// notifiee. The attribute table gives each attribute an identifier, a type and, for maps, a key
// type, while kivAccess holds the matching way to reach it. The constructor sets up the log, and
// the destructor deletes the children under card and log before the fields go away. An attribute
// added to Host needs a row, an access entry and, if it notifies, a callback, all in step.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Host";
// Used as the owner in every row, including those for 130 to 143, which the tables of the other
// entities repeat with their own type.
constexpr const Kiv::KivType* type = &Host::_kivType;
// A Host is built from its name alone, which is also the one type that the construct and
// newEntityForAttrLog hooks are given below.
constexpr Kiv::KivArgument constructorArguments[] = {{"name", "Kiv::Name"}, {}};
// The key of a card is its slot alone, but making one also takes a model. The card row therefore
// carries both the key name and this list, which matches the constructor arguments of Card.
constexpr Kiv::KivArgument argumentsOfCard[] =
    {{"slot", "Corvel::IntfId"}, {"model", "Kiv::String"}, {}};
// The log row has arguments but no key type, as a Host has a single log and not a map of them.
constexpr Kiv::KivArgument argumentsOfLog[] = {{"name", "Kiv::Name"}, {}};
// Belongs to the sum row, which has a result type as well as arguments. The reset row has neither.
constexpr Kiv::KivArgument argumentsOfSum[] = {{"a", "U16"}, {"b", "U16"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"enabled", 258, type, &kivTypeOf<bool>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"changes", 259, type, &kivTypeOf<std::uint64_t>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"colour", 260, type, &kivTypeOf<Test::Colour>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"uptime", 261, type, &kivTypeOf<double>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"title", 262, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"gateway", 263, type, &kivTypeOf<Corvel::IpAddr>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"home", 264, type, &kivTypeOf<Test::Place>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"vniOfVlan", 265, type, &kivTypeOf<Vxlan::VniOrNone>(), &kivTypeOf<Bridging::VlanId>(),
        nullptr, nullptr, 0xb80103ff},
    {"hits", 266, type, &kivTypeOf<std::uint32_t>(), &kivTypeOf<Test::Place>(), nullptr, nullptr,
        0xb80103ff},
    {"member", 267, type, &kivTypeOf<bool>(), &kivTypeOf<Corvel::IpAddr>(), nullptr, nullptr,
        0xb80103ff},
    {"part", 268, type, &kivTypeOf<Test::Part>(), &kivTypeOf<Test::Place>(), "place", nullptr,
        0xb80103ff},
    {"rank", 269, type, &kivTypeOf<bool>(), &kivTypeOf<Corvel::IpAddr>(), nullptr, nullptr,
        0xb80103ff},
    {"journal", 270, type, &kivTypeOf<Test::Log>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0xb82103ff},
    {"card", 271, type, &kivTypeOf<Test::Card>(), &kivTypeOf<Corvel::IntfId>(), "slot",
        argumentsOfCard, 0xb9210300},
    {"log", 272, type, &kivTypeOf<Test::Log>(), nullptr, nullptr, argumentsOfLog, 0xb12003ff},
    {"maxCards", 273, type, &kivTypeOf<std::uint16_t>(), nullptr, nullptr, nullptr, 0x500800ff},
    {"cardCount", 274, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"sum", 275, type, &kivTypeOf<std::uint32_t>(), nullptr, nullptr, argumentsOfSum, 0x101000ff},
    {"reset", 276, type, nullptr, nullptr, nullptr, nullptr, 0x101000ff},
};

}  // namespace
}  // namespace recordOfHost

// Also fills newEntityForDir, which the records of Bay and Card leave out. Designated initialisers
// must keep the order in which the members are declared, so a new hook cannot go just anywhere in
// this list.
constinit const Kiv::KivClass Host::_kivType = {
    {
        .name = recordOfHost::name,
        .size = sizeof(Host),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfHost::attributes,
        .attributeCount = std::size(recordOfHost::attributes),
        .constructorArguments = recordOfHost::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForDir = Kiv::reflection::newEntityForDir<Host>,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Host, Kiv::Name>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Host, Kiv::Name>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Host>,
        .genericIfIterator = Kiv::reflection::iterator<Host>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Host>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Host>,
    },
    kivAccess,
};

// Nineteen entries in the order of rows 258 to 276. The first fifteen go through the aliases in
// Attribute. The last four call member functions, and reset is among them although it yields no
// value.
constinit const Kiv::AttributeAccess Host::kivAccess[] = {
    Attribute::enabled::access,
    Attribute::changes::access,
    Attribute::colour::access,
    Attribute::uptime::access,
    Attribute::title::access,
    Attribute::gateway::access,
    Attribute::home::access,
    Attribute::vniOfVlan::access,
    Attribute::hits::access,
    Attribute::member::access,
    Attribute::part::access,
    Attribute::rank::access,
    Attribute::journal::access,
    Attribute::card::access,
    Attribute::log::access,
    Kiv::attribute::Computed<&Host::maxCards>::access,
    Kiv::attribute::Computed<&Host::cardCount>::access,
    Kiv::attribute::Computed<&Host::sum>::access,
    Kiv::attribute::Computed<&Host::reset>::access,
};

Host::Host(Kiv::Name name) : Tracked(name) {
  // Runs in the body, when the base and all fields have been initialised, so logIs works on a
  // complete Host.
  logIs("");
}
// The children go first, while the fields of Host still exist. Those are destroyed only after this
// body has finished.
Host::~Host() { kivChildrenDel(); }
// Being noexcept, this ends the program if an exception escapes from deleting a child.
void Host::kivChildrenDel() noexcept {
  // Names card and log only. The journal also has entries of type Log, but it is not in this list
  // and so is not cleared here.
  Kiv::attribute::deleteChildren<Attribute::card, Attribute::log>(*this);
}
// The destructor of each notifiee calls this one, so it needs a body despite being declared pure.
Host::NotifieeConst::~NotifieeConst() = default;

// Reports a change in any of the attributes 258 to 272 by identifier. The rows 273 to 276 are
// functions with no callback, so nothing is forwarded for them.
class Host::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Host::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onEnabled() override { changed(258); }
  void onChanges() override { changed(259); }
  void onColour() override { changed(260); }
  void onUptime() override { changed(261); }
  void onTitle() override { changed(262); }
  void onGateway() override { changed(263); }
  void onHome() override { changed(264); }
  // The key has the type given in the row with the same identifier: a VlanId for 265, a Place for
  // 266, an IpAddr for 267. Changing a key type means changing both places.
  void onVniOfVlan(Bridging::VlanId key) override { changed(265, &key); }
  void onVniOfVlan() override { changed(265); }
  // The key comes by reference, so this is the address of the caller's Place and not of a copy. It
  // should be used only during the call.
  void onHits(const Place& key) override { changed(266, &key); }
  void onHits() override { changed(266); }
  void onMember(Corvel::IpAddr key) override { changed(267, &key); }
  void onMember() override { changed(267); }
  void onPart(const Place& key) override { changed(268, &key); }
  void onPart() override { changed(268); }
  void onRank(Corvel::IpAddr key) override { changed(269, &key); }
  void onRank() override { changed(269); }
  void onJournal(Kiv::String key) override { changed(270, &key); }
  void onJournal() override { changed(270); }
  // Forwards the slot alone, as that is the whole key of a card. The model is not part of it.
  void onCard(Corvel::IntfId key) override { changed(271, &key); }
  void onCard() override { changed(271); }
  void onLog() override { changed(272); }
};
// The constructor has already called logIs by the time the new Host is returned.
Kiv::ValidPtr<Host> hostFactory(Kiv::Name name) { return Kiv::allocate<Host>(name); }

}  // namespace Test
