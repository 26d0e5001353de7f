#pragma once

#include "Pelto/EventLoop.h"

namespace Mem {

/// On which the shared tables of this thread hear of each other. Throws
/// Pelto::InvalidInitializeException if it has none.
Pelto::EventLoop& loopOfThread();

}  // namespace Mem
