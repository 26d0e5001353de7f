/*
 * Maps, checks and resizes the writer's shared memory file of buckets, and keeps the header
 * pointer and the bucket count in step with the mapping. Taking over a file and making a new one
 * both go through map(), while bucketsIn() decides whether an existing file will do. A later
 * change of size takes two steps: resize() alters the file and the writer's own count, and
 * publish() then stores the count for the readers. References to buckets from before a resize must
 * not be used after it.
 */
#include "Klast/writer/BucketWriterTable.h"

#include "Klast/writer/files.h"
#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Klast {

using Pelto::Util::text;

bool BucketWriterTable::attach(std::uint32_t fenixId) {
  detach();
  const bool isKept = takeOverFile(
      region_, Buckets::least, [this](std::uint32_t buckets) { map(buckets); },
      [&](std::uint32_t fileSize) { return bucketsIn(fileSize, fenixId); });
  if (isKept) header_->trace(handler_);
  return isKept;
}

void BucketWriterTable::create(std::uint32_t fenixId) {
  makeFile(log_, "attach", region_, [&] {
    map(Buckets::least);
    header_->format(fenixId);
  });
  header_->trace(handler_);
}

/// How many buckets the file has, or 0 if it can't be taken over.
std::uint32_t BucketWriterTable::bucketsIn(std::uint32_t fileSize, std::uint32_t fenixId) {
  std::string reason;
  if (header_->fenix != fenixId || !header_->validate(handler_, fileSize, fenixId, reason))
    return 0;
  // Copied out of the shared header once, so that the value checked is also the value returned.
  const Mem::VerU32 buckets = header_->numBuckets;
  if (!Buckets::isPossible(buckets.value)) {
    log_(0, "attach", "found invalid numBuckets:", buckets);
    return 0;
  }
  log_(2, "attach", "to existing ", region_.getFilename(), "numBuckets: ", buckets);
  return buckets.value;
}

void BucketWriterTable::map(std::uint32_t buckets) {
  const std::uint32_t bytes = Mem::clamped(size(buckets));
  // A region that is mapped already is resized instead of attached, and the kind of exception
  // tells which of the two has failed. The members change only after success.
  const bool isMapped = region_.base();
  char* const base = isMapped ? region_.resize(bytes) : region_.attach(bytes, Mem::Mode::writer);
  if (!base && isMapped)
    throw Pelto::MemoryResourceException(text("BucketWriter::attach() failed shmem ",
                                              region_.getFilename(), " to resize to ", bytes,
                                              " bytes. Reason:", region_.reason()));
  if (!base)
    throw Pelto::InvalidInitializeException(text("BucketWriter::attach() cannot attach to shmem ",
                                                 region_.getFilename(), " of size:", bytes,
                                                 " bytes. Reason: ", region_.reason()));
  header_ = reinterpret_cast<Header*>(base);
  numBuckets_ = buckets;
}

void BucketWriterTable::resize(std::uint32_t buckets) {
  const std::uint32_t bytes = Mem::clamped(size(buckets));
  const void* const before = region_.base();
  char* const base = region_.resize(bytes);
  if (!base)
    throw Pelto::MemoryResourceException(
        text("BucketWriter::resize() failed shmem ", region_.getFilename(), " from ", numBuckets_,
             " to ", buckets, " buckets, needed ", bytes, " bytes. Reason: ", region_.reason()));
  if (base != before) {
    log_(5, "resize", "base address changed from ", before, " to ", static_cast<void*>(base));
    ++counters_.bucketRemaps;
  }
  ++counters_.bucketResizes;
  // The file may have moved, and the old pointer would then lead into the former mapping. The
  // count in the shared header stays as it was until publish().
  header_ = reinterpret_cast<Header*>(base);
  numBuckets_ = buckets;
}

void BucketWriterTable::removeFile() const {
  log_(3, "cleanup", "removing file: ", region_.getFilename());
  region_.removeFile();
}

void BucketWriterTable::throwOutOfRange(std::uint32_t bucket) const {
  throw Pelto::CorruptionDetectedException(
      text("BucketWriter::operator[] out-of-range, index:", bucket, " max:", numBuckets_ - 1));
}

}  // namespace Klast
