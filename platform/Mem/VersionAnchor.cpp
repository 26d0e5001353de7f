/*
 * Checks that a word read earlier still has its version in the reader's current mapping.
 */
#include "Mem/VersionAnchor.h"

#include "Mem/Atomics.h"

namespace Mem {

void VersionAnchor::validate(const char* currentBase, std::uint32_t currentSize) const {
  if (offset == unset)
    Pelto::debugAndThrowAssertException(
        nullptr, "SharedMem/VersionAnchor", "validate",
        "VersionAnchor::validate() should not be called on a default-constructed VersionAnchor");
  // The size is tested first: 3 - 4 would wrap to 0xffffffff and let every offset pass.
  const bool isMapped =
      base && base == currentBase && currentSize >= 4 && offset <= currentSize - 4;
  if (!isMapped ||
      Atomics::load32(reinterpret_cast<const std::uint32_t*>(base + offset)) != version)
    throw VersionMismatchException("");
}

}  // namespace Mem
