#pragma once

#include <memory>
#include <new>

#include "Kiv/KivType.h"
#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"

namespace Kiv {

/// Reads a value from the attribute log, range-tested by its type.
template <class T>
T nextValue(NboAttrLog::In& in) {
  if constexpr (std::is_same_v<T, bool>)
    return in.nextbool();
  else if constexpr (std::is_same_v<T, double>)
    return in.nextSeconds();
  else if constexpr (std::is_enum_v<T>)
    return static_cast<T>(in.nextU32());
  else if constexpr (std::is_integral_v<T> && sizeof(T) == 1)
    return static_cast<T>(in.nextU8());
  else if constexpr (std::is_integral_v<T> && sizeof(T) == 2)
    return static_cast<T>(in.nextU16());
  else if constexpr (std::is_integral_v<T> && sizeof(T) == 4)
    return static_cast<T>(in.nextU32());
  else if constexpr (std::is_integral_v<T>)
    return static_cast<T>(in.nextU64());
  else if constexpr (std::is_base_of_v<String, T>)
    return T(in.nextString());
  else
    return T(&in, StreamBogon());
}

/// What the runtime does with values of a type that it doesn't know at compile time. A value is
/// passed by its address.
struct ValueOps {
  std::uint32_t size;
  void (*write)(NboAttrLog::OutHandle out, const void* value);
  /// Constructs a value at `memory`, or raises and leaves nothing there.
  void (*read)(NboAttrLog::In* in, void* memory);
  /// Null if there is nothing to do.
  void (*destroy)(void* value) noexcept;
};

template <class T>
inline constexpr ValueOps valueOps = {
    sizeof(T),
    [](NboAttrLog::OutHandle out, const void* value) {
      if constexpr (std::is_enum_v<T>)
        out << static_cast<std::uint32_t>(*static_cast<const T*>(value));
      else
        out << *static_cast<const T*>(value);
    },
    [](NboAttrLog::In* in, void* memory) { new (memory) T(nextValue<T>(*in)); },
    std::is_trivially_destructible_v<T>
        ? nullptr
        : +[](void* value) noexcept { std::destroy_at(static_cast<T*>(value)); },
};

}  // namespace Kiv
