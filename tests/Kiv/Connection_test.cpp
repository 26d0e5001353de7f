/*
 * Drives the byte stream of a connection: values that Out lays out as bytes are handed to In,
 * whose ring buffer must give them back unchanged wherever its end falls. writtenValues() and
 * expectValues() form a pair that must agree in order and types, and inputAt() chooses where in
 * the ring the reading starts. Further tests cover cut-off input, lengths that are too large,
 * nested limits and growth.
 */
#include "Kiv/Connection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"
#include "Kiv/allocate.h"

namespace {

using Kiv::allocate;
using Kiv::ConnectionInSizeAnchor;
using Kiv::Ptr;
using Kiv::RangeException;
using Kiv::String;
using Kiv::NboAttrLog::In;
using Kiv::NboAttrLog::Out;

constexpr std::uint32_t ringSize = 64;

// One of each built-in value.
Ptr<Out> writtenValues() {
  auto out = allocate<Out>();
  out << true << std::uint8_t{1} << std::uint16_t{0x1234} << 0x12345678u << 0x123456789abcdef0ull
      << -2 << 0.1 << String("a text") << String() << "literal";
  return out;
}

void expectValues(In& in) {
  EXPECT_EQ(in.nextbool(), true);
  EXPECT_EQ(in.nextU8(), 1);
  EXPECT_EQ(in.nextU16(), 0x1234);
  EXPECT_EQ(in.nextU32(), 0x12345678u);
  EXPECT_EQ(in.nextU64(), 0x123456789abcdef0ull);
  EXPECT_EQ(in.nextint(), -2);
  EXPECT_EQ(in.nextSeconds(), 0.1);
  EXPECT_EQ(in.nextString(), "a text");
  EXPECT_EQ(in.nextString(), "");
  EXPECT_EQ(in.nextString(), "literal");
}

// An empty ring whose next byte goes to `position`.
Ptr<In> inputAt(std::uint32_t position) {
  auto in = allocate<In>(ringSize);
  // Bytes that are appended and at once skipped move both ends of the ring to `position`.
  in->append(std::vector<char>(position));
  in->nextBytes(position);
  return in;
}

TEST(ConnectionTest, SendsTheMostSignificantByteFirst) {
  const auto out = allocate<Out>();
  out << 0x01020304u << true << "ab";
  const auto bytes = out->unsent();
  // Four bytes for the number, one for true, four for the length 2 and two letters make 11. The
  // count is given because the text contains zero bytes.
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), std::string("\1\2\3\4\1\0\0\0\2ab", 11));
}

TEST(ConnectionTest, ReadsValuesAcrossTheEndOfTheRing) {
  const auto out = writtenValues();
  ASSERT_LT(out->unsent().size(), ringSize);
  // From position 61, for example, the two single bytes lie at 61 and 62, and the 16-bit number is
  // split between 63 and 0.
  for (std::uint32_t position = 0; position < ringSize; ++position) {
    const auto in = inputAt(position);
    in->append(out->unsent());
    expectValues(*in);
    EXPECT_EQ(in->readableBytes(), 0u);
  }
}

TEST(ConnectionTest, RefusesValuesThatAreCutOff) {
  const auto out = writtenValues();
  const auto bytes = out->unsent();
  for (std::size_t arrived = 0; arrived < bytes.size(); ++arrived) {
    const auto in = inputAt(ringSize / 2);
    in->append(bytes.first(arrived));
    const std::uint32_t start = in->position();
    EXPECT_THROW(expectValues(*in), RangeException) << arrived;
    // A reader that came too early goes back and starts again once the rest is there, so the
    // failed attempt must not have lost bytes.
    in->positionIs(start);
    in->append(bytes.subspan(arrived));
    expectValues(*in);
  }
}

// The 32-bit build has no memory for these lengths, so the error tells that none was asked for.
TEST(ConnectionTest, ChecksALengthBeforeItAllocates) {
  // Three bytes follow, so even 4 is one too many. Added to the position 4 behind the length,
  // 0xffffffff would wrap around to 3.
  for (const std::uint32_t length : {4u, 0x7fffffffu, 0xffffffffu}) {
    const auto out = allocate<Out>();
    out << length << std::uint16_t{0} << std::uint8_t{0};
    const auto in = inputAt(0);
    in->append(out->unsent());
    EXPECT_THROW(in->nextString(), RangeException);
  }
}

TEST(ConnectionTest, AnchorEndsTheInputAcrossTheEndOfTheRing) {
  for (std::uint32_t position = 0; position < ringSize; ++position) {
    const auto in = inputAt(position);
    in->append(std::vector<char>(20));
    const std::uint32_t limit = in->readLimit();
    {
      const ConnectionInSizeAnchor record(in, 10);
      // Refused although 20 bytes have arrived: an inner limit may not pass the outer one. The 4
      // bytes of `value` then leave 6 of the record's 10.
      EXPECT_THROW(ConnectionInSizeAnchor(in, 11), RangeException);
      {
        const ConnectionInSizeAnchor value(in, 4);
        in->nextU32();
        EXPECT_THROW(in->nextU8(), RangeException);
      }
      EXPECT_EQ(in->nextBytes(in->readableBytes()), 6u);
    }
    EXPECT_EQ(in->readLimit(), limit);
    EXPECT_EQ(in->readableBytes(), 10u);
  }
}

TEST(ConnectionTest, RefusesToGrowBeyondItsPositions) {
  if (sizeof(void*) == 4) GTEST_SKIP() << "has no memory for it";
  const auto in = allocate<In>(1u << 31);
  in->arrivedIs((1u << 31) - 1);
  // The ring would have to grow, but 2^32 no longer fits into a 32-bit position.
  EXPECT_THROW(in->space(), RangeException);
}

// In pieces of every size, while both ends grow, wrap around and are never quite empty.
TEST(ConnectionTest, CarriesAStreamInOrder) {
  std::mt19937 random(1);
  const auto out = allocate<Out>();
  const auto in = allocate<In>(ringSize);
  std::uint32_t written = 0, read = 0;
  for (int round = 0; round < 5000; ++round) {
    for (std::uint32_t n = random() % 100; n > 0; --n) out << written++;
    const auto piece = out->unsent().first(random() % (out->unsent().size() + 1));
    in->append(piece);
    // `piece` is a view of these bytes, so they are given up after they were appended.
    out->sentIs(piece.size());
    while (in->readableBytes() >= 4 && random() % 200) ASSERT_EQ(in->nextU32(), read++);
  }
  // Shows that the reader kept up, or the loop above would prove little.
  EXPECT_GT(read, written / 2);
}

}  // namespace
