#include "Kiv/log/Session.h"

#include <utility>

#include "Kiv/Trace.h"
#include "Kiv/allocate.h"
#include "Kiv/log/AnyValue.h"
#include "Kiv/log/FlowIn.h"
#include "Kiv/text.h"

namespace Kiv::log {

Session::Session(Pelto::EventLoop& loop, int socket, std::size_t bufferSize, Side side)
    : side_(side),
      newestId_(createdEntity + static_cast<EntityId>(side) - 1),
      connection_(loop, socket, bufferSize, *this) {}

Session::~Session() {
  while (!adapters_.empty()) Ptr<StreamAdapter>(adapters_.begin()->second)->end(false);
}

void Session::sendHello() {
  NboAttrLog::OutRecord record(*out(), noEntity, hello);
  out() << version;
  record.end();
}

void Session::requireVersion(NboAttrLog::In& in) {
  const std::uint32_t found = in.nextU32();
  if (found == version) return;
  connection_.breakOff();
  throwRangeException(format("the peer speaks version %s of the attribute log, this one %s",
                             valueToStrep(found), valueToStrep(version)));
}

void Session::report(const char* what, const char* error) {
  static const TraceHandle handle("AttributeLog", true);
  if (const auto line = TraceHelper::createIfEnabled(handle, 0)) {
    line->stream() << connection_.peerName() << ": " << what << ": " << error;
    line->trace("Session", __LINE__, "report");
  }
}

StreamAdapter* Session::adapterOf(const Entity* entity) const noexcept {
  const auto known = adapterOfEntity_.find(entity);
  return known == adapterOfEntity_.end() ? nullptr : known->second;
}

StreamAdapter* Session::adapterOf(EntityId id) const noexcept {
  if (latest_ && latest_->id() == id) return latest_;
  const auto known = adapters_.find(id);
  return known == adapters_.end() ? nullptr : latest_ = known->second.get();
}

StreamAdapter& Session::newAdapter(Entity& entity, Rights rights) {
  newestId_ += 2;
  const auto adapter = allocate<StreamAdapter>(*this, entity, newestId_, rights);
  adapterIs(adapter);
  return *adapter;
}

// Identifiers that this end gives can only come back for the same entity.
void Session::requireFree(EntityId id, const Entity* entity) const {
  const StreamAdapter* known = adapterOf(id);
  const bool isFree = known ? known->entity() == entity
                            : id > createdEntity && id <= NboAttrLog::Header::greatestEntity &&
                                  id % 2 != static_cast<EntityId>(side_);
  if (!isFree) throwRangeException(format("the identifier %s isn't free", valueToStrep(id)));
}

// An entity that stays while its counterpart was created anew gets an adapter that knows nothing of
// the old one.
void Session::entityIdIs(Entity& entity, EntityId id, Rights rights) {
  StreamAdapter* const old = adapterOf(&entity);
  if (old && old->id() == id) return;
  if (old) old->end(false);
  adapterIs(allocate<StreamAdapter>(*this, entity, id, rights));
  if (awaited_.contains(id)) arrived_.push_back(id);
}

void Session::adapterIs(const Ptr<StreamAdapter>& adapter) {
  adapters_[adapter->id()] = adapter;
  adapterOfEntity_.try_emplace(adapter->entity(), adapter.get());
  const auto waiting = waiting_.find(adapter->entity());
  if (waiting == waiting_.end()) return;
  due_.insert(due_.end(), waiting->second.begin(), waiting->second.end());
  waiting_.erase(waiting);
  out();  // sooner or later there is room
}

void Session::adapterDel(StreamAdapter& adapter) noexcept {
  const auto ofEntity = adapterOfEntity_.find(adapter.entity());
  if (ofEntity != adapterOfEntity_.end() && ofEntity->second == &adapter)
    adapterOfEntity_.erase(ofEntity);
  latest_ = nullptr;
  adapters_.erase(adapter.id());
}

void Session::waitFor(const Entity* entity, const StreamAdapter& adapter, std::size_t row,
                      std::string key) {
  waiting_[entity].insert({adapter.id(), row, std::move(key)});
}

void Session::waitFor(EntityId id, const StreamAdapter& adapter) {
  awaited_[id].insert(adapter.id());
}

void Session::sendDueReferences() {
  for (const Waiting& waiting : std::exchange(due_, {})) {
    StreamAdapter* const adapter = adapterOf(waiting.adapter);
    if (!adapter) continue;
    const Row& row = adapter->layout().rows()[waiting.row];
    if (row.isCollection)
      withDecoded(*row.access->key, waiting.key,
                  [&](const void* key) { adapter->send(waiting.row, key); });
    else
      adapter->send(waiting.row, nullptr);
  }
}

void Session::resolveArrived() {
  while (!arrived_.empty()) {
    const EntityId id = arrived_.back();
    arrived_.pop_back();
    const std::set<EntityId> adapters = std::move(awaited_[id]);
    awaited_.erase(id);
    for (const EntityId each : adapters)
      if (const Ptr<StreamAdapter> adapter = adapterOf(each)) adapter->flowIn().entityArrived(id);
  }
}

// No error ends more than its own record. An observer's error comes through here too, after its
// change was stored.
void Session::onRecord(const NboAttrLog::Header& header, NboAttrLog::In& in) {
  try {
    if (header.entity <= createdEntity)
      onControl(header, in);
    else if (const Ptr<StreamAdapter> adapter = adapterOf(header.entity))
      adapter->receive(header.attribute, in);
    else
      throwRangeException(format("there is no entity %s for a record of attribute %s",
                                 valueToStrep(header.entity), valueToStrep(header.attribute)));
    if (!arrived_.empty()) resolveArrived();
  } catch (const std::exception& error) {
    report("a record was refused", error.what());
  } catch (...) {
    report("a record was refused", "an observer raised something that is no std::exception");
  }
}

void Session::onEnd(const String& reason) {
  if (!reason.empty()) report("the connection has ended", reason.characters());
  onLost();
}

void Session::schedule(StreamAdapter& adapter, bool isWhole) {
  (isWhole ? whole_ : changed_).push_back(&adapter);
  out();
}

// What is new and what has changed are served first in turn: neither keeps the other waiting.
void Session::onRoom() {
  if (!due_.empty()) sendDueReferences();
  isChangedFirst_ = !isChangedFirst_;
  runPasses(isChangedFirst_ ? changed_ : whole_);
  runPasses(isChangedFirst_ ? whole_ : changed_);
}

void Session::runPasses(Queue& queue) {
  while (!queue.empty() && connection_.hasRoomForPass()) {
    const Ptr<StreamAdapter> adapter = queue.front();
    if (!adapter->pass()) return;
    queue.pop_front();
  }
}

}  // namespace Kiv::log
