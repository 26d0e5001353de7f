/*
 * Hands out counters by name from one map that all Writer objects share.
 */
#include "Ombra/Writer.h"

#include <map>
#include <mutex>

namespace Ombra {

std::uint64_t* Writer::counter(const std::string& name) {
  static std::mutex mutex;
  static auto& counters = *new std::map<std::string, std::uint64_t>;  // objects may end after it
  const std::lock_guard lock(mutex);
  // A new name starts at 0. Later insertions don't move it.
  return &counters[name];
}

Writer& writer() {
  static Writer instance;
  return instance;
}

}  // namespace Ombra
