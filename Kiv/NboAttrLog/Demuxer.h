#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Kiv/NboAttrLog/Connection.h"
#include "Kiv/NboAttrLog/References.h"
#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// One end of a connection that trees are mounted over: finds the entity that a record is about,
/// and shares out the room for what the peer lacks.
class Demuxer : private Connection::User {
 public:
  /// Each end gives every second identifier, so that both can create entities at the same time.
  enum class Side { owner = 0, mounting = 1 };

  Connection& connection() noexcept { return connection_; }
  const Ptr<Out>& out() noexcept { return connection_.out(); }
  /// Whether the peer has been sent all that it should know.
  bool isSent() const noexcept {
    return connection_.isSent() && changed_.empty() && whole_.empty() && references_.isSent();
  }

  /// Null for what the peer doesn't know. An entity has an adapter in each tree that the peer has
  /// mounted it in; without a tree, any will do.
  StreamAdapter* adapterOf(const Entity* entity, EntityId tree = 0) const noexcept;
  StreamAdapter* adapterOf(EntityId id) const noexcept {
    return latest_ && latest_->id() == id ? latest_ : findAdapter(id);
  }

  /// Gives an entity an identifier. The caller tells the peer.
  StreamAdapter& newAdapter(Entity& entity, Rights rights);
  /// Raises an error if the peer can't announce this entity, null for a new one, as `id`.
  void requireFree(EntityId id, const Entity* entity, EntityId tree = 0) const;
  /// Gives an entity the identifier under which the peer has announced it.
  void entityIdIs(Entity& entity, EntityId id, Rights rights);
  void adapterDel(StreamAdapter& adapter);
  /// Lets the adapter's passes run as long as it has something to send.
  void schedule(StreamAdapter& adapter, bool isWhole);

  References& references() noexcept { return references_; }
  /// Tells the adapter once the peer has announced the entity with this identifier.
  void waitFor(EntityId id, const StreamAdapter& adapter);

  /// Traces what has gone wrong with a peer, or with the path at which one is expected. Level 0 is
  /// on from the start.
  static void report(unsigned level, const String& peer, const char* what, const char* error);

 protected:
  Demuxer(Pelto::EventLoop& loop, int socket, std::size_t bufferSize, Side side);
  ~Demuxer();

  static constexpr EntityId noEntity = 0;       // in records about the connection itself
  static constexpr EntityId createdEntity = 1;  // in those that create the top of a tree

  // The attributes of records about the connection itself.
  enum : AttributeId {
    hello = 1,   // the first record each way
    mount = 2,   // asks for a tree
    inStep = 3,  // all of it is sent
  };
  static constexpr std::uint32_t version = 1;

  void sendHello();
  /// Raises an error if the peer speaks another version.
  void requireVersion(In& in);

  virtual void onControl(const MsgHeader& header, In& in) = 0;
  /// The connection is lost. This may end in it.
  virtual void onLost() = 0;

 private:
  using Queue = std::deque<Ptr<StreamAdapter>>;

  void onRecord(const MsgHeader& header, In& in) override;
  void onRoom() override;
  void onEnd(const String& reason) override;
  StreamAdapter* findAdapter(EntityId id) const noexcept;
  [[noreturn]] static void refuse(const MsgHeader& header);
  void runPasses(Queue& queue);
  void adapterIs(const Ptr<StreamAdapter>& adapter);
  void resolveArrived();
  template <class Apply>
  bool applyOrReport(const Apply& apply);

  const Side side_;
  EntityId newestId_;
  bool isUnderstood_ = true;  // until the peer speaks another version
  std::unordered_map<EntityId, Ptr<StreamAdapter>> adapters_;
  mutable StreamAdapter* latest_ = nullptr;  // that was looked up: often it is the next one too
  std::map<std::pair<const Entity*, EntityId>, StreamAdapter*> adapterOfEntity_;  // and tree

  Queue changed_;  // whose entity the peer knows, but for some changes
  Queue whole_;
  bool isChangedFirst_ = true;

  References references_{*this};
  std::unordered_map<EntityId, std::set<EntityId>> awaited_;  // and the adapters that wait for them
  std::vector<EntityId> arrived_;                             // of the awaited ones

  Connection connection_;
};

}  // namespace Kiv::NboAttrLog
