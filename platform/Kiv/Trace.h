#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <sstream>

#include "Kiv/String.h"

namespace Kiv {

/// A named source of trace lines, usually a function-local static. Its levels, 0 to 31, are off
/// until traceLevelsIs() turns them on.
class TraceHandle {
 public:
  /// With `active`, level 0 is on from the start.
  TraceHandle(String name, bool active);
  TraceHandle(const TraceHandle&) = delete;
  ~TraceHandle();

  const String& name() const noexcept { return name_; }
  bool enabled(unsigned level) const noexcept {
    return levels_.load(std::memory_order_relaxed) >> level & 1;
  }

 private:
  friend void traceLevelsIs(const String& name, std::uint32_t levels);

  const String name_;
  std::atomic<std::uint32_t> levels_;
};

/// Turns on the levels whose bits are set, and the others off, for the handles of this name, also
/// for those that don't exist yet.
void traceLevelsIs(const String& name, std::uint32_t levels);
/// Receives the trace lines in place of the standard error stream; null restores that. It is called
/// on the thread that traces, for one line at a time.
void traceOutputIs(std::function<void(const std::string& line)> output);

/// One trace line: created only if the level is on, filled through stream(), emitted by trace().
///     if (auto helper = TraceHelper::createIfEnabled(handle, 8)) {
///       helper->stream() << …;
///       helper->trace("VxlanIntf", 31, "ifIndex");
///     }
class TraceHelper {
 public:
  static std::unique_ptr<TraceHelper> createIfEnabled(const TraceHandle& handle, unsigned level) {
    if (!handle.enabled(level)) return nullptr;
    return std::unique_ptr<TraceHelper>(new TraceHelper(handle, level));
  }

  std::ostream& stream() noexcept { return text_; }
  void trace(const char* source, int line, const char* function);

 private:
  TraceHelper(const TraceHandle& handle, unsigned level) : handle_(handle), level_(level) {}

  const TraceHandle& handle_;
  const unsigned level_;
  std::ostringstream text_;
};

}  // namespace Kiv
