// Made from the schemas. Changes belong there.
#pragma once

#include "Kiv/Builtin.h"
#include "Bridging/VlanId.h"
#include "Corvel/IntfId.h"
#include "Corvel/IpAddr.h"
#include "Corvel/IpGenAddr.h"
#include "Kiv/String.h"
#include "KivKlast/CollectionControl.h"
#include "Vxlan/Vni.h"
#include "Vxlan/VniOrNone.h"

// The records of other libraries' types are compiled in one place only, imported.cpp.
extern template struct Kiv::Builtin<Bridging::VlanId>;
extern template struct Kiv::Builtin<Corvel::IntfId>;
extern template struct Kiv::Builtin<Corvel::IpAddr>;
extern template struct Kiv::Builtin<Corvel::IpGenAddr>;
extern template struct Kiv::Builtin<Kiv::Name>;
extern template struct Kiv::Builtin<Kiv::String>;
extern template struct Kiv::Builtin<KivKlast::CollectionControl>;
extern template struct Kiv::Builtin<Vxlan::Vni>;
extern template struct Kiv::Builtin<Vxlan::VniOrNone>;
extern template struct Kiv::Builtin<bool>;
extern template struct Kiv::Builtin<double>;
extern template struct Kiv::Builtin<std::uint16_t>;
extern template struct Kiv::Builtin<std::uint32_t>;
extern template struct Kiv::Builtin<std::uint64_t>;
