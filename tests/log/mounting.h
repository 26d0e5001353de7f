// Trees that are mounted over connections which a test can slow down, cut and record.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <list>
#include <string>
#include <string_view>
#include <utility>

#include "Kiv/MountedRoots.h"
#include "Kiv/OfferedRoots.h"
#include "Kiv/Trace.h"
#include "Kiv/allocate.h"
#include "Kiv/reflection/dump.h"
#include "Pelto/socket.h"
#include "tests/settle.h"
#include "types/Pattern.h"

namespace Test {

using Kiv::MountedRoots;
using Kiv::OfferedRoots;
using State = MountedRoots::State;
inline constexpr auto readOnly = MountedRoots::Access::readOnly;
inline constexpr auto writable = MountedRoots::Access::writable;

template <class Condition>
bool becomes(Pelto::EventLoop& loop, const Condition& condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    loop.dispatch(10);
  }
  return true;
}

template <class Observer>
Kiv::Ptr<Observer> observe(const Kiv::Ptr<const Kiv::PtrInterface>& entity) {
  const auto observer = Kiv::allocate<Observer>();
  observer->notifierIs(entity);
  observer->isRegisteredNotifieeIs(true);
  return observer;
}

/// Two sockets that are connected. The second one is for somebody who closes it.
struct SocketPair {
  SocketPair() { EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0); }
  SocketPair(const SocketPair&) = delete;
  ~SocketPair() { close(); }

  void send(std::string_view bytes) {
    ::send(ends[0], bytes.data(), bytes.size(), MSG_NOSIGNAL);  // the other end may be closed
  }
  std::string received() {
    std::string bytes(1 << 18, ' ');
    const ssize_t size = ::read(ends[0], bytes.data(), bytes.size());
    bytes.resize(size < 0 ? 0 : static_cast<std::size_t>(size));
    return bytes;
  }
  void close() {
    if (ends[0] >= 0) ::close(std::exchange(ends[0], -1));
  }

  int ends[2];
};

/// A new path for a socket, in a folder of its own.
class Path {
 public:
  Path() {
    char folder[] = "/tmp/log-test-XXXXXX";
    folder_ = ::mkdtemp(folder);
  }
  ~Path() {
    ::unlink((folder_ + "/socket").c_str());
    ::rmdir(folder_.c_str());
  }
  operator Kiv::String() const { return Kiv::String(folder_ + "/socket"); }
  Kiv::String folder() const { return Kiv::String(folder_); }

 private:
  std::string folder_;
};

/// Stands between the processes that connect to its path and an owner. The kernel buffers little on
/// the way, and each turn carries few bytes.
class Relay {
 public:
  Relay(Pelto::EventLoop& loop, OfferedRoots& offered, std::size_t bytesPerTurn)
      : loop_(loop),
        offered_(offered),
        bytesPerTurn_(bytesPerTurn),
        listening_(path_),
        watch_(loop, listening_.socket(), [this](Pelto::Watch::Ready) { accept(); }) {
    watch_.wantedIs({.toRead = true});
  }

  const Path& path() const { return path_; }
  void cut() { links_.clear(); }
  bool isCut() const { return links_.empty(); }
  /// How many bytes have reached the processes from the owner.
  std::size_t carried() const { return carried_; }
  /// Carries nothing while it is stopped, as if the processes hung.
  void isStoppedIs(bool isStopped) {
    isStopped_ = isStopped;
    for (Link& link : links_) link.wait();
  }

 private:
  /// One direction: what is read from one socket and has yet to be written to the other.
  struct Way {
    int from;
    int to;
    std::string bytes;
  };
  class Link {
   public:
    Link(Relay& relay, int peer, int owner)
        : relay_(relay),
          ways_{{peer, owner, {}}, {owner, peer, {}}},
          peer_(relay.loop_, peer, [this](Pelto::Watch::Ready) { carry(); }),
          owner_(relay.loop_, owner, [this](Pelto::Watch::Ready) { carry(); }) {
      wait();
    }
    ~Link() {
      unwatch();
      for (const Way& way : ways_) ::close(way.from);
    }

    void wait() {
      if (relay_.isStopped_) return unwatch();
      peer_.wantedIs({ways_[0].bytes.empty(), !ways_[1].bytes.empty()});
      owner_.wantedIs({ways_[1].bytes.empty(), !ways_[0].bytes.empty()});
    }

   private:
    void unwatch() {
      for (Pelto::Watch* watch : {&peer_, &owner_}) watch->wantedIs({});
    }
    void carry() {
      for (Way& way : ways_) {
        if (way.bytes.empty()) {
          way.bytes.resize(relay_.bytesPerTurn_);
          const ssize_t size = ::read(way.from, way.bytes.data(), way.bytes.size());
          if (size == 0 || (size < 0 && errno != EAGAIN)) {
            relay_.links_.remove_if([&](const Link& link) { return &link == this; });
            return;
          }
          way.bytes.resize(size < 0 ? 0 : static_cast<std::size_t>(size));
        }
        const ssize_t size = ::send(way.to, way.bytes.data(), way.bytes.size(), MSG_NOSIGNAL);
        if (size <= 0) continue;
        way.bytes.erase(0, static_cast<std::size_t>(size));
        if (&way == &ways_[1]) relay_.carried_ += static_cast<std::size_t>(size);
      }
      wait();
    }

    Relay& relay_;
    Way ways_[2];
    Pelto::Watch peer_, owner_;
  };

  void accept() {
    const int peer = listening_.accept();
    SocketPair owner;
    const int little = 1;  // the kernel makes it a few kilobytes
    for (const int socket : {peer, owner.ends[0], owner.ends[1]})
      ::setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &little, sizeof little);
    offered_.connectionIs(owner.ends[1]);
    links_.emplace_back(*this, peer, std::exchange(owner.ends[0], -1));
  }

  Pelto::EventLoop& loop_;
  OfferedRoots& offered_;
  const std::size_t bytesPerTurn_;
  const Path path_;
  const Pelto::Listening listening_;
  Pelto::Watch watch_;
  std::size_t carried_ = 0;
  bool isStopped_ = false;
  std::list<Link> links_;
};

/// Collects what the attribute log reports while it exists.
class Reports {
 public:
  Reports() {
    Kiv::traceOutputIs([this](const std::string& line) { text += line + '\n'; });
  }
  ~Reports() { Kiv::traceOutputIs(nullptr); }

  std::string text;
};

}  // namespace Test
