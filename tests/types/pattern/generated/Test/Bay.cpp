// Made from the schema Pattern. Changes belong there.
#include "Test/Bay.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfBay {
namespace {

using Kiv::kivTypeOf;

// Describes Bay for reflection at run time and defines its out-of-line members. The tables of
// attributes and constructor arguments feed Bay::_kivType, which also points to the access table
// and to hooks that build, read and iterate a Bay through generic interfaces. The attribute rows
// and the forwarding notifiee share one set of identifiers, so label is 259 and tag is 260 in
// both, and the two must change together.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Bay";
// The address of a static member is a constant even before its definition. The rows can therefore
// name their owner here, although _kivType further down needs those rows in turn.
constexpr const Kiv::KivType* type = &Bay::_kivType;
// The record takes no count for this array, unlike for the attributes, so the empty last entry is
// what marks its end.
constexpr Kiv::KivArgument constructorArguments[] = {{"number", "Bridging::VlanId"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"number", 258, type, &kivTypeOf<Bridging::VlanId>(), nullptr, nullptr, nullptr, 0x580002ff},
    {"label", 259, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0xb80003ff},
    {"tag", 260, type, &kivTypeOf<bool>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr, 0xb80103ff},
};

}  // namespace
}  // namespace recordOfBay

// The inner braces fill the KivType part and kivAccess follows it. Being constinit, the record is
// complete before any dynamic initialisation runs.
constinit const Kiv::KivClass Bay::_kivType = {
    {
        .name = recordOfBay::name,
        .size = sizeof(Bay),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfBay::attributes,
        .attributeCount = std::size(recordOfBay::attributes),
        .constructorArguments = recordOfBay::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Bay, Bridging::VlanId>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Bay, Bridging::VlanId>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Bay>,
        .genericIfIterator = Kiv::reflection::iterator<Bay>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Bay>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Bay>,
    },
    kivAccess,
};

// These follow the order of the last three attribute rows, 258 to 260. The rows 130 to 143 have no
// entry here.
constinit const Kiv::AttributeAccess Bay::kivAccess[] = {
    Kiv::attribute::ReadOnly<&Bay::number_>::access,
    Attribute::label::access,
    Attribute::tag::access,
};

Bay::Bay(Bridging::VlanId number) : number_(number) {}
Bay::~Bay() = default;
// A pure virtual destructor still needs a body, because the destructor of Notifiee calls it.
Bay::NotifieeConst::~NotifieeConst() = default;

class Bay::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Bay::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onLabel() override { changed(259); }
  // The pointer refers to the parameter, so it is valid only until this call returns.
  void onTag(Kiv::String key) override { changed(260, &key); }
  void onTag() override { changed(260); }
};
Kiv::ValidPtr<Bay> bayFactory(Bridging::VlanId number) { return Kiv::allocate<Bay>(number); }

}  // namespace Test
