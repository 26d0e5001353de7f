/*
 * Turns a missing event loop into an exception, so callers can rely on a reference.
 */
#include "Mem/loop.h"

#include "Pelto/Exception.h"

namespace Mem {

Pelto::EventLoop& loopOfThread() {
  if (Pelto::EventLoop* const loop = Pelto::EventLoop::ofThread()) return *loop;
  throw Pelto::InvalidInitializeException("a shared table needs an event loop");
}

}  // namespace Mem
