/*
 * Decides whether a text from a schema is a valid value of a type. isValueOf() picks the rule by
 * the type's literal and leaves digits to isNumber() and isOctets(), which read with
 * std::from_chars and want the whole text used up.
 */
#include <algorithm>
#include <charconv>

#include "generator/steps.h"

namespace schema {

namespace {

// C++ reads 010 as 8.
bool isNumber(std::string_view text, const Type& type) {
  if (text.starts_with('0') && text != "0") return false;
  std::uint64_t number = 0;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  // An empty text, a sign or an overflow gives an error, and stop == end refuses a rest, as in
  // 12x. Both bounds are included.
  return error == std::errc() && stop == end && type.least <= number && number <= type.greatest;
}

/// Whether the text is this many numbers up to 255.
bool isOctets(std::string_view text, int count, char separator, int base) {
  const char* at = text.data();
  const char* const end = at + text.size();
  for (int i = 0; i != count; ++i) {
    if (i > 0 && (at == end || *at++ != separator)) return false;
    unsigned int octet = 0;
    const auto [stop, error] = std::from_chars(at, end, octet, base);
    if (error != std::errc() || octet > 255) return false;
    at = stop;
  }
  return at == end;
}

}  // namespace

bool isValueOf(const std::string& text, const Type& type) {
  switch (type.literal) {
    case Literal::none:
      return false;
    case Literal::boolean:
      return text == "true" || text == "false";
    case Literal::number:
      return isNumber(text, type);
    case Literal::ipAddress:
      return isOctets(text, 4, '.', 10);
    case Literal::ethAddress:
      // The length refuses 0:0:0:0:0:0, with 11 characters instead of 17, which isOctets() alone
      // would take.
      return text.size() == sizeof "00:00:00:00:00:00" - 1 && isOctets(text, 6, ':', 16);
    case Literal::enumerator:
      // A name that stands twice in the enumeration is no valid value either.
      return std::ranges::count(type.attributes, text, &Attribute::name) == 1;
  }
  return false;
}

}  // namespace schema
