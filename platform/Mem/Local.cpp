#include "Mem/Local.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>

#include "Mem/page.h"

namespace Mem {

char* Local::fail(const char* operation) {
  reason_ = std::string(operation) + ' ' + getFilename() + ": " + std::strerror(errno);
  return nullptr;
}

char* Local::attach(std::uint32_t size) { return resize(size); }

char* Local::resize(std::uint32_t size) {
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
  const std::uint32_t size = clamped((std::uint64_t{wanted} + 63) / 64 * 64);
  char* const memory = static_cast<char*>(std::calloc(size, 1));
  if (!memory) return fail("can't allocate");
  if (base_) std::memcpy(memory, base_, std::min(size, size_));
  std::free(base_);
  size_ = size;
  return base_ = memory;
}

// One that can't get shorter stays as it is, which does no harm.
char* Local::remap(std::uint32_t size) {
  void* to = nullptr;
  if (alwaysMoves_) {
    to = ::mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (to == MAP_FAILED) return size < size_ ? base_ : fail("can't reserve");
  }
  char* const old = base_;
  void* memory = ::mremap(old, size_, size, MREMAP_MAYMOVE | (to ? MREMAP_FIXED : 0), to);
  if (memory == MAP_FAILED) return size < size_ ? base_ : fail("can't remap");
  if (to)
    ::mmap(old, size_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
  size_ = size;
  return base_ = static_cast<char*>(memory);
}

void Local::detach() noexcept {
  if (usesHeap_)
    std::free(base_);
  else if (base_)
    ::munmap(base_, size_);
  base_ = nullptr;
  size_ = 0;
}

}  // namespace Mem
