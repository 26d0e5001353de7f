#pragma once

#include <bit>
#include <concepts>

#include "Kiv/Connection.h"
#include "Kiv/String.h"

namespace Kiv {

/// A number as it travels: the most significant byte first.
template <std::unsigned_integral T>
constexpr T networkOrder(T value) noexcept {
  if constexpr (std::endian::native == std::endian::big || sizeof(T) == 1)
    return value;
  else if constexpr (sizeof(T) == 2)
    return __builtin_bswap16(value);
  else if constexpr (sizeof(T) == 4)
    return __builtin_bswap32(value);
  else
    return __builtin_bswap64(value);
}

struct ByteConnection {
  class In;
};

/// Reads built-in values. What the stream doesn't hold raises a range error, and nothing is
/// allocated for it.
class ByteConnection::In : public Connection::In {
 public:
  using Connection::In::In;

  bool nextbool() { return nextU8() != 0; }
  std::uint8_t nextU8() { return nextNumber<std::uint8_t>(); }
  std::uint16_t nextU16() { return nextNumber<std::uint16_t>(); }
  std::uint32_t nextU32() { return nextNumber<std::uint32_t>(); }
  std::uint64_t nextU64() { return nextNumber<std::uint64_t>(); }
  std::int32_t nextint() { return static_cast<std::int32_t>(nextU32()); }
  double nextSeconds() { return std::bit_cast<double>(nextU64()); }
  String nextString();

 private:
  template <std::unsigned_integral T>
  T nextNumber() {
    return networkOrder(next<T>());
  }
};

}  // namespace Kiv
