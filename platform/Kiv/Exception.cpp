#include "Kiv/Exception.h"

#include <cstdio>
#include <cstdlib>

#include "Kiv/String.h"
#include "Kiv/Trace.h"

namespace Kiv {

namespace {

// Fails silently, without memory or with a broken output: the exception itself matters more.
void traceText(std::string_view text, unsigned level, const char* function) noexcept try {
  static TraceHandle& exceptions = *new TraceHandle("Kiv::Exception", true);
  if (auto helper = TraceHelper::createIfEnabled(exceptions, level)) {
    helper->stream() << text;
    helper->trace("Exception", __LINE__, function);
  }
} catch (...) {
}

template <class Raised>
[[noreturn]] void raise(std::string_view text) {
  Raised raised{std::string(text)};
  if (!Expect::expected(raised.id())) traceText(text, 1, "raise");
  throw raised;
}

}  // namespace

void throwRangeException(const char* text) { raise<RangeException>(text); }
void throwRangeException(const String& text) { raise<RangeException>(text.view()); }
void throwInternalException(const String& text) { raise<InternalException>(text.view()); }
void throwNameInUseException(const String& text) { raise<NameInUseException>(text.view()); }

// Level 0, which is on from the start: such an exception is a fault in somebody's observer.
void traceException(const char* function) noexcept try {
  throw;
} catch (const std::exception& error) {
  traceText(error.what(), 0, function);
} catch (...) {
  traceText("an exception of unknown type", 0, function);
}

void assertionFailed(const char* source, int line, const char* condition) noexcept {
  std::fprintf(stderr, "%s:%d: assertion failed: %s\n", source, line, condition);
  std::abort();
}

thread_local Expect* Expect::newest_ = nullptr;

void Expect::unlink() noexcept {
  if (newest_ != this) assertionFailed("Exception", 470, "*newestPtr == this");
  newest_ = older_;
  linked_ = false;
}

}  // namespace Kiv
