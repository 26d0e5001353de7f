/*
 * Builds an address with its mask length from parts, stream or text, and refuses a length greater
 * than the family's number of bits. The text constructor parses both parts, then goes through the
 * constructor that takes them, so the same check applies.
 */
#include "Corvel/IpGenPrefixBase.h"

namespace Corvel {

IpGenPrefixBase::IpGenPrefixBase(const IpGenAddr& address, std::uint32_t maskLength)
    : address_(address), maskLength_(maskLength) {
  checkMaskLength();
}

IpGenPrefixBase::IpGenPrefixBase(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
    : address_(in, bogon), maskLength_(in->nextU32()) {
  checkMaskLength();
}

IpGenPrefixBase::IpGenPrefixBase(const Kiv::String& text) {
  if (text.empty()) return;
  const std::string_view address = text.view().substr(0, text.view().find('/'));
  Kiv::String::IteratorConst cursor(text, static_cast<std::uint32_t>(address.size()));
  // Without a slash, the address is the whole text and the cursor already stands at its end.
  Kiv::needString(cursor, text.end(), "/");
  const auto maskLength =
      Kiv::sequenceToValue(cursor, text.end(), static_cast<std::uint32_t*>(nullptr));
  Kiv::strepToValueEnd(text, cursor);
  *this = IpGenPrefixBase(IpGenAddr(Kiv::String(address)), maskLength);
}

IpGenPrefixBase::operator Kiv::String() const {
  // The default would otherwise be written as "/0".
  if (*this == IpGenPrefixBase()) return {};
  return Kiv::String(address_) + "/" + Kiv::valueToStrep(maskLength_);
}

void IpGenPrefixBase::checkMaskLength() const {
  // Without an address the limit stays 0, so only length 0 passes.
  std::uint32_t longest = 0;
  if (address_.af() == AddressFamily::ipv4) longest = 32;
  if (address_.af() == AddressFamily::ipv6) longest = 128;
  if (maskLength_ > longest)
    Kiv::throwRangeException("IpGenPrefixBase::maskLength > 32 for IPv4 or > 128 not allowed");
}

}  // namespace Corvel
