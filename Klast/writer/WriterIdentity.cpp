/*
 * Makes writer identities from the process id and an instance number, and keeps 0 from being one.
 */
#include "Klast/writer/WriterIdentity.h"

#include <unistd.h>

#include <atomic>

namespace Klast {

using SharedMem::FenixId;

constexpr FenixId oneInstance = 1 << 16;

static FenixId of(std::uint32_t instance) noexcept {
  // The process id's low 16 bits stay below the instance: process 70000 with instance 2 gives
  // 131072 + 4464 = 135536.
  const FenixId id = static_cast<std::uint16_t>(::getpid()) | instance << 16;
  return id ? id : oneInstance;
}

FenixId WriterIdentity::local() noexcept { return of(0); }

FenixId WriterIdentity::ofTable(const RootPath& path) {
  static std::atomic<std::uint16_t> instance = 0;
  const FenixId before = SharedMem::FenixFile::read(path);
  return before ? before : of(instance++);
}

FenixId WriterIdentity::next(FenixId id) noexcept {
  return id + oneInstance ? id + oneInstance : oneInstance;
}

}  // namespace Klast
