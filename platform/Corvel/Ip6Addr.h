/*
 * Holds sixteen octets in network order; comparison, hash and stream form come from the base, only
 * the text form is added.
 */
#pragma once

#include "Corvel/Octets.h"
#include "Corvel/text.h"

namespace Corvel {

/// An IPv6 address.
class Ip6Addr : public Octets<16> {
 public:
  using WrittenLike = Kiv::String;

  using Octets::Octets;
  constexpr Ip6Addr() noexcept = default;
  explicit Ip6Addr(const Kiv::String& text);

  explicit operator Kiv::String() const;
};

}  // namespace Corvel
