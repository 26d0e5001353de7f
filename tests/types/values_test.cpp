/*
 * Checks the forms that value types share: text, bytes on the log, ordering, and a set held as a
 * member. The templates make the round trips, parsed() from text and sent() with received()
 * through bytes, and expectForms() puts one value through both. Part is checked through the log
 * alone, since its collection keeps it from being parsed.
 */
#include <gtest/gtest.h>

#include <limits>
#include <sstream>

#include "Test/Part.h"
#include "Test/Sample.h"

// What all value types have in common that a schema declares.
namespace Test {
namespace {

using Corvel::IpGenAddr;
using Kiv::allocate;
using Kiv::String;

template <class T>
T parsed(const String& text) {
  String::IteratorConst cursor = text.begin();
  // The null pointer carries only the type, which selects the parser for T.
  const T value = sequenceToValue(cursor, text.end(), static_cast<T*>(nullptr));
  Kiv::strepToValueEnd(text, cursor);
  return value;
}

template <class T>
std::string sent(const T& value) {
  const auto out = allocate<Kiv::NboAttrLog::Out>();
  out << value;
  // The length is passed along because the bytes may contain zeros, which would cut off a C
  // string.
  return {out->unsent().data(), out->unsent().size()};
}
template <class T>
T received(const std::string& bytes) {
  const auto in = allocate<Kiv::NboAttrLog::In>();
  in->append(bytes);
  const T value(in.get(), Kiv::StreamBogon());
  // Reading has to use up exactly what was sent, or the next value on the log would start at the
  // wrong byte.
  EXPECT_EQ(in->readableBytes(), 0u);
  return value;
}

/// The text, and what the value becomes by way of its text and of the log.
template <class T>
void expectForms(const T& value, const char* text) {
  std::ostringstream out;
  out << value;
  EXPECT_EQ(out.str(), text);
  EXPECT_EQ(parsed<T>(text), value);
  EXPECT_EQ(received<T>(sent(value)), value);
}

Sample sample(std::uint16_t code, std::uint64_t count) {
  Sample sample{Code(code)};
  sample.countIs(count);
  return sample;
}

TEST(Values, AreWrittenAndSentFieldByField) {
  expectForms(Place(1, 2), "Value('Test::Place', ** {'row': 1, 'column': 2})");
  expectForms(Code(65535), "65535");
  expectForms(sample(7, std::numeric_limits<std::uint64_t>::max()),
              "Value('Test::Sample', ** {'code': 7, 'count': 18446744073709551615})");
  // Both fields take two bytes, high byte first, so 0x203 becomes 2, 3. The explicit 4 keeps the
  // leading zero byte.
  EXPECT_EQ(sent(Place(1, 0x203)), std::string("\0\1\2\3", 4));
}

TEST(Values, SayWhichTextIsWrong) {
  const auto errorOf = [](auto type, const char* text) -> std::string {
    try {
      parsed<decltype(type)>(text);
    } catch (const Kiv::RangeException& error) {
      return error.what();
    }
    return "none";
  };
  EXPECT_EQ(errorOf(Code(), "65536"), "value: expected a number from 0 to 65535, found 65536");
  // An error inside a field gets the field's name in front, so "code: " precedes the message of
  // Code itself.
  EXPECT_EQ(errorOf(Sample(), "Value('Test::Sample', ** {'code': 65536, 'count': 1})"),
            "code: value: expected a number from 0 to 65535, found 65536");
  EXPECT_EQ(errorOf(Place(), "Value('Test::Place', ** {'row': 1})"),
            "expected , 'column': , found \"})\"");
  EXPECT_EQ(errorOf(Part(), "None"), "No String constructor for Part - has collection");
}

TEST(Values, AreOrderedByTheirFieldsInTurn) {
  // Listed in ascending order, so comparing element addresses gives the expected answer for each
  // pair. {1, 3} comes before {2, 1} because the row decides first.
  const Place places[] = {{1, 2}, {1, 3}, {2, 1}};
  for (const Place& a : places)
    for (const Place& b : places) {
      EXPECT_EQ(a < b, &a < &b);
      EXPECT_EQ(a > b, &a > &b);
      EXPECT_EQ(a <= b, &a <= &b);
      EXPECT_EQ(a >= b, &a >= &b);
      EXPECT_EQ(a == b, &a == &b);
      EXPECT_EQ(a != b, &a != &b);
    }
  EXPECT_TRUE(!Place());
  EXPECT_FALSE(!places[0]);
}

TEST(Values, CanHoldASet) {
  const IpGenAddr a("10.0.0.1"), b("fe80::1");
  Part part(Place(1, 2), Colour::green);
  part.isSpareIs(true);
  EXPECT_EQ(received<Part>(sent(part)), part);
  part.addressIs(a, true);
  part.addressIs(b, false);
  EXPECT_EQ(part.address().count(), 2u);
  EXPECT_EQ(received<Part>(sent(part)), part);
  // The text shows None even though the set has two entries.
  EXPECT_NE(std::string(valueToStrep(part).view()).find("'address': None"), std::string::npos);

  Part other(Place(1, 2), Colour::green);
  other.isSpareIs(true);
  other.addressIs(b, false);
  EXPECT_NE(other, part);
  // An entry set to false still counts as an entry, but differs from the same address set to true.
  other.addressIs(a, false);
  EXPECT_NE(other, part);
  other.addressIs(a, true);
  // Equal although the addresses were added in the opposite order.
  EXPECT_EQ(other, part);
  EXPECT_TRUE(other.addressDel(a));
  EXPECT_FALSE(other.addressDel(a));
  EXPECT_TRUE(part.address(a));  // a copy of its own

  // On the log, this member says that the set ends: it stays behind, and what follows arrives.
  part.addressIs(IpGenAddr(), true);
  const Part arrived = received<Part>(sent(part));
  // Three entries were set; a and b arrive.
  EXPECT_EQ(arrived.address().count(), 2u);
  EXPECT_TRUE(arrived.isSpare());
}

}  // namespace
}  // namespace Test
