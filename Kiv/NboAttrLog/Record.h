#pragma once

#include <cstdint>

#include "Kiv/KivType.h"
#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"

// What both ends of a connection agree on. docs/attribute-log.md explains the records.
namespace Kiv::NboAttrLog {

constexpr std::uint32_t version = 3;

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

enum SpecialEntity : EntityId {
  noEntity = 0,       // in records about the connection itself
  createdEntity = 1,  // in those that create the top of a tree
};

/// The attributes of records about the connection itself.
enum ControlAttribute : AttributeId {
  hello = 1,   // the first record each way
  mount = 2,   // asks for a tree
  inStep = 3,  // all of it is sent
  absent = 4,  // a tree isn't there, or isn't taken, and why
};

/// The attributes of records about an entity that aren't about one of its own.
enum SpecialAttribute : AttributeId {
  syncMode = 135,     // opens or closes the resynchronisation of all collections
  creation = 136,     // of the topmost entity of a mounted tree
  envelope = 144,     // around the record of a child
  transaction = 145,  // opens or closes the resynchronisation of a collection, or prepares it
  greatestSpecial = transaction,
};
enum class Transaction : std::uint8_t { begin = 0, abort = 1, end = 2, question = 3, answer = 4 };

/// A deletion is written as the negative of its attribute's identifier.
constexpr AttributeId positive(AttributeId id) noexcept {
  const auto bits = static_cast<std::uint32_t>(id);
  return static_cast<AttributeId>(id < 0 ? 0u - bits : bits);
}

/// A text travels as the number of bytes that are left of it, and as many of them as the record
/// holds. This bit of the number marks all pieces but the first.
constexpr std::uint32_t furtherPiece = 1u << 31;

/// What a record says of a reference. All but the first only a receiver hears that may change it.
struct SentReference {
  enum Says {
    leadsTo,  // the entity, or to none if that is 0
    waits,    // its entity may come later
    hasCome,  // that is this one. It is no change: who has made one meanwhile passes it over
    stays,    // in a list: the receiver's own waits at the sender
  };

  Says says;
  EntityId entity = 0;

  static SentReference read(In& in) {
    const EntityId word = in.nextU64(), id = word & ~topBit;
    if (word == id) return {leadsTo, id};
    if (id == 0) return {waits};
    if (id == 1) return {stays};
    return {hasCome, id};
  }
  friend OutHandle operator<<(OutHandle out, const SentReference& sent) {
    const EntityId id = sent.says == stays ? 1 : sent.entity;
    return out << (sent.says == leadsTo ? id : id | topBit);
  }

 private:
  static constexpr EntityId topBit = EntityId{1} << 63;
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
