#include "Mem/kick.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cerrno>
#include <cstdio>
#include <string>

namespace Mem {

bool KickMessage::sendTo(const Descriptor& socket) const noexcept {
  return ::send(socket.get(), this, sizeof *this, MSG_NOSIGNAL | MSG_DONTWAIT) == sizeof *this;
}

std::optional<KickMessage> KickMessage::receiveFrom(const Descriptor& socket,
                                                    bool& isOver) noexcept {
  KickMessage message{};
  const ssize_t size = ::recv(socket.get(), &message, sizeof message, MSG_DONTWAIT | MSG_TRUNC);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return std::nullopt;
  isOver = size != sizeof message || message.kind > kick;
  message.process[sizeof message.process - 1] = '\0';
  return isOver ? std::nullopt : std::optional(message);
}

/// A path can be longer than the address of a socket: so it leads through the open directory.
template <class Use>
static Descriptor newSocket(const RootPath& path, const Use& use) {
  const Descriptor folder = path.open();
  if (!folder) return Descriptor();
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s.kick", folder.get(),
                path.socknamePrefix());
  Descriptor socket(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) return Descriptor();
  const bool isGood =
      use(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  return isGood ? std::move(socket) : Descriptor();
}

void removeKickSocket(const RootPath& path) {
  path.removeFile(std::string(path.socknamePrefix()) + ".kick");
}

Descriptor kickSocketAt(const RootPath& path) {
  removeKickSocket(path);
  return newSocket(path, [](int socket, const sockaddr* address, socklen_t size) {
    ::fchmod(socket, 0600);  // which the file gets that bind() makes
    return ::bind(socket, address, size);
  });
}

Descriptor connectToKickSocket(const RootPath& path) { return newSocket(path, ::connect); }

}  // namespace Mem
