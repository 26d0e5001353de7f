#pragma once

#include <cstdint>
#include <string>

namespace Ombra {

/// Numbers that a process counts, by name.
class Writer {
 public:
  /// The same for everybody who asks for this name, in all threads, and there until the process
  /// ends.
  std::uint64_t* counter(const std::string& name);
};

Writer& writer();

}  // namespace Ombra
