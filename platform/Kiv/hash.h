#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace Kiv {

/// The 32 bits in the opposite order.
constexpr std::uint32_t bitReverse(std::uint32_t x) noexcept {
  x = (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
  x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
  x = (x >> 4 & 0x0f0f0f0f) | (x & 0x0f0f0f0f) << 4;
  return __builtin_bswap32(x);
}

/// Paul Hsieh's hash of a text.
std::uint32_t paulHsiehHash(const char* characters, std::uint32_t length) noexcept;

/// Bob Jenkins' one-at-a-time hash.
class OneAtATimeHash {
 public:
  constexpr OneAtATimeHash& addByte(std::uint8_t byte) noexcept {
    hash_ += byte;
    hash_ += hash_ << 10;
    hash_ ^= hash_ >> 6;
    return *this;
  }
  /// Its four bytes, the least significant one first.
  constexpr OneAtATimeHash& addWord(std::uint32_t word) noexcept {
    for (int shift = 0; shift < 32; shift += 8) addByte(static_cast<std::uint8_t>(word >> shift));
    return *this;
  }
  constexpr std::uint32_t result() const noexcept {
    std::uint32_t hash = hash_;
    hash += hash << 3;
    hash ^= hash >> 11;
    return hash + (hash << 15);
  }

 private:
  std::uint32_t hash_ = 0;
};

/// Hash of a 64-bit number whose bit-reversed form is a cheap mix: see rhash2().
constexpr std::uint32_t reversedHashU64(std::uint64_t x) noexcept {
  return static_cast<std::uint32_t>(x * 0x9E3779B97F4A7C15 >> 32);
}
constexpr std::uint32_t kivHashU64(std::uint64_t x) noexcept {
  return bitReverse(reversedHashU64(x));
}

struct False {};

/// The bit-reversed hash of a key, by which the tables place and order their entries. A key type
/// has hash() alone, or, where the hash is its own to choose, also reversedHash(): a cheap mix, of
/// which hash() is the reversal. Then a lookup reverses nothing. A number is its own hash.
template <class Key>
constexpr std::uint32_t rhash2(const Key& key, False = {}) noexcept {
  if constexpr (requires { key.reversedHash(); })
    return key.reversedHash();
  else if constexpr (std::is_integral_v<Key>)
    return bitReverse(static_cast<std::uint32_t>(key));
  else
    return bitReverse(key.hash());
}

}  // namespace Kiv
