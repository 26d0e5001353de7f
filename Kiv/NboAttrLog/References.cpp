#include "Kiv/NboAttrLog/References.h"

#include <algorithm>

#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/NboAttrLog/FlowOut.h"

namespace Kiv::NboAttrLog {

// A peer keeps its entities while their tree is absent. When the tree comes again, they may stand
// for others of the owner's. So the peer then says where its references lead, of those that it may
// change, and the owner follows: but only if the peer knew the latest value before this offered the
// tree. Else that is newer, and on its way.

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
  remember(reference, entity);
  if (referred) refersInto(adapter, *referred);
  const EntityId id = referred ? referred->id() : 0;
  if (!adapter.rights().isWritableByPeer) return SentReference{leadsTo, id};
  if (!id) follow(reference);
  if (!isAgain) return SentReference{id ? leadsTo : waits, id};
  if (!id) return std::nullopt;
  return SentReference{hasCome, id};
}

// Only trees that both ends may change have references that are looked for. The room for them grows
// to twice what it holds: so to remember one costs nothing to speak of.
void References::refersInto(const StreamAdapter& adapter, const StreamAdapter& referred) {
  const Rights rights = adapter.rights();
  const EntityId tree = referred.rights().tree;
  if (tree == rights.tree || !rights.isWritableHere || !rights.isWritableByPeer) return;
  std::vector<EntityId>& its = referring_[tree];
  if (its.size() == its.capacity()) {
    tidy(its);
    its.reserve(2 * its.size() + 1);
  }
  its.push_back(adapter.id());
}

/// Leaves each adapter once, and none that has ended.
void References::tidy(std::vector<EntityId>& adapters) const {
  std::ranges::sort(adapters);
  adapters.erase(std::unique(adapters.begin(), adapters.end()), adapters.end());
  std::erase_if(adapters, [this](EntityId id) { return !demuxer_.adapterOf(id); });
}

void References::remember(const Reference& reference, const Entity* entity) {
  if (entities_.emplace(reference, entity).second) byEntity_.emplace(entity, reference);
}

/// The peer knows where the reference leads now, and may say so again of trees that come later.
void References::follow(const Reference& reference) {
  if (demuxer_.isOwner()) following_.emplace(reference, demuxer_.newestId());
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

// What the owner has set leads a peer back to the same entity, also if that was deleted here
// meanwhile. The other way round, the peer may have yet to hear that the owner has deleted one. It
// then takes what is made anew for the same, and the owner has to follow there.
void References::treeLeaves(EntityId tree) {
  const auto its = referring_.find(tree);
  if (its == referring_.end()) return;
  tidy(its->second);
  for (const EntityId id : its->second) {
    const StreamAdapter& adapter = *demuxer_.adapterOf(id);
    adapter.forEachReference([&](std::size_t place, const void* key, const Entity& entity) {
      const bool isGone = demuxer_.isOwner() && !demuxer_.adapterOf(&entity);
      if (!isGone && !demuxer_.adapterOf(&entity, tree)) return;
      const Reference reference{id, place, adapter.rowAt(place).keptKey(key)};
      const bool isTold = entities_.contains(reference);
      if (!isTold && isLacking(adapter, reference)) return;
      if (demuxer_.isOwner()) return follow(reference);
      if (isTold) return;
      remember(reference, &entity);
      following_.emplace(reference, 0);
    });
  }
}

bool References::isTold(const StreamAdapter& adapter, std::size_t place,
                        const std::string& key) const {
  return entities_.contains({adapter.id(), place, key});
}

bool References::follows(const StreamAdapter& adapter, std::size_t place, const void* key,
                         const StreamAdapter* referred) const {
  if (!referred || following_.empty()) return false;
  const auto since = following_.find({adapter.id(), place, adapter.rowAt(place).keptKey(key)});
  return since != following_.end() && referred->rights().tree > since->second;
}

void References::answer(StreamAdapter& adapter, std::size_t place, const void* key,
                        const Entity* entity) {
  const Row& row = adapter.rowAt(place);
  if (!adapter.entity() || adapter.get(row, key) != entity) return;  // an observer has changed it
  std::string kept = row.keptKey(key);
  remember({adapter.id(), place, kept}, entity);
  adapter.mark(place, std::move(kept));
}

/// Whether the peer has yet to hear where the reference leads.
bool References::isLacking(const StreamAdapter& adapter, const Reference& reference) {
  return adapter.flowOut() && adapter.flowOut()->lacks(reference.place, reference.key);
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
  const Reference reference{adapter.id(), place, adapter.rowAt(place).keptKey(key)};
  forget(reference);
  following_.erase(reference);
}

void References::peerHasSet(const StreamAdapter& adapter, std::size_t place, const std::string& key,
                            const void* entity) {
  const Reference reference{adapter.id(), place, key};
  forget(reference);
  following_.erase(reference);
  if (entity && isLacking(adapter, reference)) follow(reference);
}

void References::forget(const StreamAdapter& adapter, std::size_t place) {
  forget({adapter.id(), place, {}}, {adapter.id(), place + 1, {}});
}

void References::forget(const StreamAdapter& adapter) {
  const Reference from{adapter.id(), 0, {}}, to{adapter.id() + 1, 0, {}};
  forget(from, to);
  following_.erase(following_.lower_bound(from), following_.lower_bound(to));
  referring_.erase(adapter.id());
}

void References::forget(const Reference& from, const Reference& to) {
  const auto end = entities_.lower_bound(to);
  for (auto next = entities_.lower_bound(from); next != end; next = entities_.erase(next))
    byEntity_.erase({next->second, next->first});
}

}  // namespace Kiv::NboAttrLog
