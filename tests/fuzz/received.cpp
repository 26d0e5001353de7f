#include "tests/log/anything.h"

// For libFuzzer: looks for bytes from a peer that end the process.

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  for (const Kiv::KivType* type : types::Pattern) Kiv::typeNodeIs(type);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  Test::receiveAnything(bytes, size);
  return 0;
}
