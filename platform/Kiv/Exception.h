#pragma once

#include <cstdint>
#include <exception>
#include <string>

namespace Kiv {

class String;

/// Base of the framework's errors. `what()` is the text alone.
class Exception : public std::exception {
 public:
  /// Tells the kinds of errors apart: at most 63.
  enum class Id : std::uint8_t {
    range = 1,
    internal = 2,
    nameInUse = 16,
    attrLogEntity = 47,
  };

  Exception(Id id, std::string text) : id_(id), text_(std::move(text)) {}
  Id id() const noexcept { return id_; }
  const char* what() const noexcept override { return text_.c_str(); }

 private:
  Id id_;
  std::string text_;
};

/// A value outside of what its type allows, or a text that is none.
class RangeException : public Exception {
 public:
  explicit RangeException(std::string text) : Exception(Id::range, std::move(text)) {}
};
/// A use of the framework that it refuses.
class InternalException : public Exception {
 public:
  explicit InternalException(std::string text) : Exception(Id::internal, std::move(text)) {}
};
/// A name that another object has.
class NameInUseException : public Exception {
 public:
  explicit NameInUseException(std::string text) : Exception(Id::nameInUse, std::move(text)) {}
};

[[noreturn]] void throwRangeException(const char* text);
[[noreturn]] void throwRangeException(const String& text);
[[noreturn]] void throwInternalException(const String& text);
[[noreturn]] void throwNameInUseException(const String& text);

/// Traces the exception that is being handled, where nobody is left to hear of it.
void traceException(const char* function) noexcept;

/// Ends the process: something in here is broken.
[[noreturn]] void assertionFailed(const char* source, int line, const char* condition) noexcept;

/// While it exists, its thread expects exceptions with this identifier, and those that the older
/// scopes of the thread expect: the framework raises them without a trace. Scopes nest.
class Expect {
 public:
  explicit Expect(Exception::Id id) noexcept : older_(newest_) {
    newest_ = this;
    copyFromOlder();
    add(id);
  }
  Expect(const Expect&) = delete;
  ~Expect() {
    if (linked_) unlink();
  }

  /// Ends the scope early.
  void unlink() noexcept;

  static bool expected(Exception::Id id) noexcept { return newest_ && (newest_->ids_ & bit(id)); }
  static const Expect* newest() noexcept { return newest_; }

 private:
  static std::uint64_t bit(Exception::Id id) noexcept {
    return std::uint64_t{1} << static_cast<unsigned>(id);
  }
  void copyFromOlder() noexcept { ids_ = older_ ? older_->ids_ : 0; }
  void add(Exception::Id id) noexcept { ids_ |= bit(id); }

  static thread_local Expect* newest_;

  std::uint64_t ids_ = 0;
  Expect* older_;
  bool linked_ = true;
};

}  // namespace Kiv
