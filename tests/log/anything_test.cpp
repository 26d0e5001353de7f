#include "anything.h"

#include <random>
#include <vector>

namespace Test {
namespace {

// The preset fuzz does the same for a minute, and learns from what it reaches.
TEST(ReceivedAnything, isSurvived) {
  std::mt19937 random(1);
  for (int run = 0; run < 2000; ++run) {
    std::vector<std::uint8_t> bytes;
    for (int record = 0; record < 10; ++record) {
      const std::uint8_t size = random() % 24;
      bytes.insert(bytes.end(), {std::uint8_t(random() % 6), std::uint8_t(random()), size});
      for (int i = 0; i < size; ++i) bytes.push_back(random() % 3 ? 0 : random() % 32);
    }
    receiveAnything(bytes.data(), bytes.size());
  }
}

}  // namespace
}  // namespace Test
