#include "Kiv/NboAttrLog/FlowIn.h"

#include <algorithm>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/NboAttrLog/FlowOut.h"
#include "Kiv/text.h"

namespace Kiv::NboAttrLog {

// 1. A record is read to its end before anything is applied.
//
// 2. The first change that is heard of while a record is applied, to the same attribute and key, is
// the record's own. All others are answers to it, and go out.
//
// 3. Between the markers of a collection, entries that the peer hasn't sent again carry the mark of
// their reference word. It goes with any record of the entry, also if an observer raised an
// exception, and what still has it at the closing marker is deleted. Lists of several peers share
// the marks: one that found nothing to mark deletes nothing.
//
// 4. A received child gets its identifier while its parent tells of it, before any other observer
// hears: so what these change in it goes out.
//
// 5. The owner then lists all of it. What has changed here before that arrives is newer, and on its
// way to the owner: it stays.
//
// 6. What refers to an entity that hasn't arrived is null until it does, unless it changes before.
//
// 7. A long text arrives in pieces, among other records, and is applied once it is whole. Any other
// value that comes for its entry takes its place. It is dropped in the end if the entry has changed
// here since it began.

namespace {

[[noreturn]] void refuseRest(const In& in) {
  throwRangeException(
      format("expected the end of the record, found %s bytes", valueToStrep(in.readableBytes())));
}

void requireEnd(const In& in) {
  if (in.readableBytes() > 0) refuseRest(in);
}

Entity* entityOf(const StreamAdapter& adapter, const Row& row) {
  if (adapter.entity()->fwkType()->is(*row.attribute->type)) return adapter.entity();
  throw Exception(Exception::Id::attrLogEntity, "Entity is the wrong type");
}

}  // namespace

/// While it exists, its record is being applied.
class FlowIn::Applied : public Change {
 public:
  Applied(FlowIn& flowIn, std::size_t itsRow, const void* itsKey, EntityId itsChild = 0)
      : Change{itsRow, itsKey, itsChild}, flowIn_(flowIn) {
    flowIn_.applied_ = this;
  }
  Applied(const Applied&) = delete;
  ~Applied() {
    flowIn_.applied_ = nullptr;
    if (flowIn_.open_) flowIn_.unmark(row, key);
  }

 private:
  FlowIn& flowIn_;
};

// Once a change is heard of, it stays. So what an observer raises ends nothing that the record has
// yet to do.
template <class Make>
inline void FlowIn::make(const Applied& applied, const Make& change) try {
  change();
} catch (...) {
  if (!applied.isHeard) throw;
  adapter_.demuxer().reportException("an observer raised an error", &adapter_,
                                     rowAt(applied.row).id());
}

inline void FlowIn::set(std::size_t row, const void* key, const void* value) {
  const Applied applied(*this, row, key);
  make(applied, [&] { rowAt(row).access->set(adapter_.entity(), key, value); });
}

void FlowIn::del(std::size_t row, const void* key) {
  const Applied applied(*this, row, key);
  make(applied, [&] { rowAt(row).access->del(adapter_.entity(), key); });
}

/// For an entry whose end must not keep the rest of the record from being applied.
void FlowIn::delOrReport(std::size_t row, const void* key) {
  adapter_.demuxer().applyOrReport(&adapter_, rowAt(row).id(), [&] { del(row, key); });
}

void FlowIn::apply(AttributeId id, In& in) {
  if (!adapter_.rights().isWritableByPeer) refuseAll();
  if (applied_) throwInternalException("entity reactor is already active");
  const Ptr<Entity> held = adapter_.entity();  // an observer may let it go
  if (positive(id) <= greatestSpecial) return applySpecial(id, in);
  const auto [at, isDeleted] = placeOf(id);
  const Row& row = rowAt(at);
  if (isDeleted) return applyDeletion(at, in);
  if (row.isChild) return applyChild(at, in);
  if (row.isElement) return applyElement(at, in);
  AnyValue key(row.access->key, in);
  if (row.isText) return applyText(at, key.address(), in);
  if (isOvertaken(at, key.address())) return;
  if (row.isReference) return applyReference(at, key.address(), in);
  AnyValue value(row.access->value, in);
  requireEnd(in);
  applyValue(at, key.address(), value.address());
}

void FlowIn::applySpecial(AttributeId id, In& in) {
  if (id == syncMode) return applySyncMode(in);
  if (id == transaction) {
    const std::size_t row = placeOf(in.nextint()).row;
    const auto type = static_cast<Transaction>(in.nextU8());
    requireEnd(in);
    return applyTransaction(row, type);
  }
  if (id == envelope || id == -envelope) return applyEnvelope(id, in);
  refuse(id);
}

inline FlowIn::Place FlowIn::placeOf(AttributeId id) const {
  const bool isDeleted = id < 0;
  const std::size_t row = layout_.rowOf(positive(id));
  if (row == Layout::none || (isDeleted && !rowAt(row).isCollection && !rowAt(row).isChild))
    refuse(id);
  return {row, isDeleted};
}

void FlowIn::refuseAll() const {
  throwInternalException(format("write-update from readonly proxy: %s peerName: %s",
                                adapter_.entityName(), adapter_.demuxer().connection().peerName()));
}

void FlowIn::refuse(AttributeId id) const {
  throwRangeException(format("%s has no records of attribute %s",
                             String(adapter_.entity()->fwkType()->name), valueToStrep(id)));
}

Entry FlowIn::entryOf(std::size_t row, const void* key) const {
  return {row, rowAt(row).keptKey(key)};
}

inline void FlowIn::applyValue(std::size_t row, const void* key, const void* value) {
  forget(row, key);
  set(row, key, value);
}

void FlowIn::applyElement(std::size_t row, In& in) {
  AnyValue element(rowAt(row).access->value, in);
  requireEnd(in);
  const void* key = rowAt(row).access->keyIn(element.address());
  if (!isOvertaken(row, key)) applyValue(row, key, element.address());
}

void FlowIn::applyText(std::size_t row, const void* key, In& in) {
  const std::uint32_t left = in.nextU32(), size = in.readableBytes();
  if (size > (left & ~furtherPiece)) throwRangeException("a piece of a text goes beyond its end");
  if (size < left) return applyPiece(entryOf(row, key), left, in);
  const String text = String::filled(size, [&](char* to) { in.read(to, size); });
  if (!isOvertaken(row, key)) applyValue(row, key, &text);
}

// Each one unmarks the entry: the end of the list may come before the last one.
void FlowIn::applyPiece(const Entry& entry, std::uint32_t left, In& in) {
  const std::uint32_t size = in.readableBytes();
  rowAt(entry.first).withKey(entry.second, [&, row = entry.first](const void* key) {
    if (!(left & furtherPiece))
      texts_.insert_or_assign(entry, Text{left, isOvertaken(row, key), {}});
    const auto text = texts_.find(entry);
    if (text == texts_.end() || text->second.left != (left & ~furtherPiece))
      throwRangeException("a piece of a text that hasn't begun");
    unmark(row, key);
    std::string& arrived = text->second.arrived;
    arrived.resize(arrived.size() + size);
    in.read(arrived.data() + arrived.size() - size, size);
    text->second.left -= size;
    if (text->second.left > 0) return;
    const Text whole = std::move(text->second);
    texts_.erase(text);
    const String value(whole.arrived);
    if (!whole.isOvertaken) applyValue(row, key, &value);
  });
}

void FlowIn::applyDeletion(std::size_t row, In& in) {
  AnyValue key(rowAt(row).isCollection ? rowAt(row).access->key : nullptr, in);
  const EntityId id = rowAt(row).isChild && in.readableBytes() > 0 ? in.nextU64() : 0;
  requireEnd(in);
  if (rowAt(row).isChild) return applyGone(row, key.address(), id);
  forget(row, key.address());
  del(row, key.address());
}

/// The peer says which child has gone, or answers that it has heard so. 0 stands for whatever is
/// there.
void FlowIn::applyGone(std::size_t row, const void* key, EntityId id) {
  children_.settle(row, key, id);
  if (adapter_.demuxer().isOwner()) adapter_.writeGone(row, key, id);
  const StreamAdapter* const its = adapter_.demuxer().adapterOf(id);
  if (id ? its && its->entity() == children_.at(row, key) : !children_.isNewer(row, key))
    del(row, key);
}

// A single child may just have given way to one of another name. The owner, if it has yet to say
// what it has there, may have that one.
void FlowIn::childHasGone(const Entity& child, EntityId id) {
  const std::size_t row = layout_.rowOf(child.parentAttrId());
  const Row& its = rowAt(row);
  const void* const key = its.isCollection ? its.access->collection->keyOf(&child) : nullptr;
  const bool isLeftOpen = !id && !key && children_.at(row, nullptr);
  if (!isLeftOpen && !isOfRecord(row, key)) children_.leave(row, key, id);
}

void FlowIn::applyReference(std::size_t row, void* key, In& in) {
  const EntityId sent = in.nextU64();
  requireEnd(in);
  const EntityId id = sent & ~comesLater;
  const bool hasCome = id && id != sent;
  if (sent == isAwaited || (hasCome && !unresolved_.contains(entryOf(row, key))))
    return unmark(row, key);
  const StreamAdapter* referred = id ? adapter_.demuxer().adapterOf(id) : nullptr;
  Entity* entity = referred ? entityOf(*referred, rowAt(row)) : nullptr;
  forget(row, key);
  if (sent && !entity) {
    const Entry entry = entryOf(row, key);
    unresolved_[entry] = id;
    if (id) adapter_.demuxer().waitFor(id, adapter_, entry);
  }
  set(row, key, entity);
}

void FlowIn::entityArrived(EntityId id, const Entry& entry) {
  const StreamAdapter* referred = adapter_.demuxer().adapterOf(id);
  const auto waiting = unresolved_.find(entry);
  if (!referred || waiting == unresolved_.end() || waiting->second != id) return;
  unresolved_.erase(waiting);
  const Ptr<Entity> held = adapter_.entity();
  Entity* entity = entityOf(*referred, rowAt(entry.first));
  rowAt(entry.first).withKey(entry.second, [&](const void* key) { set(entry.first, key, entity); });
}

void FlowIn::sendNewer() {
  for (const auto& [row, key] : newer_) adapter_.mark(row, key);
}

void FlowIn::waitNoMore(const Entry& entry) {
  const auto waiting = unresolved_.find(entry);
  if (waiting == unresolved_.end()) return;
  adapter_.demuxer().waitNoMore(waiting->second, adapter_, entry);
  unresolved_.erase(waiting);
}

void FlowIn::end() {
  waitNoMore(0, Layout::none);
  forgetNewer(0, Layout::none);
}

void FlowIn::waitNoMore(std::size_t firstRow, std::size_t endRow) {
  const auto first = unresolved_.lower_bound({firstRow, {}});
  const auto end = unresolved_.lower_bound({endRow, {}});
  for (auto each = first; each != end; ++each)
    adapter_.demuxer().waitNoMore(each->second, adapter_, each->first);
  unresolved_.erase(first, end);
}

// A child that was created with other arguments is in the way. `bytesFromId` is how much there is
// from the new child's identifier on, or 0 if that comes next and last.
void FlowIn::applyChild(std::size_t row, In& in, std::uint32_t bytesFromId) {
  const AttributeAccess& access = *rowAt(row).access;
  AnyValue key(access.key, in);
  AnyValue further(access.further, in);
  if (bytesFromId > 0) {
    if (in.readableBytes() < bytesFromId)
      throwRangeException("the envelope's offset of the identifier lies before the end of the key");
    in.nextBytes(in.readableBytes() - bytesFromId);
  }
  const EntityId id = in.nextU64();
  if (bytesFromId == 0) requireEnd(in);
  Demuxer& demuxer = adapter_.demuxer();
  Entity* const owner = adapter_.entity();
  const void* const at = rowAt(row).isCollection ? key.address() : nullptr;
  const Ptr<Entity> known = children_.at(row, at);
  const StreamAdapter* const its = children_.adapterAt(row, at);
  unmark(row, at);
  if (its && its->id() == id) return;
  if (children_.isNewer(row, at)) {
    demuxer.hasMetIs(true);
    if (known && !its) adapter_.write(row, at);
    return demuxer.recordIsPassedOver();
  }
  demuxer.requireFree(id);
  const auto create = [&] {
    const Applied applied(*this, row, key.address(), id);
    make(applied, [&] { access.set(owner, key.address(), further.address()); });
    if (!applied.isHeard) bindChild(children_.at(row, at));
  };
  try {
    const Expect inTheWay(Exception::Id::nameInUse);
    create();
  } catch (const NameInUseException&) {
    delOrReport(row, key.address());
    create();
  }
  StreamAdapter* const made = demuxer.isOwner() && known ? demuxer.adapterOf(id) : nullptr;
  if (made && made->entity() == known.get()) made->streamAfterAsking();
}

void FlowIn::bindChild(Entity* child) {
  if (!child) return;
  applied_->isHeard = true;
  adapter_.demuxer().entityIdIs(*child, applied_->child, adapter_.rights());
}

// An observer may be told of a key that equals the record's.
bool FlowIn::isOfRecord(std::size_t row, const void* key) const {
  return applied_ && applied_->row == row && !applied_->isHeard &&
         (!key || isSameKey(*rowAt(row).access->key, key, applied_->key));
}

// A child that is in the way goes before the new one is heard of.
bool FlowIn::isApplyingSame(std::size_t row, const void* key) {
  if (!isOfRecord(row, key)) {
    overtake(row, key);
    return false;
  }
  if (applied_->child)
    bindChild(children_.at(row, key));
  else
    applied_->isHeard = true;
  return true;
}

/// What is on its way from the peer about an entry is older than what is here now.
void FlowIn::overtake(std::size_t row, const void* key) {
  const bool isListed = !(unlisted_ & bit(row));
  if (isListed && unresolved_.empty() && texts_.empty()) return;
  const Entry entry = entryOf(row, key);
  waitNoMore(entry);
  if (const auto text = texts_.find(entry); text != texts_.end()) text->second.isOvertaken = true;
  if (!isListed) newer_.insert(entry);
}

inline void FlowIn::forget(std::size_t row, const void* key) {
  if (!(unresolved_.empty() && texts_.empty() && newer_.empty())) forget(entryOf(row, key));
}

void FlowIn::forget(const Entry& entry) {
  waitNoMore(entry);
  texts_.erase(entry);
  newer_.erase(entry);
}

/// Whether what the peer lists is older than what is here.
bool FlowIn::isOvertaken(std::size_t row, const void* key) {
  if (!(unlisted_ & bit(row))) return false;
  const bool isNewer = !newer_.empty() && newer_.contains(entryOf(row, key));
  if (isNewer) unmark(row, key);
  if (!rowAt(row).isCollection) listEnds(row);
  return isNewer;
}

void FlowIn::listEnds(std::size_t row) {
  unlisted_ &= ~bit(row);
  forgetNewer(row, row + 1);
}

void FlowIn::forgetNewer(std::size_t firstRow, std::size_t endRow) {
  newer_.erase(newer_.lower_bound({firstRow, {}}), newer_.lower_bound({endRow, {}}));
}

// The lengths are those of the envelope's head, from its start on, and of what lies before the
// child's identifier. None is trusted.
void FlowIn::applyEnvelope(AttributeId id, In& in) {
  const std::uint32_t payload = in.readableBytes();
  const std::uint32_t head = in.nextU16();
  const std::uint32_t idOffset = in.nextU16();
  if (head < 4 || head > payload)
    throwRangeException(format("an envelope's head of %s bytes in a record of %s",
                               valueToStrep(head), valueToStrep(payload)));
  const auto left = [&] { return head - (payload - in.readableBytes()); };
  while (left() >= 4) {
    const AttributeId candidate = in.nextint();
    const std::size_t row = layout_.rowOf(positive(candidate));
    if (row == Layout::none || !rowAt(row).isChild) continue;
    id = candidate;
    break;
  }
  in.nextBytes(left());
  if (id > 0) in.nextU32();
  const Place place = placeOf(id);
  if (idOffset > 0 && !place.isDeleted && idOffset + sizeof(EntityId) > payload)
    throwRangeException("the envelope's offset of the identifier lies behind the record");
  if (place.isDeleted) return applyDeletion(place.row, in);
  applyChild(place.row, in, idOffset > 0 ? payload - idOffset : 0);
}

void FlowIn::applyTransaction(std::size_t row, Transaction type) {
  if (type == Transaction::question) return answer(row);
  if (type == Transaction::answer) return adapter_.isAnswered(row);
  if (!rowAt(row).isCollection) return;
  if (type == Transaction::begin) markEntries(row);
  if (type == Transaction::end) deleteMarked(row);
}

// What is marked here and not sent is newer than the list that follows, as is all that changes from
// now on. What has been sent arrives before the answer.
void FlowIn::answer(std::size_t row) {
  if (adapter_.demuxer().isOwner()) throwRangeException("only the owner asks for a collection");
  if (unlisted_ & bit(row)) throwRangeException("a collection was asked for twice");
  unlisted_ |= bit(row);
  if (const FlowOut* flowOut = adapter_.flowOut())
    flowOut->forEachMark(row, [&](const std::string& key) { newer_.emplace(row, key); });
  adapter_.writeTransaction(row, Transaction::answer);
}

void FlowIn::applySyncMode(In& in) {
  constexpr std::uint32_t resynchronising = 2;
  const std::uint32_t mode = in.nextU32();
  requireEnd(in);
  for (std::size_t row = 0; row < adapter_.layout().rows().size() && adapter_.entity(); ++row)
    if (rowAt(row).isCollection)
      applyTransaction(row, mode == resynchronising ? Transaction::begin : Transaction::end);
}

void FlowIn::markEntries(std::size_t row) {
  const CollectionAccess& entries = *rowAt(row).access->collection;
  const Entity* owner = adapter_.entity();
  for (PtrInterface* entry = entries.from(owner, nullptr); entry;
       entry = entries.behind(owner, entries.keyOf(entry))) {
    entry->kivMarkedForDeletionIs(true);
    open_ |= bit(row);
  }
  waitNoMore(row, row + 1);
}

void FlowIn::unmark(std::size_t row, const void* key) {
  const AttributeAccess& access = *rowAt(row).access;
  const Entity* owner = adapter_.entity();
  if (open_ & bit(row) && owner && access.get(owner, key))
    access.collection->from(owner, key)->kivMarkedForDeletionIs(false);
}

// An observer that lets the entity go ends it all.
void FlowIn::deleteMarked(std::size_t row) {
  const bool isOpen = std::exchange(open_, open_ & ~bit(row)) & bit(row);
  Entity* const owner = adapter_.entity();
  const CollectionAccess& entries = *rowAt(row).access->collection;
  Ptr<PtrInterface> entry;
  for (entry = isOpen ? entries.from(owner, nullptr) : nullptr; entry && adapter_.entity();
       entry = entries.behind(owner, entries.keyOf(entry.get()))) {
    if (!entry->kivMarkedForDeletion()) continue;
    entry->kivMarkedForDeletionIs(false);
    const void* const key = entries.keyOf(entry.get());
    if (rowAt(row).isChild ? !children_.isNewer(row, key) : !isOvertaken(row, key))
      delOrReport(row, key);
  }
  listEnds(row);
}

}  // namespace Kiv::NboAttrLog
