#pragma once

#include "Corvel/Number.h"
#include "Corvel/text.h"

namespace Corvel {

/// An IPv4 address. 10.0.0.1 is the number 0x0a000001.
class IpAddr : public Number<IpAddr, std::uint32_t> {
 public:
  using WrittenLike = Kiv::String;

  using Number::Number;
  constexpr IpAddr() noexcept : Number(0) {}
  explicit IpAddr(const Kiv::String& text);

  explicit operator Kiv::String() const;
};

}  // namespace Corvel
