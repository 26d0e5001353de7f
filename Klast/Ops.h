#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

namespace Klast {

/// What a table asks of its keys and records. A key has hash(), an order and a text; a record has
/// fwkKey(), typeName(), equality and a text, can be made from its key alone, and is copied between
/// processes byte by byte.
template <class K, class V>
class Ops {
  static_assert(std::is_trivially_copyable_v<K> && std::is_trivially_copyable_v<V>);
  static_assert(alignof(V) <= 4, "slots are aligned to 4 bytes in every process");

 public:
  static const K& keyOf(const V& value) { return value.fwkKey(); }
  static std::uint32_t hash(const K& key) { return key.hash(); }
  static bool equal(const K& a, const K& b) { return a == b; }
  static bool less(const K& a, const K& b) { return a < b; }
  /// Whether a key comes behind another one in the list of a table: that is sorted by the reversed
  /// hashes, so the lowest bit that differs decides.
  static bool isBehind(const K& key, const K& other) {
    const std::uint32_t its = hash(key), different = its ^ hash(other);
    return different ? (its & different & -different) != 0 : less(other, key);
  }
  /// How the files call the records.
  static std::string valueTypeName() { return V::typeName(); }

  /// What lookups answer for an absent key.
  const V& defaultValue() const noexcept { return defaultValue_; }

 private:
  V defaultValue_{};
};

}  // namespace Klast
