// Made from the schema Pattern. Changes belong there.
#include "Test/Log.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace recordOfLog {
namespace {

using Kiv::kivTypeOf;

// Describes Log to the framework at run time and defines the few members that its header leaves
// open. The constant tables feed _kivType, which fwkType hands out, and kivAccess adds the access
// to the line collection. Generic code can then build a Log from a name, walk its lines or watch
// it without knowing the class. For watching, GenericNotifiee_ turns the typed callbacks into
// calls that carry an attribute number.
[[gnu::section(".kiv.type")]] constexpr char name[] = "Test::Log";
constexpr const Kiv::KivType* type = &Log::_kivType;
// The empty last element marks the end, as the record below takes no count for the arguments.
constexpr Kiv::KivArgument constructorArguments[] = {{"name", "Kiv::Name"}, {}};

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {"name", 130, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x180002ff},
    {"fullName", 141, type, &kivTypeOf<Kiv::Name>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"parent", 138, type, &kivTypeOf<Kiv::Entity>(), nullptr, nullptr, nullptr, 0x382002ff},
    {"parentAttrName", 139, type, &kivTypeOf<Kiv::String>(), nullptr, nullptr, nullptr, 0x100000ff},
    {"entity", 143, type, &kivTypeOf<Kiv::Entity>(), &kivTypeOf<Kiv::String>(), nullptr, nullptr,
        0x102100ff},
    {"line", 258, type, &kivTypeOf<Kiv::String>(), &kivTypeOf<Vxlan::Vni>(), nullptr, nullptr,
        0xb80103ff},
};

}  // namespace
}  // namespace recordOfLog

// The record points to the attribute rows and the rows point back to it through type. Addresses
// alone are needed for that, so the cycle is still constant initialization, which constinit
// enforces: the record is ready before any dynamic initializer runs.
constinit const Kiv::KivClass Log::_kivType = {
    {
        .name = recordOfLog::name,
        .size = sizeof(Log),
        .base = &Kiv::kivTypeOf<Kiv::Entity>(),
        .attributes = recordOfLog::attributes,
        .attributeCount = std::size(recordOfLog::attributes),
        .constructorArguments = recordOfLog::constructorArguments,
        .kind = 0x0082ffff,
        .newEntityForAttrLog = Kiv::newEntityForAttrLog<Log, Kiv::Name>,
        .FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface,
        .genericIfFromCtorArgs = Kiv::reflection::construct<Log, Kiv::Name>,
        .FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Log>,
        .genericIfIterator = Kiv::reflection::iterator<Log>,
        .genericIfIteratorKey = Kiv::reflection::iteratorKey<Log>,
        .genericIfNotifiee = Kiv::reflection::notifiee<Log>,
    },
    kivAccess,
};

// Covers line, the one row that is Log's own; the five rows before it, name to entity, have no
// element here.
constinit const Kiv::AttributeAccess Log::kivAccess[] = {
    Attribute::line::access,
};

Log::Log(Kiv::Name name) : Tracked(name) {}
Log::~Log() = default;
Log::NotifieeConst::~NotifieeConst() = default;

class Log::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<Log::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  // The number must equal the identifier of line in attributes. The key is passed as the address
  // of a parameter, so it is valid only until this call returns.
  void onLine(Vxlan::Vni key) override { changed(258, &key); }
  void onLine() override { changed(258); }
};
Kiv::ValidPtr<Log> logFactory(Kiv::Name name) { return Kiv::allocate<Log>(name); }

}  // namespace Test
