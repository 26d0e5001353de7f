#pragma once

#include <memory>
#include <sstream>
#include <string>

#include "Kiv/Trace.h"

namespace Pelto::Platform {

/// A named source of trace lines with levels. Level 0 is on from the start.
class DebugHandler {
 public:
  explicit DebugHandler(const std::string& name) : handle_(Kiv::String(name), true) {}

  const Kiv::String& name() const noexcept { return handle_.name(); }
  bool enabled(unsigned level) const noexcept { return handle_.enabled(level); }
  void write(unsigned level, const char* source, const char* function, const std::string& text);

 private:
  Kiv::TraceHandle handle_;
};

std::unique_ptr<DebugHandler> getDebugHandler(const std::string& name);

/// Traces a line of these parts.
template <class... Parts>
[[gnu::cold, gnu::noinline]] void writeParts(DebugHandler& handler, unsigned level,
                                             const char* source, const char* function,
                                             const Parts&... parts) {
  std::ostringstream text;
  (text << ... << parts);
  handler.write(level, source, function, text.str());
}

/// The same if the level is on. Else it costs no more than to look.
template <class... Parts>
[[gnu::always_inline]] inline void log(DebugHandler& handler, unsigned level, const char* source,
                                       const char* function, const Parts&... parts) {
  if (handler.enabled(level)) [[unlikely]]
    writeParts(handler, level, source, function, parts...);
}

}  // namespace Pelto::Platform
