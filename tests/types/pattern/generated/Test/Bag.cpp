// Made from the schema Pattern. Changes belong there.
#include "Test/Bag.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfBag {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Bag";
constexpr const Kiv::KivType* type = &Bag::_kivType;

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"place", 258, type, &kivTypeOf<Test::Place>(), &kivTypeOf<Bridging::VlanId>(), nullptr,
        nullptr, 0xb80103ff},
};

}  // namespace
}  // namespace recordOfBag

constinit const Kiv::KivClass Bag::_kivType = {
    {
        .name = recordOfBag::name,
        .size = sizeof(Bag),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfBag::attributes,
        .attributeCount = std::size(recordOfBag::attributes),
        .constructorArguments = nullptr,
        .kind = 0x0082ffff,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Bag>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Bag>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Bag>,
        .genericIfIterator = Kiv::reflection::iterator<Bag>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Bag>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Bag>,
    },
    kivAccess,
};

constinit const Kiv::AttributeAccess Bag::kivAccess[] = {
    Attribute::place::access,
};

Bag::Bag() {}
Bag::~Bag() = default;
Bag::NotifieeConst::~NotifieeConst() = default;

class Bag::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Bag::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onPlace(Bridging::VlanId key) override { changed(258, &key); }
  void onPlace() override { changed(258); }
};
Kiv::ValidPtr<Bag> bagFactory() { return Kiv::allocate<Bag>(); }

}  // namespace Test
