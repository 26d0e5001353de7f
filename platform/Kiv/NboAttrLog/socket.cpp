#include "Kiv/NboAttrLog/socket.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <system_error>

namespace Kiv::NboAttrLog {

namespace {

[[noreturn]] void fail(const char* operation, const String& path) {
  throw std::system_error(errno, std::system_category(),
                          std::string(operation) + " " + path.characters());
}

/// A new socket and the address of the path, which `use(socket, address, size)` works on. It is -1
/// with an error number unless that is 0, also if there is no socket to be had now.
template <class Use>
int newSocket(const String& path, const Use& use) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (path.empty() || path.length() >= sizeof address.sun_path) {
    errno = ENAMETOOLONG;
    fail("socket", path);
  }
  std::memcpy(address.sun_path, path.characters(), path.length());
  const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (socket < 0) return -1;
  if (use(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return socket;
  const int error = errno;
  ::close(socket);
  errno = error;
  return -1;
}

/// Whether a socket's path is that of a process which has ended. Any other error than that the
/// connection is refused may pass, and other files refuse one too. Leaves errno alone.
bool isLeftBehind(const String& path) {
  const int error = errno;
  const int listening = connectTo(path);
  if (listening >= 0) ::close(listening);
  struct stat file;
  const bool isIt = listening < 0 && errno == ECONNREFUSED &&
                    ::lstat(path.characters(), &file) == 0 && S_ISSOCK(file.st_mode);
  errno = error;
  return isIt;
}

}  // namespace

int listenAt(const String& path) {
  const auto bindAndListen = [](int socket, const sockaddr* address, socklen_t size) {
    const int result = ::bind(socket, address, size);
    return result == 0 ? ::listen(socket, SOMAXCONN) : result;
  };
  int socket = newSocket(path, bindAndListen);
  if (socket < 0 && errno == EADDRINUSE && isLeftBehind(path)) {
    ::unlink(path.characters());
    socket = newSocket(path, bindAndListen);
  }
  if (socket < 0) fail("listen at", path);
  return socket;
}

int acceptFrom(int listening) noexcept {
  return ::accept4(listening, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
}

int connectTo(const String& path) { return newSocket(path, ::connect); }

}  // namespace Kiv::NboAttrLog
