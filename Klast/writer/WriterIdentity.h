#pragma once

#include "Klast/RootPath.h"
#include "SharedMem/FenixFile.h"

namespace Klast {

/// By which identity a table's writer is known to its readers. None is 0.
struct WriterIdentity {
  static SharedMem::FenixId local() noexcept;
  /// That of the writer before, whose files it goes on with. Without one, another one of this
  /// process's each time.
  static SharedMem::FenixId ofTable(const RootPath& path);
  /// One that no file has.
  static SharedMem::FenixId next(SharedMem::FenixId id) noexcept;
};

}  // namespace Klast
