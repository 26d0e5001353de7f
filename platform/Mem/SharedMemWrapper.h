#pragma once

#include <string>

#include "Mem/Local.h"
#include "Mem/RootPath.h"
#include "Pelto/Exception.h"

namespace Pelto::Platform {
class DebugHandler;
}

namespace Mem {

/// A file can't be read now, but perhaps later: this process has no free descriptor or memory, or
/// the writer was stopped while it cut the file.
struct BusyException : Pelto::InvalidInitializeException {
  using InvalidInitializeException::InvalidInitializeException;
};

/// A region that is a file, which one process writes and others read. The writer never cuts it
/// while a reader maps it: touching a page behind the end would end that process.
class Shared : public Local {
 public:
  Shared(const RootPath& path, const std::string& name)
      : path_(path), name_(name), filename_(path.prefix() + '/' + name) {}

  /// A writer creates a missing file, and keeps what is in an existing one. A reader fails without
  /// one, and gets all of it. It may throw a BusyException.
  char* attach(std::uint32_t size, Mode mode);
  char* resize(std::uint32_t size);
  void detach() noexcept;
  void removeFile() const { path_.removeFile(name_); }

  /// The file's present length, 0 if there is none. 32 bits can't count more than they can map.
  std::uint32_t fileSize() const;
  /// Whether the mapped file has been removed, perhaps to make room for another one.
  bool isRemoved() const;
  const char* getFilename() const override { return filename_.c_str(); }

  /// For tests: says where in this process an open file is mapped. It stays there. Null leaves that
  /// to the system.
  static void placesAre(void* (*placeOf)(int file)) noexcept { placeOf_ = placeOf; }

 private:
  char* mapForWriting(std::uint32_t size);
  char* mapForReading(std::uint32_t size);
  bool lockForReading() const;
  bool isThere(std::uint32_t size) const;
  bool fileSizeIs(std::uint32_t size);
  bool cut(std::uint32_t size);
  char* map(std::uint32_t size);
  char* remapFile(std::uint32_t size);

  inline static void* (*placeOf_)(int file) = nullptr;

  const RootPath path_;
  const std::string name_;
  const std::string filename_;  // with the path, for messages
  Descriptor file_;
  Mode mode_ = Mode::writer;
};

/// A file of a table or, if the table is local, a region of this process's memory in its place.
class SharedMemWrapper {
 public:
  SharedMemWrapper(Pelto::Platform::DebugHandler& handler, const RootPath& path, const char* name,
                   bool localMem);

  char* attach(std::uint32_t size, Mode mode) {
    return localMem_ ? local_.attach(size) : shared_.attach(size, mode);
  }
  char* resize(std::uint32_t size) {
    return localMem_ ? local_.resize(size) : shared_.resize(size);
  }
  void detach() noexcept { localMem_ ? local_.detach() : shared_.detach(); }
  void removeFile() const {
    if (!localMem_) shared_.removeFile();
  }

  char* base() const noexcept { return region().base(); }
  /// How much there is: of a file its present length, which another process may have changed.
  std::uint32_t memSize() const { return localMem_ ? local_.memSize() : shared_.fileSize(); }
  /// How much of that is mapped.
  std::uint32_t mappedSize() const noexcept { return region().memSize(); }
  bool isRemoved() const { return !localMem_ && shared_.isRemoved(); }
  const char* getFilename() const { return region().getFilename(); }
  const std::string& reason() const noexcept { return region().reason(); }
  bool localMem() const noexcept { return localMem_; }
  void useHeapIs(bool usesHeap) noexcept { local_.useHeapIs(usesHeap); }
  void enableHeapCheck() noexcept { local_.enableHeapCheck(); }

 private:
  const Local& region() const noexcept {
    return localMem_ ? local_ : static_cast<const Local&>(shared_);
  }

  const bool localMem_;
  Local local_;
  Shared shared_;
};

}  // namespace Mem
