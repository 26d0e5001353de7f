/*
 * A call tests in place whether its level is enabled and only then enters write(), which is kept
 * out of line, so a disabled trace line costs little more than that test. The arguments are
 * evaluated by the caller either way.
 */
#pragma once

#include "Pelto/DebugHandler.h"

namespace Klast {

/// Writes the trace lines of one class, which begin with the function that speaks:
/// "KlastReader::lookup() ".
class Tracer {
 public:
  Tracer(Pelto::Platform::DebugHandler& handler, const char* source, const char* prefix) noexcept
      : handler_(handler), source_(source), prefix_(prefix) {}

  template <class... Parts>
  [[gnu::always_inline]] void operator()(unsigned level, const char* function,
                                         const Parts&... parts) const {
    if (handler_.enabled(level)) [[unlikely]]
      write(level, function, parts...);
  }
  Pelto::Platform::DebugHandler& handler() const noexcept { return handler_; }

 private:
  template <class... Parts>
  [[gnu::cold, gnu::noinline]] void write(unsigned level, const char* function,
                                          const Parts&... parts) const {
    Pelto::Platform::log(handler_, level, source_, function, prefix_, function, "() ", parts...);
  }

  Pelto::Platform::DebugHandler& handler_;
  // Only the pointers are kept, so both strings must outlive the tracer, as literals do.
  const char* const source_;
  const char* const prefix_;
};

}  // namespace Klast
