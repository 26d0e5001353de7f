#pragma once

#include <list>
#include <map>
#include <memory>
#include <set>

#include "Kiv/Entity.h"
#include "Kiv/MountAccess.h"
#include "Pelto/EventLoop.h"

namespace Kiv {

/// Lets other processes mount trees of entities: they get all of a tree, then each change, and see
/// to it by MountedRoots. The process that offers a tree owns it.
///     OfferedRoots offered(loop, "/run/vxlan");
///     offered.rootIs("vtiConfig", vtiConfigDir);
///     while (true) loop.dispatch(Pelto::EventLoop::forever);
/// The path is removed in the end, and replaced if it is that of a process which was killed. With
/// twenty peers or more, changes that soon follow another one go out together, some milliseconds
/// later.
///
/// A process can offer on what it has mounted itself. It does so at each `inStep`, else those
/// behind it get in step with a part of the tree. It withdraws the tree at `absent`, else they
/// never hear that the owner has started anew, and lacks what they have changed. What it may only
/// read, they can't change either.
///
/// The trees and this belong to the thread that drives the loop. It must not end while it applies a
/// change of a peer. Who may connect is up to the permissions of the path. Level 1 of the trace
/// "AttributeLog" tells who waits for a tree that isn't offered.
class OfferedRoots {
 public:
  using Access = MountAccess;
  static constexpr std::size_t usualBufferSize = 1 << 16;

  /// `bufferSize` is how many bytes may wait for each peer. Changes beyond it are only remembered,
  /// and sent with their latest value.
  OfferedRoots(Pelto::EventLoop& loop, const String& path,
               std::size_t bufferSize = usualBufferSize);
  /// Serves only the connections that it is given.
  explicit OfferedRoots(Pelto::EventLoop& loop, std::size_t bufferSize = usualBufferSize);
  ~OfferedRoots();

  /// Offers a tree from now on, under a name that no other one has. Who asks for more than the
  /// access doesn't get it.
  void rootIs(const String& name, const Ptr<Entity>& root, Access access = Access::readOnly);
  /// Withdraws a tree. Those who have mounted it wait for another one of this name. An entity there
  /// that is created like an old one is the same to them: where they may change what refers to the
  /// old one, this end's reference then leads to the new one, too.
  void rootDel(const String& name);
  /// Serves the peer behind a connected socket, which is closed in the end, also if this raises an
  /// error.
  void connectionIs(int socket);

  /// Whether every connected process has been sent all that it mounts. One that is about to end
  /// waits for it. A process that makes the same child as this one at that moment yet lacks what
  /// this one has set in it.
  bool isSent() const;

 private:
  class Peer;
  class Listener;
  struct Offered {
    Ptr<Entity> root;
    Access access;
  };

  bool finishLost();
  void answerHeld();

  Pelto::EventLoop& loop_;
  const std::size_t bufferSize_;
  std::map<String, Offered> roots_;
  std::set<String> held_;  // the trees that are to be sent to all who wait for them
  std::list<Peer> peers_;
  std::unique_ptr<Listener> listener_;
};

}  // namespace Kiv
