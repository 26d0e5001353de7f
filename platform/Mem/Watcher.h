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
  virtual void notify(const std::string& reason, std::uint32_t events) = 0;
  std::uint64_t notifications() const noexcept { return notifications_; }
  virtual std::uint32_t remountTimeouts() const { return 0; }

 protected:
  std::uint64_t notifications_ = 0;  // calls of notify(), which counts them
};

}  // namespace Mem::InotifyMgr
