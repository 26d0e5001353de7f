#pragma once

#include "Kiv/ByteConnection.h"

namespace Kiv::NboAttrLog {

/// The records of an attribute log that are to be sent. Each type that travels on it has its own
/// `operator<<` for a handle to it, and a constructor (In*, StreamBogon) that reads it back.
class Out : public Connection::Out {
 public:
  template <std::unsigned_integral T>
  void writeNumber(T value) {
    value = networkOrder(value);
    write(&value, sizeof value);
  }
  /// The number of the next record.
  std::uint16_t nextSequence() const noexcept { return nextSequence_; }
  void sequenceInc() noexcept { ++nextSequence_; }

 private:
  std::uint16_t nextSequence_ = 0;
};

using OutHandle = const Ptr<Out>&;

// A template for bool too, since a pointer would convert to it.
template <std::unsigned_integral T>
OutHandle operator<<(OutHandle out, T value) {
  out->writeNumber(value);
  return out;
}
inline OutHandle operator<<(OutHandle out, std::int32_t value) {
  return out << static_cast<std::uint32_t>(value);
}
inline OutHandle operator<<(OutHandle out, double value) {
  return out << std::bit_cast<std::uint64_t>(value);
}
inline OutHandle operator<<(OutHandle out, const String& text) {
  out << text.length();
  out->write(text.characters(), text.length());
  return out;
}

}  // namespace Kiv::NboAttrLog
