#pragma once

#include <cstdint>
#include <string>

namespace Mem::InotifyMgr {

/// Hears of changes in a directory of shared files.
class Watcher {
 public:
  Watcher() = default;
  Watcher(const Watcher&) = delete;
  virtual ~Watcher() = default;

  /// `reason` is the changed file's name, or says who calls; `events` are those of inotify, or 0.
  void notify(const std::string& reason, std::uint32_t events) {
    if (isOver_) return;
    ++notifications_;
    handle(reason, events);
  }
  std::uint64_t notifications() const noexcept { return notifications_; }
  virtual std::uint32_t remountTimeouts() const { return 0; }
  /// Something failed of which no event will tell when it can be tried again.
  virtual void retryLater() {}
  /// A writer has closed a connection without an answer. If it was about to end, the next one may
  /// be there already; if it refuses this reader, each time is later than the last one.
  virtual void retrySoon() {}
  /// What it couldn't do when it was notified, it can do now.
  virtual void goOn() {}

  /// Its owner has no use for it any more, but can't end it yet: it may be the one that calls.
  void end() noexcept { isOver_ = true; }

 protected:
  bool isOver() const noexcept { return isOver_; }

 private:
  virtual void handle(const std::string& reason, std::uint32_t events) = 0;

  std::uint64_t notifications_ = 0;
  bool isOver_ = false;
};

}  // namespace Mem::InotifyMgr
