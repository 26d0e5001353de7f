#include "tests/log/anything.h"

namespace Test {
void spoilTables(const std::uint8_t* bytes, std::size_t size);
}

// For libFuzzer: looks for bytes from a peer, or in the files of a table, that end the process.

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  for (const Kiv::KivType* type : types::Pattern) Kiv::typeNodeIs(type);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  if (size && bytes[0] >= 128)
    Test::spoilTables(bytes + 1, size - 1);
  else
    Test::receiveAnything(bytes, size);
  return 0;
}
