/*
 * Holds the slower paths of the two stream buffers: growth, reads across the ring's end, and
 * strings. Input goes through space(), which finds or makes room, then arrivedIs(), which raises
 * the read limit. Output moves or widens its memory when a write doesn't fit.
 */
#include "Kiv/Connection.h"

#include <algorithm>
#include <bit>

#include "Kiv/ByteConnection.h"
#include "Kiv/text.h"

namespace Kiv {

// The size must be a power of 2 because placeOf() masks with size_ - 1: asking for 100 gives 128,
// plus 16 bytes of overlap.
Connection::In::In(std::uint32_t size)
    : size_(std::bit_ceil(std::max(size, overlap))), ring_(new char[size_ + overlap]) {}

void Connection::In::tooShort(std::uint32_t n) const {
  throwRangeException(
      format("expected %s bytes, found %s", valueToStrep(n), valueToStrep(readableBytes())));
}

void Connection::In::readAround(void* to, std::uint32_t n) const noexcept {
  const std::uint32_t place = placeOf(position_);
  const std::uint32_t first = std::min(n, size_ - place);
  std::memcpy(to, ring_.get() + place, first);
  std::memcpy(static_cast<char*>(to) + first, ring_.get(), n - first);
}

std::span<char> Connection::In::space() {
  const std::uint32_t unread = readableBytes();
  if (unread >= 0x7fffffff) throwRangeException("input: more than 2147483647 unread bytes");
  // A full ring is unrolled to the front of one twice as large, so positions saved earlier no
  // longer hold.
  if (unread == size_) {
    std::unique_ptr<char[]> wider(new char[std::size_t{size_} * 2 + overlap]);
    readAround(wider.get(), unread);
    ring_ = std::move(wider);
    size_ *= 2;
    position_ = 0;
    readLimit_ = unread;
  }
  // With size 4096, position 3000 and limit 5000, end is 904 and 2096 bytes are free, up to the
  // oldest unread one.
  const std::uint32_t end = placeOf(readLimit_);
  return {ring_.get() + end, size_ - std::max(end, unread)};
}

void Connection::In::append(std::span<const char> bytes) {
  while (!bytes.empty()) {
    const std::span<char> to = space();
    const std::size_t n = std::min(to.size(), bytes.size());
    std::memcpy(to.data(), bytes.data(), n);
    arrivedIs(static_cast<std::uint32_t>(n));
    bytes = bytes.subspan(n);
  }
}

// Half as much room again as is used: however long a backlog lasts, its bytes move seldom.
void Connection::Out::writeBeyond(const void* from, std::size_t n) {
  const std::size_t used = end_ - begin_;
  const std::size_t capacity = std::max<std::size_t>(64, std::bit_ceil(used + used / 2 + n));
  if (capacity <= capacity_) {
    std::memmove(bytes_.get(), bytes_.get() + begin_, used);
  } else {
    std::unique_ptr<char[]> wider(new char[capacity]);
    // Before the first write there is no memory, and memcpy must not get a null pointer even for
    // no bytes.
    if (used) std::memcpy(wider.get(), bytes_.get() + begin_, used);
    bytes_ = std::move(wider);
    capacity_ = capacity;
  }
  begin_ = 0;
  end_ = used;
  write(from, n);
}

String ByteConnection::In::nextString() {
  const std::uint32_t length = nextU32();
  need(length);
  return String::filled(length, [&](char* characters) { read(characters, length); });
}

}  // namespace Kiv
