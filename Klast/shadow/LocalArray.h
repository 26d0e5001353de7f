#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <type_traits>

#include "Mem/Local.h"

namespace Klast {

/// An array in process memory that grows without copying: the system moves its pages. What it gains
/// isn't initialized.
template <class T>
class LocalArray {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

 public:
  /// False if there isn't enough memory. Then it is as it was. It can always shrink.
  bool resize(std::uint32_t size) {
    const std::uint64_t bytes = std::uint64_t{size} * sizeof(T);
    if (size == 0)
      memory_.detach();
    else if ((bytes > std::numeric_limits<std::uint32_t>::max() ||
              !memory_.resize(static_cast<std::uint32_t>(bytes))) &&
             size > size_)
      return false;
    size_ = size;
    return true;
  }

  std::uint32_t size() const noexcept { return size_; }
  T& operator[](std::uint32_t index) noexcept { return data()[index]; }
  const T& operator[](std::uint32_t index) const noexcept { return data()[index]; }
  T* data() const noexcept { return reinterpret_cast<T*>(memory_.base()); }

  std::string name() const { return memory_.getFilename(); }
  /// Why it couldn't grow.
  const std::string& reason() const noexcept { return memory_.reason(); }

 private:
  Mem::Local memory_;
  std::uint32_t size_ = 0;
};

}  // namespace Klast
