#pragma once

#include "Corvel/RangedNumber.h"

namespace Interface {

/// The number of an Ethernet port in its device.
class EthPortId : public Corvel::RangedNumber<EthPortId, std::uint16_t> {
 public:
  static constexpr std::uint16_t min = 0, max = 4094, initial = 0;
  static constexpr char rangeError[] =
      "EthPortId::value < EthPortId::min or > EthPortId::max not allowed";

  using RangedNumber::RangedNumber;
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace Interface
