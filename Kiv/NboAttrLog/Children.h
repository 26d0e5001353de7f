#pragma once

#include <optional>
#include <string>
#include <unordered_map>

#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// Settles with the peer which child is in each place of an entity: an attribute's and, in a
/// collection, a key's. Each end may make one there, and delete it, before it hears of the other's.
class Children {
 public:
  explicit Children(const StreamAdapter& adapter) noexcept : adapter_(adapter) {}

  /// Null if there is none.
  Entity* at(std::size_t place, const void* key) const;

  /// One has gone from here that the peer has under this identifier or, with 0, may have.
  void leave(std::size_t place, const void* key, EntityId id);
  /// Whether the peer has yet to hear that. The key is as Row::keptKey() gives it.
  bool isUntold(std::size_t place, const std::string& key) const;
  /// Returns the identifier of one that has gone, if the peer has yet to hear so: now it does.
  std::optional<EntityId> tell(std::size_t place, const void* key);
  /// It has heard, or says the same itself.
  void settle(std::size_t place, const void* key, EntityId id);
  /// It has made another one there.
  void forget(std::size_t place, const void* key);
  /// Whether what the owner says of another child is older than what this end has done there. The
  /// owner will hear of it.
  bool isNewer(std::size_t place, const void* key) const;

 private:
  struct Gone {
    EntityId id = 0;
    bool isTold = true;
  };

  static std::string entryOf(std::size_t place, const std::string& key) {
    return static_cast<char>(place) + key;
  }
  std::string entryOf(std::size_t place, const void* key) const {
    return entryOf(place, adapter_.rowAt(place).keptKey(key));
  }

  const StreamAdapter& adapter_;
  std::unordered_map<std::string, Gone> gone_;  // the latest one from each place
};

}  // namespace Kiv::NboAttrLog
