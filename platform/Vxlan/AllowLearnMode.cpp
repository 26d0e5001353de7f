/*
 * Pairs the three learning modes with their names and builds from them the type description that
 * kivTypeOf() hands out.
 */
#include "Vxlan/AllowLearnMode.h"

namespace Vxlan {

namespace {
constexpr Kiv::KivAttr enumerators[] = {
    Corvel::enumerator("any", AllowLearnMode::any),
    Corvel::enumerator("floodList", AllowLearnMode::floodList),
    Corvel::enumerator("prefixList", AllowLearnMode::prefixList),
};
}  // namespace

constinit const Kiv::KivType _kivType_AllowLearnMode =
    Corvel::enumerationType("Vxlan::AllowLearnMode", enumerators);

}  // namespace Vxlan
