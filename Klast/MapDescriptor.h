#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>

#include "Klast/KlastType.h"

namespace Klast {

class ControlBase;

/// The options of a table, for ControlBase::init().
struct MapDescriptor {
  KlastType mode = KlastType::writer;
  /// All in process memory, without files. Such a table is a writer, whatever its mode.
  bool localMem = true;

  // Of a writer.
  std::uint32_t maxSize = 0;   // slots; without fixedCapacity a bound for doubling, no limit
  bool fixedCapacity = false;  // exactly maxSize slots
  bool shrinkSlots = true;
  bool pruneConquer = true;  // drop notifications that all readers have seen

  /// The owner hears nothing until the table is complete, then once of the whole collection, and
  /// from then on of each change.
  bool asynchronous = false;
  /// Decides in place of the table when it is complete: hears of each change of its readiness, and
  /// calls advertiseCollectionReady(). Only with `asynchronous`.
  std::function<void(ControlBase*, bool isReady)> onReadyFn = {};
  /// A shadow that empties its copy reports each key as removed.
  bool notifyFlush = true;

  // Of the slots in process memory.
  bool useHeap = false;
  bool heapCheckEnabled = false;

  /// Whether a table with the one is already what the other asks for: options that don't matter for
  /// its kind are not compared.
  bool operator==(const MapDescriptor& other) const noexcept;
};

std::ostream& operator<<(std::ostream& out, const MapDescriptor& descriptor);

}  // namespace Klast
