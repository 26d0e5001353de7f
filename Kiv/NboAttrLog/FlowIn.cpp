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
// 3. Between the markers of a collection, entries that the peer hasn't sent again are in doubt:
// they carry the mark of their reference word. It goes with any record of the entry, also if an
// observer raised an exception, and what still has it at the closing marker is deleted. Lists of
// several peers share the marks: one that found nothing to mark deletes nothing.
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
  Applied(FlowIn& flowIn, std::size_t itsPlace, const void* itsKey, EntityId itsChild = 0)
      : Change{itsPlace, itsKey, itsChild}, flowIn_(flowIn) {
    flowIn_.applied_ = this;
  }
  Applied(const Applied&) = delete;
  ~Applied() {
    flowIn_.applied_ = nullptr;
    if (flowIn_.open_) flowIn_.confirm(place, key);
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
  reportObserver(applied.place);
}

void FlowIn::reportObserver(std::size_t place) const {
  adapter_.demuxer().reportException("an observer raised an error", &adapter_, rowAt(place).id());
}

inline void FlowIn::set(std::size_t place, const void* key, const void* value) {
  const Applied applied(*this, place, key);
  make(applied, [&] { rowAt(place).access->set(adapter_.entity(), key, value); });
}

void FlowIn::del(std::size_t place, const void* key) {
  const Applied applied(*this, place, key);
  make(applied, [&] { rowAt(place).access->del(adapter_.entity(), key); });
}

/// Tells that what the record says of an entry isn't applied.
[[gnu::cold]] void FlowIn::passOver(std::size_t place, const void* key, const char* reason) const {
  adapter_.demuxer().reportPassedOver([&] {
    const KivType* const keyType = rowAt(place).attribute->keyType;
    String about = adapter_.entity() ? adapter_.nameOf(rowAt(place).id()) : String();
    if (key && keyType) about = about + keyType->genericIf(key, true)->strRep() + ": ";
    return about + reason;
  });
}

/// For an entry whose end must not keep the rest of the record from being applied.
void FlowIn::delOrReport(std::size_t place, const void* key) {
  adapter_.demuxer().applyOrReport(&adapter_, rowAt(place).id(), [&] { del(place, key); });
}

void FlowIn::apply(AttributeId id, In& in) {
  if (!adapter_.rights().isWritableByPeer) refuseAll();
  if (applied_) throwInternalException("entity reactor is already active");
  const Ptr<Entity> held = adapter_.entity();  // an observer may let it go
  if (positive(id) <= greatestSpecial) return applySpecial(id, in);
  const auto [place, isDeleted] = targetOf(id);
  const Row& row = rowAt(place);
  if (isDeleted) return applyDeletion(place, in);
  if (row.isChild) return applyChild(place, in);
  if (row.isElement) return applyElement(place, in);
  AnyValue key(row.access->key, in);
  if (row.isText) return applyText(place, key.address(), in);
  if (receiveListed(place, key.address())) return;
  if (row.isReference) return applyReference(place, key.address(), in);
  AnyValue value(row.access->value, in);
  requireEnd(in);
  applyValue(place, key.address(), value.address());
}

void FlowIn::applySpecial(AttributeId id, In& in) {
  if (id == syncMode) return applySyncMode(in);
  if (id == transaction) {
    const std::size_t place = targetOf(in.nextint()).place;
    const auto type = static_cast<Transaction>(in.nextU8());
    requireEnd(in);
    return applyTransaction(place, type);
  }
  if (id == envelope || id == -envelope) return applyEnvelope(id, in);
  refuse(id);
}

inline FlowIn::Target FlowIn::targetOf(AttributeId id) const {
  const bool isDeleted = id < 0;
  const std::size_t place = layout_.rowOf(positive(id));
  if (place == Layout::none || (isDeleted && !rowAt(place).isCollection && !rowAt(place).isChild))
    refuse(id);
  return {place, isDeleted};
}

void FlowIn::refuseAll() const {
  throwInternalException(format("write-update from readonly proxy: %s peerName: %s",
                                adapter_.entityName(), adapter_.demuxer().connection().peerName()));
}

void FlowIn::refuse(AttributeId id) const {
  throwRangeException(format("%s has no records of attribute %s",
                             String(adapter_.entity()->fwkType()->name), valueToStrep(id)));
}

Entry FlowIn::entryOf(std::size_t place, const void* key) const {
  return {place, rowAt(place).keptKey(key)};
}

inline void FlowIn::applyValue(std::size_t place, const void* key, const void* value) {
  forget(place, key);
  set(place, key, value);
}

void FlowIn::applyElement(std::size_t place, In& in) {
  AnyValue element(rowAt(place).access->value, in);
  requireEnd(in);
  const void* key = rowAt(place).access->keyIn(element.address());
  if (!receiveListed(place, key)) applyValue(place, key, element.address());
}

void FlowIn::applyText(std::size_t place, const void* key, In& in) {
  const std::uint32_t left = in.nextU32(), size = in.readableBytes();
  if (size > (left & ~furtherPiece)) throwRangeException("a piece of a text goes beyond its end");
  if (size < left) return applyPiece(entryOf(place, key), left, in);
  const String text = String::filled(size, [&](char* to) { in.read(to, size); });
  if (!receiveListed(place, key)) applyValue(place, key, &text);
}

// Each one unmarks the entry: the end of the list may come before the last one.
void FlowIn::applyPiece(const Entry& entry, std::uint32_t left, In& in) {
  const std::uint32_t size = in.readableBytes();
  rowAt(entry.first).withKey(entry.second, [&, place = entry.first](const void* key) {
    if (!(left & furtherPiece))
      texts_.insert_or_assign(entry, Text{left, receiveListed(place, key), {}});
    const auto text = texts_.find(entry);
    if (text == texts_.end() || text->second.left != (left & ~furtherPiece))
      throwRangeException("a piece of a text that hasn't begun");
    confirm(place, key);
    std::string& arrived = text->second.arrived;
    arrived.resize(arrived.size() + size);
    in.read(arrived.data() + arrived.size() - size, size);
    text->second.left -= size;
    if (text->second.left > 0) return;
    const Text whole = std::move(text->second);
    texts_.erase(text);
    const String value(whole.arrived);
    whole.isOvertaken ? passOver(place, key) : applyValue(place, key, &value);
  });
}

void FlowIn::applyDeletion(std::size_t place, In& in) {
  AnyValue key(rowAt(place).isCollection ? rowAt(place).access->key : nullptr, in);
  const EntityId id = rowAt(place).isChild && in.readableBytes() > 0 ? in.nextU64() : 0;
  requireEnd(in);
  if (rowAt(place).isChild) return applyGone(place, key.address(), id);
  forget(place, key.address());
  del(place, key.address());
}

/// The peer says which child has gone, or answers that it has heard so. 0 stands for whatever is
/// there.
void FlowIn::applyGone(std::size_t place, const void* key, EntityId id) {
  children_.settle(place, key, id);
  if (adapter_.demuxer().isOwner()) adapter_.writeGone(place, key, id);
  const StreamAdapter* const its = adapter_.demuxer().adapterOf(id);
  if (id ? its && its->entity() == children_.at(place, key) : !children_.isNewer(place, key))
    del(place, key);
  else if (children_.at(place, key))
    passOver(place, key, "another child is here");
}

// A single child may just have given way to one of another name. The owner, if it has yet to say
// what it has there, may have that one.
void FlowIn::childHasGone(const Entity& child, EntityId id) {
  const std::size_t place = layout_.rowOf(child.parentAttrId());
  const Row& row = rowAt(place);
  const void* const key = row.isCollection ? row.access->collection->keyOf(&child) : nullptr;
  const bool isLeftOpen = !id && !key && children_.at(place, nullptr);
  if (!isLeftOpen && !isOfRecord(place, key)) children_.leave(place, key, id);
}

void FlowIn::applyReference(std::size_t place, void* key, In& in) {
  using enum SentReference::Says;
  const auto sent = SentReference::read(in);
  requireEnd(in);
  const StreamAdapter* referred = sent.entity ? adapter_.demuxer().adapterOf(sent.entity) : nullptr;
  References& references = adapter_.demuxer().references();
  if (referred) references.refersInto(adapter_, *referred);
  const bool isAgain = sent.says == hasCome && !isUnresolved(place, key);
  const bool isNewer = isAgain && !references.follows(adapter_, place, key, referred);
  if (isNewer) passOver(place, key);
  if (isNewer || sent.says == stays) return confirm(place, key);
  Entity* entity = referred ? entityOf(*referred, rowAt(place)) : nullptr;
  forget(place, key);
  if (!entity && (sent.entity || sent.says == waits)) {
    const Entry entry = entryOf(place, key);
    unresolved_[entry] = sent.entity;
    if (sent.entity) adapter_.demuxer().waitFor(sent.entity, adapter_, entry);
  }
  const bool isOther = isAgain && adapter_.get(rowAt(place), key) != entity;
  set(place, key, entity);
  if (isOther) references.answer(adapter_, place, key, entity);
}

void FlowIn::entityArrived(EntityId id, const Entry& entry) {
  const StreamAdapter* referred = adapter_.demuxer().adapterOf(id);
  const auto waiting = unresolved_.find(entry);
  if (!referred || waiting == unresolved_.end() || waiting->second != id) return;
  unresolved_.erase(waiting);
  adapter_.demuxer().references().refersInto(adapter_, *referred);
  const Ptr<Entity> held = adapter_.entity();
  Entity* entity = entityOf(*referred, rowAt(entry.first));
  rowAt(entry.first).withKey(entry.second, [&](const void* key) { set(entry.first, key, entity); });
}

void FlowIn::sendNewer() {
  for (const auto& [place, key] : newer_) adapter_.mark(place, key);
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

void FlowIn::waitNoMore(std::size_t firstPlace, std::size_t endPlace) {
  const auto first = unresolved_.lower_bound({firstPlace, {}});
  const auto end = unresolved_.lower_bound({endPlace, {}});
  for (auto each = first; each != end; ++each)
    adapter_.demuxer().waitNoMore(each->second, adapter_, each->first);
  unresolved_.erase(first, end);
}

// `bytesFromId` is how much there is from the new child's identifier on, or 0 if that comes next
// and last.
void FlowIn::applyChild(std::size_t place, In& in, std::uint32_t bytesFromId) {
  AnyValue key(rowAt(place).access->key, in);
  AnyValue further(rowAt(place).access->further, in);
  if (bytesFromId > 0) {
    if (in.readableBytes() < bytesFromId)
      throwRangeException("the envelope's offset of the identifier lies before the end of the key");
    in.nextBytes(in.readableBytes() - bytesFromId);
  }
  const EntityId id = in.nextU64();
  if (bytesFromId == 0) requireEnd(in);
  takeChild(place, key.address(), further.address(), id);
}

/// The peer has a child under this identifier. What it is called is its key or, of a single child,
/// its name. One that was created here with other arguments gives way; but what an observer makes
/// as that goes is newer, and stays.
void FlowIn::takeChild(std::size_t place, const void* called, const void* further, EntityId id) {
  Demuxer& demuxer = adapter_.demuxer();
  const void* const key = rowAt(place).isCollection ? called : nullptr;
  const Ptr<Entity> known = children_.at(place, key);
  const StreamAdapter* const its = demuxer.adapterOf(known.get(), adapter_.rights().tree);
  confirm(place, key);
  if (its && its->id() == id) return;
  if (children_.isNewer(place, key)) {
    demuxer.crossedInc();
    if (known && !its) adapter_.write(place, key);
    passOver(place, key);
    return demuxer.passOverRecord();
  }
  demuxer.acceptId(id);
  children_.forget(place, key);
  if (createChild(place, called, further, id)) return;
  delOrReport(place, called);
  if (!children_.isNewer(place, key) && createChild(place, called, further, id)) return;
  passOver(place, key, "an observer has made another child");
  demuxer.isOwner() ? keepChild(place, key, id) : demuxer.crossedInc();
}

/// Makes sure of the child. Returns false if one with other arguments is in the way.
bool FlowIn::createChild(std::size_t place, const void* called, const void* further,
                         EntityId id) try {
  const Expect inTheWay(Exception::Id::nameInUse);
  Entity* const owner = adapter_.entity();
  if (!owner) {
    passOver(place, called, "an observer has let the entity go");
    return true;
  }
  const Applied applied(*this, place, called, id);
  make(applied, [&] { rowAt(place).access->setChild(owner, called, further); });
  if (applied.isHeard) return true;
  bindChild(children_.at(place, rowAt(place).isCollection ? called : nullptr));
  const Demuxer& demuxer = adapter_.demuxer();
  if (StreamAdapter* const known = demuxer.isOwner() ? demuxer.adapterOf(id) : nullptr)
    known->streamAfterAsking();
  return true;
} catch (const NameInUseException&) {
  return false;
}

/// Tells the peer that its child has gone, and of the one that is here.
void FlowIn::keepChild(std::size_t place, const void* key, EntityId id) {
  const Entity* const child = children_.at(place, key);
  adapter_.writeGone(place, key, id);
  if (StreamAdapter* const its = adapter_.demuxer().adapterOf(child, adapter_.rights().tree))
    its->end(true);
  adapter_.write(place, key);
}

void FlowIn::bindChild(Entity* child) {
  if (!child) return;
  applied_->isHeard = true;
  adapter_.demuxer().entityIdIs(*child, applied_->child, adapter_.rights());
}

// An observer may be told of a key that equals the record's.
bool FlowIn::isOfRecord(std::size_t place, const void* key) const {
  return applied_ && applied_->place == place && !applied_->isHeard &&
         (!key || isSameValue(*rowAt(place).access->key, key, applied_->key));
}

// A child that is in the way goes before the new one is heard of.
bool FlowIn::hearAny(std::size_t place, const void* key) {
  if (!isOfRecord(place, key)) {
    overtake(place, key);
    return false;
  }
  if (applied_->child)
    bindChild(children_.at(place, key));
  else
    applied_->isHeard = true;
  return true;
}

/// What is on its way from the peer about an entry is older than what is here now.
void FlowIn::overtake(std::size_t place, const void* key) {
  const bool isListed = !(unlisted_ & bit(place));
  if (isListed && unresolved_.empty() && texts_.empty()) return;
  const Entry entry = entryOf(place, key);
  waitNoMore(entry);
  if (const auto text = texts_.find(entry); text != texts_.end()) text->second.isOvertaken = true;
  if (!isListed) newer_.insert(entry);
}

inline void FlowIn::forget(std::size_t place, const void* key) {
  if (!(unresolved_.empty() && texts_.empty() && newer_.empty())) forget(entryOf(place, key));
}

void FlowIn::forget(const Entry& entry) {
  waitNoMore(entry);
  texts_.erase(entry);
  newer_.erase(entry);
}

/// The peer tells of an entry, perhaps in a list. Returns whether that is older than what is here.
bool FlowIn::receiveListed(std::size_t place, const void* key) {
  if (!(unlisted_ & bit(place))) return false;
  const bool isNewer = !newer_.empty() && newer_.contains(entryOf(place, key));
  if (isNewer) {
    confirm(place, key);
    passOver(place, key);
  }
  if (!rowAt(place).isCollection) listEnds(place);
  return isNewer;
}

void FlowIn::listEnds(std::size_t place) {
  unlisted_ &= ~bit(place);
  forgetNewer(place, place + 1);
}

void FlowIn::forgetNewer(std::size_t firstPlace, std::size_t endPlace) {
  newer_.erase(newer_.lower_bound({firstPlace, {}}), newer_.lower_bound({endPlace, {}}));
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
    const std::size_t place = layout_.rowOf(positive(candidate));
    if (place == Layout::none || !rowAt(place).isChild) continue;
    id = candidate;
    break;
  }
  in.nextBytes(left());
  if (id > 0) in.nextU32();
  const Target target = targetOf(id);
  if (idOffset > 0 && !target.isDeleted && idOffset + sizeof(EntityId) > payload)
    throwRangeException("the envelope's offset of the identifier lies behind the record");
  if (target.isDeleted) return applyDeletion(target.place, in);
  applyChild(target.place, in, idOffset > 0 ? payload - idOffset : 0);
}

void FlowIn::applyTransaction(std::size_t place, Transaction type) {
  if (type == Transaction::question) return answer(place);
  if (type == Transaction::answer) return adapter_.takeAnswer(place);
  if (!rowAt(place).isCollection) return;
  if (type == Transaction::begin) doubtEntries(place);
  if (type == Transaction::end) deleteDoubtful(place);
}

// What is marked here and not sent is newer than the list that follows, as is all that changes from
// now on. What has been sent arrives before the answer. A reference may only wait to be sent again.
void FlowIn::answer(std::size_t place) {
  if (adapter_.demuxer().isOwner()) throwRangeException("only the owner asks for a collection");
  if (unlisted_ & bit(place)) throwRangeException("a collection was asked for twice");
  unlisted_ |= bit(place);
  if (const FlowOut* flowOut = adapter_.flowOut())
    flowOut->forEachMark(place, [&](const std::string& key) {
      if (!adapter_.demuxer().references().isTold(adapter_, place, key)) newer_.emplace(place, key);
    });
  adapter_.writeTransaction(place, Transaction::answer);
}

void FlowIn::applySyncMode(In& in) {
  constexpr std::uint32_t resynchronising = 2;
  const std::uint32_t mode = in.nextU32();
  requireEnd(in);
  for (std::size_t place = 0; place < adapter_.layout().rows().size() && adapter_.entity(); ++place)
    if (rowAt(place).isCollection)
      applyTransaction(place, mode == resynchronising ? Transaction::begin : Transaction::end);
}

void FlowIn::doubtEntries(std::size_t place) {
  const CollectionAccess& entries = *rowAt(place).access->collection;
  const Entity* owner = adapter_.entity();
  for (PtrInterface* entry = entries.from(owner, nullptr); entry;
       entry = entries.behind(owner, entries.keyOf(entry))) {
    entry->kivMarkedForDeletionIs(true);
    open_ |= bit(place);
  }
  waitNoMore(place, place + 1);
}

void FlowIn::confirm(std::size_t place, const void* key) {
  const AttributeAccess& access = *rowAt(place).access;
  const Entity* owner = adapter_.entity();
  if (open_ & bit(place) && owner && access.get(owner, key))
    access.collection->from(owner, key)->kivMarkedForDeletionIs(false);
}

// An observer that lets the entity go ends it all.
void FlowIn::deleteDoubtful(std::size_t place) {
  const bool isOpen = std::exchange(open_, open_ & ~bit(place)) & bit(place);
  Entity* const owner = adapter_.entity();
  const CollectionAccess& entries = *rowAt(place).access->collection;
  Ptr<PtrInterface> entry;
  for (entry = isOpen ? entries.from(owner, nullptr) : nullptr; entry && adapter_.entity();
       entry = entries.behind(owner, entries.keyOf(entry.get()))) {
    if (!entry->kivMarkedForDeletion()) continue;
    entry->kivMarkedForDeletionIs(false);
    const void* const key = entries.keyOf(entry.get());
    if (rowAt(place).isChild && children_.isNewer(place, key))
      passOver(place, key);
    else if (rowAt(place).isChild || !receiveListed(place, key))
      delOrReport(place, key);
  }
  listEnds(place);
}

}  // namespace Kiv::NboAttrLog
