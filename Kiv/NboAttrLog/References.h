#pragma once

#include <compare>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// The attributes that refer to entities. What the peer gets of them depends on whether it has the
/// entity, and is sent again when that changes.
class References {
 public:
  explicit References(Demuxer& demuxer) noexcept : demuxer_(demuxer) {}

  /// By which identifier an attribute of the adapter refers to an entity, or null: 0 if the peer
  /// doesn't get that, and none as long as it is about to.
  std::optional<EntityId> refer(const StreamAdapter& adapter, std::size_t row, const void* key,
                                const Entity* entity);
  /// The peer has just got the entity, or lost it.
  void areDueTo(const Entity* entity);
  /// The adapter has ended, and sends nothing any more.
  void forget(const StreamAdapter& adapter);

  /// Sends again what is due while there is room. Returns whether there still is.
  bool sendDue();
  /// Sends null for what was about to come, and didn't. All else must have been sent.
  void sendPostponed();
  bool isSent() const noexcept { return due_.empty(); }

 private:
  struct Reference {
    EntityId adapter;
    std::size_t row;
    std::string key;
    friend auto operator<=>(const Reference&, const Reference&) = default;
  };
  using ReferenceTo = std::pair<const Entity*, Reference>;

  const StreamAdapter* nearestAdapter(const Entity* entity, EntityId tree) const;

  Demuxer& demuxer_;
  std::map<Reference, const Entity*> entities_;  // of those that may have to be sent again
  std::set<ReferenceTo> byEntity_;               // the same ones
  std::vector<ReferenceTo> postponed_;           // until their entity comes
  std::vector<ReferenceTo> due_;
};

}  // namespace Kiv::NboAttrLog
