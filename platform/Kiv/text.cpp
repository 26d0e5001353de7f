/*
 * Writes values as text and reads them back. valueToStrep() gives the written form;
 * sequenceToValue() and the number functions read from a cursor and move it behind what they took,
 * so calls can follow one another along a text, with needString() for fixed parts and
 * strepToValueEnd() to require that nothing is left. Input that doesn't fit ends in a range
 * exception, with the cursor where it stood.
 */
#include "Kiv/text.h"

#include <charconv>
#include <string>

namespace Kiv {

namespace {

constexpr std::string_view hexDigits = "0123456789abcdef";

template <class T, class... Format>
String digits(T value, Format... form) {
  // The longest results fit: 20 characters for -9223372036854775808, 24 for a double in its
  // shortest form.
  char text[32];
  const auto end = std::to_chars(text, text + sizeof text, value, form...).ptr;
  return String(std::string_view(text, end - text));
}

template <class T>
T number(String::IteratorConst& cursor, const String::IteratorConst& end) {
  const std::string_view text = cursor.viewTo(end);
  T value{};
  // Stops at the first character that can't belong to the number: "12ab" gives 12 and leaves "ab".
  // A leading space or plus sign, or a value too large for T, is an error.
  const auto [behind, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc()) throwExpected("a number", text);
  cursor += static_cast<std::uint32_t>(behind - text.data());
  return value;
}

template <class T>
T numberWithin(String::IteratorConst& cursor, const String::IteratorConst& end, T least,
               T greatest) {
  // Reads on a copy, so that a number out of range leaves the caller's cursor in front of it.
  String::IteratorConst behind = cursor;
  const T value = number<T>(behind, end);
  if (value < least || value > greatest)
    throwRangeException(format("expected a number from %s to %s, found %s", valueToStrep(least),
                               valueToStrep(greatest), valueToStrep(value)));
  cursor = behind;
  return value;
}

bool startsWith(String::IteratorConst& cursor, const String::IteratorConst& end,
                std::string_view text) {
  if (!cursor.viewTo(end).starts_with(text)) return false;
  cursor += static_cast<std::uint32_t>(text.size());
  return true;
}

}  // namespace

void throwExpected(std::string_view expected, std::string_view found) {
  constexpr std::size_t shown = 40;
  throwRangeException(
      format("expected %s, found \"%s\"", String(expected), String(found.substr(0, shown))));
}

String format(std::string_view pattern, std::initializer_list<String> texts) {
  std::string whole;
  for (const String& text : texts) {
    // Each text fills the first hole left, so the pattern needs one for each text. A "%s" inside a
    // text isn't taken for a hole, since only the pattern is searched.
    const std::size_t hole = pattern.find("%s");
    whole.append(pattern.substr(0, hole)).append(text.view());
    pattern.remove_prefix(hole + 2);
  }
  return String(whole.append(pattern));
}

String valueToStrep(bool value) { return value ? "True" : "False"; }
String valueToStrep(std::int64_t value) { return digits(value); }
String valueToStrep(std::uint64_t value) { return digits(value); }
String valueToStrep(double value) { return digits(value); }

String valueToStrep(const String& text) {
  std::string quoted = "'";
  for (const char character : text.view()) {
    // Unsigned, so bytes from 0x80 up pass unchanged instead of counting as below 0x20 where char
    // is signed.
    const auto byte = static_cast<unsigned char>(character);
    if (character == '\'' || character == '\\')
      quoted.append({'\\', character});
    else if (byte < 0x20 || byte == 0x7f)
      quoted.append({'\\', 'x', hexDigits[byte >> 4], hexDigits[byte & 15]});
    else
      quoted += character;
  }
  return String(quoted += '\'');
}

bool sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, bool*) {
  if (startsWith(cursor, end, "True")) return true;
  if (startsWith(cursor, end, "False")) return false;
  throwExpected("True or False", cursor.viewTo(end));
}

double sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, double*) {
  return number<double>(cursor, end);
}

std::int64_t signedNumber(String::IteratorConst& cursor, const String::IteratorConst& end,
                          std::int64_t least, std::int64_t greatest) {
  return numberWithin(cursor, end, least, greatest);
}
std::uint64_t unsignedNumber(String::IteratorConst& cursor, const String::IteratorConst& end,
                             std::uint64_t greatest) {
  return numberWithin(cursor, end, std::uint64_t{0}, greatest);
}

String sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, String*) {
  const std::string_view quoted = cursor.viewTo(end);
  const auto fail = [&] { throwExpected("a text in single quotes", quoted); };
  if (!quoted.starts_with('\'')) fail();
  std::string text;
  for (std::size_t i = 1; i < quoted.size(); ++i) {
    if (quoted[i] == '\'') {
      cursor += static_cast<std::uint32_t>(i + 1);
      return String(text);
    }
    if (quoted[i] != '\\') {
      text += quoted[i];
    } else if (quoted.substr(i + 1, 1) != "x") {
      // A backslash makes the next character plain, a quote too; one at the very end leaves the
      // loop and fails.
      if (++i < quoted.size()) text += quoted[i];
    } else {
      unsigned char byte = 0;
      const std::string_view hex = quoted.substr(i + 2, 2);
      const auto [behind, error] = std::from_chars(hex.data(), hex.data() + hex.size(), byte, 16);
      // from_chars is content with one digit, as in "4g", so two must be there and both used up.
      if (error != std::errc() || hex.size() != 2 || behind != hex.data() + 2) fail();
      text += static_cast<char>(byte);
      // With the loop's own step this passes all four characters of "\x41".
      i += 3;
    }
  }
  fail();
  return {};
}

void needString(String::IteratorConst& cursor, const String::IteratorConst& end,
                std::string_view text) {
  if (!startsWith(cursor, end, text)) throwExpected(text, cursor.viewTo(end));
}

void strepToValueEnd(const String& text, const String::IteratorConst& cursor) {
  // Iterators are equal only on the same data, so the cursor must come from this text.
  if (cursor != text.end()) throwExpected("the end of the text", cursor.viewTo(text.end()));
}

void rethrowFromDeserializeAttr(const RangeException& error, const char* attrName) {
  throwRangeException(String(attrName) + ": " + String(std::string_view(error.what())));
}

}  // namespace Kiv
