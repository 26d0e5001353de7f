#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "Kiv/NboAttrLog/Children.h"

namespace Kiv::NboAttrLog {

/// Applies what the peer sends about an entity, and keeps what has arrived in part. Changes go
/// through the entity's own members, so its observers hear of them as of local ones.
class FlowIn {
 public:
  explicit FlowIn(StreamAdapter& adapter)
      : adapter_(adapter), layout_(adapter.layout()), children_(adapter) {}

  Children& children() noexcept { return children_; }

  /// Applies a record of the peer: all of it, or nothing if that raises an exception. What an
  /// observer raises is only reported.
  void apply(AttributeId id, In& in);
  /// Hears of a change. Returns whether it is the one that a record makes, which the peer knows.
  /// Every other change is a local one, also if an observer makes it meanwhile, to the same value.
  bool hear(std::size_t place, const void* key) {
    const bool isItsOwn = !key && applied_ && applied_->place == place;
    if (isItsOwn && !applied_->isHeard && !applied_->child) return applied_->isHeard = true;
    return hearAny(place, key);
  }
  /// The owner goes on to list all of the entity, which this end may change too.
  void awaitList() noexcept { unlisted_ = ~std::uint64_t{0}; }
  /// A child has gone from here that the peer has under this identifier or, with 0, may have.
  void childHasGone(const Entity& child, EntityId id);
  /// The peer has announced the entity: what has changed here before goes out.
  void sendNewer();
  /// The peer has announced an entity for which the reference at `entry` waited.
  void entityArrived(EntityId id, const Entry& entry);
  /// Whether the reference waits for an entity.
  bool isUnresolved(std::size_t place, const void* key) const {
    return !unresolved_.empty() && unresolved_.contains(entryOf(place, key));
  }
  /// Calls `use` with the key of each one that does.
  template <class Use>
  void forEachUnresolved(std::size_t place, const Use& use) const {
    for (auto each = unresolved_.lower_bound({place, {}});
         each != unresolved_.end() && each->first.first == place; ++each)
      use(each->first.second);
  }
  /// The adapter has ended: nothing more is awaited.
  void end();

 private:
  /// What the record that is being applied changes.
  struct Change {
    std::size_t place;
    const void* key;
    EntityId child = 0;  // that it announces
    bool isHeard = false;
  };
  class Applied;
  /// A text of which some pieces have arrived.
  struct Text {
    std::uint32_t left;
    bool isOvertaken;  // by a change that was made here meanwhile
    std::string arrived;
  };
  struct Target {
    std::size_t place;
    bool isDeleted;
  };
  const Row& rowAt(std::size_t place) const noexcept { return layout_.rows()[place]; }
  bool hearAny(std::size_t place, const void* key);
  bool isOfRecord(std::size_t place, const void* key) const;
  Target targetOf(AttributeId id) const;
  [[noreturn]] void refuseAll() const;
  [[noreturn]] void refuse(AttributeId id) const;
  Entry entryOf(std::size_t place, const void* key) const;

  void applySpecial(AttributeId id, In& in);
  void applyReference(std::size_t place, void* key, In& in);
  void applyChild(std::size_t place, In& in, std::uint32_t bytesFromId = 0);
  void takeChild(std::size_t place, const void* called, const void* further, EntityId id);
  bool createChild(std::size_t place, const void* called, const void* further, EntityId id);
  void keepChild(std::size_t place, const void* key, EntityId id);
  void applyDeletion(std::size_t place, In& in);
  void applyGone(std::size_t place, const void* key, EntityId id);
  void applyEnvelope(AttributeId id, In& in);
  template <class Make>
  void make(const Applied& applied, const Make& change);
  [[gnu::cold]] void reportObserver(std::size_t place) const;
  void set(std::size_t place, const void* key, const void* value);
  void del(std::size_t place, const void* key);
  void delOrReport(std::size_t place, const void* key);
  void bindChild(Entity* child);

  void applyValue(std::size_t place, const void* key, const void* value);
  void applyElement(std::size_t place, In& in);
  void applyText(std::size_t place, const void* key, In& in);
  void applyPiece(const Entry& entry, std::uint32_t left, In& in);

  void applyTransaction(std::size_t place, Transaction type);
  void applySyncMode(In& in);
  void doubtEntries(std::size_t place);
  void confirm(std::size_t place, const void* key);
  void deleteDoubtful(std::size_t place);
  void answer(std::size_t place);
  void overtake(std::size_t place, const void* key);
  void forget(std::size_t place, const void* key);
  void forget(const Entry& entry);
  void waitNoMore(const Entry& entry);
  void waitNoMore(std::size_t firstPlace, std::size_t endPlace);
  void forgetNewer(std::size_t firstPlace, std::size_t endPlace);
  bool receiveListed(std::size_t place, const void* key);
  void passOver(std::size_t place, const void* key,
                const char* reason = "what is here is newer") const;
  void listEnds(std::size_t place);

  StreamAdapter& adapter_;
  const Layout& layout_;  // the adapter's: every record starts with it
  Change* applied_ = nullptr;
  std::uint64_t open_ = 0;  // a bit for each collection whose entries may be marked for deletion
  std::map<Entry, Text> texts_;
  std::map<Entry, EntityId> unresolved_;  // references to entities that haven't arrived
  std::uint64_t unlisted_ = 0;            // a bit for each attribute that the owner has yet to list
  std::set<Entry> newer_;                 // what has changed here meanwhile
  Children children_;
};

}  // namespace Kiv::NboAttrLog
