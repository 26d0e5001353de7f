#include "Kiv/NboAttrLog/References.h"

#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// That of the entity itself or, until the peer knows it, of the nearest one above it.
const StreamAdapter* References::nearestAdapter(const Entity* entity, EntityId tree) const {
  const StreamAdapter* nearest = nullptr;
  for (; entity && !nearest; entity = entity->parent().get())
    nearest = demuxer_.adapterOf(entity, tree);
  return nearest;
}

// A tree's own entities come first. What a peer may change isn't sent again when its entity leaves
// the trees: the peer may have answered to that already.
std::optional<EntityId> References::refer(const StreamAdapter& adapter, std::size_t row,
                                          const void* key, const Entity* entity) {
  const Reference reference{adapter.id(), row, adapter.rowAt(row).keptKey(key)};
  if (const auto old = entities_.find(reference); old != entities_.end()) {
    byEntity_.erase({old->second, reference});
    entities_.erase(old);
  }
  if (!entity) return 0;
  const StreamAdapter* nearest = nearestAdapter(entity, adapter.rights().tree);
  if (!nearest) nearest = nearestAdapter(entity, 0);
  const bool isKnown = nearest && nearest->entity() == entity;
  if (!isKnown || !adapter.rights().isWritableByPeer) {
    entities_.emplace(reference, entity);
    byEntity_.emplace(entity, reference);
  }
  if (isKnown) return nearest->id();
  if (!nearest) return 0;
  postponed_.emplace_back(entity, reference);
  return std::nullopt;
}

void References::areDueTo(const Entity* entity) {
  for (auto next = byEntity_.lower_bound({entity, {}});
       next != byEntity_.end() && next->first == entity; next = byEntity_.erase(next)) {
    due_.push_back(*next);
    entities_.erase(next->second);
    demuxer_.out();  // sooner or later there is room
  }
}

void References::forget(const StreamAdapter& adapter) {
  for (auto next = entities_.lower_bound({adapter.id(), 0, {}});
       next != entities_.end() && next->first.adapter == adapter.id(); next = entities_.erase(next))
    byEntity_.erase({next->second, next->first});
}

// What refers to another entity by now has been sent with that.
bool References::sendDue() {
  while (!due_.empty() && demuxer_.connection().hasRoomForPass()) {
    const auto [entity, reference] = std::move(due_.back());
    due_.pop_back();
    StreamAdapter* const adapter = demuxer_.adapterOf(reference.adapter);
    if (!adapter) continue;
    const Row& row = adapter->rowAt(reference.row);
    row.withKey(reference.key, [&, place = reference.row, referred = entity](const void* key) {
      if (adapter->get(row, key) == referred) adapter->write(place, key);
    });
  }
  return demuxer_.connection().hasRoomForPass();
}

void References::sendPostponed() {
  for (const auto& each : std::exchange(postponed_, {}))
    if (!demuxer_.adapterOf(each.first)) due_.push_back(each);
  sendDue();
}

}  // namespace Kiv::NboAttrLog
