/*
 * Checks that a string keeps its bytes whatever they are, shares them between copies and frees
 * them, and orders by unsigned bytes. Texts go in through a view with an explicit length, so bytes
 * of zero inside them count. The sharing test watches the reference count and the number of live
 * data objects in turn, so its statements depend on their order.
 */
#include "Kiv/String.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace {

using Kiv::String;

TEST(StringTest, HoldsEveryText) {
  std::string texts[] = {"", "two", {"\0", 1}, {"a\0b", 3}, std::string(100'000, 'x')};
  for (const std::string& text : texts) {
    const String string{std::string_view(text)};
    EXPECT_EQ(string.view(), text);
    // One past the last character there is a terminator, even when the text itself has a zero byte
    // in it.
    EXPECT_EQ(string.characters()[text.size()], '\0');
    EXPECT_EQ((string + String("tail")).view(), text + "tail");
    EXPECT_EQ(("head" + string).view(), "head" + text);
    EXPECT_EQ(std::string(string.begin().viewTo(string.end())), text);
  }
  for (int character = 0; character < 256; ++character) {
    const char text[] = {static_cast<char>(character)};
    EXPECT_EQ(String(std::string_view(text, 1)).view(), std::string_view(text, 1)) << character;
  }
  EXPECT_EQ(String(nullptr), String());
}

TEST(StringTest, SharesItsCharactersAndFreesThem) {
  { String("the first"); }
  // The pointer is followed unchecked; the string made and dropped just before lets the record
  // exist by now.
  const auto& tracked = *String::Data::kivAllocTrackTypeInfo_.load();
  const std::ptrdiff_t before = tracked.objects();
  {
    String text("shared"), copy = text;
    EXPECT_EQ(copy.data(), text.data());
    EXPECT_EQ(text.data()->references(), 2u);
    auto& itself = text;
    // Moving a string onto itself must not drop the text.
    text = std::move(itself);
    EXPECT_EQ(text.view(), "shared");
    copy = std::move(text);
    EXPECT_EQ(text, "");  // though it holds no data
    EXPECT_EQ(text.begin(), String().begin());
    EXPECT_EQ(text.begin(), text.end());
    EXPECT_EQ(copy.data()->references(), 1u);
    // The iterator has to keep the old characters alive: the assignment below takes away the last
    // string that holds them.
    const String::IteratorConst second = ++copy.begin();
    copy = "another";
    EXPECT_EQ(*second, 'h');
  }
  EXPECT_EQ(tracked.objects(), before);
}

TEST(StringTest, OrdersByUnsignedCharacters) {
  // Where char is signed, \x80 is negative and would sort before "a" if compared as such.
  const String ascending[] = {"", "a", "ab", "b", "\x80"};
  for (std::size_t i = 0; i < std::size(ascending); ++i)
    for (std::size_t j = 0; j < std::size(ascending); ++j) {
      EXPECT_EQ(ascending[i] < ascending[j], i < j);
      EXPECT_EQ(ascending[i] == ascending[j], i == j);
    }
}

}  // namespace
