#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace Mem {

/// Access to words that another process may read or write at the same time. A store makes all that
/// was stored before it visible to whoever loads its value, in every word of the mapping.
struct Atomics {
  /// Whether the processor loads and stores 64 bits indivisibly.
  static constexpr bool checkCpuSupport() noexcept { return __atomic_always_lock_free(8, nullptr); }

  static std::uint64_t load64(const std::uint64_t* word) noexcept {
    return __atomic_load_n(word, __ATOMIC_ACQUIRE);
  }
  static void store64(std::uint64_t* word, std::uint64_t value) noexcept {
    __atomic_store_n(word, value, __ATOMIC_RELEASE);
  }
  static std::uint32_t load32(const std::uint32_t* word) noexcept {
    return __atomic_load_n(word, __ATOMIC_ACQUIRE);
  }
  static void store32(std::uint32_t* word, std::uint32_t value) noexcept {
    __atomic_store_n(word, value, __ATOMIC_RELEASE);
  }

  /// Copy a value out of shared memory, or into it, word by word: each word is whole, but not the
  /// value, unless a version that is loaded before and behind it says so. The place in shared
  /// memory is aligned to 8 bytes.
  template <class T>
  static void load(T& to, const void* from) noexcept {
    eachWord<T>([&](auto word, std::size_t at) {
      word = __atomic_load_n(static_cast<const decltype(word)*>(from) + at / sizeof word,
                             __ATOMIC_ACQUIRE);
      std::memcpy(reinterpret_cast<char*>(&to) + at, &word, sizeof word);
    });
  }
  template <class T>
  static void store(void* to, const T& from) noexcept {
    eachWord<T>([&](auto word, std::size_t at) {
      std::memcpy(&word, reinterpret_cast<const char*>(&from) + at, sizeof word);
      __atomic_store_n(static_cast<decltype(word)*>(to) + at / sizeof word, word, __ATOMIC_RELEASE);
    });
  }

 private:
  /// As long as this processor's, and a half one at the end.
  template <class T, class Use>
  static void eachWord(Use use) noexcept {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % 4 == 0 && alignof(T) >= 4);
    constexpr std::size_t half = sizeof(T) % sizeof(std::size_t);
#pragma GCC unroll 8
    for (std::size_t at = 0; at != sizeof(T) - half; at += sizeof(std::size_t))
      use(std::size_t{}, at);
    if constexpr (half != 0) use(std::uint32_t{}, sizeof(T) - half);
  }
};

}  // namespace Mem
