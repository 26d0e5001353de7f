/*
 * Converts the address types to and from text with inet_pton and inet_ntop, and checks generic
 * addresses that arrive on a stream. A generic address chooses its family by the text and leaves
 * the parsing to that family's type. IPv4 numbers are swapped to and from network order around the
 * C functions; IPv6 octets are in it already.
 */
#include "Corvel/IpGenAddr.h"

#include <arpa/inet.h>

#include <cstring>

// The text forms of all three address types.

namespace Corvel {

namespace {

void parse(int family, const Kiv::String& text, void* octets, const char* expected) {
  // inet_pton stops at the first null character, so without this check anything behind one would
  // be ignored.
  const bool isWhole = std::strlen(text.characters()) == text.length();
  if (!isWhole || inet_pton(family, text.characters(), octets) != 1)
    Kiv::throwExpected(expected, text.view());
}

Kiv::String print(int family, const void* octets) {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(family, octets, text, sizeof text);
}

}  // namespace

IpAddr::IpAddr(const Kiv::String& text) : IpAddr() {
  std::uint32_t octets;
  parse(AF_INET, text, &octets, "an IPv4 address");
  *this = IpAddr(Kiv::networkOrder(octets));
}

IpAddr::operator Kiv::String() const {
  const std::uint32_t octets = Kiv::networkOrder(value());
  return print(AF_INET, &octets);
}

Ip6Addr::Ip6Addr(const Kiv::String& text) {
  std::array<std::uint8_t, 16> octets;
  parse(AF_INET6, text, octets.data(), "an IPv6 address");
  *this = Ip6Addr(octets);
}

Ip6Addr::operator Kiv::String() const { return print(AF_INET6, octets().data()); }

IpGenAddr::IpGenAddr(const Kiv::String& text) {
  if (text.view().find(':') != std::string_view::npos)
    *this = Ip6Addr(text);
  else if (!text.empty())
    *this = IpAddr(text);
}

IpGenAddr::operator Kiv::String() const {
  switch (af_) {
    case AddressFamily::ipv4:
      return Kiv::String(ipAddr());
    case AddressFamily::ipv6:
      return Kiv::String(ip6Addr());
  }
  return {};
}

IpGenAddr IpGenAddr::network(std::uint32_t maskLength) const noexcept {
  auto octets = octets_.octets();
  for (std::size_t bit = maskLength; bit < 8 * octets.size(); ++bit)
    octets[bit / 8] &= ~(0x80 >> bit % 8);
  IpGenAddr network = *this;
  network.octets_ = Ip6Addr(octets);
  return network;
}

// Only what the other constructors make passes: equal addresses have equal octets.
IpGenAddr::IpGenAddr(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
    : af_(static_cast<AddressFamily>(in->nextU32())), octets_(in, bogon) {
  if (af_ == AddressFamily::ipv6) return;
  // An IPv4 address rebuilt from its first four octets has zeros behind them, so others there are
  // refused. Any other family must equal the default, zero octets included.
  if (*this != (af_ == AddressFamily::ipv4 ? IpGenAddr(ipAddr()) : IpGenAddr()))
    Kiv::throwRangeException("IpGenAddr: no address of this family has these octets");
}

}  // namespace Corvel
