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
struct Mark;

/// Which side may change a mounted tree. The other one only follows.
struct Rights {
  bool isWritableHere;
  bool isWritableByPeer;
  NboAttrLog::EntityId tree = 0;  // the identifier of its topmost entity; 0 for that one itself
};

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
  /// 0 for an entity that the peer has yet to announce. What changes in it then is sent once it
  /// has.
  NboAttrLog::EntityId id() const noexcept { return id_; }
  void idIs(NboAttrLog::EntityId id);
  /// The path of the entity or, if it has no name, its type: for messages.
  String entityName() const;
  /// The same with the attribute, and a colon behind each: "t/vtiConfig/Vxlan1: udpPort: ".
  String nameOf(AttributeId attribute) const;
  NboAttrLog::Rights rights() const noexcept { return rights_; }
  NboAttrLog::Demuxer& demuxer() const noexcept { return demuxer_; }
  const NboAttrLog::Layout& layout() const noexcept { return layout_; }
  const NboAttrLog::Row& rowAt(std::size_t place) const noexcept { return layout_.rows()[place]; }
  const void* get(const NboAttrLog::Row& row, const void* key) const {
    return row.access->get(entity_, key);
  }

  /// What the peer lacks, or null.
  const NboAttrLog::FlowOut* flowOut() const noexcept { return flowOut_.get(); }
  NboAttrLog::FlowIn& flowIn() { return flowIn_ ? *flowIn_ : newFlowIn(); }

  /// Lets everything be sent as soon as there is room. Who shares `untilSent` is told when it is
  /// dropped: that is when all that is there now is sent, also of the children.
  void streamWhole(std::shared_ptr<void> untilSent);
  /// The same for a child that the peer has made, too, and may be changing.
  void streamAfterAsking();
  /// Goes on with that while there is room. Returns whether it is done.
  bool list();
  /// Sends a change, or marks it.
  void send(std::size_t place, const void* key);
  /// Lets an entry, with its key as Row::keptKey() gives it, be sent in its turn.
  void mark(std::size_t place, std::string key);
  /// Sends what was marked.
  void send(NboAttrLog::Mark& mark);
  /// Writes the record of the attribute's current value, or with a key of that entry's. A child
  /// that the peer doesn't know yet is announced with all that it has.
  void write(std::size_t place, const void* key);
  /// Writes that a child has gone from this place. 0 stands for whatever is there.
  void writeGone(std::size_t place, const void* key, NboAttrLog::EntityId id);
  void writeTransaction(std::size_t place, NboAttrLog::Transaction type);
  /// Writes which references of the peer wait here: a list doesn't have them.
  void writeAwaited(std::size_t place);
  /// The peer has answered the question that precedes a collection.
  void takeAnswer(std::size_t place);
  /// The adapter of an entity that this one's holds, after telling the peer of it. Null if it isn't
  /// among what travels.
  StreamAdapter* announce(const Entity& child);

  /// Calls `use` with each child that travels.
  template <class Use>
  void forEachChild(const Use& use) const {
    forEachEntity(&NboAttrLog::Row::isChild,
                  [&](std::size_t, const void*, Entity& child) { use(child); });
  }
  /// Calls `use` with the place, the key and the entity of each reference that isn't null.
  template <class Use>
  void forEachReference(const Use& use) const {
    forEachEntity(&NboAttrLog::Row::isReference, use);
  }

  /// Stops; `withChildren` also the adapters of all that the entity holds.
  void end(bool withChildren);

 private:
  void onRawAttribute(AttributeId id, const void* key) override;
  void onZeroReferences() override;
  bool isVisitedFirst() const override { return true; }

  template <class Use>
  void forEachEntity(bool NboAttrLog::Row::*isWanted, const Use& use) const;
  void unmark(std::size_t place, const std::string& key);
  void peerHasSetReference(std::size_t place, const void* key);
  [[noreturn]] void refuseChange(const NboAttrLog::Row& row) const;
  NboAttrLog::FlowIn& newFlowIn();
  template <class WriteValue>
  void writeEntry(const NboAttrLog::Row& row, const void* key, bool isDeleted,
                  const WriteValue& value);
  void writeReference(std::size_t place, const void* key, const Entity* entity);
  void writeChild(const NboAttrLog::Row& row, const void* key, Entity& child);
  void sendContent();
  void flowOutIsSent();

  NboAttrLog::Demuxer& demuxer_;
  Entity* entity_;
  const NboAttrLog::Layout& layout_;
  NboAttrLog::EntityId id_;
  const NboAttrLog::Rights rights_;
  Ptr<Entity::NotifieeConst> notifiee_;
  std::unique_ptr<NboAttrLog::FlowOut> flowOut_;  // while the peer lacks something
  std::unique_ptr<NboAttrLog::FlowIn> flowIn_;    // since the peer has sent something
};

template <class Use>
void StreamAdapter::forEachEntity(bool NboAttrLog::Row::*isWanted, const Use& use) const {
  for (std::size_t place = 0; place < layout_.rows().size(); ++place) {
    const NboAttrLog::Row& row = rowAt(place);
    const auto useEntity = [&](const void* key, const void* entity) {
      if (entity) use(place, key, *static_cast<Entity*>(const_cast<void*>(entity)));
    };
    if (!(row.*isWanted)) continue;
    if (!row.isCollection) {
      useEntity(nullptr, get(row, nullptr));
      continue;
    }
    const CollectionAccess& entries = *row.access->collection;
    for (PtrInterface* entry = entries.from(entity_, nullptr); entry;
         entry = entries.behind(entity_, entries.keyOf(entry)))
      useEntity(entries.keyOf(entry), entries.valueOf(entry));
  }
}

}  // namespace Kiv
