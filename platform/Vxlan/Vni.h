#pragma once

#include "Corvel/RangedNumber.h"

namespace Vxlan {

/// The number of a VXLAN segment. It is its own hash.
class Vni : public Corvel::RangedNumber<Vni, std::uint32_t, Corvel::Hash::itself> {
 public:
  static constexpr std::uint32_t min = 0, max = 16777215, initial = 0;
  static constexpr char rangeError[] = "Vni::value < Vni::min or > Vni::max not allowed";

  using RangedNumber::RangedNumber;
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Vxlan
