/*
 * Describes the enumeration to the framework by the names and values of its enumerators.
 */
#include "Corvel/AddressFamily.h"

namespace Corvel {

namespace {
constexpr Kiv::KivAttr enumerators[] = {
    enumerator("ipv4", AddressFamily::ipv4),
    enumerator("ipv6", AddressFamily::ipv6),
};
}  // namespace

// Initialized at compile time, so it is ready before dynamic initialization.
constinit const Kiv::KivType _kivType_AddressFamily =
    enumerationType("Corvel::AddressFamily", enumerators);

}  // namespace Corvel
