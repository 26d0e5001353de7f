#include "Pelto/Util.h"

namespace Pelto {

std::string dumpHex(const void* data, std::uint32_t length) {
  constexpr char digits[] = "0123456789abcdef";
  const auto* bytes = static_cast<const unsigned char*>(data);
  std::string text;
  for (std::uint32_t i = 0; i < length; ++i) {
    if (i > 0 && i % 4 == 0) text += ' ';
    text += digits[bytes[i] >> 4];
    text += digits[bytes[i] & 15];
  }
  return text;
}

}  // namespace Pelto
