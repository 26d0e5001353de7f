#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <string_view>
#include <type_traits>

#include "Kiv/Exception.h"
#include "Kiv/String.h"

// The textual form of values. A type T has, in its own namespace:
//     Kiv::String valueToStrep(const T&);
//     T sequenceToValue(Kiv::String::IteratorConst& cursor,
//                       const Kiv::String::IteratorConst& end, T*);
// The second parses what the first wrote, from `cursor` on, and leaves the cursor behind it; its
// last argument only selects the type. Text that is no T raises a range error, and the cursor stays
// where it was.
namespace Kiv {

/// The pattern with each "%s" replaced by the next text.
String format(std::string_view pattern, std::initializer_list<String> texts);
template <std::same_as<String>... Texts>
String format(std::string_view pattern, const Texts&... texts) {
  return format(pattern, std::initializer_list<String>{texts...});
}

String valueToStrep(bool value);
String valueToStrep(std::int64_t value);
String valueToStrep(std::uint64_t value);
template <std::integral T>
String valueToStrep(T value) {
  return valueToStrep(
      std::conditional_t<std::signed_integral<T>, std::int64_t, std::uint64_t>{value});
}
/// Enough digits to parse back into the same number.
String valueToStrep(double value);
/// In single quotes; quotes, backslashes and control characters are escaped.
String valueToStrep(const String& text);

bool sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, bool*);
double sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, double*);
String sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, String*);
/// A decimal number within these bounds.
std::int64_t signedNumber(String::IteratorConst& cursor, const String::IteratorConst& end,
                          std::int64_t least, std::int64_t greatest);
std::uint64_t unsignedNumber(String::IteratorConst& cursor, const String::IteratorConst& end,
                             std::uint64_t greatest);
template <std::integral T>
T sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, T*) {
  using Limits = std::numeric_limits<T>;
  if constexpr (std::signed_integral<T>)
    return static_cast<T>(signedNumber(cursor, end, Limits::min(), Limits::max()));
  else
    return static_cast<T>(unsignedNumber(cursor, end, Limits::max()));
}

/// Moves the cursor behind `text`, which must stand there.
void needString(String::IteratorConst& cursor, const String::IteratorConst& end,
                std::string_view text);
/// Raises a range error unless the cursor stands at the end of the text.
void strepToValueEnd(const String& text, const String::IteratorConst& cursor);

/// The range error of a text that is no value of the type that was expected.
[[noreturn]] void throwExpected(std::string_view expected, std::string_view found);
/// Raises the error again, with the name of the attribute whose text it is about.
[[noreturn]] void rethrowFromDeserializeAttr(const RangeException& error, const char* attrName);

/// Parses an attribute's value.
template <class T>
T deserializeAttr(String::IteratorConst& cursor, const String::IteratorConst& end,
                  const char* attrName) {
  try {
    return sequenceToValue(cursor, end, static_cast<T*>(nullptr));
  } catch (const RangeException& error) {
    rethrowFromDeserializeAttr(error, attrName);
  }
}

}  // namespace Kiv
