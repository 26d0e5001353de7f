#pragma once

#include <compare>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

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
  /// The peer has just got the entity, or lost it: so what refers to that has changed for it.
  void sendAgain(const Entity* entity, bool isKnown);
  /// Whether what the entry refers to was set here and the peer was told.
  bool isTold(const StreamAdapter& adapter, std::size_t place, const std::string& key) const;
  /// The entry has changed, here or at the peer.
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
  const Entity* forget(const Reference& reference);
  void forget(const Reference& from, const Reference& to);

  Demuxer& demuxer_;
  std::map<Reference, const Entity*> entities_;             // to which those refer that were sent
  std::set<std::pair<const Entity*, Reference>> byEntity_;  // the same ones
};

}  // namespace Kiv::NboAttrLog
