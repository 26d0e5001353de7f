#pragma once

#include <array>
#include <cstdint>
#include <ostream>

#include "Klast/Ops.h"

namespace Test {

/// A number that is its own hash.
struct Key {
  std::uint32_t value = 0;

  std::uint32_t hash() const noexcept { return value; }
  friend auto operator<=>(const Key&, const Key&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Key& key) { return out << key.value; }
};

/// Counts how often it was stored, and proves that no part of it comes from another time or key.
class Record {
 public:
  Record() : Record(Key{}) {}
  explicit Record(Key key, std::uint32_t count = 0) : key_(key) {
    for (std::uint32_t i = 0; i < words_.size(); ++i) words_[i] = word(count, i);
  }

  const Key& fwkKey() const noexcept { return key_; }
  std::uint32_t count() const noexcept { return words_[0] ^ key_.value; }
  bool isWhole() const noexcept { return *this == Record(key_, count()); }

  static const char* typeName() { return "Test::Record"; }
  friend bool operator==(const Record&, const Record&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Record& record) {
    return out << record.key_ << ": " << record.count();
  }

 private:
  std::uint32_t word(std::uint32_t count, std::uint32_t i) const noexcept {
    return (count + i * 0x9e3779b9) ^ key_.value;
  }

  Key key_;
  std::array<std::uint32_t, 7> words_;
};

using Ops = Klast::Ops<Key, Record>;

}  // namespace Test
