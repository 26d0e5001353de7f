/*
 * Formats bytes as hex, and locks a folder with a bounded wait.
 */
#include "Pelto/Util.h"

#include <sys/file.h>

#include <cerrno>
#include <thread>

namespace Pelto {

std::string dumpHex(const void* data, std::uint32_t length) {
  constexpr char digits[] = "0123456789abcdef";
  const auto* bytes = static_cast<const unsigned char*>(data);
  std::string text;
  for (std::uint32_t i = 0; i < length; ++i) {
    if (i > 0 && i % 4 == 0) text += ' ';
    text += digits[bytes[i] >> 4];
    text += digits[bytes[i] & 15];
  }
  return text;
}

void lockFolder(int folder, std::chrono::milliseconds longest) {
  // With a `longest` of 1 s, this tries 100 times, 10 ms apart, then returns without the lock.
  for (int tries = 0; tries < 100 && ::flock(folder, LOCK_EX | LOCK_NB) != 0; ++tries) {
    // Waiting helps only against another holder.
    if (errno != EWOULDBLOCK) return;
    std::this_thread::sleep_for(longest / 100);
  }
}

}  // namespace Pelto
