/*
 * Keeps one entity in step with one peer by observing the entity and writing its changes as
 * records under an identifier. A change arrives at onRawAttribute, which drops what the peer
 * itself has set, and goes through send either straight to write or, when there is no room, as a
 * mark in flowOut_ that is sent later. Writing a child makes an adapter for it in the same tree,
 * so a tree spreads from its top downwards. flowOut_ exists only while something waits and flowIn_
 * once it is needed, so both may be null.
 */
#include "Kiv/StreamAdapter.h"

#include <utility>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/NboAttrLog/FlowIn.h"
#include "Kiv/NboAttrLog/FlowOut.h"
#include "Kiv/text.h"

namespace Kiv {

using NboAttrLog::EntityId;
using NboAttrLog::FlowOut;
using NboAttrLog::OutRecord;
using NboAttrLog::Row;
using NboAttrLog::SentReference;

// Rights without a tree make this adapter the top of its own: with identifier 7 its tree is 7, and
// a child's adapter, which gets these rights from writeChild, has tree 7 under another identifier.
StreamAdapter::StreamAdapter(NboAttrLog::Demuxer& demuxer, Entity& entity, EntityId id,
                             NboAttrLog::Rights rights)
    : demuxer_(demuxer),
      entity_(&entity),
      layout_(NboAttrLog::Layout::of(*entity.fwkType())),
      id_(id),
      rights_{rights.isWritableHere, rights.isWritableByPeer, rights.tree ? rights.tree : id} {
  const Ptr<PtrInterface> notifiee = entity.fwkType()->genericIfNotifiee(this);
  notifiee_ = static_cast<Entity::NotifieeConst*>(notifiee.get());
  notifiee_->notifierIs(Ptr<const PtrInterface>(&entity));
  notifiee_->isRegisteredNotifieeIs(true);
  notifiee_->isWeakReferenceIs(true);
  notifiee_->isReadOnlyIs(!rights.isWritableHere);
}

// The identifier has to be there before sendNewer, as records carry it. While it is zero,
// onRawAttribute sends no change.
void StreamAdapter::idIs(EntityId id) {
  id_ = id;
  flowIn().sendNewer();
}

StreamAdapter::~StreamAdapter() = default;

void StreamAdapter::end(bool withChildren) {
  if (!entity_) return;
  // Keeps this alive to the end of the method, since the demuxer may drop its handle in the next
  // line. A second call returns above, because entity_ is null by then.
  const Ptr<StreamAdapter> self(this);
  demuxer_.adapterDel(*this);
  if (withChildren)
    forEachChild([&](Entity& child) {
      if (StreamAdapter* adapter = demuxer_.anyAdapterOf(&child, rights_.tree)) adapter->end(true);
    });
  entity_ = nullptr;
  notifiee_->isRegisteredNotifieeIs(false);
  notifiee_->notifierIs(nullptr);
  flowOut_.reset();
  if (flowIn_) flowIn_->end();
}

// The top of a tree stays one when its parent lets it go.
void StreamAdapter::onZeroReferences() {
  if (rights_.tree == id_) {
    if (entity_->references() == 1) end(true);
    return;
  }
  // The parent's adapter hears of it before end, which clears entity_.
  if (StreamAdapter* holder = demuxer_.anyAdapterOf(entity_->parent().get(), rights_.tree))
    holder->flowIn().childHasGone(*entity_, id_);
  end(true);
}

NboAttrLog::FlowIn& StreamAdapter::newFlowIn() {
  flowIn_ = std::make_unique<NboAttrLog::FlowIn>(*this);
  return *flowIn_;
}

// The handle is shared by everything that is being listed of a tree. For an offered tree it is a
// Listing, whose destructor tells the peer that it is in step, so it must be held until this
// entity is sent.
void StreamAdapter::streamWhole(std::shared_ptr<void> untilSent) {
  flowOut_ = std::make_unique<FlowOut>(*this, std::move(untilSent));
  demuxer_.schedule(*this);
}

void StreamAdapter::streamAfterAsking() {
  streamWhole(demuxer_.untilInStep(rights_.tree));
  flowOut_->askFirst();
}

bool StreamAdapter::list() {
  if (flowOut_ && !flowOut_->list()) return false;
  flowOutIsSent();
  return true;
}

void StreamAdapter::send(NboAttrLog::Mark& mark) {
  flowOut_->send(mark);
  flowOutIsSent();
}

void StreamAdapter::takeAnswer(std::size_t place) {
  if (!flowOut_ || !flowOut_->isAsked(place)) throwRangeException("an answer without a question");
  flowOut_->takeAnswer(place);
}

// Dropping the flow also drops its share of untilSent, which may write the inStep record. Callers
// can't count on flowOut_ afterwards.
void StreamAdapter::flowOutIsSent() {
  if (flowOut_ && flowOut_->isSent()) flowOut_.reset();
}

void StreamAdapter::onRawAttribute(AttributeId id, const void* key) {
  const std::size_t place = layout_.rowOf(id);
  if (place == NboAttrLog::Layout::none) return;
  // This comes before the check of the rights: what the peer sets must get through on a read-only
  // mount, and isn't sent back to it.
  if (flowIn_ && flowIn_->hear(place, key)) {
    if (rowAt(place).isReference) peerHasSetReference(place, key);
    return;
  }
  if (!rights_.isWritableHere) refuseChange(rowAt(place));
  if (id_) send(place, key);
}

// A reference may be marked because its entity has come, not because it was changed here.
void StreamAdapter::peerHasSetReference(std::size_t place, const void* key) {
  const std::string kept = rowAt(place).keptKey(key);
  demuxer_.references().peerHasSet(*this, place, kept, get(rowAt(place), key));
  // A mark left from before would send the peer's own reference back to it.
  unmark(place, kept);
}

String StreamAdapter::entityName() const {
  const String name = entity_->fullName();
  return name.empty() ? entity_->fwkType()->name : name;
}

String StreamAdapter::nameOf(AttributeId attribute) const {
  // Deletions carry the negated identifier of their attribute, so 5 and -5 both lead to the name
  // of row 5.
  const std::size_t place = layout_.rowOf(NboAttrLog::positive(attribute));
  const String name = entityName() + ": ";
  return place == NboAttrLog::Layout::none ? name : name + rowAt(place).attribute->name + ": ";
}

void StreamAdapter::refuseChange(const Row& row) const {
  throwInternalException(format("%s: %s can't be changed here: the mount is read-only",
                                entityName(), String(row.attribute->name)));
}

// What the peer was told of a reference is forgotten at once: the entity may be gone, and the next
// one lie in its place.
void StreamAdapter::send(std::size_t place, const void* key) {
  const Row& row = rowAt(place);
  if (row.isReference) demuxer_.references().forget(*this, place, key);
  if (!demuxer_.canSendChange() || FlowOut::isInPieces(*this, row, key)) {
    std::string kept = row.keptKey(key);
    const bool hasGone = row.isChild && !get(row, key);
    // A child that came and went while there was no room needs no record: unless flowIn_ has a
    // removal that the peer is yet to hear of, its mark is taken back.
    const bool mustHear = !hasGone || (flowIn_ && flowIn_->children().isUntold(place, kept));
    return mustHear ? mark(place, std::move(kept)) : unmark(place, kept);
  }
  if (flowOut_ && flowOut_->isAsked(place)) return;
  write(place, key);
}

void StreamAdapter::mark(std::size_t place, std::string key) {
  // A flow made here has no share in a listing, so it doesn't delay the inStep of the tree.
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>(*this);
  flowOut_->mark(place, std::move(key));
  demuxer_.out();  // sooner or later there is room
}

void StreamAdapter::unmark(std::size_t place, const std::string& key) {
  if (!flowOut_) return;
  flowOut_->unmark(place, key);
  flowOutIsSent();
}

/// `writeValue` writes what follows the key, unless the entry is gone.
template <class WriteValue>
void StreamAdapter::writeEntry(const Row& row, const void* key, bool isDeleted,
                               const WriteValue& writeValue) {
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, isDeleted ? -row.id() : row.id());
  // An element goes without its key while it exists, but its deletion needs the key, as no value
  // follows.
  if (row.isCollection && (isDeleted || !row.isElement)) row.access->key->write(out, key);
  if (!isDeleted) writeValue(out);
  record.end();
}

void StreamAdapter::write(std::size_t place, const void* key) {
  const Row& row = rowAt(place);
  // Taken off the list, a single attribute isn't sent a second time when the listing gets to it.
  const bool isListed = flowOut_ && !row.isCollection && flowOut_->unlist(place);
  const void* value = get(row, key);
  if (row.isChild) {
    const auto gone = flowIn_ ? flowIn_->children().tell(place, key) : std::nullopt;
    // The old child's removal goes out before a new one at the same key. A listed place that is
    // empty is told as gone, too, with identifier 0, because the peer's constructor may have made
    // a child there.
    if (gone || (isListed && !value)) writeGone(place, key, gone.value_or(0));
    if (value) writeChild(row, key, *static_cast<Entity*>(const_cast<void*>(value)));
    return;
  }
  if (row.isReference) return writeReference(place, key, static_cast<const Entity*>(value));
  // A missing entry of a collection becomes a deletion, whereas a single attribute is always
  // written with its value.
  writeEntry(row, key, !value && row.isCollection,
             [&](NboAttrLog::OutHandle out) { row.access->value->write(out, value); });
}

void StreamAdapter::writeGone(std::size_t place, const void* key, EntityId id) {
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, -rowAt(place).id());
  if (key) rowAt(place).access->key->write(out, key);
  out << id;
  record.end();
}

// What is null here may wait for an entity that only the peer has.
void StreamAdapter::writeReference(std::size_t place, const void* key, const Entity* entity) {
  const Row& row = rowAt(place);
  const auto writeSent = [&](const SentReference& sent, bool isDeleted) {
    writeEntry(row, key, isDeleted, [&](NboAttrLog::OutHandle out) { out << sent; });
  };
  // Sent as null, a reference that is merely unresolved here would clear the one that the peer
  // has.
  if (!entity && flowIn_ && flowIn_->isUnresolved(place, key))
    writeSent({SentReference::stays}, false);
  else if (const auto sent = demuxer_.references().refer(*this, place, key, entity))
    writeSent(*sent, !entity && row.isCollection);
}

void StreamAdapter::writeAwaited(std::size_t place) {
  if (!flowIn_) return;
  flowIn_->forEachUnresolved(place, [&](const std::string& kept) {
    rowAt(place).withKey(kept, [&](const void* key) { write(place, key); });
  });
}

StreamAdapter* StreamAdapter::announce(const Entity& child) {
  const std::size_t place = layout_.rowOf(child.parentAttrId());
  if (place == NboAttrLog::Layout::none || !rowAt(place).isChild) return nullptr;
  const Row& row = rowAt(place);
  const void* key = row.isCollection ? row.access->collection->keyOf(&child) : nullptr;
  // The child may have been replaced or taken out since it got its key; then there is nothing to
  // announce.
  if (get(row, key) != &child) return nullptr;
  write(place, key);
  return demuxer_.adapterOf(&child, rights_.tree);
}

// The record names the child; all else follows under the identifier that it brings. The owner lists
// a child that the peer knows again. Another end announces each one once: it may have gone there by
// now. And it leaves those from before a lost connection to the owner.
void StreamAdapter::writeChild(const Row& row, const void* key, Entity& child) {
  StreamAdapter* adapter = demuxer_.anyAdapterOf(&child, rights_.tree);
  if (adapter && !demuxer_.isOwner()) return;
  const bool isNew = !adapter;
  // The adapter comes before the record is begun, as the record ends with its identifier.
  if (isNew) adapter = &demuxer_.newAdapter(child, rights_);
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, row.id());
  if (row.isCollection)
    row.access->key->write(out, key);
  else
    out << child.name();
  if (row.access->writeFurther) row.access->writeFurther(out, &child);
  out << adapter->id();
  record.end();
  if (!isNew) return;
  if (demuxer_.isOwner())
    adapter->streamWhole(flowOut_ ? flowOut_->untilSent() : nullptr);
  else
    adapter->sendContent();
}

// The owner may have the same child, and more in it. So it is told, as of changes, only of what a
// new one doesn't have, and of a child of the constructor's that has gone.
void StreamAdapter::sendContent() {
  // Serves as the baseline: if a new entity has 1500 in an attribute, 1500 is skipped here and
  // 9000 is sent.
  const Entity& newOne = demuxer_.newLike(*entity_);
  const auto send = [&](std::size_t place, const void* key) {
    if (!demuxer_.connection().hasRoomForChange() || FlowOut::isInPieces(*this, rowAt(place), key))
      return mark(place, rowAt(place).keptKey(key));
    demuxer_.sendOrReport([&] { write(place, key); });
  };
  for (std::size_t place = 0; place < layout_.rows().size(); ++place) {
    const Row& row = rowAt(place);
    if (row.isCollection) {
      const CollectionAccess& entries = *row.access->collection;
      // The walk goes on from the key of the entry just sent.
      for (PtrInterface* entry = entries.from(entity_, nullptr); entry;
           entry = entries.behind(entity_, entries.keyOf(entry)))
        send(place, entries.keyOf(entry));
      continue;
    }
    const void* const value = get(row, nullptr);
    const void* const first = row.access->get(&newOne, nullptr);
    // Rows without a value writer, such as children, are skipped only if both sides are null.
    if (row.access->value ? NboAttrLog::isSameValue(*row.access->value, value, first)
                          : !value && !first)
      continue;
    // Notes a removal with identifier 0, which write then finds by tell. Without it, write would
    // see a null child and send nothing.
    if (row.isChild && !value) flowIn().children().leave(place, nullptr, 0);
    send(place, nullptr);
  }
}

void StreamAdapter::writeTransaction(std::size_t place, NboAttrLog::Transaction type) {
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, NboAttrLog::transaction);
  // The record's attribute field is taken by the transaction mark, so the row's identifier goes
  // into the body.
  out << rowAt(place).id() << static_cast<std::uint8_t>(type);
  record.end();
}

}  // namespace Kiv
