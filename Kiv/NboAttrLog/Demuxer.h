#pragma once

#include <algorithm>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Mark.h"
#include "Kiv/NboAttrLog/PeerConnection.h"
#include "Kiv/NboAttrLog/References.h"
#include "Kiv/StreamAdapter.h"
#include "Kiv/text.h"

namespace Kiv::NboAttrLog {

/// One end of a connection that trees are mounted over: finds the entity that a record is about,
/// and shares out the room for what the peer lacks.
class Demuxer : private PeerConnection::User {
 public:
  /// Each end gives every second identifier, so that both can create entities at the same time.
  enum class Side { owner = 0, mounting = 1 };

  PeerConnection& connection() noexcept { return connection_; }
  const PeerConnection& connection() const noexcept { return connection_; }
  const Ptr<Out>& out() noexcept { return connection_.out(); }
  /// Whether the trees belong to this end.
  bool isOwner() const noexcept { return side_ == Side::owner; }
  /// Whether the peer has been sent all that it should know.
  bool isSent() const noexcept {
    return connection_.isSent() && lacking_ == 0 && unannounced_.empty();
  }

  /// Null for what the peer doesn't know. An entity has an adapter in each tree that the peer has
  /// mounted it in; without a tree, any will do.
  StreamAdapter* adapterOf(const Entity* entity, EntityId tree = 0) const noexcept;
  StreamAdapter* adapterOf(EntityId id) const noexcept;
  /// Also that of an entity which the peer has yet to announce.
  StreamAdapter* anyAdapterOf(const Entity* entity, EntityId tree) const noexcept;

  /// Gives an entity an identifier. The caller tells the peer.
  StreamAdapter& newAdapter(Entity& entity, Rights rights);
  /// Whether this end has given it.
  bool isOwnId(EntityId id) const noexcept { return id % 2 == static_cast<EntityId>(side_); }
  /// The latest one that it has given.
  EntityId newestId() const noexcept { return newestId_; }
  /// Raises an error if the peer can't give this identifier to an entity.
  void acceptId(EntityId id);
  /// Gives an entity the identifier under which the peer has announced it.
  void entityIdIs(Entity& entity, EntityId id, Rights rights);
  void adapterDel(StreamAdapter& adapter);
  /// A record that is passed over may announce an entity, with the peer's next identifier. What
  /// comes about that is passed over too.
  void passOverRecord() noexcept { newestOfPeer_ += 2; }

  /// Whether a change may be written at once: only if it doesn't overtake another one. What the
  /// peer gets whole keeps half of the buffer.
  bool canSendChange() {
    return marks_.empty() &&
           (whole_.empty() ? connection_.hasRoomForChange() : connection_.hasRoomForPass());
  }
  /// What has changed, in the order in which it is sent.
  Marks& marks() noexcept { return marks_; }
  /// Lets the adapter send what the peer gets whole, when its turn comes.
  void schedule(StreamAdapter& adapter);
  /// Whether that may go on for now.
  bool hasRoom() const noexcept { return connection_.unsentBytes() < turnEnd_; }
  /// One entity more, or less, of which the peer lacks something.
  void lackingInc(int entities) noexcept { lacking_ += entities; }

  /// Who shares it holds up that the peer is told to be in step with the tree.
  virtual std::shared_ptr<void> untilInStep(EntityId) { return nullptr; }
  /// How many children the owner has announced that this end had made, too.
  unsigned crossed() const noexcept { return crossed_; }
  void crossedInc() noexcept { ++crossed_; }
  /// An entity like this one, from which nothing has changed since its constructor.
  const Entity& newLike(const Entity& entity);

  References& references() noexcept { return references_; }
  /// Tells the adapter once the peer has announced the entity with this identifier, for which a
  /// reference waits.
  void waitFor(EntityId id, const StreamAdapter& adapter, const Entry& entry);
  void waitNoMore(EntityId id, const StreamAdapter& adapter, const Entry& entry);

  /// What would be too much if a process mounted one more tree besides these, or nothing. No
  /// process needs as many, and each mount costs the owner as much as a peer of its own.
  template <class Trees>
  static String excessOf(const Trees& mounted, const String& name) {
    constexpr unsigned mostTrees = 10'000, longestName = 4096;
    constexpr int mostOfOneName = 8;
    const auto isSame = [&](const auto& tree) { return tree.name == name; };
    if (mounted.size() >= mostTrees) return format("more than %s trees", valueToStrep(mostTrees));
    if (name.length() > longestName) return "a tree with an endless name";
    if (std::ranges::count_if(mounted, isSame) < mostOfOneName) return {};
    return format("%s more than %s times", valueToStrep(name), valueToStrep(mostOfOneName));
  }

  /// The caller's place in the sources, as a default argument.
  struct Where {
    const char* file;
    int line;
    static constexpr Where current(const char* itsFile = __builtin_FILE(),
                                   int itsLine = __builtin_LINE()) noexcept {
      return {itsFile, itsLine};
    }
  };
  /// Traces what has gone wrong with a peer, or with the path at which one is expected. Level 0 is
  /// on from the start.
  static void report(unsigned level, const String& peer, const char* what, const char* error,
                     Where where = Where::current());
  /// The same for this connection's peer: a few errors a second, then how many more there were.
  void report(const char* what, const char* error, Where where = Where::current());
  /// The same for the exception that is being handled, about an attribute. The adapter may be null.
  void reportException(const char* what, const StreamAdapter* adapter, AttributeId attribute,
                       Where where = Where::current());
  /// Traces at level 2 that a record isn't applied, or a part of it: what this end has done there
  /// counts. `about` names it, and says why.
  template <class About>
  void reportPassedOver(const About& about, Where where = Where::current()) const {
    constexpr unsigned level = 2;
    if (isTraced(level))
      report(level, connection_.peerName(), "a record was passed over", about().characters(),
             where);
  }
  /// Sends something. What is too large for the log keeps nothing else waiting.
  template <class Send>
  void sendOrReport(const Send& send, Where where = Where::current()) try {
    send();
  } catch (const RangeException& error) {
    report("can't be sent", error.what(), where);
  }
  /// Does what a record asks for, or a part of it. An error ends no more than that.
  template <class Apply>
  void applyOrReport(const StreamAdapter* adapter, AttributeId attribute, const Apply& apply,
                     Where where = Where::current()) try {
    apply();
  } catch (...) {
    // Each part by itself: GCC would load `where` before each record that is applied.
    reportException("a record was refused", adapter, attribute, {where.file, where.line});
  }

 protected:
  Demuxer(Pelto::EventLoop& loop, Mem::Descriptor socket, std::size_t bufferSize, Side side);
  ~Demuxer();

  using enum SpecialEntity;
  using enum ControlAttribute;

  static bool isTraced(unsigned level) noexcept;
  void sendHello();
  void sendAbsent(std::uint32_t request, const char* reason);
  /// Ends the connection soon, and takes nothing more from it until then.
  void cutOff(const String& reason);
  /// Cuts a peer off that speaks another version.
  void requireVersion(In& in);

  virtual void onControl(const MsgHeader& header, In& in) = 0;
  /// The connection is lost. This may end in it.
  virtual void onLost() = 0;

 private:
  void onRecord(const MsgHeader& header, In& in) override;
  void onRoom() override;
  void onEnd(const String& reason) override;
  void reportLeftOut();
  void refuseUnknown(const MsgHeader& header);
  void sendMarks();
  void sendWhole();
  void adapterIs(const Ptr<StreamAdapter>& adapter);
  void awaitList(StreamAdapter& adapter);
  void resolveArrived();

  const Side side_;
  EntityId newestId_;
  EntityId newestOfPeer_ = createdEntity;  // or greater
  bool isCutOff_ = false;
  unsigned crossed_ = 0;
  std::unordered_map<const KivType*, Ptr<Entity>> new_;  // one of each type that was asked for
  std::unordered_map<EntityId, Ptr<StreamAdapter>> adapters_;
  Ptr<StreamAdapter> receiver_;  // of the latest record: held until one for another entity comes
  std::unordered_multimap<const Entity*, StreamAdapter*> adaptersOfEntity_;
  using EntityInTree = std::pair<const Entity*, EntityId>;
  std::map<EntityInTree, Ptr<StreamAdapter>> unannounced_;  // which the peer has yet to announce

  Marks marks_;
  std::deque<Ptr<StreamAdapter>> whole_;
  int lacking_ = 0;
  std::size_t turnEnd_ = 0;  // how many bytes may wait for the peer
  bool isTurnOfMarks_ = false;

  References references_{*this};
  std::unordered_map<EntityId, std::set<std::pair<EntityId, Entry>>> awaited_;  // and who waits
  std::vector<EntityId> arrived_;  // of the awaited ones

  unsigned reports_ = 0;  // since a second ago
  Pelto::Timer reportsEnd_;

  PeerConnection connection_;
};

}  // namespace Kiv::NboAttrLog
