#pragma once

#include "Kiv/String.h"

// Local sockets by their path. A path that is no valid one raises a system error.
namespace Kiv::NboAttrLog {

/// A socket that listens. What a process left behind that has ended is replaced; another one that
/// listens there is a system error.
int listenAt(const String& path);
/// The next connection to a listening socket, or -1.
int acceptFrom(int listening) noexcept;
/// A connected socket, or -1 with an error number.
int connectTo(const String& path);

}  // namespace Kiv::NboAttrLog
