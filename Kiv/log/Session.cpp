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
  isUnderstood_ = false;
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

StreamAdapter* Session::adapterOf(const Entity* entity, EntityId tree) const noexcept {
  const auto known = adapterOfEntity_.lower_bound({entity, tree});
  const bool isKnown = known != adapterOfEntity_.end() && known->first.first == entity &&
                       (tree == 0 || known->first.second == tree);
  return isKnown ? known->second : nullptr;
}

StreamAdapter* Session::findAdapter(EntityId id) const noexcept {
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
void Session::requireFree(EntityId id, const Entity* entity, EntityId tree) const {
  const StreamAdapter* known = adapterOf(id);
  const bool isFree = known ? known == adapterOf(entity, tree)
                            : id > createdEntity && id <= NboAttrLog::Header::greatestEntity &&
                                  id % 2 != static_cast<EntityId>(side_);
  if (!isFree) throwRangeException(format("the identifier %s isn't free", valueToStrep(id)));
}

// An entity that stays while its counterpart was created anew gets an adapter that knows nothing of
// the old one.
void Session::entityIdIs(Entity& entity, EntityId id, Rights rights) {
  StreamAdapter* const old = adapterOf(&entity, rights.tree);
  if (old && old->id() == id) return;
  if (old) old->end(false);
  const auto adapter = allocate<StreamAdapter>(*this, entity, id, rights);
  adapter->flowIn().listIsAwaited();
  adapterIs(adapter);
  if (awaited_.contains(id)) arrived_.push_back(id);
}

void Session::adapterIs(const Ptr<StreamAdapter>& adapter) {
  adapters_[adapter->id()] = adapter;
  adapterOfEntity_[{adapter->entity(), adapter->rights().tree}] = adapter.get();
  for (auto next = waitingByEntity_.lower_bound({adapter->entity(), {}});
       next != waitingByEntity_.end() && next->first == adapter->entity();
       next = waitingByEntity_.erase(next)) {
    due_.push_back(next->second);
    waiting_.erase(next->second);
    out();  // sooner or later there is room
  }
}

void Session::adapterDel(StreamAdapter& adapter) noexcept {
  adapterOfEntity_.erase({adapter.entity(), adapter.rights().tree});
  for (auto next = waiting_.lower_bound({adapter.id(), 0, {}});
       next != waiting_.end() && next->first.adapter == adapter.id(); next = waiting_.erase(next))
    waitingByEntity_.erase({next->second, next->first});
  latest_ = nullptr;
  adapters_.erase(adapter.id());
}

bool Session::waitFor(const Entity* entity, const StreamAdapter& adapter, std::size_t row,
                      std::string key) {
  const Waiting waiting{adapter.id(), row, std::move(key)};
  if (const auto old = waiting_.find(waiting); old != waiting_.end()) {
    waitingByEntity_.erase({old->second, waiting});
    waiting_.erase(old);
  }
  if (!entity) return false;
  waiting_.emplace(waiting, entity);
  waitingByEntity_.emplace(entity, waiting);
  while (entity && !adapterOf(entity)) entity = entity->parent().get();
  return entity;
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

// No error ends more than its own record. An observer's error comes through here too, after its
// change was stored.
template <class Apply>
bool Session::isApplied(const Apply& apply) {
  try {
    apply();
    return true;
  } catch (const std::exception& error) {
    report("a record was refused", error.what());
  } catch (...) {
    report("a record was refused", "an observer raised something that is no std::exception");
  }
  return false;
}

void Session::resolveArrived() {
  while (!arrived_.empty()) {
    const EntityId id = arrived_.back();
    arrived_.pop_back();
    const std::set<EntityId> adapters = std::move(awaited_[id]);
    awaited_.erase(id);
    for (const EntityId each : adapters) {
      const Ptr<StreamAdapter> adapter = adapterOf(each);
      // Each reference is tried once: after an error, this goes on with the next.
      while (adapter && !isApplied([&] { adapter->flowIn().entityArrived(id); })) {
      }
    }
  }
}

void Session::refuse(const NboAttrLog::Header& header) {
  throwRangeException(format("there is no entity %s for a record of attribute %s",
                             valueToStrep(header.entity), valueToStrep(header.attribute)));
}

void Session::onRecord(const NboAttrLog::Header& header, NboAttrLog::In& in) {
  if (!isUnderstood_) return;
  isApplied([&] {
    if (header.entity <= createdEntity)
      onControl(header, in);
    else if (const Ptr<StreamAdapter> adapter = adapterOf(header.entity))
      adapter->flowIn().apply(header.attribute, in);
    else
      refuse(header);
  });
  if (!arrived_.empty()) resolveArrived();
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
