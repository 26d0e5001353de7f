// Made from the schemas. Changes belong there.
#include "types/imported.h"

// Each line answers an extern template declaration in imported.h. A type declared there but not
// instantiated here can fail to link, so a new type needs a line in both.
template struct Kiv::Builtin<Bridging::VlanId>;
template struct Kiv::Builtin<Corvel::IntfId>;
template struct Kiv::Builtin<Corvel::IpAddr>;
template struct Kiv::Builtin<Corvel::IpGenAddr>;
template struct Kiv::Builtin<Kiv::Name>;
template struct Kiv::Builtin<Kiv::String>;
template struct Kiv::Builtin<KivKlast::CollectionControl>;
template struct Kiv::Builtin<Vxlan::Vni>;
template struct Kiv::Builtin<Vxlan::VniOrNone>;
template struct Kiv::Builtin<bool>;
template struct Kiv::Builtin<double>;
template struct Kiv::Builtin<std::uint16_t>;
template struct Kiv::Builtin<std::uint32_t>;
template struct Kiv::Builtin<std::uint64_t>;
