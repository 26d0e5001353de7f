/*
 * Maps the file of buckets or slots for one reader and keeps up with its size. attach() maps it
 * without items; these become reachable once doResize() has found another version in the header
 * and resize() has mapped as many as it tells. The writer doesn't wait, so a number is read, used
 * and then checked by its version. KlastReader compares count_ with the header after each attempt.
 */
#include "Klast/reader/FollowedTable.h"

#include <atomic>
#include <type_traits>

#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Klast {

using Pelto::CorruptionDetectedException;
using Pelto::Util::text;

namespace {

template <class Table>
struct Kind;

template <>
struct Kind<BucketTable> {
  static constexpr char source[] = "Klast/BucketReader", name[] = "BucketReader::";
  static constexpr char items[] = " buckets";
  static std::string unmapped(const char* file) { return text(file, " of size:"); }
  static constexpr char outOfRange[] = "operator[] out-of-range, index:";
  // The largest index allowed, so 8 buckets give "max:7"; for slots the number itself is told.
  static std::string bound(std::uint32_t count) { return text(" max:", count - 1); }
  static constexpr auto resizes = &Reader::Counters::bucketResizes;
  static constexpr auto remaps = &Reader::Counters::bucketRemaps;

  static std::string tooShort(const char*, Mem::VerU32, std::uint64_t wanted, std::uint32_t size) {
    return text("bad shmem size:", size, " wanted:", wanted);
  }
  /// Fewer than two, or a number that is no power of two, would lead a search out of the table.
  static bool isPossible(std::uint32_t count) { return Buckets::isPossible(count); }
};

template <>
struct Kind<SlotTable> {
  static constexpr char source[] = "Klast/SlotReader", name[] = "SlotReader::";
  static constexpr char items[] = " slots";
  static std::string unmapped(const char*) { return "size:"; }
  static constexpr char outOfRange[] = "Slots::operator[] out-of-range index:";
  static std::string bound(std::uint32_t count) { return text(" numSlots:", count); }
  static constexpr auto resizes = &Reader::Counters::slotResizes;
  static constexpr auto remaps = &Reader::Counters::slotRemaps;

  static std::string tooShort(const char* file, Mem::VerU32 count, std::uint64_t wanted,
                              std::uint32_t size) {
    return text("requesting to map ", file, ' ', count.value, " slots. Requested file resize to ",
                wanted, " but real file size is ", size);
  }
  // No slot is found by a hash, as a bucket is, so the number needn't be a power of two.
  static bool isPossible(std::uint32_t) { return true; }
};

// KlastReader::settled() catches the default error and tries again if the files have changed; a
// MemoryResourceException goes through to its caller.
template <class Table, class Error = CorruptionDetectedException, class... Parts>
[[noreturn]] void fail(const Parts&... parts) {
  throw Error(text(Kind<Table>::name, parts...));
}

}  // namespace

template <class Table>
Tracer FollowedTable<Table>::tracer(Pelto::Platform::DebugHandler& handler) {
  return {handler, Kind<Table>::source, Kind<Table>::name};
}

/// The writer didn't change the number of items while it was copied, so its parts belong together.
template <class Table>
auto FollowedTable<Table>::copyHeader() const noexcept -> Header {
  for (;;) {
    const std::uint32_t version = liveCount().version;
    Header copy;
    Mem::Atomics::load(copy, this->header_);
    if (liveCount().version == version) return copy;
  }
}

// Shared by both kinds of table, so no two attachments get the same number until it wraps. A table
// that has never attached keeps 0.
static std::atomic<std::uint32_t> attachments = 0;

template <class Table>
bool FollowedTable<Table>::attach() {
  // Room for no items: for slots that is still the header and the image behind it.
  const auto size = static_cast<std::uint32_t>(this->size(0));
  if (this->region_.memSize() == 0) {
    log_(0, "attach", "no shared memory region");
    return false;
  }
  this->header_ = reinterpret_cast<Header*>(this->region_.attach(size, Mem::Mode::reader));
  if (!this->header_) {
    log_(0, "attach", "cannot attach to shmem ", Kind<Table>::unmapped(this->region_.getFilename()),
         size);
    return false;
  }
  copyHeader().trace(this->handler_);
  count_ = liveCount().outdated();
  attachment_ = ++attachments;
  return true;
}

template <class Table>
void FollowedTable<Table>::detach() {
  if constexpr (std::is_same_v<Table, SlotTable>)
    log_(5, "detach", "delegating to SlotTable::detach()");
  Table::detach();
  count_ = {};
}

template <class Table>
bool FollowedTable<Table>::validate(std::uint32_t fenixId, std::string& reason) const {
  // Read the other way round, a file that grew in between would seem too short for its new header.
  const Header copy = copyHeader();  // first: the file always has room for what its header says
  return this->isSound(copy, this->region_.memSize(), fenixId, reason);
}

// A short file is damage only if the version stands still. Say 1024 is read, then the writer tells
// 512 and cuts the file: the size is too small for 1024, but the version has moved, so both are
// read again.
template <class Table>
Mem::VerU32 FollowedTable<Table>::countThatFits() const {
  for (;;) {
    const Mem::VerU32 wanted = liveCount();
    const std::uint32_t size = this->region_.memSize();
    if (size >= this->size(wanted.value)) return wanted;
    if (liveCount().version == wanted.version)
      fail<Table>("doResize() ", Kind<Table>::tooShort(this->region_.getFilename(), wanted,
                                                       this->size(wanted.value), size));
  }
}

template <class Table>
bool FollowedTable<Table>::resize() {
  const Mem::VerU32 wanted = countThatFits();
  if (!Kind<Table>::isPossible(wanted.value))
    fail<Table>("doResize() found invalid numBuckets:", wanted);
  log_(2, "doResize", this->path_, " from ", count_, Kind<Table>::items, " to ", wanted.value);
  const std::uint64_t size = this->size(wanted.value);
  const void* const old = this->header_;
  // The cast loses nothing: countThatFits() has found this size to be no more than a 32-bit file
  // size. Pointers into the old mapping must not be used after this.
  char* const now = this->region_.resize(static_cast<std::uint32_t>(size));
  if (!now)
    fail<Table, Pelto::MemoryResourceException>(
        "doResize() failed to resize ", this->region_.getFilename(), " from ", count_, " to ",
        wanted.value, Kind<Table>::items, ", needed ", size,
        " bytes. Reason: ", this->region_.reason());
  if (now != old) {
    log_(5, "doResize", "changed base address mapping from ", old, " to ", static_cast<void*>(now));
    ++(counters_.*Kind<Table>::remaps);
  }
  ++(counters_.*Kind<Table>::resizes);
  this->header_ = reinterpret_cast<Header*>(now);
  copyHeader().trace(this->handler_);
  // Not the live count: if the writer has changed it again since, the versions differ and the next
  // doResize() follows.
  count_ = wanted;
  log_(5, "doResize", "successful");
  return true;
}

// The index may come from a table that has grown since; settled() then maps more and repeats the
// attempt.
template <class Table>
void FollowedTable<Table>::throwOutOfRange(std::uint32_t index) const {
  fail<Table>(Kind<Table>::outOfRange, index, Kind<Table>::bound(count()));
}

// The members are defined only here, so a further Table needs its own Kind and a line here.
template class FollowedTable<BucketTable>;
template class FollowedTable<SlotTable>;

}  // namespace Klast
