#pragma once

#include <poll.h>

#include "Pelto/EventLoop.h"

namespace Test {

/// Dispatches until nothing is left to do. Timers aren't waited for.
inline void settle(Pelto::EventLoop& loop) {
  pollfd waiting{loop.descriptor(), POLLIN, 0};
  while (loop.timeout() == 0 || ::poll(&waiting, 1, 0) > 0) loop.dispatch();
}

}  // namespace Test
