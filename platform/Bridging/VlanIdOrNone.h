#pragma once

#include "Corvel/RangedNumber.h"

namespace Bridging {

/// The number of a VLAN, or 0 for none.
class VlanIdOrNone : public Corvel::RangedNumber<VlanIdOrNone, std::uint16_t> {
 public:
  static constexpr std::uint16_t min = 0, max = 4094, initial = 0;
  static constexpr char rangeError[] = "VlanIdOrNone::value > 4094 not allowed";

  using RangedNumber::RangedNumber;
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Bridging
