#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "Klast/writer/BucketWriterTable.h"
#include "Klast/writer/ConquerWriter.h"
#include "Klast/writer/SlotWriterTable.h"

namespace Klast {

/// Checks whether a table's files agree: each slot has a record that the list leads to, or is free,
/// and the queue names each slot's latest change. It takes nothing in the files for granted. Lives
/// for one check.
class Validator {
 public:
  /// Calls its argument with each slot that the list of records leads to, until that answers false.
  using Walk = std::function<void(const std::function<bool(std::uint32_t slot)>& mark)>;

  Validator(Pelto::Platform::DebugHandler& handler, const RootPath& path,
            const BucketWriterTable& buckets, const SlotWriterTable& slots, ConquerWriter& queue)
      : handler_(handler), path_(path), buckets_(buckets), slots_(slots), queue_(queue) {}

  /// If all is well, the queue goes on from where it ends. Otherwise the log says what isn't, and
  /// the writer is as it was.
  bool validate(std::uint32_t fenixId, const Walk& walk);

 private:
  std::string findFault(std::uint32_t fenixId, const Walk& walk);
  std::string walkOccupiedSlots(const Walk& walk);
  void markOccupied(std::uint32_t slot);
  std::string walkFreeSlots();
  std::string checkNotifications() const;
  std::uint32_t positionOf(std::uint32_t slot) const noexcept {
    return ConquerWriter::positionOf(slot, found_.positions);
  }

  template <class... Parts>
  void log(const char* function, const Parts&... parts) const;
  /// A reason, which is logged at once.
  template <class... Parts>
  std::string fault(const char* function, const Parts&... parts) const;

  Pelto::Platform::DebugHandler& handler_;
  const RootPath& path_;
  const BucketWriterTable& buckets_;
  const SlotWriterTable& slots_;
  ConquerWriter& queue_;
  ConquerWriter::Contents found_;  // in the queue
  std::vector<bool> free_;
  std::vector<bool> notified_;  // positions in the queue that a record's slot has
  std::uint32_t occupiedCount_ = 0;
  std::uint32_t freeCount_ = 0;
};

}  // namespace Klast
