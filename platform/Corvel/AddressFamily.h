#pragma once

#include "Corvel/enumeration.h"

namespace Corvel {

/// What kind of IP address something is. 0 stands for none.
enum class AddressFamily : unsigned int { ipv4 = 1, ipv6 = 2 };

extern const Kiv::KivType _kivType_AddressFamily;
constexpr const Kiv::KivType& kivTypeOf(AddressFamily) noexcept { return _kivType_AddressFamily; }

}  // namespace Corvel
