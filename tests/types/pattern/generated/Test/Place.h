// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/Value.h"
#include "Kiv/attribute/Scalar.h"

namespace Test {

/// A key with two fields.
class Place : public Kiv::Value<Place> {
 public:
  Place() = default;
  Place(std::uint16_t row, std::uint16_t column) : row_(row), column_(column) {}
  // in must not be null, as it is dereferenced at once. The unnamed second parameter only helps to
  // select this constructor.
  Place(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { this->read(*in); }
  // Both fields are 0 before parse fills them. cursor is a plain reference, so parse can move the
  // caller's position.
  Place(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end) {
    this->parse(cursor, end);
  }

  const std::uint16_t& row() const noexcept { return row_; }

  const std::uint16_t& column() const noexcept { return column_; }

  std::uint32_t hash() const;

  bool operator<(const Place& other) const { return this->isLess(other); }

  static const Kiv::KivClass _kivType;

 private:
  // Lets the base reach the private kivFields() and kivIsBare.
  friend Kiv::Value<Place>;

  std::uint16_t row_{};
  std::uint16_t column_{};

  // Lists the stored fields only. hash has no field, so it is absent, and a new field that is left
  // out cannot be reached through this tuple.
  static constexpr auto kivFields() { return std::tuple(&Place::row_, &Place::column_); }
  static constexpr bool kivIsBare = false;
  struct Attribute {};
  static const Kiv::AttributeAccess kivAccess[];
};

using Kiv::operator<<, Kiv::sequenceToValue, Kiv::valueToStrep;

}  // namespace Test
