#include "Kiv/NboAttrLog/References.h"

#include <vector>

#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// An entity comes to the peer with the one that holds it, or at once when something refers to it.
StreamAdapter* References::announced(const Entity* entity, EntityId tree) const {
  if (!entity) return nullptr;
  if (StreamAdapter* known = demuxer_.adapterOf(entity, tree)) return known;
  StreamAdapter* const holder = announced(entity->parent().get(), tree);
  return holder ? holder->announce(*entity) : nullptr;
}

// A tree's own entities come first. What a peer may change isn't sent again when its entity leaves
// the trees: the peer may have answered to that already.
EntityId References::refer(const StreamAdapter& adapter, std::size_t row, const void* key,
                           const Entity* entity) {
  const Reference reference{adapter.id(), row, adapter.rowAt(row).keptKey(key)};
  if (const auto old = entities_.find(reference); old != entities_.end()) {
    byEntity_.erase({old->second, reference});
    entities_.erase(old);
  }
  if (!entity) return 0;
  const StreamAdapter* referred = announced(entity, adapter.rights().tree);
  if (!referred) referred = announced(entity, 0);
  if (!referred || !adapter.rights().isWritableByPeer) {
    entities_.emplace(reference, entity);
    byEntity_.emplace(entity, reference);
  }
  return referred ? referred->id() : 0;
}

void References::areDueTo(const Entity* entity) {
  std::vector<Reference> due;  // marking them may forget others
  for (auto next = byEntity_.lower_bound({entity, {}});
       next != byEntity_.end() && next->first == entity; next = byEntity_.erase(next)) {
    entities_.erase(next->second);
    due.push_back(next->second);
  }
  for (Reference& each : due)
    if (StreamAdapter* const adapter = demuxer_.adapterOf(each.adapter))
      adapter->mark(each.row, std::move(each.key));
}

void References::forget(const StreamAdapter& adapter, std::size_t row) {
  forget({adapter.id(), row, {}}, {adapter.id(), row + 1, {}});
}

void References::forget(const StreamAdapter& adapter) {
  forget({adapter.id(), 0, {}}, {adapter.id() + 1, 0, {}});
}

void References::forget(const Reference& from, const Reference& to) {
  const auto end = entities_.lower_bound(to);
  for (auto next = entities_.lower_bound(from); next != end; next = entities_.erase(next))
    byEntity_.erase({next->second, next->first});
}

}  // namespace Kiv::NboAttrLog
