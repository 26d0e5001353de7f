#pragma once

#include <cstdint>

#include "Mem/RootPath.h"

namespace SharedMem {

/// Names a table's files: the process that made them in the low half, and which ones of that
/// process in the high half. A writer that takes them over keeps it. 0 is none.
using FenixId = std::uint32_t;

/// The file by which readers hear of a new writer.
struct FenixFile {
  /// 0 if there is none. It may throw a Mem::BusyException.
  static FenixId read(const Mem::RootPath& path);
  /// Each call is an event for those who watch the file, also with the same identity. Throws
  /// Pelto::InvalidInitializeException.
  static void write(const Mem::RootPath& path, FenixId id);
};

}  // namespace SharedMem
