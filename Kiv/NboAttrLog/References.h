#pragma once

#include <compare>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// The attributes that refer to entities. What the peer gets of them depends on whether it has the
/// entity, and is sent again when that changes.
class References {
 public:
  explicit References(Demuxer& demuxer) noexcept : demuxer_(demuxer) {}

  /// How a record of the adapter refers to an entity, or null. One that the peer doesn't know yet
  /// is announced, if it is to get that. Nothing if the peer has been told.
  std::optional<SentReference> refer(const StreamAdapter& adapter, std::size_t place,
                                     const void* key, const Entity* entity);
  /// An entity refers to one that may be in another tree, as either end has said.
  void refersInto(const StreamAdapter& adapter, const StreamAdapter& referred);
  /// The peer has just got the entity, or lost it: so what refers to that has changed for it.
  void sendAgain(const Entity* entity, bool isKnown);
  /// The owner is withdrawing this tree, and may offer it again.
  void treeLeaves(EntityId tree);
  /// Whether the peer knows what the entry refers to. If that is marked, it is only to be sent
  /// again.
  bool isTold(const StreamAdapter& adapter, std::size_t place, const std::string& key) const;
  /// Whether the entry leads to this entity, which may be null, because the peer says so again.
  bool follows(const StreamAdapter& adapter, std::size_t place, const void* key,
               const StreamAdapter* referred) const;
  /// The entry has followed: the peer is told, which may just have heard that it leads to none.
  void answer(StreamAdapter& adapter, std::size_t place, const void* key, const Entity* entity);
  /// The peer has changed the entry. Null if that leads to no entity.
  void peerHasSet(const StreamAdapter& adapter, std::size_t place, const std::string& key,
                  const void* entity);
  /// The entry has changed here.
  void forget(const StreamAdapter& adapter, std::size_t place, const void* key);
  /// The attribute is about to be sent whole.
  void forget(const StreamAdapter& adapter, std::size_t place);
  /// The adapter has ended.
  void forget(const StreamAdapter& adapter);

 private:
  struct Reference {
    EntityId adapter;
    std::size_t place;
    std::string key;
    friend auto operator<=>(const Reference&, const Reference&) = default;
  };

  StreamAdapter* announced(const Entity* entity, EntityId tree) const;
  void tidy(std::vector<EntityId>& adapters) const;
  void remember(const Reference& reference, const Entity* entity);
  void follow(const Reference& reference);
  static bool isLacking(const StreamAdapter& adapter, const Reference& reference);
  const Entity* forget(const Reference& reference);
  void forget(const Reference& from, const Reference& to);

  Demuxer& demuxer_;
  std::map<Reference, const Entity*> entities_;             // to which those refer that were sent
  std::set<std::pair<const Entity*, Reference>> byEntity_;  // the same ones
  /// The adapters in other trees that have referred into each tree. Some have ended since.
  std::unordered_map<EntityId, std::vector<EntityId>> referring_;
  std::map<Reference, EntityId> following_;  // which follow the peer, and since when
};

}  // namespace Kiv::NboAttrLog
