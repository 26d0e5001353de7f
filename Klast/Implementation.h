#pragma once

#include <cstdint>
#include <string>

#include "Klast/KlastType.h"
#include "Klast/ReaderCounters.h"
#include "Klast/WriterCounters.h"

namespace Mem {
struct CacheVersionAnchor;
}

namespace Klast {

class RootPath;

/// What stands behind the front of a table, apart from its records. A kind of table that can't do
/// something refuses it: writers have nothing to read from others, readers write nothing.
class Implementation {
 public:
  Implementation() = default;
  Implementation(const Implementation&) = delete;
  virtual ~Implementation() = default;

  /// Attaches to the table. Answers whether it can be used now.
  virtual bool initialize() = 0;
  /// Lets go of the table's memory.
  virtual void detach() = 0;

  virtual bool validate() { refuse("validate"); }
  virtual bool validateFiles() { refuse("validateFiles"); }
  /// Removes the table's files.
  virtual void cleanup() { refuse("cleanup"); }

  virtual std::uint32_t members() const = 0;
  virtual std::uint32_t minSize() const = 0;
  virtual std::uint32_t maxSize() const = 0;
  virtual std::uint32_t capacity() const = 0;
  virtual KlastType type() const = 0;

  virtual Writer::Counters writerCounters() const { throwUnimplemented("writerCounters"); }
  virtual Reader::Counters readerCounters() const { throwUnimplemented("readerCounters"); }

  /// Throws Pelto::AssertionException if a change is staged that this operation would lose.
  virtual void requirePaired(const char* /*operation*/) const {}
  /// Gives up a change that is staged. The log tells of it.
  virtual void directDrop() {}
  virtual void notifying(bool) {}
  /// Seconds that a reader may take at a time; 0 is no limit.
  virtual void yieldTimeIs(double) {}
  /// Items that it handles between two looks at the clock.
  virtual void sampleIs(std::uint32_t) {}

  virtual std::uint64_t sequence() const { return 0; }
  virtual bool clientQuiesced(const std::string& /*readerName*/) const {
    throwUnimplemented("clientQuiesced");
  }
  virtual bool quiesced() const { return false; }

  virtual RootPath rootPath() const = 0;
  virtual std::string klastName() const = 0;
  /// 0: not mounted. 1: a reader is, or a shadow without its writer. 2: a shadow with its writer.
  virtual int mountStatus() const = 0;
  /// Which writer this is, or whose table is read; 0 is none.
  virtual std::uint32_t fenixId() const { return 0; }
  /// Whether what is read isn't the table any more: a writer has made new files, perhaps under the
  /// same identity.
  virtual bool filesAreRemoved() const { return false; }

  /// Throws Mem::VersionMismatchException if the record read last has changed since.
  virtual void validateVersionAnchor() const { throwUnimplemented("validateVersionAnchor"); }
  virtual Mem::CacheVersionAnchor getCacheVersionAnchor() const;

 protected:
  /// Throws Pelto::NoPermissionException.
  [[noreturn]] static void refuse(const char* operation);
  /// Throws Pelto::UnimplementedException.
  [[noreturn]] static void throwUnimplemented(const char* operation);

  bool initialized_ = false;
};

}  // namespace Klast
