#pragma once

#include "Corvel/Octets.h"
#include "Corvel/text.h"

namespace Corvel {

/// A MAC address. Its text is "02:00:00:00:00:01".
class EthAddr : public Octets<6> {
 public:
  using WrittenLike = Kiv::String;

  using Octets::Octets;
  constexpr EthAddr() noexcept = default;
  explicit EthAddr(const Kiv::String& text);

  explicit operator Kiv::String() const;
};

}  // namespace Corvel
