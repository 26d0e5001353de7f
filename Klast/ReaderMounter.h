#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "Mem/WatchDescriptor.h"
#include "Mem/Watcher.h"
#include "Pelto/EventLoop.h"

namespace Klast {

class ControlBase;

/// Lets a table that another process writes follow its writer: when that starts, starts anew, or
/// leaves. It hears of it by the file "fenix", and looks once a minute as long as none is there.
class ReaderMounter final : public Mem::InotifyMgr::Watcher {
 public:
  /// Throws Pelto::InvalidInitializeException without an event loop.
  explicit ReaderMounter(ControlBase& klastMap);

  /// Whether nothing is missing any more: a shadow needs a connection to its writer too.
  bool fullyAttached() const;
  /// Looks in vain since the table was fully attached last.
  std::uint32_t remountTimeouts() const override { return remountTimeouts_; }
  void retryLater() override { timer_.start(longestPause); }
  void retrySoon() override;
  void goOn() override { goingOn_.schedule(); }

 private:
  static constexpr std::chrono::milliseconds shortestPause{10}, longestPause{60'000};

  void handle(const std::string& eventName, std::uint32_t events) override;
  void mount(const std::string& eventName);
  void timeout();

  ControlBase& klastMap_;
  std::uint32_t remountTimeouts_ = 0;
  std::chrono::milliseconds pause_{0};  // before the next time that comes soon
  Mem::WatchDescriptor watch_;
  Pelto::Timer timer_;
  Pelto::Callback goingOn_;
};

}  // namespace Klast
