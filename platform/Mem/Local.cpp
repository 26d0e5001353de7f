/*
 * Backs a resizable region with anonymous pages or, if usesHeap_ is set, with a heap block.
 * Attaching is a resize from nothing; later resizes remap the pages or copy into a new block.
 * base_ and size_ change only once that has worked, so a failure leaves the old region usable,
 * while success may move it.
 */
#include "Mem/Local.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>

#include "Kiv/Exception.h"
#include "Mem/page.h"

namespace Mem {

char* Local::fail(const char* operation) {
  reason_ = std::string(operation) + ' ' + getFilename() + ": " + std::strerror(errno);
  return nullptr;
}

// Bytes behind a checked heap block that nobody may change.
constexpr std::size_t guardSize = 64;
constexpr char guardByte = 0x5a;

char* Local::attach(std::uint32_t size) { return resize(size); }

char* Local::resize(std::uint32_t size) {
  if (isTooLarge(size)) {
    errno = ENOMEM;
    return fail("can't map");
  }
  if (usesHeap_) return remapHeap(size);
  const std::uint32_t whole = roundUpToWholePage(size);
  if (base_) return remap(whole);
  void* memory = ::mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return fail("can't map");
  size_ = whole;
  return base_ = static_cast<char*>(memory);
}

// A new block each time: an address that was kept by mistake is found out.
char* Local::remapHeap(std::uint32_t wanted) {
  checkHeap();
  // Rounds up to 64 bytes: 100 gives 163 / 64 * 64 = 128. The guard starts behind these 128, so
  // writing into the last 28 goes unnoticed.
  const std::uint32_t size = (wanted + 63) / 64 * 64;
  char* const memory =
      static_cast<char*>(std::calloc(1, std::size_t{size} + (checksHeap_ ? guardSize : 0)));
  if (!memory) return fail("can't allocate");
  if (checksHeap_) std::memset(memory + size, guardByte, guardSize);
  // What lies beyond the old contents is zero from calloc; a smaller block keeps only the
  // beginning.
  if (base_) std::memcpy(memory, base_, std::min(size, size_));
  std::free(base_);
  size_ = size;
  return base_ = memory;
}

void Local::checkHeap() const noexcept {
  if (!base_ || !checksHeap_ || !usesHeap_) return;
  const char* const guard = base_ + size_;
  if (std::count(guard, guard + guardSize, guardByte) != guardSize)
    Kiv::assertionFailed("Mem/Local", __LINE__, "nothing has written behind heap memory");
}

// One that can't get shorter stays as it is, which does no harm.
char* Local::remap(std::uint32_t size) {
  void* to = nullptr;
  if (alwaysMoves_) {
    // Reserves the new place while the old one is still mapped, so the two can't overlap;
    // MREMAP_FIXED then replaces the reservation.
    to = ::mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (to == MAP_FAILED) return size < size_ ? base_ : fail("can't reserve");
  }
  char* const old = base_;
  void* memory = ::mremap(old, size_, size, MREMAP_MAYMOVE | (to ? MREMAP_FIXED : 0), to);
  if (memory == MAP_FAILED) return size < size_ ? base_ : fail("can't remap");
  // Keeps the old addresses occupied but inaccessible: a stale pointer faults instead of reaching
  // a later mapping.
  if (to)
    ::mmap(old, size_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
  size_ = size;
  return base_ = static_cast<char*>(memory);
}

void Local::detach() noexcept {
  checkHeap();
  if (usesHeap_)
    std::free(base_);
  else if (base_)
    ::munmap(base_, size_);
  base_ = nullptr;
  size_ = 0;
}

}  // namespace Mem
