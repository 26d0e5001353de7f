#pragma once

#include "byHand.h"

namespace Test {

/// Takes these bytes for a sequence of entity, attribute, size and payload, each but the last in a
/// byte, so that most get past the framing.
inline std::string anyRecords(const Ptr<Out>& out, const std::uint8_t* bytes, std::size_t size) {
  static constexpr AttributeId attributes[] = {1,   2,   3,   135, 136, 144, 145, 258,
                                               259, 260, 261, 262, 263, 264, 265, 266,
                                               267, 268, 269, 270, 271, 272, 386, 387};
  while (size >= 3) {
    const AttributeId attribute = attributes[bytes[1] / 2 % std::size(attributes)];
    const std::size_t payload = std::min<std::size_t>(bytes[2], size - 3);
    write(out, bytes[0] % 12, bytes[1] % 2 ? -attribute : attribute,
          [&](auto& to) { to->write(bytes + 3, payload); });
    bytes += 3 + payload;
    size -= 3 + payload;
  }
  return unsent(out);
}

/// Sends them to a process that has mounted a tree, and to one that offers it.
inline void receiveAnything(const std::uint8_t* bytes, std::size_t size) {
  Mounting mounting(createHost, 3, writable);
  mounting.record(card, [](auto& to) { to << Corvel::IntfId("Et") << "x" << EntityId{4}; });
  mounting.sockets.send(anyRecords(mounting.out, bytes, size));
  settle(mounting.loop);
  Kiv::dump(*mounting.root.entity);

  const Ptr<Host> host = hostFactory("a");
  host->cardIs(Corvel::IntfId("Et"), "x");
  OfferedRoots offered(mounting.loop);
  offered.rootIs("a", host, writable);
  SocketPair sockets;
  offered.connectionIs(sockets.ends[1]);
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  write(out, 0, 1, [](auto& to) { to << 3u; });
  write(out, 0, 2, [](auto& to) { to << 0u << "a" << true; });
  sockets.send(anyRecords(out, bytes, size));
  settle(mounting.loop);
  Kiv::dump(*host);
}

}  // namespace Test
