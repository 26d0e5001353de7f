/*
 * A value of four fields that are set on construction and have no setters. It is made from its
 * parts or read from a stream, and names its fields for the base class through fields().
 */
#pragma once

#include "Corvel/EthAddr.h"
#include "Corvel/IpAddr.h"
#include "Corvel/Record.h"

namespace Arp {

/// The MAC address that answers for an IPv4 address.
class ArpEntry : public Corvel::Record<ArpEntry> {
 public:
  static constexpr char typeName[] = "Arp::ArpEntry";
  // The order is that of the members below, in which the stream constructor reads them too.
  static constexpr auto fields() {
    return std::tuple(
        std::pair("ipAddr", &ArpEntry::ipAddr_), std::pair("ethAddr", &ArpEntry::ethAddr_),
        std::pair("isLearned", &ArpEntry::isLearned_), std::pair("isStale", &ArpEntry::isStale_));
  }

  constexpr ArpEntry() noexcept = default;
  constexpr ArpEntry(Corvel::IpAddr ipAddr, const Corvel::EthAddr& ethAddr, bool isLearned = true,
                     bool isStale = false) noexcept
      : ipAddr_(ipAddr), ethAddr_(ethAddr), isLearned_(isLearned), isStale_(isStale) {}
  // Members are initialized in the order of their declaration, and each takes its part from `in`.
  // Moving a member below would change what is read into it.
  ArpEntry(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
      : ipAddr_(in, bogon),
        ethAddr_(in, bogon),
        isLearned_(in->nextbool()),
        isStale_(in->nextbool()) {}

  constexpr const Corvel::IpAddr& ipAddr() const noexcept { return ipAddr_; }
  constexpr const Corvel::EthAddr& ethAddr() const noexcept { return ethAddr_; }
  /// From the network, not configured.
  constexpr bool isLearned() const noexcept { return isLearned_; }
  /// Not confirmed for a while.
  constexpr bool isStale() const noexcept { return isStale_; }

 private:
  Corvel::IpAddr ipAddr_;
  Corvel::EthAddr ethAddr_;
  bool isLearned_ = true;
  bool isStale_ = false;
};

}  // namespace Arp
