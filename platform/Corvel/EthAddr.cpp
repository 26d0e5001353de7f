/*
 * Converts a MAC address from and to its text, six octets of two hexadecimal digits with colons
 * between them.
 */
#include "Corvel/EthAddr.h"

#include <charconv>
#include <cstdio>

namespace Corvel {

namespace {
constexpr std::size_t textLength = sizeof "00:00:00:00:00:00" - 1;
}

EthAddr::EthAddr(const Kiv::String& text) {
  std::array<std::uint8_t, 6> octets;
  bool isAddress = text.length() == textLength;
  const char* at = text.characters();
  // Each step covers two digits and what follows them. The length is tested first, so no step
  // reads beyond the text.
  for (std::size_t i = 0; isAddress && i != octets.size(); ++i, at += 3) {
    const auto [behind, error] = std::from_chars(at, at + 2, octets[i], 16);
    // A single digit, as in "2:", leaves `behind` short of `at + 2` and is refused.
    isAddress = error == std::errc() && behind == at + 2 && *behind == (i == 5 ? '\0' : ':');
  }
  if (!isAddress) Kiv::throwExpected("a MAC address", text.view());
  *this = EthAddr(octets);
}

EthAddr::operator Kiv::String() const {
  const auto& o = octets();
  char text[textLength + 1];
  std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", o[0], o[1], o[2], o[3], o[4],
                o[5]);
  return text;
}

}  // namespace Corvel
