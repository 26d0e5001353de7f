#pragma once

#include <cstdint>

#include "Klast/Tracer.h"
#include "Klast/WriterCounters.h"
#include "Klast/files/BucketTable.h"

namespace Klast {

/// The writer's view of the buckets. Each call that may resize the file may also move it.
class BucketWriterTable : public BucketTable {
 public:
  BucketWriterTable(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem,
                    Writer::Counters& counters)
      : BucketTable(handler, path, localMem),
        log_(handler, "Klast/BucketWriter", "BucketWriter::"),
        counters_(counters) {}

  // As those of SlotWriterTable.
  bool attach(std::uint32_t fenixId);
  void create(std::uint32_t fenixId);
  /// Makes room for so many buckets. Readers don't hear of it yet.
  void resize(std::uint32_t buckets);
  /// Readers use so many from now on.
  void publish(std::uint32_t buckets) noexcept { header_->numBuckets.storeAtomic(buckets, 1); }

  std::uint32_t numBuckets() const noexcept { return numBuckets_; }
  SlotLink& operator[](std::uint32_t bucket) const {
    if (bucket >= numBuckets_) [[unlikely]]
      throwOutOfRange(bucket);
    return links()[bucket];
  }
  const Header* header() const noexcept { return header_; }
  const Mem::SharedMemWrapper& region() const noexcept { return region_; }
  void removeFile() const;

 private:
  std::uint32_t bucketsIn(std::uint32_t fileSize, std::uint32_t fenixId);
  void map(std::uint32_t buckets);
  [[noreturn]] void throwOutOfRange(std::uint32_t bucket) const;

  const Tracer log_;
  Writer::Counters& counters_;
  std::uint32_t numBuckets_ = 0;
};

}  // namespace Klast
