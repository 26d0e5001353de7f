#pragma once

#include <unistd.h>

#include <cstdint>
#include <limits>

namespace Mem {

inline const auto pageSize_ = static_cast<std::uint32_t>(::sysconf(_SC_PAGESIZE));

/// The greatest number stands for all above.
constexpr std::uint32_t clamped(std::uint64_t size) noexcept {
  constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
  return static_cast<std::uint32_t>(size < most ? size : most);
}
inline std::uint32_t roundUpToWholePage(std::uint64_t size) noexcept {
  return clamped((size + pageSize_ - 1) / pageSize_ * pageSize_);
}
/// Whether this many bytes aren't whole pages that 32 bits can count. No region gets so large.
inline bool isTooLarge(std::uint32_t size) noexcept {
  return size > std::numeric_limits<std::uint32_t>::max() / pageSize_ * pageSize_;
}
/// What is too large for 32 bits stays so.
constexpr std::uint32_t multiplyOverflowCheck(std::uint32_t count, std::uint32_t size) noexcept {
  return clamped(std::uint64_t{count} * size);
}

}  // namespace Mem
