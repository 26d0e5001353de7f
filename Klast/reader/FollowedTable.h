#pragma once

#include <cstdint>
#include <string>

#include "Klast/ReaderCounters.h"
#include "Klast/Tracer.h"
#include "Klast/files/BucketTable.h"
#include "Klast/files/SlotTable.h"

namespace Klast {

/// A reader's view of a file whose writer may make it longer or shorter at any time: Table says
/// which. Its header counts the items that lie behind it. The reader sees as many as it has mapped,
/// until doResize() follows the writer.
template <class Table>
class FollowedTable : public Table {
 public:
  using Header = typename Table::Header;

  /// Gives access to the header, but to no item yet. False if there is no file.
  bool attach();
  void detach();
  /// Whether this is a sound file of this writer; `reason` then says why not.
  bool validate(std::uint32_t fenixId, std::string& reason) const;
  /// Whether the file has been removed, and so perhaps replaced.
  bool isRemoved() const { return this->region_.isRemoved(); }
  /// Another number each time that a table of this process attaches.
  std::uint32_t attachment() const noexcept { return attachment_; }

  /// Answers whether the number of items had changed. Throws Pelto::CorruptionDetectedException if
  /// the file can't have as many as it says, and Pelto::MemoryResourceException if they can't be
  /// mapped; all then stays as it was.
  bool doResize() { return hasChanged() && resize(); }
  std::uint32_t count() const noexcept { return count_.value; }
  /// What the header says now.
  Mem::VerU32 liveCount() const noexcept { return (this->header_->*Table::countWord).loadAtomic(); }

 protected:
  template <class... Rest>
  FollowedTable(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                Reader::Counters& counters, Rest... rest)
      : Table(handler, path, false, rest...), log_(tracer(handler)), counters_(counters) {}

  bool hasChanged() const noexcept {
    return this->header_ && liveCount().version != count_.version;
  }

  [[noreturn]] void throwOutOfRange(std::uint32_t index) const;

  const Tracer log_;
  Reader::Counters& counters_;
  Mem::VerU32 count_;  // what is mapped, and the header's version of then
  std::uint32_t attachment_ = 0;

 private:
  static Tracer tracer(Pelto::Platform::DebugHandler& handler);
  Header copyHeader() const noexcept;
  bool resize();
  Mem::VerU32 countThatFits() const;
};

extern template class FollowedTable<BucketTable>;
extern template class FollowedTable<SlotTable>;

}  // namespace Klast
