#pragma once

#include "Corvel/Number.h"
#include "Corvel/text.h"

namespace Corvel {

/// A number from `Self::min` to `Self::max`, at first `Self::initial`. Any other raises a range
/// error with the text `Self::rangeError`, wherever it comes from.
template <class Self, std::unsigned_integral Value, Hash kind = Hash::mixed>
class RangedNumber : public Number<Self, Value, kind> {
 public:
  using WrittenLike = std::uint64_t;

  constexpr RangedNumber() noexcept : RangedNumber::Number(Self::initial) {}
  constexpr RangedNumber(std::uint64_t value) : RangedNumber::Number(checked(value)) {}
  RangedNumber(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
      : RangedNumber(typename RangedNumber::Number(in, bogon).value()) {}

  constexpr explicit operator std::uint64_t() const noexcept { return this->value(); }

 private:
  static constexpr Value checked(std::uint64_t value) {
    if (value < Self::min || value > Self::max) Kiv::throwRangeException(Self::rangeError);
    return static_cast<Value>(value);
  }
};

}  // namespace Corvel
