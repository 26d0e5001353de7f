#pragma once

#include <memory>

#include "Kiv/GenericNotifiee.h"
#include "Kiv/NboAttrLog/Layout.h"
#include "Kiv/NboAttrLog/Record.h"

namespace Kiv {

namespace NboAttrLog {
class FlowIn;
class FlowOut;
class Demuxer;

/// Which side may change a mounted tree. The other one only follows.
struct Rights {
  bool isWritableHere;
  bool isWritableByPeer;
  NboAttrLog::EntityId tree = 0;  // the identifier of its topmost entity; 0 for that one itself
};

// Identifiers of records that aren't about one attribute.
enum : AttributeId {
  syncMode = 135,     // opens or closes the resynchronisation of all collections
  creation = 136,     // of the topmost entity of a mounted tree
  envelope = 144,     // around the record of a child
  transaction = 145,  // opens or closes the resynchronisation of a collection
  textStart = 146,    // the first piece of a long text
  textRest = 147,     // a further one
  greatestSpecial = 147,
};
enum class Transaction : std::uint8_t { begin = 0, abort = 1, end = 2 };

}  // namespace NboAttrLog

/// Keeps an entity and its counterpart behind one connection in step. It hears of each change
/// before all other observers and writes it at once if there is room; otherwise it leaves a mark
/// for a later pass. It doesn't keep the entity alive, and ends with it, or when its parent lets it
/// go.
class StreamAdapter final : public Tracked<StreamAdapter, PtrInterface>,
                            private GenericNotifieeConst {
 public:
  StreamAdapter(NboAttrLog::Demuxer& demuxer, Entity& entity, NboAttrLog::EntityId id,
                NboAttrLog::Rights rights);
  ~StreamAdapter() override;

  /// Null once it has ended.
  Entity* entity() const noexcept { return entity_; }
  NboAttrLog::EntityId id() const noexcept { return id_; }
  NboAttrLog::Rights rights() const noexcept { return rights_; }
  NboAttrLog::Demuxer& demuxer() const noexcept { return demuxer_; }
  const NboAttrLog::Layout& layout() const noexcept { return layout_; }
  const NboAttrLog::Row& rowAt(std::size_t place) const noexcept { return layout_.rows()[place]; }
  const void* get(const NboAttrLog::Row& row, const void* key) const {
    return row.access->get(entity_, key);
  }

  NboAttrLog::FlowIn& flowIn() { return flowIn_ ? *flowIn_ : newFlowIn(); }

  /// Lets later passes send everything. Who shares `untilSent` is told when it is dropped: that is
  /// when all is sent, also of the children.
  void streamWhole(std::shared_ptr<void> untilSent);
  /// Sends what the peer lacks while there is room. Returns whether that was all.
  bool pass();
  /// Writes the record of the attribute's current value, or with a key of that entry's. An entity
  /// that the peer doesn't know yet can't be referred to: that is made up for once it does.
  void write(std::size_t row, const void* key);
  /// Sends a change, or marks it.
  void send(std::size_t row, const void* key);

  /// Stops; `withChildren` also the adapters of all that the entity holds.
  void end(bool withChildren);

 private:
  void onRawAttribute(AttributeId id, const void* key) override;
  void onZeroReferences() override { end(true); }
  bool isVisitedFirst() const override { return true; }

  [[noreturn]] void refuseChange(const NboAttrLog::Row& row) const;
  NboAttrLog::FlowIn& newFlowIn();
  template <class WriteValue>
  void writeEntry(const NboAttrLog::Row& row, const void* key, bool isDeleted,
                  const WriteValue& value);
  void writeReference(std::size_t row, const void* key, const Entity* entity);
  void writeChild(const NboAttrLog::Row& row, const void* key, Entity& child);
  void endChildren();

  NboAttrLog::Demuxer& demuxer_;
  Entity* entity_;
  const NboAttrLog::Layout& layout_;
  const NboAttrLog::EntityId id_;
  const NboAttrLog::Rights rights_;
  Ptr<Entity::NotifieeConst> notifiee_;
  std::unique_ptr<NboAttrLog::FlowOut> flowOut_;  // while the peer lacks something
  std::unique_ptr<NboAttrLog::FlowIn> flowIn_;    // since the peer has sent something
};

}  // namespace Kiv
