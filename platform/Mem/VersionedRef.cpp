/*
 * Prints version 26 with value 10 as 1a:10, leaving the stream decimal.
 */
#include "Mem/VersionedRef.h"

#include <ostream>

namespace Mem {

std::ostream& operator<<(std::ostream& out, const VerU32& count) {
  return out << std::hex << count.version << ':' << std::dec << count.value;
}

}  // namespace Mem
