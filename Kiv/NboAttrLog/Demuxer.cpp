#include "Kiv/NboAttrLog/Demuxer.h"

#include <utility>

#include "Kiv/NboAttrLog/FlowIn.h"
#include "Kiv/Trace.h"
#include "Kiv/allocate.h"
#include "Kiv/text.h"

namespace Kiv::NboAttrLog {

Demuxer::Demuxer(Pelto::EventLoop& loop, int socket, std::size_t bufferSize, Side side)
    : side_(side),
      newestId_(createdEntity + static_cast<EntityId>(side) - 1),
      connection_(loop, socket, bufferSize, *this) {}

Demuxer::~Demuxer() {
  while (!adapters_.empty()) Ptr<StreamAdapter>(adapters_.begin()->second)->end(false);
}

void Demuxer::sendHello() {
  OutRecord record(*out(), noEntity, hello);
  out() << version;
  record.end();
}

void Demuxer::requireVersion(In& in) {
  const std::uint32_t found = in.nextU32();
  if (found == version) return;
  isUnderstood_ = false;
  connection_.breakOff();
  throwRangeException(format("the peer speaks version %s of the attribute log, this one %s",
                             valueToStrep(found), valueToStrep(version)));
}

void Demuxer::report(unsigned level, const String& peer, const char* what, const char* error) {
  static const TraceHandle handle("AttributeLog", true);
  if (const auto line = TraceHelper::createIfEnabled(handle, level)) {
    line->stream() << peer << ": " << what << ": " << error;
    line->trace("Demuxer", __LINE__, "report");
  }
}

StreamAdapter* Demuxer::adapterOf(const Entity* entity, EntityId tree) const noexcept {
  const auto known = adapterOfEntity_.lower_bound({entity, tree});
  const bool isKnown = known != adapterOfEntity_.end() && known->first.first == entity &&
                       (tree == 0 || known->first.second == tree);
  return isKnown ? known->second : nullptr;
}

StreamAdapter* Demuxer::findAdapter(EntityId id) const noexcept {
  const auto known = adapters_.find(id);
  return known == adapters_.end() ? nullptr : latest_ = known->second.get();
}

StreamAdapter& Demuxer::newAdapter(Entity& entity, Rights rights) {
  newestId_ += 2;
  const auto adapter = allocate<StreamAdapter>(*this, entity, newestId_, rights);
  adapterIs(adapter);
  return *adapter;
}

// Identifiers that this end gives can only come back for the same entity.
void Demuxer::requireFree(EntityId id, const Entity* entity, EntityId tree) const {
  const StreamAdapter* known = adapterOf(id);
  const bool isFree = known ? known == adapterOf(entity, tree)
                            : id > createdEntity && id <= MsgHeader::greatestEntity &&
                                  id % 2 != static_cast<EntityId>(side_);
  if (!isFree) throwRangeException(format("the identifier %s isn't free", valueToStrep(id)));
}

// An entity that stays while its counterpart was created anew gets an adapter that knows nothing of
// the old one.
void Demuxer::entityIdIs(Entity& entity, EntityId id, Rights rights) {
  StreamAdapter* const old = adapterOf(&entity, rights.tree);
  if (old && old->id() == id) return;
  if (old) old->end(false);
  const auto adapter = allocate<StreamAdapter>(*this, entity, id, rights);
  adapter->flowIn().listIsAwaited();
  adapterIs(adapter);
  if (awaited_.contains(id)) arrived_.push_back(id);
}

void Demuxer::adapterIs(const Ptr<StreamAdapter>& adapter) {
  adapters_[adapter->id()] = adapter;
  adapterOfEntity_[{adapter->entity(), adapter->rights().tree}] = adapter.get();
  references_.areDueTo(adapter->entity());
}

void Demuxer::adapterDel(StreamAdapter& adapter) {
  adapterOfEntity_.erase({adapter.entity(), adapter.rights().tree});
  references_.areDueTo(adapter.entity());
  references_.forget(adapter);
  latest_ = nullptr;
  adapters_.erase(adapter.id());
}

void Demuxer::waitFor(EntityId id, const StreamAdapter& adapter) {
  awaited_[id].insert(adapter.id());
}

// No error ends more than its own record. An observer's error comes through here too, after its
// change was stored.
template <class Apply>
bool Demuxer::applyOrReport(const Apply& apply) {
  try {
    apply();
    return true;
  } catch (const std::exception& error) {
    report(0, connection_.peerName(), "a record was refused", error.what());
  } catch (...) {
    report(0, connection_.peerName(), "a record was refused",
           "an observer raised something that is no std::exception");
  }
  return false;
}

void Demuxer::resolveArrived() {
  while (!arrived_.empty()) {
    const EntityId id = arrived_.back();
    arrived_.pop_back();
    const std::set<EntityId> adapters = std::move(awaited_[id]);
    awaited_.erase(id);
    for (const EntityId each : adapters) {
      const Ptr<StreamAdapter> adapter = adapterOf(each);
      // Each reference is tried once: after an error, this goes on with the next.
      while (adapter && !applyOrReport([&] { adapter->flowIn().entityArrived(id); })) {
      }
    }
  }
}

void Demuxer::refuse(const MsgHeader& header) {
  throwRangeException(format("there is no entity %s for a record of attribute %s",
                             valueToStrep(header.entity), valueToStrep(header.attribute)));
}

void Demuxer::onRecord(const MsgHeader& header, In& in) {
  if (!isUnderstood_) return;
  applyOrReport([&] {
    if (header.entity <= createdEntity)
      onControl(header, in);
    else if (const Ptr<StreamAdapter> adapter = adapterOf(header.entity))
      adapter->flowIn().apply(header.attribute, in);
    else
      refuse(header);
  });
  if (!arrived_.empty()) resolveArrived();
}

void Demuxer::onEnd(const String& reason) {
  if (!reason.empty())
    report(0, connection_.peerName(), "the connection has ended", reason.characters());
  onLost();
}

void Demuxer::schedule(StreamAdapter& adapter) {
  whole_.push_back(&adapter);
  out();
}

// What has changed and what the peer gets whole take turns: neither keeps the other waiting.
void Demuxer::onRoom() {
  while (connection_.hasRoomForPass() && !(marks_.empty() && whole_.empty())) {
    turnEnd_ = connection_.unsentBytes() + connection_.bufferSize() / 4 + 1;
    isTurnOfMarks_ = !isTurnOfMarks_;
    isTurnOfMarks_ ? sendMarks() : sendWhole();
  }
}

void Demuxer::sendMarks() {
  while (!marks_.empty() && hasRoom()) {
    Mark& next = marks_.front();
    const Ptr<StreamAdapter> adapter = next.adapter;
    adapter->send(next);
  }
}

void Demuxer::sendWhole() {
  while (!whole_.empty() && hasRoom()) {
    const Ptr<StreamAdapter> adapter = whole_.front();
    if (!adapter->list()) return;
    whole_.pop_front();
  }
}

}  // namespace Kiv::NboAttrLog
