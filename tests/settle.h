#pragma once

#include <poll.h>

#include "Pelto/EventLoop.h"

namespace Test {

/// Whether the next dispatch does anything. Timers aren't waited for.
inline bool hasWork(Pelto::EventLoop& loop) {
  pollfd waiting{loop.descriptor(), POLLIN, 0};
  return loop.timeout() == 0 || ::poll(&waiting, 1, 0) > 0;
}

/// Dispatches until nothing is left to do.
inline void settle(Pelto::EventLoop& loop) {
  while (hasWork(loop)) loop.dispatch();
}

}  // namespace Test
