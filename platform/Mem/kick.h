#pragma once

#include <cstdint>
#include <optional>

#include "Mem/RootPath.h"

// What a table's writer and its shadows say to each other over a socket in the table's directory.
// Only processes of the writer's own user can connect to it.
namespace Mem {

struct KickMessage {
  enum Kind : std::uint32_t {
    hello,     // a shadow's first one: the identity of the writer whose files it has, and its name
    sequence,  // a shadow has read up to here, and wants to be woken after that
    ack,       // the writer has taken this into account
    kick,      // there is more
  };

  Kind kind;
  std::uint32_t reserved = 0;
  std::uint64_t value = 0;
  char process[16] = {};  // of a hello

  bool sendTo(const Descriptor& socket) const noexcept;
  /// Nothing if there is none now. Another kind of message counts as the end of the connection.
  static std::optional<KickMessage> receiveFrom(const Descriptor& socket, bool& isOver) noexcept;
};
static_assert(sizeof(KickMessage) == 32);

/// Replaces what a killed writer has left. None, with an error number, on failure, here and below.
Descriptor kickSocketAt(const RootPath& path);
Descriptor connectToKickSocket(const RootPath& path);
void removeKickSocket(const RootPath& path);

}  // namespace Mem
