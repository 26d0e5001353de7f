/*
 * Runs a body in a thread or a forked process and turns a process's failure into an exception in
 * the parent. While the process runs, check() polls it; join() then reaps it and looks at its
 * status. The destructor waits for a thread, but kills a process that wasn't joined.
 */
#include "worker.hpp"

#include <sys/wait.h>

#include <stdexcept>
#include <system_error>

Worker::Worker(Kind kind, std::function<void()> body) {
  if (kind == Kind::thread) {
    thread_ = std::thread(std::move(body));
    return;
  }
  pid_ = start([&] {
    try {
      body();
    } catch (const std::exception& error) {
      std::fprintf(stderr, "worker: %s\n", error.what());
      // Skips the exit handlers and static destructors inherited from the parent. The status makes
      // join() throw.
      _exit(1);
    }
  });
  if (pid_ < 0) throw std::system_error(errno, std::system_category(), "fork");
}

Worker::~Worker() {
  if (thread_.joinable()) thread_.join();
  if (pid_ > 0) {
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }
}

void Worker::check() const {
  siginfo_t state{};
  // WNOWAIT leaves the process for join() to reap. While it still runs, waitid() returns 0 as
  // well, and only si_pid, still 0, tells the difference.
  if (pid_ > 0 && waitid(P_PID, pid_, &state, WEXITED | WNOHANG | WNOWAIT) == 0 &&
      state.si_pid == pid_)
    throw std::runtime_error("a worker process ended early");
}

void Worker::join() {
  if (thread_.joinable()) thread_.join();
  int status = 0;
  // Clearing pid_ keeps the destructor from killing a process that has since been given the same
  // number.
  if (pid_ > 0) waitpid(std::exchange(pid_, 0), &status, 0);
  if (status != 0) throw std::runtime_error("a worker process failed");
}
