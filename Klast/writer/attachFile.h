#pragma once

#include <cstdint>

#include "Klast/Tracer.h"
#include "Mem/SharedMemWrapper.h"

namespace Klast {

/// How a writer starts with each of its table's files: takes over the one of the writer before, or
/// puts a new one in its place. That isn't formatted in place, since its readers would take old
/// words for new ones: they keep it until they hear of the new writer. Answers whether there was
/// one that had to go.
///
/// `map(n)` maps the file with room for n items, `inNew` of them to begin with. `itemsIn(size)`
/// says how many a file of this size has, or 0 if it can't be taken over. `format()` fills in a new
/// one.
template <class Map, class ItemsIn, class Format>
bool attachFile(const Tracer& log, const char* function, Mem::SharedMemWrapper& file,
                std::uint32_t inNew, Map map, ItemsIn itemsIn, Format format) {
  const std::uint32_t existing = file.memSize();
  map(inNew);
  if (const std::uint32_t items = existing ? itemsIn(existing) : 0) {
    map(items);
    return false;
  }
  if (existing) {
    file.detach();
    file.removeFile();
    map(inNew);
  }
  format();
  if (existing)
    log(1, function, "re-formatted ", file.getFilename());
  else if (!file.localMem())
    log(2, function, "to new file ", file.getFilename());
  return existing != 0;
}

}  // namespace Klast
