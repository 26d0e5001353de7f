// Records for the tests of tables, which prove themselves: a mixture of two is no sound one.
#pragma once

#include <compare>
#include <cstdint>
#include <ostream>

#include "Klast/Ops.h"

namespace Test {

/// Two of them can have the same hash.
struct RecordKey {
  std::uint32_t number = 0;

  std::uint32_t hash() const noexcept { return number / 2; }
  friend bool operator==(RecordKey, RecordKey) = default;
  friend auto operator<=>(RecordKey, RecordKey) = default;
  friend std::ostream& operator<<(std::ostream& out, RecordKey key) { return out << key.number; }
};

struct Record {
  RecordKey key;
  std::uint32_t value = 0;
  std::uint32_t check = 0;

  Record() = default;
  explicit Record(RecordKey itsKey, std::uint32_t itsValue = 0)
      : key(itsKey), value(itsValue), check(proof()) {}

  std::uint32_t proof() const noexcept { return (key.number * 31 + value) * 2654435761u; }
  bool isSound() const noexcept { return check == proof(); }
  const RecordKey& fwkKey() const noexcept { return key; }
  static const char* typeName() { return "Test::Record"; }
  friend bool operator==(const Record&, const Record&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Record& record) {
    return out << record.key << ": " << record.value;
  }
};

using RecordOps = Klast::Ops<RecordKey, Record>;

}  // namespace Test
