/*
 * Gives a type that passes itself as Self one unsigned number with comparison, hash and stream
 * form, so that it adds only what is its own.
 */
#pragma once

#include <compare>
#include <concepts>

#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"
#include "Kiv/hash.h"

namespace Corvel {

/// Whether a number is its own hash, or mixed.
enum class Hash { itself, mixed };

/// What the value types have in common that hold one number.
template <class Self, std::unsigned_integral Value, Hash kind = Hash::mixed>
class Number {
 public:
  constexpr explicit Number(Value value) noexcept : value_(value) {}
  Number(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) {
    in->read(&value_, sizeof value_);
    // The number arrives in network order: the octets 0a 00 00 01 become 0x0a000001 on any host.
    value_ = Kiv::networkOrder(value_);
  }

  constexpr Value value() const noexcept { return value_; }
  // With Hash::itself, hash() reverses these bits once more and gets the number back: 1 becomes
  // 0x80000000 here, then 1 again.
  constexpr std::uint32_t reversedHash() const noexcept {
    return kind == Hash::mixed ? Kiv::reversedHashU64(value_) : Kiv::bitReverse(value_);
  }
  constexpr std::uint32_t hash() const noexcept { return Kiv::bitReverse(reversedHash()); }

  friend constexpr bool operator==(Self a, Self b) noexcept { return a.value() == b.value(); }
  friend constexpr auto operator<=>(Self a, Self b) noexcept { return a.value() <=> b.value(); }
  friend Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out, Self number) {
    return out << number.value();
  }

 private:
  Value value_;
};

}  // namespace Corvel
