/*
 * Routes the records of one connection to the adapters of the entities they are about, and keeps
 * an error from ending more than its record. onRecord() finds the adapter by identifier, lets it
 * apply the record and then sets the references that waited for entities announced by it. The
 * other way, onRoom() shares the buffer between single changes and entities that are sent whole.
 * An adapter with an identifier is in adapters_ and adaptersOfEntity_; while its identifier is 0
 * it is in unannounced_ instead.
 */
#include "Kiv/NboAttrLog/Demuxer.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "Kiv/NboAttrLog/FlowIn.h"
#include "Kiv/Trace.h"
#include "Kiv/allocate.h"
#include "Kiv/text.h"

namespace Kiv::NboAttrLog {

constexpr unsigned reportsPerSecond = 5;

// newestId_ starts one step of 2 early: the owner first gives createdEntity + 1, the mounting end
// createdEntity + 2. That agrees with isOwnId() only if createdEntity is odd. connection_ is the
// last member, so all that its callbacks use is there before it and outlives it.
Demuxer::Demuxer(Pelto::EventLoop& loop, Mem::Descriptor socket, std::size_t bufferSize, Side side)
    : side_(side),
      newestId_(createdEntity + static_cast<EntityId>(side) - 1),
      reportsEnd_(loop, [this] { reportLeftOut(); }),
      connection_(loop, std::move(socket), bufferSize, *this) {}

// The latest changes go out, as far as the socket has room. What adapters write as they end must
// not: the peer would take half a tree for a whole one.
Demuxer::~Demuxer() {
  if (!connection_.isLost()) {
    // Each pass refills the buffer from the queues. It ends when the socket leaves something
    // unsent or both queues are empty.
    do {
      onRoom();
      connection_.sendBytes();
    } while (connection_.isSent() && !(marks_.empty() && whole_.empty()));
  }
  while (!adapters_.empty()) Ptr<StreamAdapter>(adapters_.begin()->second)->end(false);
  while (!unannounced_.empty()) Ptr<StreamAdapter>(unannounced_.begin()->second)->end(false);
}

void Demuxer::sendHello() {
  OutRecord record(*out(), noEntity, hello);
  out() << version;
  record.end();
}

// Doesn't raise an error: the caller runs on after a mismatch, and onRecord() drops what still
// comes.
void Demuxer::requireVersion(In& in) {
  const std::uint32_t found = in.nextU32();
  if (found != version)
    cutOff(format("the peer speaks version %s of the attribute log, this one %s",
                  valueToStrep(found), valueToStrep(version)));
}

void Demuxer::sendAbsent(std::uint32_t request, const char* reason) {
  OutRecord record(*out(), noEntity, absent);
  out() << request << String(reason);
  record.end();
}

void Demuxer::cutOff(const String& reason) {
  isCutOff_ = true;
  connection_.breakOff();
  report(0, connection_.peerName(), "the connection is cut off", reason.characters());
}

static const TraceHandle& traceHandle() {
  static const auto& handle = *new TraceHandle("AttributeLog", true);  // static objects report too
  return handle;
}

bool Demuxer::isTraced(unsigned level) noexcept { return traceHandle().enabled(level); }

void Demuxer::report(unsigned level, const String& peer, const char* what, const char* error,
                     Where where) {
  if (const auto line = TraceHelper::createIfEnabled(traceHandle(), level)) {
    line->stream() << peer << ": " << what << ": " << error;
    // The trace is filed under the bare name of the source: "Kiv/NboAttrLog/FlowIn.cpp" gives
    // "FlowIn".
    line->trace(std::filesystem::path(where.file).stem().c_str(), where.line, "report");
  }
}

void Demuxer::report(const char* what, const char* error, Where where) {
  // The first error starts the second. Of 8 errors within it, 5 are traced at once and
  // reportLeftOut() then tells of 3.
  if (reports_++ == 0) reportsEnd_.start(std::chrono::seconds(1));
  if (reports_ <= reportsPerSecond) report(0, connection_.peerName(), what, error, where);
}

void Demuxer::reportLeftOut() {
  const unsigned reports = std::exchange(reports_, 0);
  if (reports > reportsPerSecond)
    report(0, connection_.peerName(), "errors that were left out",
           valueToStrep(reports - reportsPerSecond).characters());
}

StreamAdapter* Demuxer::adapterOf(const Entity* entity, EntityId tree) const noexcept {
  const auto [begin, end] = adaptersOfEntity_.equal_range(entity);
  const auto known = std::find_if(begin, end, [tree](const auto& each) {
    return tree == 0 || each.second->rights().tree == tree;
  });
  return known == end ? nullptr : known->second;
}

// Here tree 0 doesn't stand for any tree among the unannounced ones: they are found by the exact
// pair.
StreamAdapter* Demuxer::anyAdapterOf(const Entity* entity, EntityId tree) const noexcept {
  if (StreamAdapter* const known = adapterOf(entity, tree)) return known;
  const auto awaited = unannounced_.find({entity, tree});
  return awaited == unannounced_.end() ? nullptr : awaited->second.get();
}

StreamAdapter* Demuxer::adapterOf(EntityId id) const noexcept {
  const auto known = adapters_.find(id);
  return known == adapters_.end() ? nullptr : known->second.get();
}

StreamAdapter& Demuxer::newAdapter(Entity& entity, Rights rights) {
  // The step of 2 keeps the parity that isOwnId() checks. The number only grows, so
  // refuseUnknown() can tell an entity that has gone from one that never was.
  newestId_ += 2;
  const auto adapter = allocate<StreamAdapter>(*this, entity, newestId_, rights);
  adapterIs(adapter);
  return *adapter;
}

void Demuxer::acceptId(EntityId id) {
  if (isOwnId(id) || id <= createdEntity || id > MsgHeader::greatestEntity || adapterOf(id))
    throwRangeException(format("the identifier %s isn't free", valueToStrep(id)));
  // Identifiers needn't arrive in rising order, and passOverRecord() may have counted ahead, so
  // this must not fall.
  newestOfPeer_ = std::max(newestOfPeer_, id);
}

// The first entity of a type lends its constructor arguments, written out and read back; later
// ones of that type get the same object. If the making fails, the entry stays null and the next
// call tries again.
const Entity& Demuxer::newLike(const Entity& entity) {
  const KivType& type = *entity.fwkType();
  Ptr<Entity>& made = new_[&type];
  if (made) return *made;
  const auto arguments = Ptr<Out>::adopt(new Out);
  writeArguments(arguments, entity);
  const auto in = Ptr<In>::adopt(new In(64));
  in->append(arguments->unsent());
  made = type.newEntityForAttrLog(in.get(), 0, 0);
  return *made;
}

// What this end has announced it as ends, with all below: the peer passes that over.
void Demuxer::entityIdIs(Entity& entity, EntityId id, Rights rights) {
  if (StreamAdapter* const old = adapterOf(&entity, rights.tree)) old->end(true);
  Ptr<StreamAdapter> adapter;
  // awaitList() made this adapter ahead of the announcement. It is taken over, as it knows what
  // has changed here since.
  if (const auto heard = unannounced_.extract({&entity, rights.tree})) {
    adapter = heard.mapped();
    adapter->idIs(id);
  } else {
    adapter = allocate<StreamAdapter>(*this, entity, id, rights);
    if (!isOwner() && rights.isWritableHere) awaitList(*adapter);
  }
  adapterIs(adapter);
  // Only noted for now: setting the references at once could start a second change in a FlowIn
  // that is still applying this record.
  if (awaited_.contains(id)) arrived_.push_back(id);
}

// What this end changes in the entity, or in a child that it has now, is newer than what the owner
// will list of them. A child that it makes from now on is its own, and goes out.
void Demuxer::awaitList(StreamAdapter& adapter) {
  const Rights rights = adapter.rights();
  adapter.flowIn().awaitList();
  adapter.forEachChild([&](Entity& child) {
    if (anyAdapterOf(&child, rights.tree)) return;
    const auto awaited = allocate<StreamAdapter>(*this, child, EntityId{0}, rights);
    unannounced_.emplace(EntityInTree(&child, rights.tree), awaited);
    awaitList(*awaited);
  });
}

void Demuxer::adapterIs(const Ptr<StreamAdapter>& adapter) {
  // This map owns the adapter, while adaptersOfEntity_ has a bare pointer, so adapterDel() must
  // clear both.
  adapters_[adapter->id()] = adapter;
  adaptersOfEntity_.emplace(adapter->entity(), adapter.get());
  references_.sendAgain(adapter->entity(), true);
}

void Demuxer::adapterDel(StreamAdapter& adapter) {
  if (adapter.id() == 0) return void(unannounced_.erase({adapter.entity(), adapter.rights().tree}));
  // The adapter must still have the entity it was entered under, or the search finds nothing that
  // may be erased.
  const auto [begin, end] = adaptersOfEntity_.equal_range(adapter.entity());
  adaptersOfEntity_.erase(
      std::find_if(begin, end, [&](const auto& each) { return each.second == &adapter; }));
  references_.sendAgain(adapter.entity(), false);
  references_.forget(adapter);
  // Comes last, since it may let go of the last reference to the adapter.
  adapters_.erase(adapter.id());
}

void Demuxer::waitFor(EntityId id, const StreamAdapter& adapter, const Entry& entry) {
  // Who waits is kept by identifier, not by pointer: if that adapter has gone by then,
  // resolveArrived() just finds none.
  awaited_[id].emplace(adapter.id(), entry);
}

void Demuxer::waitNoMore(EntityId id, const StreamAdapter& adapter, const Entry& entry) {
  const auto waiting = awaited_.find(id);
  if (waiting == awaited_.end()) return;
  waiting->second.erase({adapter.id(), entry});
  // No empty set may stay, as entityIdIs() takes an entry to mean that somebody waits.
  if (waiting->second.empty()) awaited_.erase(waiting);
}

// Must be called while an exception is being handled: it is raised again here to learn its type.
void Demuxer::reportException(const char* what, const StreamAdapter* adapter, AttributeId attribute,
                              Where where) {
  const String about = adapter && adapter->entity() ? adapter->nameOf(attribute) : String();
  try {
    throw;
  } catch (const std::exception& error) {
    report(what, (about + error.what()).characters(), where);
  } catch (...) {
    report(what, (about + "an exception of unknown type").characters(), where);
  }
}

void Demuxer::resolveArrived() {
  while (!arrived_.empty()) {
    const EntityId id = arrived_.back();
    arrived_.pop_back();
    // Taken out first, so that waits which begin or end while references are set don't disturb the
    // loop. Nothing is left if the last one waiting has given up.
    const auto waiting = awaited_.extract(id);
    if (!waiting) continue;
    for (const auto& [who, entry] : waiting.mapped())
      if (const Ptr<StreamAdapter> adapter = adapterOf(who))
        applyOrReport(adapter.get(), adapter->rowAt(entry.first).id(),
                      [&, &at = entry] { adapter->flowIn().entityArrived(id, at); });
  }
}

// One side changes what the other has just let go: that is everyday business.
void Demuxer::refuseUnknown(const MsgHeader& header) {
  // On the mounting end with newestId_ at 105, a record for 103 without an adapter is passed over,
  // but one for 107 raises an error.
  if (header.entity <= (isOwnId(header.entity) ? newestId_ : newestOfPeer_)) {
    reportPassedOver([&] {
      return format("entity %s has gone here: attribute %s", valueToStrep(header.entity),
                    valueToStrep(header.attribute));
    });
    return passOverRecord();
  }
  throwRangeException(format("there is no entity %s for a record of attribute %s",
                             valueToStrep(header.entity), valueToStrep(header.attribute)));
}

void Demuxer::onRecord(const MsgHeader& header, In& in) {
  if (isCutOff_) return;
  // Records for the same entity in a row need no lookup. An adapter whose entity has gone is
  // looked up again, as it may no longer be registered.
  const bool isSame = receiver_ && receiver_->id() == header.entity && receiver_->entity();
  if (!isSame) receiver_ = adapterOf(header.entity);
  StreamAdapter* const adapter = receiver_.get();
  applyOrReport(adapter, header.attribute, [&] {
    if (header.entity <= createdEntity)
      onControl(header, in);
    else if (adapter)
      adapter->flowIn().apply(header.attribute, in);
    else
      refuseUnknown(header);
  });
  // Also reached when the record was refused, since applyOrReport() lets no error through.
  if (!arrived_.empty()) resolveArrived();
}

void Demuxer::onEnd(const String& reason) {
  if (!reason.empty())
    report(0, connection_.peerName(), "the connection has ended", reason.characters());
  // Nothing may follow this, as the object may be gone afterwards.
  onLost();
}

void Demuxer::schedule(StreamAdapter& adapter) {
  whole_.push_back(&adapter);
  out();
}

// What has changed and what the peer gets whole take turns: neither keeps the other waiting.
void Demuxer::onRoom() {
  while (connection_.hasRoomForPass() && !(marks_.empty() && whole_.empty())) {
    // A turn adds about a quarter of the buffer: with 65536 bytes and 1000 unsent, it goes on
    // below 17385. The 1 lets each turn begin even if the quarter rounds to 0. The last item may
    // go beyond the limit.
    turnEnd_ = connection_.unsentBytes() + connection_.bufferSize() / 4 + 1;
    isTurnOfMarks_ = !isTurnOfMarks_;
    isTurnOfMarks_ ? sendMarks() : sendWhole();
  }
}

void Demuxer::sendMarks() {
  while (!marks_.empty() && hasRoom()) {
    Mark& next = marks_.front();
    // Holds the adapter by itself, as send() may remove the mark; `next` is not to be used after
    // that.
    const Ptr<StreamAdapter> adapter = next.adapter;
    adapter->send(next);
  }
}

void Demuxer::sendWhole() {
  while (!whole_.empty() && hasRoom()) {
    const Ptr<StreamAdapter> adapter = whole_.front();
    // An adapter that isn't done stays in front and goes on at the next turn. schedule() adds at
    // the back, so the front is still this one when it is removed.
    if (!adapter->list()) return;
    whole_.pop_front();
  }
}

}  // namespace Kiv::NboAttrLog
