// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/Value.h"
#include "Kiv/attribute/Scalar.h"

namespace Test {

/// Written as its one field.
class Code : public Kiv::Value<Code> {
 public:
  Code() = default;
  explicit Code(std::uint16_t value) : value_(value) {}
  // value_ is zero before read fills it in. The unnamed second parameter only takes part in
  // choosing this constructor.
  Code(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { this->read(*in); }
  // cursor is a non-const reference, so parse can move it past the text it has used.
  Code(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end) {
    this->parse(cursor, end);
  }

  const std::uint16_t& value() const noexcept { return value_; }

  std::uint32_t twice() const;

  std::uint32_t hash() const;

  bool operator<(const Code& other) const { return this->isLess(other); }

  static const Kiv::KivClass _kivType;

 private:
  // Lets the base reach the private kivFields and kivIsBare.
  friend Kiv::Value<Code>;

  std::uint16_t value_{};

  // Lists pointers to members, not values. A field added to the class has to be added here too.
  static constexpr auto kivFields() { return std::tuple(&Code::value_); }
  static constexpr bool kivIsBare = true;
  struct Attribute {};
  static const Kiv::AttributeAccess kivAccess[];
};

using Kiv::operator<<, Kiv::sequenceToValue, Kiv::valueToStrep;

}  // namespace Test
