/*
 * Keeps an address and a mask length together as one value that can be compared, hashed, streamed
 * and written as text. The constructors that take parts, a stream or a text refuse a length that
 * the address's family can't have, and no setter changes one part without the other.
 */
#pragma once

#include "Corvel/IpGenAddr.h"

namespace Corvel {

/// An address and the length of its network mask, written as "10.0.0.1/8". The default has neither,
/// and an empty text.
class IpGenPrefixBase {
 public:
  using WrittenLike = Kiv::String;

  constexpr IpGenPrefixBase() noexcept = default;
  IpGenPrefixBase(const IpGenAddr& address, std::uint32_t maskLength);
  explicit IpGenPrefixBase(const Kiv::String& text);
  IpGenPrefixBase(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon);

  explicit operator Kiv::String() const;

  constexpr const IpGenAddr& address() const noexcept { return address_; }
  constexpr std::uint32_t maskLength() const noexcept { return maskLength_; }

  std::uint32_t hash() const noexcept;

  friend bool operator==(const IpGenPrefixBase&, const IpGenPrefixBase&) noexcept = default;
  friend auto operator<=>(const IpGenPrefixBase&, const IpGenPrefixBase&) noexcept = default;
  friend Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out,
                                               const IpGenPrefixBase& prefix) {
    return out << prefix.address_ << prefix.maskLength_;
  }

 private:
  void checkMaskLength() const;

  // The order of these two matters: the stream constructor reads them in it, as operator<< writes
  // them, and comparison looks at the address before the mask length.
  IpGenAddr address_;
  std::uint32_t maskLength_ = 0;
};

// Thomas Wang's integer hash. Other processes compute the same.
inline std::uint32_t IpGenPrefixBase::hash() const noexcept {
  std::uint32_t hash = maskLength_;
  if (address_.af() == AddressFamily::ipv4)
    hash ^= address_.ipAddr().value();
  else if (address_.af() == AddressFamily::ipv6)
    hash ^= address_.ip6Addr().hash();
  else
    return 0;
  hash = ~hash + (hash << 15);
  hash ^= hash >> 12;
  hash += hash << 2;
  hash ^= hash >> 4;
  hash *= 2057;
  return hash ^ hash >> 16;
}

}  // namespace Corvel
