#pragma once

#include <cstdint>
#include <ostream>

namespace Klast {

/// Where an iteration stands, so that its next step needn't search. Only a hint: the record may
/// have changed or gone since.
struct IterHint {
  static constexpr std::uint32_t stale = ~0u;

  std::uint32_t version = 0;  // the status word of the slot, as it was read
  std::uint32_t slot = 0;
  std::uint32_t bucket = stale;
};

inline std::ostream& operator<<(std::ostream& out, const IterHint& hint) {
  return out << "IterHint{ version " << hint.version << ", slot " << hint.slot << ", bucket "
             << hint.bucket << " }";
}

}  // namespace Klast
