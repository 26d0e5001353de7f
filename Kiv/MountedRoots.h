#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <memory>
#include <string>

#include "Kiv/Builtin.h"
#include "Kiv/Entity.h"
#include "Kiv/MountAccess.h"
#include "Pelto/EventLoop.h"

namespace Kiv {

/// Trees of entities that belong to another process, which offers them by OfferedRoots. They are
/// entities like all others: this process reads them, observes them and, if it has mounted them
/// writable, changes them.
///     MountedRoots mounted(loop, "/run/vxlan");
///     mounted.mount<Vxlan::VtiConfigDir>("vtiConfig", readOnly, [](const auto& root) {
///       if (root.state == MountedRoots::State::inStep) show(*root.entity);
///     });
/// The process may start before the owner. When the connection is lost it connects anew, as often
/// as needed, and brings the trees back in step: the entities stay, with their observers, as far as
/// the owner still has them. Level 1 of the trace "AttributeLog" tells why it can't connect.
///
/// `inStep` means that all that was there when the tree began to arrive has come, with its value
/// then or a later one, or has gone. Of what is made meanwhile, only new children may hold it up.
///
/// A change of a tree that is mounted read-only raises an exception, after it was stored: until the
/// owner changes the same, this copy is wrong. In a writable one each attribute is for one side to
/// change: changes that cross are not reconciled, and those that are made while the tree is
/// `absent` give way to the owner's state. An owner that has started anew has nothing of them: make
/// them at each `inStep`, and also references to what the owner doesn't have, which are null then.
/// While the owner reads nothing, each key that changes here takes some 120 bytes until it is sent.
///
/// A child may be made by all at the same time: it is one, with what each of them sets in it. Only
/// one process deletes it: the deletion of another one may hit the next child in its place. Who
/// else writes in it observes that place, and fills in each new one.
///
/// The trees and this belong to the thread that drives the loop. It must not end in one of its own
/// calls.
class MountedRoots {
 public:
  using Access = MountAccess;
  enum class State {
    absent,    // not offered, or not like that, or the connection is lost
    arriving,  // there is an entity, after a lost connection usually the same one; its attributes
               // and children are on their way
    inStep,
  };
  struct Root {
    String name;
    Access access;
    State state = State::absent;
    Ptr<Entity> entity;  // null until it arrives for the first time
  };

  /// `bufferSize` is how many bytes may wait for the owner.
  MountedRoots(Pelto::EventLoop& loop, const String& path, std::size_t bufferSize = 1 << 16);
  /// Over a connected socket, which is closed in the end, also if this raises an error. Once that
  /// is lost, it stays so.
  MountedRoots(Pelto::EventLoop& loop, int socket, std::size_t bufferSize = 1 << 16);
  ~MountedRoots();

  /// Mounts a tree from now on: at most 8 times one of the same name. `onState` is told of each new
  /// state, once all trees have theirs. The result lives as long as this does.
  const Root& mount(const String& name, Access access,
                    std::function<void(const Root&)> onState = {}) {
    return mount(name, Kiv::kivTypeOf<Entity>(), access, std::move(onState));
  }
  /// The same for a tree whose topmost entity must be a T. Another one stays absent.
  template <class T>
  const Root& mount(const String& name, Access access,
                    std::function<void(const Root&)> onState = {}) {
    return mount(name, T::_kivType, access, std::move(onState));
  }

  /// Whether the owner has been sent all changes. Never true without a connection. Who has changed
  /// more than the buffer holds, or a tree that is arriving, waits for it before this ends. All
  /// else still goes out.
  bool isSent() const;

 private:
  class Owner;
  struct Mounted : Root {
    const KivType* type;
    std::function<void(const Root&)> onState;
    State told = State::absent;      // the latest one that onState has heard
    unsigned crossed = 0;            // see finishOrAskAgain()
    std::string arguments;           // from which the owner's entity was created
    Ptr<PtrInterface> readOnlyMark;  // while the tree is absent
  };

  const Root& mount(const String& name, const KivType& type, Access access,
                    std::function<void(const Root&)> onState);
  void connect();
  void connectLater();
  void onLost();
  static void makeAbsent(Mounted& root);
  static void stateIs(Mounted& root, State state);
  static void tell(Mounted& root);

  Pelto::EventLoop& loop_;
  const String path_;
  const std::size_t bufferSize_;
  std::list<Mounted> roots_;  // in the order of their numbers
  std::unique_ptr<Owner> owner_;
  std::chrono::milliseconds pause_;
  Pelto::Timer retry_;
};

}  // namespace Kiv
