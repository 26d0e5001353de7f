#pragma once

#include <exception>
#include <string>
#include <utility>

namespace Pelto {

namespace Platform {
class DebugHandler;
}

/// Base of what the shared-memory tables raise.
class Exception : public std::exception {
 public:
  explicit Exception(std::string message) : message_(std::move(message)) {}

  const char* what() const noexcept override { return message_.c_str(); }
  virtual const char* name() const noexcept = 0;
  /// The name with the message: `Pelto::NoPermissionException("write to read-only Klast table")`.
  std::string msg() const { return std::string(name()) + "(\"" + message_ + "\")"; }

 private:
  std::string message_;
};

/// A table can't be used with these options, in this process, or at this time.
struct InvalidInitializeException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::InvalidInitializeException"; }
};
/// What lies in shared memory contradicts itself.
struct CorruptionDetectedException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::CorruptionDetectedException"; }
};
/// There is no memory, or no room in a file, for what is to be stored.
struct MemoryResourceException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::MemoryResourceException"; }
};
/// This kind of table refuses the operation.
struct NoPermissionException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::NoPermissionException"; }
};
struct UnimplementedException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::UnimplementedException"; }
};
/// A mistake in a program: in this library, or in how it is called.
struct AssertionException : Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Pelto::AssertionException"; }
};

/// Traces the message at level 0, if there is a handler, and throws it as an AssertionException.
[[noreturn]] void debugAndThrowAssertException(Platform::DebugHandler* handler, const char* source,
                                               const char* function, const std::string& message);

}  // namespace Pelto
