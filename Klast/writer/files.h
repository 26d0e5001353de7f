#pragma once

#include <cstdint>

#include "Klast/Tracer.h"
#include "Mem/SharedMemWrapper.h"

namespace Klast {

// How a writer starts with each of its table's files.

/// Goes on with the one of the writer before. False if there is none, or it can't be taken over.
/// `map(n)` maps it with room for n items, `least` of them to begin with. `itemsIn(size)` says how
/// many a file of this size has, or 0.
template <class Map, class ItemsIn>
bool takeOverFile(const Mem::SharedMemWrapper& file, std::uint32_t least, Map map,
                  ItemsIn itemsIn) {
  const std::uint32_t existing = file.memSize();
  if (existing == 0) return false;
  map(least);
  const std::uint32_t items = itemsIn(existing);
  if (items) map(items);
  return items != 0;
}

/// Puts a new one in the place of the one that there may be. That isn't formatted in place: its
/// readers would take old words for new ones. `make()` maps it and fills it in.
template <class Make>
void makeFile(const Tracer& log, const char* function, Mem::SharedMemWrapper& file, Make make) {
  file.detach();
  const bool isReplaced = file.memSize() > 0;
  file.removeFile();
  make();
  if (isReplaced)
    log(1, function, "re-formatted ", file.getFilename());
  else if (!file.localMem())
    log(2, function, "to new file ", file.getFilename());
}

}  // namespace Klast
