#pragma once

#include <array>
#include <compare>
#include <cstring>
#include <type_traits>
#include <utility>

#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"
#include "Kiv/hash.h"

namespace Corvel {

/// What the addresses have in common that are octets, in the order in which they travel.
template <std::size_t n>
class Octets {
 public:
  constexpr Octets() noexcept = default;
  constexpr explicit Octets(const std::array<std::uint8_t, n>& octets) noexcept : octets_(octets) {}
  Octets(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { in->read(octets_.data(), n); }

  constexpr const std::array<std::uint8_t, n>& octets() const noexcept { return octets_; }

  // A sum of two products keeps addresses apart that count up in both halves.
  std::uint32_t reversedHash() const noexcept {
    const auto [first, last] = halves();
    return static_cast<std::uint32_t>((first * 0xF58D71AE9C47917B + last * 0x9E3779B97F4A7C15) >>
                                      32);
  }
  std::uint32_t hash() const noexcept { return Kiv::bitReverse(reversedHash()); }

  friend bool operator==(const Octets& a, const Octets& b) noexcept {
    return a.halves() == b.halves();
  }
  friend auto operator<=>(const Octets& a, const Octets& b) noexcept {
    return a.halves() <=> b.halves();
  }
  friend Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out,
                                               const Octets& address) {
    out->write(address.octets_.data(), n);
    return out;
  }

 private:
  using Half = std::conditional_t<n <= 8, std::uint32_t, std::uint64_t>;
  static_assert(sizeof(Half) <= n && n <= 2 * sizeof(Half));

  // The first and the last octets as numbers. They overlap if there are fewer than in two numbers.
  std::pair<Half, Half> halves() const noexcept {
    Half first, last;
    std::memcpy(&first, octets_.data(), sizeof first);
    std::memcpy(&last, octets_.data() + n - sizeof last, sizeof last);
    return {Kiv::networkOrder(first), Kiv::networkOrder(last)};
  }

  std::array<std::uint8_t, n> octets_{};
};

}  // namespace Corvel
