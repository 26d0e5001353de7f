#pragma once

#include <chrono>
#include <cstdint>
#include <sstream>
#include <string>

#include "Kiv/hash.h"

namespace Pelto {

namespace Util {

constexpr std::uint32_t reverse(std::uint32_t word) noexcept { return Kiv::bitReverse(word); }
inline std::uint32_t hash(const char* bytes, std::uint32_t length) noexcept {
  return Kiv::paulHsiehHash(bytes, length);
}

/// What a stream makes of these parts.
template <class... Parts>
std::string text(const Parts&... parts) {
  std::ostringstream whole;
  (whole << ... << parts);
  return whole.str();
}

}  // namespace Util

/// The bytes in the order of memory, with a space after each fourth: "01020304 05".
std::string dumpHex(const void* data, std::uint32_t length);

/// Lets processes of this library take turns in an open folder, until each closes it. Who holds the
/// lock for longer than `longest` isn't one, and is passed over.
void lockFolder(int folder, std::chrono::milliseconds longest);

}  // namespace Pelto
