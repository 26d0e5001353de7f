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
  referencesAreDue(adapter->entity());
}

void Session::adapterDel(StreamAdapter& adapter) {
  adapterOfEntity_.erase({adapter.entity(), adapter.rights().tree});
  referencesAreDue(adapter.entity());
  for (auto next = references_.lower_bound({adapter.id(), 0, {}});
       next != references_.end() && next->first.adapter == adapter.id();
       next = references_.erase(next))
    referencesTo_.erase({next->second, next->first});
  latest_ = nullptr;
  adapters_.erase(adapter.id());
}

void Session::referencesAreDue(const Entity* entity) {
  for (auto next = referencesTo_.lower_bound({entity, {}});
       next != referencesTo_.end() && next->first == entity; next = referencesTo_.erase(next)) {
    due_.push_back(*next);
    references_.erase(next->second);
    out();  // sooner or later there is room
  }
}

// That of the entity itself or, until the peer knows it, of the nearest one above it.
const StreamAdapter* Session::nearestAdapter(const Entity* entity, EntityId tree) const {
  const StreamAdapter* nearest = nullptr;
  for (; entity && !nearest; entity = entity->parent().get()) nearest = adapterOf(entity, tree);
  return nearest;
}

// A tree's own entities come first. What a peer may change isn't sent again when its entity leaves
// the trees: the peer may have answered to that already.
std::optional<EntityId> Session::refer(const StreamAdapter& adapter, std::size_t row,
                                       std::string key, const Entity* entity) {
  const Reference reference{adapter.id(), row, std::move(key)};
  if (const auto old = references_.find(reference); old != references_.end()) {
    referencesTo_.erase({old->second, reference});
    references_.erase(old);
  }
  if (!entity) return 0;
  const StreamAdapter* nearest = nearestAdapter(entity, adapter.rights().tree);
  if (!nearest) nearest = nearestAdapter(entity, 0);
  const bool isKnown = nearest && nearest->entity() == entity;
  if (!isKnown || !adapter.rights().isWritableByPeer) {
    references_.emplace(reference, entity);
    referencesTo_.emplace(entity, reference);
  }
  if (isKnown) return nearest->id();
  if (!nearest) return 0;
  postponed_.emplace_back(entity, reference);
  return std::nullopt;
}

void Session::waitFor(EntityId id, const StreamAdapter& adapter) {
  awaited_[id].insert(adapter.id());
}

// They go before what else is new, so that a peer that is in step has them.
bool Session::sendDueReferences() {
  while (!due_.empty() && connection_.hasRoomForPass()) {
    const auto [entity, reference] = std::move(due_.back());
    due_.pop_back();
    StreamAdapter* const adapter = adapterOf(reference.adapter);
    if (!adapter) continue;
    const std::size_t place = reference.row;
    const Row& row = adapter->layout().rows()[place];
    const auto send = [&, referred = entity](const void* key) {
      if (adapter->get(row, key) == referred) adapter->write(place, key);
    };
    if (row.isCollection)
      withDecoded(*row.access->key, reference.key, send);
    else
      send(nullptr);
  }
  return connection_.hasRoomForPass();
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
  sendDueReferences();
  isChangedFirst_ = !isChangedFirst_;
  runPasses(isChangedFirst_ ? changed_ : whole_);
  runPasses(isChangedFirst_ ? whole_ : changed_);
  if (changed_.empty() && whole_.empty() && !postponed_.empty()) sendPostponedReferences();
}

// What was about to come may have left its tree before.
void Session::sendPostponedReferences() {
  for (const auto& each : std::exchange(postponed_, {}))
    if (!adapterOf(each.first)) due_.push_back(each);
  sendDueReferences();
}

void Session::runPasses(Queue& queue) {
  while (!queue.empty() && sendDueReferences()) {
    const Ptr<StreamAdapter> adapter = queue.front();
    if (!adapter->pass()) return;
    queue.pop_front();
  }
}

}  // namespace Kiv::log
