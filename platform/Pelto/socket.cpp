#include "Pelto/socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <system_error>

#include "Pelto/Util.h"

namespace Pelto {

using Kiv::String;

namespace {

[[noreturn]] void fail(const char* operation, const String& path) {
  throw std::system_error(errno, std::system_category(),
                          std::string(operation) + " " + path.characters());
}

/// A new socket and the address of the path, which `use(socket, address, size)` works on. It is -1
/// with an error number unless that is 0, also if there is no socket to be had now.
template <class Use>
int newSocket(const String& path, int type, const Use& use) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (path.empty() || path.length() >= sizeof address.sun_path) {
    errno = ENAMETOOLONG;
    fail("socket", path);
  }
  std::memcpy(address.sun_path, path.characters(), path.length());
  const int socket = ::socket(AF_UNIX, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (socket < 0) return -1;
  if (use(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return socket;
  const int error = errno;
  ::close(socket);
  errno = error;
  return -1;
}

/// The file at a path, or 0 if that is no socket.
ino_t socketAt(const String& path) {
  struct stat file;
  return ::lstat(path.characters(), &file) == 0 && S_ISSOCK(file.st_mode) ? file.st_ino : 0;
}

/// Whether a socket's path is that of a process which has ended. Any other error than that the
/// connection is refused may pass, and other files refuse one too. Leaves errno alone.
bool isLeftBehind(const String& path) {
  const int error = errno;
  const int listening = connectTo(path);
  if (listening >= 0) ::close(listening);
  const bool isIt = listening < 0 && errno == ECONNREFUSED && socketAt(path);
  errno = error;
  return isIt;
}

/// While it exists, no other process of this library begins or ends to listen in the path's folder.
class FolderLock {
 public:
  explicit FolderLock(const String& path) {
    const std::size_t slash = path.view().rfind('/');
    const std::string folder(slash == path.view().npos ? "." : path.view().substr(0, slash + 1));
    folder_ = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    lockFolder(folder_, std::chrono::seconds(1));
  }
  FolderLock(const FolderLock&) = delete;
  ~FolderLock() {
    if (folder_ >= 0) ::close(folder_);
  }

 private:
  int folder_;
};

}  // namespace

Listening::Listening(const String& path) : path_(path) {
  const FolderLock lock(path);
  const auto bindAndListen = [](int socket, const sockaddr* address, socklen_t size) {
    const int result = ::bind(socket, address, size);
    return result == 0 ? ::listen(socket, SOMAXCONN) : result;
  };
  socket_ = newSocket(path, SOCK_STREAM, bindAndListen);
  if (socket_ < 0 && errno == EADDRINUSE && isLeftBehind(path)) {
    ::unlink(path.characters());
    socket_ = newSocket(path, SOCK_STREAM, bindAndListen);
  }
  if (socket_ < 0) fail("listen at", path);
  file_ = socketAt(path);
}

// Removed first: behind close() the path might be a successor's.
Listening::~Listening() {
  if (file_) {
    const FolderLock lock(path_);
    if (socketAt(path_) == file_) ::unlink(path_.characters());
  }
  ::close(socket_);
}

int Listening::accept() const noexcept {
  return ::accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
}

int connectTo(const String& path, int type) { return newSocket(path, type, ::connect); }

int bindTo(const String& path, int type, mode_t mode) {
  return newSocket(path, type, [mode](int socket, const sockaddr* address, socklen_t size) {
    ::fchmod(socket, mode);  // which the file gets that bind() makes
    return ::bind(socket, address, size);
  });
}

}  // namespace Pelto
