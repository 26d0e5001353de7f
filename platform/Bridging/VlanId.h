/*
 * Limits a 16-bit number to the VLANs that can be used, 1 to 4094.
 */
#pragma once

#include "Corvel/RangedNumber.h"

namespace Bridging {

/// The number of a VLAN.
class VlanId : public Corvel::RangedNumber<VlanId, std::uint16_t> {
 public:
  // 802.1Q reserves 0 and 4095.
  static constexpr std::uint16_t min = 1, max = 4094, initial = 1;
  static constexpr char rangeError[] = "VlanId::value < 1 or > 4094 not allowed";

  using RangedNumber::RangedNumber;
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Bridging
