#pragma once

#include "Corvel/enumeration.h"

namespace Vxlan {

/// From which remote VTEPs hosts are learned. Other processes rely on the numbers.
enum class AllowLearnMode : unsigned int { any, floodList, prefixList };

extern const Kiv::KivType _kivType_AllowLearnMode;
constexpr const Kiv::KivType& kivTypeOf(AllowLearnMode) noexcept { return _kivType_AllowLearnMode; }

using Corvel::operator<<, Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Vxlan
