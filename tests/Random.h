#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace Test {

/// The numbers of a random test, each time others. A failure says how to have the same ones again.
class Random : public std::mt19937 {
 public:
  Random() : Random(seed()) {}

 private:
  explicit Random(unsigned seed)
      : std::mt19937(seed),
        trace_(__FILE__, __LINE__, "repeat with --gtest_random_seed=" + std::to_string(seed)) {}

  static unsigned seed() {
    const auto given = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
    return given ? given : std::random_device()() % 99'999 + 1;
  }

  const testing::ScopedTrace trace_;
};

}  // namespace Test
