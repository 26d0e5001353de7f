#pragma once

#include "Corvel/RangedNumber.h"

namespace Vxlan {

/// The number of a VXLAN segment, or 16777216 for none. It is its own hash.
class VniOrNone : public Corvel::RangedNumber<VniOrNone, std::uint32_t, Corvel::Hash::itself> {
 public:
  static constexpr std::uint32_t min = 0, max = 16777216, initial = 16777216;
  static constexpr char rangeError[] = "VniOrNone::value < 0 or > 16777216 not allowed";

  using RangedNumber::RangedNumber;
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Vxlan
