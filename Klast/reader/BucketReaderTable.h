#pragma once

#include "Klast/reader/FollowedTable.h"

namespace Klast {

/// A reader's view of the buckets.
class BucketReaderTable : public FollowedTable<BucketTable> {
 public:
  BucketReaderTable(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                    Reader::Counters& counters)
      : FollowedTable(handler, path, counters) {}

  /// These two throw Pelto::CorruptionDetectedException: if the number of buckets has changed, and
  /// if there is no such bucket.
  void checkResize() const {
    if (hasChanged()) [[unlikely]]
      throwChanged();
  }
  const SlotLink& operator[](std::uint32_t index) const {
    if (index >= count()) [[unlikely]]
      throwOutOfRange(index);
    return links()[index];
  }

 private:
  [[noreturn]] void throwChanged() const;
};

}  // namespace Klast
