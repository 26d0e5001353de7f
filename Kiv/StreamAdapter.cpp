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

void StreamAdapter::idIs(EntityId id) {
  id_ = id;
  flowIn().sendNewer();
}

StreamAdapter::~StreamAdapter() = default;

void StreamAdapter::end(bool withChildren) {
  if (!entity_) return;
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
  if (rights_.tree != id_ || entity_->references() == 1) end(true);
}

NboAttrLog::FlowIn& StreamAdapter::newFlowIn() {
  flowIn_ = std::make_unique<NboAttrLog::FlowIn>(*this);
  return *flowIn_;
}

void StreamAdapter::streamWhole(std::shared_ptr<void> untilSent) {
  flowOut_ = std::make_unique<FlowOut>(*this, std::move(untilSent));
  demuxer_.schedule(*this);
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

void StreamAdapter::isAnswered(std::size_t place) {
  if (!flowOut_ || !flowOut_->isAsked(place)) throwRangeException("an answer without a question");
  flowOut_->isAnswered(place);
}

void StreamAdapter::flowOutIsSent() {
  if (flowOut_ && flowOut_->isSent()) flowOut_.reset();
}

// Collections tell of each change with its key, and once more without, for those who don't want it.
void StreamAdapter::onRawAttribute(AttributeId id, const void* key) {
  const std::size_t place = layout_.rowOf(id);
  if (place == NboAttrLog::Layout::none) return;
  if (!key && rowAt(place).isCollection) return;
  if (flowIn_ && flowIn_->isApplying(place, key)) {
    if (rowAt(place).isReference) peerHasSetReference(place, key);
    return;
  }
  if (!rights_.isWritableHere) refuseChange(rowAt(place));
  if (id_) send(place, key);
}

// A reference may be marked because its entity has come, not because it was changed here.
void StreamAdapter::peerHasSetReference(std::size_t place, const void* key) {
  demuxer_.references().forget(*this, place, key);
  if (!flowOut_) return;
  flowOut_->unmark(place, rowAt(place).keptKey(key));
  flowOutIsSent();
}

String StreamAdapter::entityName() const {
  const String name = entity_->fullName();
  return name.empty() ? entity_->fwkType()->name : name;
}

String StreamAdapter::nameOf(AttributeId attribute) const {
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
  if (!demuxer_.canSendChange() || FlowOut::isInPieces(*this, row, key))
    return mark(place, row.keptKey(key));
  if (flowOut_ && flowOut_->isAsked(place)) return;
  write(place, key);
}

void StreamAdapter::mark(std::size_t place, std::string key) {
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>(*this);
  flowOut_->mark(place, std::move(key));
  demuxer_.out();  // sooner or later there is room
}

/// `writeValue` writes what follows the key, unless the entry is gone.
template <class WriteValue>
void StreamAdapter::writeEntry(const Row& row, const void* key, bool isDeleted,
                               const WriteValue& writeValue) {
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, isDeleted ? -row.id() : row.id());
  if (row.isCollection && (isDeleted || !row.isElement)) row.access->key->write(out, key);
  if (!isDeleted) writeValue(out);
  record.end();
}

void StreamAdapter::write(std::size_t place, const void* key,
                          const std::shared_ptr<void>& untilSent) {
  const Row& row = rowAt(place);
  if (flowOut_ && !row.isCollection) flowOut_->isListed(place);
  const void* value = get(row, key);
  if (row.isChild && value)
    return writeChild(row, key, *static_cast<Entity*>(const_cast<void*>(value)), untilSent);
  if (row.isReference) return writeReference(place, key, static_cast<const Entity*>(value));
  writeEntry(row, key, !value && (row.isCollection || row.isChild),
             [&](NboAttrLog::OutHandle out) { row.access->value->write(out, value); });
}

void StreamAdapter::writeReference(std::size_t place, const void* key, const Entity* entity) {
  const Row& row = rowAt(place);
  if (const auto id = demuxer_.references().refer(*this, place, key, entity))
    writeEntry(row, key, !entity && row.isCollection,
               [&](NboAttrLog::OutHandle out) { out << *id; });
}

void StreamAdapter::writeAwaited(std::size_t place) {
  if (!flowIn_) return;
  const Row& row = rowAt(place);
  flowIn_->forEachUnresolved(place, [&](const std::string& kept) {
    row.withKey(kept, [&](const void* key) {
      writeEntry(row, key, false, [](NboAttrLog::OutHandle out) { out << NboAttrLog::isAwaited; });
    });
  });
}

// One that the peer may yet announce itself is left to it: else each end would give it an
// identifier.
StreamAdapter* StreamAdapter::announce(const Entity& child) {
  const std::size_t place = layout_.rowOf(child.parentAttrId());
  if (place == NboAttrLog::Layout::none || !rowAt(place).isChild) return nullptr;
  if (flowIn_ && flowIn_->awaitsList(place)) return nullptr;
  const Row& row = rowAt(place);
  const void* key = row.isCollection ? row.access->collection->keyOf(&child) : nullptr;
  if (get(row, key) != &child) return nullptr;
  write(place, key, flowOut_ ? flowOut_->untilSent() : nullptr);
  return demuxer_.adapterOf(&child, rights_.tree);
}

// The record names the child; all else follows under the identifier that it brings.
void StreamAdapter::writeChild(const Row& row, const void* key, Entity& child,
                               const std::shared_ptr<void>& untilSent) {
  StreamAdapter* adapter = demuxer_.adapterOf(&child, rights_.tree);
  const bool isNew = !adapter;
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
  if (isNew) adapter->streamWhole(untilSent);
}

void StreamAdapter::writeTransaction(std::size_t place, NboAttrLog::Transaction type) {
  const Ptr<NboAttrLog::Out>& out = demuxer_.out();
  OutRecord record(*out, id_, NboAttrLog::transaction);
  out << rowAt(place).id() << static_cast<std::uint8_t>(type);
  record.end();
}

}  // namespace Kiv
