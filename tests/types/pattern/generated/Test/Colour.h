// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Corvel/enumeration.h"

namespace Test {

enum class Colour : unsigned int {
  red,
  green,
  blue,
};
extern const Kiv::KivType _kivType_Colour;
constexpr const Kiv::KivType& kivTypeOf(Colour) noexcept { return _kivType_Colour; }
/// The enumerator with this number or name. A range error if there is none.
inline Colour ColourInstance(unsigned int number) { return Corvel::instance<Colour>(number); }
inline Colour ColourInstance(const Kiv::String& name) { return Corvel::instance<Colour>(name); }

using Corvel::operator<<, Corvel::sequenceToValue, Corvel::stringValue, Corvel::valueToStrep;

}  // namespace Test
