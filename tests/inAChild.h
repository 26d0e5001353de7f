#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Test {

/// Forks a process that does only this. What it ends there, exit() would end too.
template <class Run>
void inAChild(const Run& run) {
  const auto runAndEnd = [&]() noexcept {
    run();
    ::_exit(0);
  };
  const pid_t child = ::fork();
  if (child == 0) runAndEnd();
  int status = -1;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace Test
