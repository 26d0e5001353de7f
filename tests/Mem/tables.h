#pragma once

#include <fcntl.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <string>

#include "Mem/RootPath.h"
#include "tests/settle.h"

namespace Test {

/// While it exists, time passes for timers only when a test says so.
class TestClock {
 public:
  TestClock() {
    Pelto::EventLoop::clockIs([] { return now_; });
  }
  TestClock(const TestClock&) = delete;
  ~TestClock() { Pelto::EventLoop::clockIs(nullptr); }

  void pass(Pelto::EventLoop::Clock::duration time) const { now_ += time; }

 private:
  inline static Pelto::EventLoop::Clock::time_point now_ = Pelto::EventLoop::Clock::now();
};

/// A folder of its own for the files of shared tables.
class TablesFolder {
 public:
  TablesFolder() {
    char folder[] = "/dev/shm/tables-XXXXXX";
    base_ = ::mkdtemp(folder);
    Mem::RootPath::baseIs(base_);
  }
  TablesFolder(const TablesFolder&) = delete;
  ~TablesFolder() {
    Mem::RootPath::baseIs("/dev/shm");
    std::filesystem::remove_all(base_);
  }

  const std::string& base() const noexcept { return base_; }

 private:
  std::string base_;
};

/// While it exists, this process has no more of a resource than this.
class Limit {
 public:
  using Resource = decltype(RLIMIT_NOFILE);

  Limit(Resource resource, rlim_t most) : resource_(resource) {
    ::getrlimit(resource, &old_);
    const rlimit limit{most, old_.rlim_max};
    ::setrlimit(resource, &limit);
  }
  Limit(const Limit&) = delete;
  ~Limit() { ::setrlimit(resource_, &old_); }

 private:
  const Resource resource_;
  rlimit old_{};
};

/// The limit with which this process can open so many descriptors more.
inline rlim_t limitForDescriptors(rlim_t more) {
  const Mem::Descriptor lowest(::open("/", O_RDONLY));
  return static_cast<rlim_t>(lowest.get()) + more;
}

/// While it exists, no file can grow beyond this size: as if the file system were full.
class FileSizeLimit {
 public:
  explicit FileSizeLimit(rlim_t bytes)
      : oldHandler_(std::signal(SIGXFSZ, SIG_IGN)), limit_(RLIMIT_FSIZE, bytes) {}
  FileSizeLimit(const FileSizeLimit&) = delete;
  ~FileSizeLimit() { std::signal(SIGXFSZ, oldHandler_); }

 private:
  void (*const oldHandler_)(int);
  const Limit limit_;
};

}  // namespace Test
