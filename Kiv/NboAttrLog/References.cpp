#include "Kiv/NboAttrLog/References.h"

#include <vector>

#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// An entity comes to the peer with the one that holds it, or at once when something refers to it.
StreamAdapter* References::announced(const Entity* entity, EntityId tree) const {
  if (!entity) return nullptr;
  if (StreamAdapter* known = demuxer_.adapterOf(entity, tree)) return known;
  StreamAdapter* const holder = announced(entity->parent().get(), tree);
  return holder && holder->rights().isWritableHere ? holder->announce(*entity) : nullptr;
}

// Sending a reference again isn't a change. So a peer that may have made one meanwhile takes it
// only if it hasn't. A tree's own entities come first.
std::optional<SentReference> References::refer(const StreamAdapter& adapter, std::size_t place,
                                               const void* key, const Entity* entity) {
  using enum SentReference::Says;
  const Reference reference{adapter.id(), place, adapter.rowAt(place).keptKey(key)};
  const bool isAgain = forget(reference) == entity;
  if (!entity) return SentReference{leadsTo};
  const StreamAdapter* referred = announced(entity, adapter.rights().tree);
  if (!referred) referred = announced(entity, 0);
  entities_.emplace(reference, entity);
  byEntity_.emplace(entity, reference);
  const EntityId id = referred ? referred->id() : 0;
  if (!adapter.rights().isWritableByPeer) return SentReference{leadsTo, id};
  if (!isAgain) return SentReference{id ? leadsTo : waits, id};
  if (!id) return std::nullopt;
  return SentReference{hasCome, id};
}

// What a peer may change stays when its entity leaves the trees: it may have answered to that.
void References::sendAgain(const Entity* entity, bool isKnown) {
  std::vector<Reference> due;  // marking them may forget others
  for (auto next = byEntity_.lower_bound({entity, {}});
       next != byEntity_.end() && next->first == entity; ++next)
    due.push_back(next->second);
  for (Reference& each : due)
    if (StreamAdapter* const adapter = demuxer_.adapterOf(each.adapter);
        adapter && byEntity_.contains({entity, each}) &&
        (isKnown || !adapter->rights().isWritableByPeer))
      adapter->mark(each.place, std::move(each.key));
}

bool References::isTold(const StreamAdapter& adapter, std::size_t place,
                        const std::string& key) const {
  return entities_.contains({adapter.id(), place, key});
}

/// Returns the entity that it referred to, if any.
const Entity* References::forget(const Reference& reference) {
  const auto known = entities_.find(reference);
  if (known == entities_.end()) return nullptr;
  const Entity* const entity = known->second;
  byEntity_.erase({entity, reference});
  entities_.erase(known);
  return entity;
}

void References::forget(const StreamAdapter& adapter, std::size_t place, const void* key) {
  forget({adapter.id(), place, adapter.rowAt(place).keptKey(key)});
}

void References::forget(const StreamAdapter& adapter, std::size_t place) {
  forget({adapter.id(), place, {}}, {adapter.id(), place + 1, {}});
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
