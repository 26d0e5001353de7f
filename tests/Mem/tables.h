// What the tests of shared tables need: a folder of their own for the files, and the event loop.
#pragma once

#include <poll.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

#include "Mem/RootPath.h"
#include "Pelto/EventLoop.h"

namespace Test {

/// Dispatches until nothing is left to do. Timers aren't waited for.
inline void settle(Pelto::EventLoop& loop) {
  pollfd waiting{loop.descriptor(), POLLIN, 0};
  while (loop.timeout() == 0 || ::poll(&waiting, 1, 0) > 0) loop.dispatch();
}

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
