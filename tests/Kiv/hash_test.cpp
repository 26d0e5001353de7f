/*
 * Pins the hashes to fixed numbers, the plain ones at compile time and those of texts at run time.
 * For texts, rhash2 has to be the bit reversal of the string's own hash.
 */
#include "Kiv/hash.h"

#include <gtest/gtest.h>

#include "Kiv/String.h"

namespace {

using Kiv::bitReverse;
using Kiv::rhash2;

static_assert(bitReverse(1) == 0x80000000);
static_assert(bitReverse(0x12345678) == 0x1e6a2c48);
// 5 has bits 0 and 2, which become bits 31 and 29.
static_assert(rhash2(5u) == 0xa0000000);
// 16777216 is bit 24 alone, which becomes bit 7.
static_assert(rhash2(16777216u) == 0x80);
// Words of zero leave a fresh state at zero, however many bytes go in.
static_assert(Kiv::OneAtATimeHash().addWord(0).addWord(0).result() == 0);
static_assert(Kiv::OneAtATimeHash().addByte('a').result() == 0xca2e9442);
static_assert(bitReverse(Kiv::kivHashU64(1ull << 40)) == Kiv::reversedHashU64(1ull << 40));

// Every remainder of the length divided by four, and bytes beyond 127.
TEST(HashTest, HashesTextsAsOtherProcessesDo) {
  struct {
    const char* text;
    std::uint32_t hash;
  } const cases[] = {
      {"", 0},
      {"d", 0x030fe761},
      {"de", 0x4627159e},
      {"def", 0xd5f99aac},
      {"defa", 0x726e4b44},
      {"default", 0x77810e2a},
      {"\xfe\xff\x80", 0x00c7feb3},
  };
  for (const auto& [text, hash] : cases) {
    EXPECT_EQ(Kiv::String(text).hash(), hash) << text;
    EXPECT_EQ(rhash2(Kiv::String(text)), bitReverse(hash)) << text;
  }
}

}  // namespace
