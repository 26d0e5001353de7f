#pragma once

#include <stdlib.h>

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

}  // namespace Test
