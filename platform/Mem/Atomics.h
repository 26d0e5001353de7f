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
  /// value, unless a version that is loaded before and behind it says so.
  template <class T>
  static void load(T& to, const void* from) noexcept {
    requireWords<T>();
    for (std::size_t i = 0; i < sizeof(T); i += 4) {
      const std::uint32_t word = load32(static_cast<const std::uint32_t*>(from) + i / 4);
      std::memcpy(reinterpret_cast<char*>(&to) + i, &word, 4);
    }
  }
  template <class T>
  static void store(void* to, const T& from) noexcept {
    requireWords<T>();
    for (std::size_t i = 0; i < sizeof(T); i += 4) {
      std::uint32_t word;
      std::memcpy(&word, reinterpret_cast<const char*>(&from) + i, 4);
      store32(static_cast<std::uint32_t*>(to) + i / 4, word);
    }
  }

 private:
  template <class T>
  static constexpr void requireWords() noexcept {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % 4 == 0 && alignof(T) >= 4);
  }
};

}  // namespace Mem
