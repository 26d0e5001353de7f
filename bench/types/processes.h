// What benchmarks need that measure several processes.
#pragma once

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <memory>
#include <new>
#include <string>

/// Milliseconds on a clock that all processes share.
inline double now() {
  const auto time = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<double, std::milli>(time).count();
}

/// Megabytes of memory that a process has touched. "VmRSS:" is what it has now, "VmHWM:" the most
/// that it had.
inline double memory(pid_t process = ::getpid(), const char* which = "VmRSS:") {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string word; status >> word && word != which;) {
  }
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes * 1024 / 1e6;
}

/// What memory a process needs from now on. Of what it frees, its allocator keeps most.
class MemoryNeeded {
 public:
  explicit MemoryNeeded(pid_t process) : process_(process), before_(memory(process)) {
    std::ofstream("/proc/" + std::to_string(process) + "/clear_refs") << 5;  // forgets the most
  }
  void print(const char* what) const {
    std::printf("  %-32s %7.1f MB before, %.1f MB at its height, %.1f MB after\n", what, before_,
                memory(process_, "VmHWM:"), memory(process_));
  }

 private:
  const pid_t process_;
  const double before_;
};

/// A T, or so many in a row, for this process and all that it starts from then on.
template <class T>
T& newShared(std::size_t count = 1) {
  void* const memory =
      ::mmap(nullptr, count * sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  std::uninitialized_value_construct_n(static_cast<T*>(memory), count);
  return *static_cast<T*>(memory);
}

/// Does this in a new process, which ends with this one at the latest.
template <class Work>
pid_t start(const Work& work) {
  std::fflush(stdout);  // else both print what is left
  const pid_t process = ::fork();
  if (process != 0) return process;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  work();
  std::fflush(stdout);
  ::_exit(0);
}
