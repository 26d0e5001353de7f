/*
 * Sets up and checks the header of the file that holds the links of the buckets. format() leaves
 * an empty list of two buckets, and validate() judges by the header and the file's length whether
 * a file can be used. Both work on memory that is already mapped; detach() gives it up.
 */
#include "Klast/files/BucketTable.h"

#include <unistd.h>

#include <bit>
#include <ios>

#include "Pelto/DebugHandler.h"

namespace Klast {

using Pelto::Platform::DebugHandler;
using Pelto::Util::text;

constexpr std::array<char, 8> magicOfBuckets{'K', 'L', 'A', 'S', 'T', 'B', 'K', 'T'};
constexpr std::uint32_t versionOfBuckets = 2;

// The file must already have size(2) bytes, since two links are written right behind the header.
void BucketTable::Header::format(std::uint32_t fenixId) {
  magic = magicOfBuckets;
  version = versionOfBuckets;
  fenix = fenixId;
  numBuckets = {{0, Buckets::least}};
  pid = static_cast<std::uint32_t>(::getpid());
  auto* const links = reinterpret_cast<SlotLink*>(this + 1);
  links[0] = links[1] = {{0, Ref::end}};
  // The empty list runs from bucket 0 to bucket 1 and ends there: the first link becomes
  // 0x80000001, the second Ref::end.
  links[0].setRefAtomic(Ref::toBucket(1), Ref::versionIncrement);
  links[1].setRefAtomic(Ref::end, Ref::versionIncrement);
}

bool BucketTable::Header::validate(DebugHandler& handler, std::uint32_t fileSize,
                                   std::uint32_t wanted, std::string& reason) const {
  // Reckoned in 64 bits: the length for 0x80000000 buckets would wrap in 32 bits, and a short file
  // would seem long enough.
  const std::uint64_t needed = size(numBuckets.value);
  if (fileSize < sizeof(Header))
    reason = text("BucketTable::validate() bad header file size: ", fileSize,
                  " wanted:", sizeof(Header));
  else if (magic != magicOfBuckets)
    reason =
        text("BucketTable::validate() bad magic: ", std::hex, std::bit_cast<std::uint64_t>(magic));
  else if (version != versionOfBuckets)
    reason = text("BucketTable::validate() bad version: ", version);
  else if (wanted && fenix != wanted)
    reason = text("BucketTable::validate() bad fenix:", std::hex, fenix, " wanted:", wanted);
  else if (numBuckets.value > Buckets::most)
    reason = text("BucketTable::validate() bad numBuckets:", numBuckets);
  else if (fileSize < needed)
    reason = text("BucketTable::validate() bad shmem size:", fileSize, " wanted:", needed,
                  " for numBuckets:", numBuckets);
  else
    return true;
  Pelto::Platform::log(handler, 0, "Klast/BucketTable", "validate", reason);
  return false;
}

void BucketTable::Header::trace(DebugHandler& handler) const {
  Pelto::Platform::log(handler, 3, "Klast/BucketTable", "trace",
                       "BucketTable::Header()  magic:", std::hex,
                       std::bit_cast<std::uint64_t>(magic), std::dec, " version:", version,
                       " fenix:", std::hex, fenix, std::dec, " numBuckets:", numBuckets);
}

void BucketTable::detach() {
  Pelto::Platform::log(handler_, 5, "Klast/BucketTable", "detach", "BucketTable::detach()");
  region_.detach();
  // It pointed into the region, so links() mustn't be used until it is set again.
  header_ = nullptr;
}

}  // namespace Klast
