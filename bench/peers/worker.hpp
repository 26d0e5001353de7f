// A process or a thread beside the main one.
#pragma once

#include <functional>
#include <thread>
#include <utility>

#include "../types/processes.h"

class Worker {
 public:
  enum class Kind { process, thread };

  Worker(Kind kind, std::function<void()> body);
  Worker(Worker&& other) noexcept
      : thread_(std::move(other.thread_)), pid_(std::exchange(other.pid_, 0)) {}
  ~Worker();  // ends a process that wasn't joined

  // Both throw when the process has failed. check() doesn't wait.
  void check() const;
  void join();

 private:
  std::thread thread_;
  pid_t pid_ = 0;
};

// Memory for this process and the workers that start from then on.
template <class T>
class Shared {
 public:
  explicit Shared(std::size_t count = 1)
      : bytes_(count * sizeof(T)), values_(&newShared<T>(count)) {}
  Shared(const Shared&) = delete;
  ~Shared() { munmap(values_, bytes_); }

  T* operator->() const { return values_; }
  T& operator*() const { return *values_; }
  T& operator[](std::size_t index) const { return values_[index]; }

 private:
  const std::size_t bytes_;
  T* const values_;
};
