/*
 * Carries fixed 32-byte messages between a table's writer and its shadows. SOCK_SEQPACKET keeps
 * their bounds, so one send matches one receive, and neither waits. Both ends build the same
 * address from the table's path.
 */
#include "Mem/kick.h"

#include <sys/socket.h>

#include <cerrno>
#include <string>

#include "Pelto/socket.h"

namespace Mem {

bool KickMessage::sendTo(const Descriptor& socket) const noexcept {
  // A full buffer or a closed peer gives false, without a wait or a SIGPIPE.
  return ::send(socket.get(), this, sizeof *this, MSG_NOSIGNAL | MSG_DONTWAIT) == sizeof *this;
}

std::optional<KickMessage> KickMessage::receiveFrom(const Descriptor& socket,
                                                    bool& isOver) noexcept {
  KickMessage message{};
  // MSG_TRUNC returns the real length: 40 bytes sent give 40, not 32, and count as the end, as
  // does 0 from a closed peer.
  const ssize_t size = ::recv(socket.get(), &message, sizeof message, MSG_DONTWAIT | MSG_TRUNC);
  // isOver stays untouched here, so the caller must have set it before.
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return std::nullopt;
  isOver = size != sizeof message || message.kind > kick;
  message.process[sizeof message.process - 1] = '\0';
  return isOver ? std::nullopt : std::optional(message);
}

static std::string fileOf(const RootPath& path) {
  return std::string(path.socknamePrefix()) + ".kick";
}

/// A path can be longer than the address of a socket: so this one leads through the open directory.
template <class Use>
static Descriptor newSocket(const RootPath& path, const Use& use) {
  const Descriptor folder = path.open();
  if (!folder) return Descriptor();
  // `folder` must stay open until use() returns, because the address leads through its descriptor.
  return Descriptor(
      use(Kiv::String("/proc/self/fd/" + std::to_string(folder.get()) + '/' + fileOf(path))));
}

void removeKickSocket(const RootPath& path) { path.removeFile(fileOf(path)); }

Descriptor kickSocketAt(const RootPath& path) {
  removeKickSocket(path);
  return newSocket(path, [](const Kiv::String& address) {
    return Pelto::bindTo(address, SOCK_SEQPACKET, 0600);
  });
}

Descriptor connectToKickSocket(const RootPath& path) {
  return newSocket(
      path, [](const Kiv::String& address) { return Pelto::connectTo(address, SOCK_SEQPACKET); });
}

}  // namespace Mem
