#pragma once

#include "Corvel/AddressFamily.h"
#include "Corvel/Ip6Addr.h"
#include "Corvel/IpAddr.h"

namespace Corvel {

/// An IPv4 or IPv6 address, or none: that is the default, and its text is empty.
class IpGenAddr {
 public:
  using WrittenLike = Kiv::String;

  constexpr IpGenAddr() noexcept = default;
  constexpr IpGenAddr(IpAddr address) noexcept;
  constexpr IpGenAddr(const Ip6Addr& address) noexcept
      : af_(AddressFamily::ipv6), octets_(address) {}
  explicit IpGenAddr(const Kiv::String& text);
  IpGenAddr(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon);

  explicit operator Kiv::String() const;

  constexpr AddressFamily af() const noexcept { return af_; }
  /// Of an IPv4 address.
  constexpr IpAddr ipAddr() const noexcept;
  /// Of an IPv6 address. One of IPv4 has its octets at the front, and 0 behind them.
  constexpr const Ip6Addr& ip6Addr() const noexcept { return octets_; }
  /// The address without the bits behind a mask of this length.
  IpGenAddr network(std::uint32_t maskLength) const noexcept;

  std::uint32_t reversedHash() const noexcept { return octets_.reversedHash(); }
  std::uint32_t hash() const noexcept { return octets_.hash(); }

  friend bool operator==(const IpGenAddr&, const IpGenAddr&) noexcept = default;
  friend auto operator<=>(const IpGenAddr&, const IpGenAddr&) noexcept = default;
  friend Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out,
                                               const IpGenAddr& address) {
    return out << address.af_ << address.octets_;
  }

 private:
  AddressFamily af_{};
  Ip6Addr octets_;
};

constexpr IpGenAddr::IpGenAddr(IpAddr address) noexcept
    : af_(AddressFamily::ipv4),
      octets_({static_cast<std::uint8_t>(address.value() >> 24),
               static_cast<std::uint8_t>(address.value() >> 16),
               static_cast<std::uint8_t>(address.value() >> 8),
               static_cast<std::uint8_t>(address.value())}) {}

constexpr IpAddr IpGenAddr::ipAddr() const noexcept {
  const auto& octets = octets_.octets();
  return IpAddr(std::uint32_t{octets[0]} << 24 | octets[1] << 16 | octets[2] << 8 | octets[3]);
}

}  // namespace Corvel
