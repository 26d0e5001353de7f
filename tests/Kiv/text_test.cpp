/*
 * Turns values into text and back, and checks what is refused. Parsing moves a cursor:
 * sequenceToValue takes a value from where the cursor is, and strepToValueEnd then checks what
 * follows it. On failure a RangeException says what was expected and found, and the cursor is
 * where it was, so a caller can go on from there.
 */
#include "Kiv/text.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>
#include <string>

namespace {

using Kiv::RangeException;
using Kiv::String;
using Kiv::valueToStrep;

// The null pointer carries no value; its type selects the overload for T.
template <class T>
T parsed(const String& text) {
  String::IteratorConst cursor = text.begin();
  const T value = sequenceToValue(cursor, text.end(), static_cast<T*>(nullptr));
  // Without this, a value followed by other text would pass as parsed.
  strepToValueEnd(text, cursor);
  return value;
}

// Takes the exact text too, as two errors that cancel out would survive a mere round trip.
template <class T>
void expectBothWays(const T& value, const char* text) {
  EXPECT_EQ(valueToStrep(value).view(), text);
  EXPECT_EQ(parsed<T>(text), value);
}

TEST(TextTest, GoesBothWays) {
  expectBothWays(true, "True");
  expectBothWays(false, "False");
  expectBothWays(std::uint8_t{255}, "255");
  expectBothWays(std::numeric_limits<std::int64_t>::min(), "-9223372036854775808");
  expectBothWays(std::numeric_limits<std::uint64_t>::max(), "18446744073709551615");
  expectBothWays(0.1, "0.1");
  expectBothWays(-std::numeric_limits<double>::infinity(), "-inf");
  expectBothWays(String(), "''");
  // Quotes and backslashes get a backslash, while the line feed and 0x7f become \x and two
  // hexadecimal digits.
  expectBothWays(String("it's a \\ and\na \x7f"), "'it\\'s a \\\\ and\\x0aa \\x7f'");
  for (int character = 0; character < 256; ++character) {
    const char text[] = {static_cast<char>(character)};
    const String string(std::string_view(text, 1));
    EXPECT_EQ(parsed<String>(valueToStrep(string)).view(), std::string_view(text, 1)) << character;
  }
}

TEST(TextTest, KeepsEveryBitOfADouble) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 20'000; ++i) {
    // Odd rounds take any pattern of 64 bits, which gives mostly extreme exponents; even ones take
    // short decimals from 0 to 999.999. The fixed seed repeats the same values in every run.
    const double value = i % 2 ? std::bit_cast<double>(random()) : random() % 1'000'000 / 1000.;
    if (std::isnan(value)) continue;
    // Compares bits, as == would take -0.0 for 0.0. NaN is left out above because its text doesn't
    // carry its payload.
    EXPECT_EQ(std::bit_cast<std::uint64_t>(parsed<double>(valueToStrep(value))),
              std::bit_cast<std::uint64_t>(value))
        << valueToStrep(value);
  }
}

// Each text, of which the cursor is where a value should begin, and what the error says.
TEST(TextTest, RefusesWhatIsNoValueAndStaysThere) {
  using Parse = void (*)(String::IteratorConst&, const String::IteratorConst&);
  // Makes a plain function pointer for each type, so that parsers of different types fit in one
  // table. The inner lambda captures nothing, without which it would not convert.
  const auto as = []<class T>(T*) -> Parse {
    return [](String::IteratorConst& cursor, const String::IteratorConst& end) {
      sequenceToValue(cursor, end, static_cast<T*>(nullptr));
    };
  };
  const Parse boolean = as(static_cast<bool*>(nullptr)),
              byte = as(static_cast<std::uint8_t*>(nullptr)),
              integer = as(static_cast<std::int8_t*>(nullptr)),
              real = as(static_cast<double*>(nullptr)), text = as(static_cast<String*>(nullptr));
  struct {
    Parse parse;
    const char* text;
    const char* error;
  } const cases[] = {
      {boolean, "true", "expected True or False, found \"true\""},
      {byte, "", "expected a number, found \"\""},
      {byte, "x1", "expected a number, found \"x1\""},
      {byte, "256", "expected a number from 0 to 255, found 256"},
      {integer, "-129", "expected a number from -128 to 127, found -129"},
      {real, "one", "expected a number, found \"one\""},
      {text, "plain", "expected a text in single quotes, found \"plain\""},
      {text, "'open", "expected a text in single quotes, found \"'open\""},
      {text, "'open\\", "expected a text in single quotes, found \"'open\\\""},
      {text, "'\\x4", "expected a text in single quotes, found \"'\\x4\""},
      {text, "'\\xg0'", "expected a text in single quotes, found \"'\\xg0'\""},
  };
  for (const auto& [parse, whole, error] : cases) {
    const String string(whole);
    String::IteratorConst cursor = string.begin();
    try {
      parse(cursor, string.end());
      ADD_FAILURE() << whole;
    } catch (const RangeException& raised) {
      EXPECT_STREQ(raised.what(), error);
    }
    // Holds also for texts that fail late, such as '\xg0', where the quote and the backslash were
    // read before the error.
    EXPECT_EQ(cursor, string.begin()) << whole;
  }
}

TEST(TextTest, NamesTheAttributeWhoseTextIsWrong) {
  const String text("12, x");
  String::IteratorConst cursor = text.begin();
  EXPECT_EQ(Kiv::deserializeAttr<int>(cursor, text.end(), "vni"), 12);
  // Steps over the separator; deserializeAttr stops right after 12.
  Kiv::needString(cursor, text.end(), ", ");
  try {
    Kiv::deserializeAttr<int>(cursor, text.end(), "vlanId");
    ADD_FAILURE();
  } catch (const RangeException& error) {
    // The attribute's name comes before the parser's own message, and "12, " is no longer part of
    // what was found.
    EXPECT_STREQ(error.what(), "vlanId: expected a number, found \"x\"");
  }
}

}  // namespace
