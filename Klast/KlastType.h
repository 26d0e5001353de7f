#pragma once

#include <cstdint>
#include <iosfwd>

namespace Klast {

/// What a process does with a table.
enum class KlastType : std::uint32_t {
  writer,
  shadow,     // keeps a copy of all records, and follows the writer's notifications
  reader,     // reads the writer's memory
  keyshadow,  // keeps a copy of the keys alone, and follows the writer's notifications
};

/// Writes nothing for a number that is none of them.
std::ostream& operator<<(std::ostream& out, KlastType type);

}  // namespace Klast
