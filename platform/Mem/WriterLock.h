#pragma once

#include <cstdint>
#include <string>

#include "Mem/RootPath.h"

namespace Mem {

/// The right to write the files of a table, which one object has at a time, in all processes. It
/// goes with its process, however that ends. But a child that was forked meanwhile keeps it, until
/// it ends too or calls exec().
class WriterLock {
 public:
  /// Creates the directory if need be. Throws Pelto::InvalidInitializeException if another one has
  /// the lock: it is never waited for.
  explicit WriterLock(const RootPath& path);

  /// Whether it still counts: once its files are removed, another one may have the right.
  bool holds() const noexcept;
  /// Removes the lock's files and the directory if nothing is left in it. The lock must still be
  /// held.
  static void removeFiles(const RootPath& path);
  /// Who has had it last: the process's id, or 0, and its name.
  static std::uint32_t readOwnerPid(const RootPath& path, std::string& process);

 private:
  /// False if the file was removed meanwhile.
  bool lock(const RootPath& path);

  Descriptor file_;
};

/// The name of this process, as tools show it.
std::string processName();

}  // namespace Mem
