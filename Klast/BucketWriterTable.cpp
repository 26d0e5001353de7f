/*
 * Attaches, formats and resizes the shared memory in which a header precedes the buckets.
 * Attaching maps the least size first, because the stored bucket count can only be read through a
 * mapped header; then it either maps that count or starts a new file. Every mapping may move the
 * memory, so header_ and numBuckets_ are set again after each one.
 */
#include "Klast/BucketWriterTable.h"

#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Klast {

using Pelto::Util::text;

template <class... Parts>
static void trace(Pelto::Platform::DebugHandler& handler, unsigned level, const char* function,
                  const Parts&... parts) {
  Pelto::Platform::log(handler, level, "Klast/BucketWriter", function, "BucketWriter::", function,
                       "() ", parts...);
}

// True only if an existing region was replaced by a newly formatted one; a region taken over and a
// new file both give false.
bool BucketWriterTable::attach(std::uint32_t fenixId) {
  detach();
  // Read before map() gives the region a size; zero means that there was none.
  const std::uint32_t existing = region_.memSize();
  map(Buckets::least);
  if (canTakeOver(existing, fenixId)) {
    map(header_->numBuckets.value);
    trace(handler_, 2, "attach", "to existing ", region_.getFilename(),
          "numBuckets: ", header_->numBuckets);
    header_->trace(handler_);
    return false;
  }
  if (existing) {
    // From here until map() has returned, header_ still refers to the memory given up.
    region_.detach();
    region_.removeFile();
    map(Buckets::least);
  }
  header_->format(fenixId);
  trace(handler_, existing ? 1 : 2, "attach", existing ? "re-formatted " : "to new file ",
        region_.getFilename());
  header_->trace(handler_);
  return existing != 0;
}

// The tests run from cheap to thorough, and the bucket count comes last because attach() sizes the
// next mapping by it.
bool BucketWriterTable::canTakeOver(std::uint32_t existing, std::uint32_t fenixId) {
  std::string reason;
  if (!existing || header_->fenix != fenixId ||
      !header_->validate(handler_, existing, fenixId, reason))
    return false;
  if (Buckets::isPossible(header_->numBuckets.value)) return true;
  trace(handler_, 0, "attach", "found invalid numBuckets:", header_->numBuckets);
  return false;
}

void BucketWriterTable::map(std::uint32_t buckets) {
  const std::uint32_t bytes = Mem::clamped(size(buckets));
  char* const base =
      region_.base() ? region_.resize(bytes) : region_.attach(bytes, Mem::Mode::writer);
  if (!base)
    throw Pelto::InvalidInitializeException(text("BucketWriter::attach() cannot attach to shmem ",
                                                 region_.getFilename(), " of size:", bytes,
                                                 " bytes. Reason: ", region_.reason()));
  header_ = reinterpret_cast<Header*>(base);
  numBuckets_ = buckets;
}

// Pointers into the buckets may not outlive this call. If it throws, header_ and numBuckets_ keep
// their values.
void BucketWriterTable::resize(std::uint32_t buckets) {
  const std::uint32_t bytes = Mem::clamped(size(buckets));
  const char* const before = region_.base();
  char* const base = region_.resize(bytes);
  if (!base)
    throw Pelto::MemoryResourceException(
        text("BucketWriter::resize() failed shmem ", region_.getFilename(), " from ", numBuckets_,
             " to ", buckets, " buckets, needed ", bytes, " bytes. Reason: ", region_.reason()));
  // Counts only the resizes that moved the memory, the next line all that succeeded.
  if (base != before) ++counters_.bucketRemaps;
  ++counters_.bucketResizes;
  header_ = reinterpret_cast<Header*>(base);
  numBuckets_ = buckets;
}

// With 8 buckets, index 8 is reported with max:7.
void BucketWriterTable::throwOutOfRange(std::uint32_t bucket) const {
  throw Pelto::CorruptionDetectedException(
      text("BucketWriter::operator[] out-of-range, index:", bucket, " max:", numBuckets_ - 1));
}

}  // namespace Klast
