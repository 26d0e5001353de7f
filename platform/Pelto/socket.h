#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include "Kiv/String.h"

// Local sockets by their path. A path that is no valid one raises a system error.
namespace Pelto {

/// A socket that listens at a path, as long as this exists. It replaces what a process left behind
/// that has ended; another one that listens there is a system error. Of several processes that try
/// it at once, one succeeds.
class Listening {
 public:
  explicit Listening(const Kiv::String& path);
  Listening(const Listening&) = delete;
  ~Listening();

  const Kiv::String& path() const noexcept { return path_; }
  int socket() const noexcept { return socket_; }
  /// The next connection, or -1.
  int accept() const noexcept;
  /// Lets the path stay when this ends: another process has the socket too.
  void leavePath() noexcept { file_ = 0; }

 private:
  const Kiv::String path_;
  int socket_;
  ino_t file_ = 0;
};

/// A connected socket, or -1 with an error number.
int connectTo(const Kiv::String& path, int type = SOCK_STREAM);
/// One that doesn't listen yet, or -1 with an error number, also if there is a file at the path.
/// The new file has this mode, less what the process's umask takes away.
int bindTo(const Kiv::String& path, int type, mode_t mode);

}  // namespace Pelto
