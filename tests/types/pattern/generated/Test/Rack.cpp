// Made from the schema Pattern. Changes belong there.
#include "Test/Rack.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfRack {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Rack";
// Taking the address before the definition works because the header declares the record. Each row
// below names it as owner, including rows such as parent that Rack does not declare itself.
constexpr const Kiv::KivType* type = &Rack::_kivType;
constexpr Kiv::KivArgument constructorArguments[] = {{"name", "Kiv::Name"}, {}};
// For a keyed child the first argument is the key, and its name is repeated in the child's row:
// number for bay, name for host. spare takes an argument too, but its row has no key.
constexpr Kiv::KivArgument argumentsOfBay[] = {{"number", "Bridging::VlanId"}, {}};
constexpr Kiv::KivArgument argumentsOfHost[] = {{"name", "Kiv::Name"}, {}};
constexpr Kiv::KivArgument argumentsOfSpare[] = {{"name", "Kiv::Name"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"bay", 258, type, &kivTypeOf<Test::Bay>(), &kivTypeOf<Bridging::VlanId>(), "number",
        argumentsOfBay, 0xbd210300},
    {"host", 259, type, &kivTypeOf<Test::Host>(), &kivTypeOf<Kiv::Name>(), "name", argumentsOfHost,
        0xb9210300},
    {"spare", 260, type, &kivTypeOf<Test::Host>(), nullptr, nullptr, argumentsOfSpare, 0xb12003ff},
};

}  // namespace
}  // namespace recordOfRack

// The inner braces fill the KivType part and kivAccess what KivClass adds. base names Kiv::Entity,
// although the C++ base is Tracked over NamedEntity. Rack sets newEntityForDir, which Switch
// leaves out, and the tests expect it just for placeable types.
constinit const Kiv::KivClass Rack::_kivType = {
    {
        .name = recordOfRack::name,
        .size = sizeof(Rack),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfRack::attributes,
        .attributeCount = std::size(recordOfRack::attributes),
        .constructorArguments = recordOfRack::constructorArguments,
        .kind = 0x008205ff,
        .newEntityForDir = Kiv::reflection::newEntityForDir<Rack>,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Rack, Kiv::Name>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Rack, Kiv::Name>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Rack>,
        .genericIfIterator = Kiv::reflection::iterator<Rack>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Rack>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Rack>,
    },
    kivAccess,
};

// Only the three attributes that Rack declares are here, in the order of their rows. The five rows
// before them, name to entity, have no entry in this array.
constinit const Kiv::AttributeAccess Rack::kivAccess[] = {
    Attribute::bay::access,
    Attribute::host::access,
    Attribute::spare::access,
};

// spare_ is already constructed when the body runs, so the ordinary setter can be used on it.
Rack::Rack(Kiv::Name name) : Tracked(name) {
  spareIs("");
}
// The children must go here, while bay_, host_ and spare_ still exist. By the time a base
// destructor runs, these members are destroyed and the call would no longer reach Rack's version.
Rack::~Rack() { kivChildrenDel(); }
// A new child attribute has to be added to this list as well. As the method is noexcept, an
// exception that escaped from a deletion would end the program.
void Rack::kivChildrenDel() noexcept {
  Kiv::attribute::deleteChildren<Attribute::bay, Attribute::host, Attribute::spare>(*this);
}
// A pure virtual destructor still needs a body, because the destructor of each derived class calls
// it.
Rack::NotifieeConst::~NotifieeConst() = default;

// Turns the typed callbacks into calls of changed() with the attribute's identifier. For a bay
// with key 5, onBay(key) becomes changed(258, &key), while onBay() becomes changed(258). The
// numbers must match the rows of attributes and the aliases in Rack::Attribute. The key pointer
// refers to a parameter, so it is valid only during the call.
class Rack::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Rack::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  void onBay(Bridging::VlanId key) override { changed(258, &key); }
  void onBay() override { changed(258); }
  void onHost(Kiv::Name key) override { changed(259, &key); }
  void onHost() override { changed(259); }
  void onSpare() override { changed(260); }
};
Kiv::ValidPtr<Rack> rackFactory(Kiv::Name name) { return Kiv::allocate<Rack>(name); }

}  // namespace Test
