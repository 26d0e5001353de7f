#pragma once

#include "byHand.h"

namespace Test {

/// Sends these bytes to a process that has mounted a tree. They are taken for a sequence of entity,
/// attribute, size and payload, each but the last in a byte, so that most get past the framing.
inline void receiveAnything(const std::uint8_t* bytes, std::size_t size) {
  static constexpr AttributeId attributes[] = {1,   2,   3,   135, 136, 144, 145, 146, 147,
                                               258, 259, 260, 261, 262, 263, 264, 265, 266,
                                               267, 268, 269, 270, 271, 272, 386, 387};
  Mounting mounting(createHost, 1, writable);
  write(mounting.out, top, card,
        [](auto& to) { to << Corvel::IntfId("Et") << "x" << EntityId{4}; });
  while (size >= 3) {
    const AttributeId attribute = attributes[bytes[1] / 2 % std::size(attributes)];
    const std::size_t payload = std::min<std::size_t>(bytes[2], size - 3);
    write(mounting.out, bytes[0] % 12, bytes[1] % 2 ? -attribute : attribute,
          [&](auto& to) { to->write(bytes + 3, payload); });
    bytes += 3 + payload;
    size -= 3 + payload;
  }
  mounting.sockets.send(unsent(mounting.out));
  settle(mounting.loop);
  Kiv::dump(*mounting.root.entity);
}

}  // namespace Test
