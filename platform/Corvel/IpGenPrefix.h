#pragma once

#include "Corvel/IpGenPrefixBase.h"

namespace Corvel {

/// A network: "10.0.0.0/8". The bits behind the mask are cleared, so "10.0.0.1/8" is the same one.
class IpGenPrefix : public IpGenPrefixBase {
 public:
  constexpr IpGenPrefix() noexcept = default;
  IpGenPrefix(const IpGenAddr& address, std::uint32_t maskLength)
      : IpGenPrefix(IpGenPrefixBase(address, maskLength)) {}
  explicit IpGenPrefix(const Kiv::String& text) : IpGenPrefix(IpGenPrefixBase(text)) {}
  IpGenPrefix(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
      : IpGenPrefix(IpGenPrefixBase(in, bogon)) {}
  explicit IpGenPrefix(const IpGenPrefixBase& host)
      : IpGenPrefixBase(host.address().network(host.maskLength()), host.maskLength()) {}
};

}  // namespace Corvel
