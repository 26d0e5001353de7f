#pragma once

#include <ostream>

#include "Kiv/text.h"

namespace Corvel {

/// A value type whose text form is that of a plainer type, a number or a text. It names that type
/// as `WrittenLike`, can be constructed from it, and converts to it explicitly. Its namespace takes
/// over the functions below:
///     using Corvel::sequenceToValue, Corvel::valueToStrep;
template <class T>
concept WrittenLikeAnother = requires {
  typename T::WrittenLike;
};

template <WrittenLikeAnother T>
Kiv::String valueToStrep(const T& value) {
  return Kiv::valueToStrep(static_cast<typename T::WrittenLike>(value));
}

template <WrittenLikeAnother T>
T sequenceToValue(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end, T*) {
  Kiv::String::IteratorConst behind = cursor;
  const T value(Kiv::sequenceToValue(behind, end, static_cast<typename T::WrittenLike*>(nullptr)));
  cursor = behind;
  return value;
}

/// Without the quotes that a text has among other values.
template <WrittenLikeAnother T>
std::ostream& operator<<(std::ostream& out, const T& value) {
  return out << static_cast<typename T::WrittenLike>(value);
}

}  // namespace Corvel
