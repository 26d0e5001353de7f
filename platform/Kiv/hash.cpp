/*
 * Mixes a text into 32 bits: whole groups of four bytes first, then the one to three left over,
 * then a last scramble; sums wrap at 32 bits.
 */
#include "Kiv/hash.h"

namespace Kiv {

// Pairs of bytes are read with the least significant one first on every processor.
std::uint32_t paulHsiehHash(const char* text, std::uint32_t length) noexcept {
  if (length == 0) return 0;
  const auto byte = [&](std::uint32_t i) { return static_cast<std::uint8_t>(text[i]); };
  const auto pair = [&](std::uint32_t i) { return std::uint32_t{byte(i)} | byte(i + 1) << 8; };
  // Extends the sign whether or not char is signed: byte 0xff gives 0xffffffff, not 255.
  const auto signedByte = [&](std::uint32_t i) {
    return static_cast<std::uint32_t>(static_cast<std::int8_t>(byte(i)));
  };

  std::uint32_t hash = length;
  std::uint32_t at = 0;
  for (; length - at >= 4; at += 4) {
    hash += pair(at);
    hash = hash << 16 ^ (pair(at + 2) << 11 ^ hash);
    hash += hash >> 11;
  }
  // Of 7 bytes, the loop takes 0 to 3 and case 3 the rest; with none left, no case applies.
  switch (length - at) {
    case 3:
      hash += pair(at);
      hash ^= hash << 16;
      hash ^= signedByte(at + 2) << 18;
      hash += hash >> 11;
      break;
    case 2:
      hash += pair(at);
      hash ^= hash << 11;
      hash += hash >> 17;
      break;
    case 1:
      hash += signedByte(at);
      hash ^= hash << 10;
      hash += hash >> 1;
  }
  hash ^= hash << 3;
  hash += hash >> 5;
  hash ^= hash << 4;
  hash += hash >> 17;
  hash ^= hash << 25;
  return hash + (hash >> 6);
}

}  // namespace Kiv
