/*
 * Compares and prints the options of a table. Equality first settles what holds for both kinds,
 * then looks only at the options that matter for process memory or for shared files.
 */
#include "Klast/MapDescriptor.h"

#include <ostream>
#include <tuple>

namespace Klast {

std::ostream& operator<<(std::ostream& out, KlastType type) {
  switch (type) {
    case KlastType::writer:
      return out << "writer";
    case KlastType::shadow:
      return out << "shadow";
    case KlastType::reader:
      return out << "reader";
    case KlastType::keyshadow:
      return out << "keyshadow";
  }
  // A number outside the enumeration gets here and leaves the stream as it was.
  return out;
}

bool MapDescriptor::operator==(const MapDescriptor& other) const noexcept {
  // Functions can't be compared, so two different callbacks count as equal; only having one
  // against having none differs.
  if (!onReadyFn != !other.onReadyFn || localMem != other.localMem) return false;
  // The mode is left out: a local reader equals a local writer if useHeap agrees.
  if (localMem) return useHeap == other.useHeap;
  const auto common = [](const MapDescriptor& d) {
    return std::tuple(d.mode, d.asynchronous, d.notifyFlush);
  };
  const auto ofWriter = [](const MapDescriptor& d) {
    return std::tuple(d.maxSize, d.fixedCapacity, d.shrinkSlots, d.pruneConquer,
                      d.heapCheckEnabled);
  };
  // Two shared readers with maxSize 0 and 1000 are equal, two such writers are not.
  return common(*this) == common(other) &&
         (mode != KlastType::writer || ofWriter(*this) == ofWriter(other));
}

std::ostream& operator<<(std::ostream& out, const MapDescriptor& d) {
  return out << "md{ mode:" << d.mode << " localMem:" << int{d.localMem} << " maxSize:" << d.maxSize
             << " fixedCapacity:" << int{d.fixedCapacity} << " shrinkSlots:" << int{d.shrinkSlots}
             << " pruneConquer:" << int{d.pruneConquer} << " asynchronous:" << int{d.asynchronous}
             << " onReadyFn:" << int{bool(d.onReadyFn)} << " notifyFlush:" << int{d.notifyFlush}
             << " useHeap:" << int{d.useHeap} << " heapCheckEnabled:" << int{d.heapCheckEnabled}
             << " }";
}

}  // namespace Klast
