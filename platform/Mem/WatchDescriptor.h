#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Mem/RootPath.h"
#include "Pelto/EventLoop.h"

namespace Mem {

class Inotify;

/// Hears when the files "fenix" and "corruption-detected" of a shared table appear, or "fenix"
/// goes, on the event loop of its thread. The directory needn't be there yet, and may be removed
/// and made again.
class WatchDescriptor {
 public:
  /// `events` are those of inotify; 0 if either file has only perhaps changed.
  using Handler = std::function<void(const std::string& file, std::uint32_t events)>;

  /// Throws Pelto::InvalidInitializeException without an event loop.
  WatchDescriptor(const RootPath& path, Handler handler);
  WatchDescriptor(const WatchDescriptor&) = delete;
  ~WatchDescriptor();

  /// Starts the watch. False if the system refuses it, at least in part. Then it is tried again
  /// once a minute, and the handler is called each time.
  bool initialize();

 private:
  friend class Inotify;

  bool arm();
  bool concernsNext(std::size_t folder, const std::string& file) const;
  void handle(int watch, const std::string& file, std::uint32_t events);

  const std::array<std::string, 3> folders_;  // the table's is the last
  const std::shared_ptr<const Handler> handler_;
  const std::shared_ptr<Inotify> inotify_;
  std::vector<int> watches_;  // of the folders, as far as they exist
  Pelto::Timer retry_;
};

}  // namespace Mem
