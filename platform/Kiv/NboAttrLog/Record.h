#pragma once

#include <cstdint>

#include "Kiv/KivType.h"
#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"

namespace Kiv::NboAttrLog {

/// Names an entity on one connection.
using EntityId = std::uint64_t;

/// What stands before the payload of every record.
struct MsgHeader {
  static constexpr std::uint32_t size = 16;
  /// Far more than any value takes. Long texts travel in pieces.
  static constexpr std::uint32_t greatestPayload = 1 << 24;

  static constexpr EntityId greatestEntity = (EntityId{1} << 48) - 1;

  std::uint32_t payloadSize;
  AttributeId attribute;
  EntityId entity;
  std::uint16_t sequence;  // counts the records of a connection: a wrong length can't go unnoticed

  void write(char* to) const noexcept {
    const std::uint64_t words[] = {
        networkOrder(std::uint64_t{payloadSize} << 32 | static_cast<std::uint32_t>(attribute)),
        networkOrder(entity << 16 | sequence)};
    std::memcpy(to, words, size);
  }
  static MsgHeader read(const char* from) noexcept {
    std::uint64_t words[2];
    std::memcpy(words, from, size);
    const std::uint64_t first = networkOrder(words[0]), second = networkOrder(words[1]);
    return {static_cast<std::uint32_t>(first >> 32),
            static_cast<AttributeId>(static_cast<std::uint32_t>(first)), second >> 16,
            static_cast<std::uint16_t>(second)};
  }
};

/// A record that is being written: its payload goes to the output while this exists. Without end(),
/// as when an exception passes, nothing of it remains.
class OutRecord {
 public:
  OutRecord(Out& out, EntityId entity, AttributeId attribute)
      : out_(out), start_(out.unsent().size()) {
    char header[MsgHeader::size];
    MsgHeader{0, attribute, entity, out.nextSequence()}.write(header);
    out.write(header, sizeof header);
  }
  OutRecord(const OutRecord&) = delete;
  ~OutRecord() {
    if (!isEnded_) out_.truncate(start_);
  }

  void end() {
    const std::size_t size = out_.unsent().size() - start_ - MsgHeader::size;
    if (size > MsgHeader::greatestPayload)
      throwRangeException("attribute log: a record of more than 16 megabytes");
    const auto payloadSize = networkOrder(static_cast<std::uint32_t>(size));
    out_.overwrite(start_, &payloadSize, sizeof payloadSize);
    out_.sequenceInc();
    isEnded_ = true;
  }

 private:
  Out& out_;
  const std::size_t start_;
  bool isEnded_ = false;
};

}  // namespace Kiv::NboAttrLog
