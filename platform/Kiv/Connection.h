#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"

namespace Kiv {

/// The two ends of a byte stream, as far as they lie in memory.
class Connection : public PtrInterface {
 public:
  class In;
  class Out;
};

/// Bytes that have arrived, in a ring that grows with them. Reading stops at the read limit, which
/// a ConnectionInSizeAnchor draws around a record. Positions count on beyond the end of the ring.
class Connection::In : public Connection {
 public:
  explicit In(std::uint32_t size = 4096);

  /// Skips n bytes and returns n.
  std::uint32_t nextBytes(std::uint32_t n) {
    need(n);
    position_ += n;
    return n;
  }
  /// Copies the next bytes out.
  void read(void* to, std::uint32_t n) {
    need(n);
    if (const std::uint32_t place = placeOf(position_); n <= size_ - place)
      std::memcpy(to, ring_.get() + place, n);
    else
      readAround(to, n);
    position_ += n;
  }
  /// The same for a few bytes, such as those of a number.
  template <class T>
  T next() {
    static_assert(sizeof(T) <= overlap);
    need(sizeof(T));
    T value;
    std::memcpy(&value, ring_.get() + placeOf(position_), sizeof value);
    position_ += sizeof value;
    return value;
  }

  /// How many bytes there are up to the read limit.
  std::uint32_t readableBytes() const noexcept { return readLimit_ - position_; }
  std::uint32_t position() const noexcept { return position_; }
  /// Goes back to a position of the record that is being read.
  void positionIs(std::uint32_t position) noexcept { position_ = position; }
  std::uint32_t readLimit() const noexcept { return readLimit_; }
  void readLimitIs(std::uint32_t limit) noexcept { readLimit_ = limit; }

  /// How many unread bytes it has memory for.
  std::uint32_t capacity() const noexcept { return size_; }
  /// Where the next bytes go, at least one; then arrivedIs() says how many came. The ring may move:
  /// not while a record is being read.
  std::span<char> space();
  void arrivedIs(std::uint32_t bytes) noexcept {
    readLimit_ += bytes;
    std::memcpy(ring_.get() + size_, ring_.get(), overlap);
  }
  void append(std::span<const char> bytes);

  /// Raises a range error if there are fewer than n bytes up to the read limit.
  void need(std::uint32_t n) const {
    if (n > readableBytes()) tooShort(n);
  }

 private:
  [[noreturn]] void tooShort(std::uint32_t n) const;
  void readAround(void* to, std::uint32_t n) const noexcept;
  std::uint32_t placeOf(std::uint32_t position) const noexcept { return position & (size_ - 1); }

  // The ring's first bytes are also behind its end. So a number always lies in one piece.
  static constexpr std::uint32_t overlap = 16;

  std::uint32_t size_;  // a power of 2
  std::unique_ptr<char[]> ring_;
  std::uint32_t position_ = 0;
  std::uint32_t readLimit_ = 0;
};

/// Bytes to be sent. The memory grows as needed and is used again for what was sent.
class Connection::Out : public Connection {
 public:
  void write(const void* from, std::size_t n) {
    if (n > capacity_ - end_) return writeBeyond(from, n);
    std::memcpy(bytes_.get() + end_, from, n);
    end_ += n;
  }

  std::span<const char> unsent() const noexcept { return {bytes_.get() + begin_, end_ - begin_}; }
  /// Replaces bytes that were written and not sent yet; `position` counts from the first of them.
  void overwrite(std::size_t position, const void* from, std::size_t n) noexcept {
    std::memcpy(bytes_.get() + begin_ + position, from, n);
  }
  /// Takes back what was written behind this position.
  void truncate(std::size_t position) noexcept { end_ = begin_ + position; }
  void sentIs(std::size_t bytes) noexcept {
    begin_ += bytes;
    if (begin_ == end_) begin_ = end_ = 0;
  }

  /// How many unsent bytes it has memory for.
  std::size_t capacity() const noexcept { return capacity_; }
  /// Gives the memory back, once all is sent.
  void capacityDel() noexcept {
    bytes_ = nullptr;
    begin_ = end_ = capacity_ = 0;
  }

 private:
  void writeBeyond(const void* from, std::size_t n);

  std::unique_ptr<char[]> bytes_;
  std::size_t capacity_ = 0;
  std::size_t begin_ = 0;
  std::size_t end_ = 0;
};

/// While it exists, the next n bytes are all that can be read.
class ConnectionInSizeAnchor {
 public:
  ConnectionInSizeAnchor(Ptr<Connection::In> in, std::uint32_t n)
      : in_(std::move(in)), savedLimit_(in_->readLimit()) {
    in_->need(n);
    in_->readLimitIs(in_->position() + n);
  }
  ConnectionInSizeAnchor(const ConnectionInSizeAnchor&) = delete;
  ~ConnectionInSizeAnchor() { in_->readLimitIs(savedLimit_); }

 private:
  const Ptr<Connection::In> in_;
  const std::uint32_t savedLimit_;
};

}  // namespace Kiv
