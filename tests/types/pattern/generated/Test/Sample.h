// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/Value.h"
#include "Kiv/attribute/Scalar.h"
#include "Test/Code.h"

namespace Test {

/// Has the same bytes in every process.
class Sample : public Kiv::Value<Sample> {
 public:
  Sample() = default;
  // explicit, so a Code does not turn into a Sample unasked. count_ starts at 0.
  explicit Sample(const Code& code) : code_(code) {}
  Sample(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { this->read(*in); }
  Sample(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end) {
    this->parse(cursor, end);
  }

  const Code& code() const noexcept { return code_; }

  // Returns a copy, unlike code(), since the field is a Kiv::Packed and not a std::uint64_t to
  // refer to.
  std::uint64_t count() const noexcept { return count_; }
  void countIs(const std::uint64_t& value) { count_ = value; }

  /// Counts anew
  void reset();

  static const Kiv::KivClass _kivType;

 private:
  friend Kiv::Value<Sample>;

  Code code_;
  Kiv::Packed<std::uint64_t> count_{};

  // Both stored fields, as member pointers; the base reaches this private method as a friend.
  static constexpr auto kivFields() { return std::tuple(&Sample::code_, &Sample::count_); }
  static constexpr bool kivIsBare = false;
  struct Attribute {};
  static const Kiv::AttributeAccess kivAccess[];
};

using Kiv::operator<<, Kiv::sequenceToValue, Kiv::valueToStrep;
// A size is a multiple of the alignment, so 12 rules out an alignment of 8. With a plain
// std::uint64_t aligned to 8, the size would be at least 16, with padding bytes.
static_assert(sizeof(Sample) == 12);

}  // namespace Test
