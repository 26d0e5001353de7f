#include "Kiv/NboAttrLog/Children.h"

#include <utility>

#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// 1. Who makes a child gives it an identifier. That means this child at both ends until one of them
// says that it has gone. So the child that takes its place is another one for everybody.
//
// 2. The owner lists all of a child that it announces. Another end tells only of what a new one
// doesn't have, so it never takes anything from a child that the owner has, too.
//
// 3. Where both have made a child, that of the other end counts. It passes over what the owner says
// of its own, and the owner gives its child the new identifier. Then it asks for each attribute, as
// for a busy collection, and lists the child behind the answers.
//
// 4. The owner answers when it hears that a child has gone. Until then it may announce one in this
// place that it made before, and that goes, too: the other end passes over it. Who says 0 has
// nothing there by then, so that settles all that it has announced before.

Entity* Children::at(std::size_t place, const void* key) const {
  if (!adapter_.entity()) return nullptr;  // an observer has let it go
  return static_cast<Entity*>(const_cast<void*>(adapter_.get(adapter_.rowAt(place), key)));
}

// If the peer has yet to hear of an older one, it never heard of this one.
void Children::leave(std::size_t place, const void* key, EntityId id) {
  Gone& gone = gone_[entryOf(place, key)];
  if (gone.isTold) gone = {id, false};
}

bool Children::isUntold(std::size_t place, const std::string& key) const {
  if (gone_.empty()) return false;
  const auto gone = gone_.find(entryOf(place, key));
  return gone != gone_.end() && !gone->second.isTold;
}

std::optional<EntityId> Children::tell(std::size_t place, const void* key) {
  if (gone_.empty()) return std::nullopt;
  const auto gone = gone_.find(entryOf(place, key));
  if (gone == gone_.end() || std::exchange(gone->second.isTold, true)) return std::nullopt;
  const EntityId id = gone->second.id;
  if (adapter_.demuxer().isOwner()) gone_.erase(gone);
  return id;
}

void Children::settle(std::size_t place, const void* key, EntityId id) {
  if (gone_.empty()) return;
  const auto gone = gone_.find(entryOf(place, key));
  if (gone == gone_.end()) return;
  const bool isOfPeer = !adapter_.demuxer().isOwnId(gone->second.id);
  if (gone->second.id == id || (id == 0 && isOfPeer)) gone_.erase(gone);
}

void Children::forget(std::size_t place, const void* key) {
  if (!gone_.empty()) gone_.erase(entryOf(place, key));
}

// A child without an adapter was made here a moment ago. One from before a lost connection has the
// adapter with the identifier 0, and isn't newer.
bool Children::isNewer(std::size_t place, const void* key) const {
  const Demuxer& demuxer = adapter_.demuxer();
  if (demuxer.isOwner() || !adapter_.rights().isWritableHere) return false;
  if (!gone_.empty() && gone_.contains(entryOf(place, key))) return true;
  const Entity* const child = at(place, key);
  if (!child) return false;
  const StreamAdapter* const its = demuxer.anyAdapterOf(child, adapter_.rights().tree);
  return !its || demuxer.isOwnId(its->id());
}

}  // namespace Kiv::NboAttrLog
