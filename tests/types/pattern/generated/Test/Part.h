// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Corvel/IpGenAddr.h"
#include "Corvel/enumeration.h"
#include "Kiv/HashMap.h"
#include "Kiv/String.h"
#include "Kiv/Value.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Test/Colour.h"
#include "Test/Place.h"

namespace Test {

// A value that describes one part and is copied as a whole, with its place fixed by the
// constructor. Setters write straight to the fields and notify nobody; a holder such as Host
// learns of a change when the Part is stored again. Kiv::Value supplies the common operations and
// works from the list in kivFields. The set of addresses is the one attribute that goes through an
// Attribute helper.
class Part : public Kiv::Value<Part> {
 public:
  enum class Shape : unsigned int {
    round,
    square,
  };
  static const Kiv::KivType _kivType_Shape;
  // The parameter has no name because only its type matters. As a friend it is found by argument
  // lookup, so generic code can ask for the record of a Shape without naming Part.
  friend constexpr const Kiv::KivType& kivTypeOf(Shape) noexcept { return _kivType_Shape; }
  /// The enumerator with this number or name. A range error if there is none.
  static Shape ShapeInstance(unsigned int number) { return Corvel::instance<Shape>(number); }
  static Shape ShapeInstance(const Kiv::String& name) { return Corvel::instance<Shape>(name); }

  Part() = default;
  Part(const Place& place, Colour colour) : place_(place), colour_(colour) {}
  // The fields first get their defaults and are then filled from the stream. The unnamed second
  // parameter serves only to select this constructor.
  Part(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { this->read(*in); }
  // The cursor is a reference to non-const, so parsing can move the caller's position past the
  // text it used.
  Part(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end) {
    this->parse(cursor, end);
  }

  // Refers into this Part, so the result must not be kept when the Part is a temporary, such as
  // the one Host::part returns.
  const Place& place() const noexcept { return place_; }

  const Colour& colour() const noexcept { return colour_; }
  void colourIs(Colour value) { colour_ = value; }

  const Part::Shape& shape() const noexcept { return shape_; }
  void shapeIs(Part::Shape value) { shape_ = value; }

  const Kiv::String& label() const noexcept { return label_; }
  void labelIs(Kiv::String value) { label_ = value; }

  const double& weight() const noexcept { return weight_; }
  void weightIs(const double& value) { weight_ = value; }

  struct KivAddress : Kiv::ValueEntry<KivAddress, Corvel::IpGenAddr, bool> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfAddress = Kiv::HashMap<KivAddress, Corvel::IpGenAddr, bool>;
  const EntriesOfAddress& address() const& noexcept { return address_; }
  // Chosen for a temporary or a moved Part. It moves the collection out and returns it by value,
  // so the result outlives the Part; a reference would dangle.
  EntriesOfAddress address() && noexcept { return std::move(address_); }
  bool address(const Corvel::IpGenAddr& key) const { return Attribute::address::get(*this, key); }
  Kiv::Ptr<KivAddress> newAddress(const Corvel::IpGenAddr& key, bool value) {
    return Attribute::address::create(*this, key, value);
  }
  bool addressDel(const Corvel::IpGenAddr& key) { return Attribute::address::remove(*this, key); }
  bool addressDel(const EntriesOfAddress::Iterator& entry) {
    return Attribute::address::remove(*this, entry);
  }
  void addressDelAll() {
    Kiv::attribute::removeAll(*this, address_, [this](const auto& entry) { addressDel(entry); });
  }
  void addressIs(const Corvel::IpGenAddr& key, bool value) {
    Attribute::address::set(*this, key, value);
  }

  const bool& isSpare() const noexcept { return isSpare_; }
  void isSpareIs(bool value) { isSpare_ = value; }

  bool isBeside(const Part& other) const;

  static const Kiv::KivClass _kivType;

 private:
  // Needed because kivFields and the fields it points to are private.
  friend Kiv::Value<Part>;

  Place place_;
  Colour colour_{};
  // Empty braces give the enumerator with number 0, which is round.
  Part::Shape shape_{};
  Kiv::String label_;
  double weight_{};
  EntriesOfAddress address_;
  bool isSpare_{};

  // Lists all seven fields in the order of their declaration. A new field has to be added here
  // too, or code that works from this list will pass over it.
  static constexpr auto kivFields() {
    return std::tuple(&Part::place_, &Part::colour_, &Part::shape_, &Part::label_, &Part::weight_,
        &Part::address_, &Part::isSpare_);
  }
  static constexpr bool kivIsBare = false;
  struct Attribute {
    using address = Kiv::attribute::ValueMap<&Part::address_, &Part::addressIs,
        Kiv::attribute::byKey<const Corvel::IpGenAddr&>(&Part::addressDel)>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

using Corvel::operator<<, Corvel::sequenceToValue, Corvel::stringValue, Corvel::valueToStrep;
using Kiv::operator<<, Kiv::sequenceToValue, Kiv::valueToStrep;

}  // namespace Test
