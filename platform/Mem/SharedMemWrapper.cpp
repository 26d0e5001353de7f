#include "Mem/SharedMemWrapper.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "Mem/page.h"
#include "Pelto/DebugHandler.h"

// A reader holds a shared lock on each file that it maps. A writer cuts a file only while it has
// the exclusive one, which it never waits for: a file that stays too long does no harm.
namespace Mem {

/// Never waits. The lock belongs to the open file, and goes with it.
static bool lock(const Descriptor& file, short type) {
  struct flock whole {};
  whole.l_type = type;
  whole.l_whence = SEEK_SET;
  return ::fcntl(file.get(), F_OFD_SETLK, &whole) == 0;
}

// A writer has it for a moment only, unless it was stopped right then.
bool Shared::lockForReading() const {
  for (int tries = 0; !lock(file_, F_RDLCK); ++tries) {
    if (tries == 10) return false;
    ::usleep(1000);
  }
  return true;
}

char* Shared::attach(std::uint32_t size, Mode mode) {
  detach();
  mode_ = mode;
  char* const base = mode == Mode::writer ? mapForWriting(size) : mapForReading(size);
  const int error = errno;
  if (!base) detach();  // and give back the lock
  if (!base && mode == Mode::reader && isShortage(error)) throw BusyException(reason_);
  return base;
}

char* Shared::mapForWriting(std::uint32_t size) {
  path_.removeUnlessFile(name_);
  file_ = path_.openFile(name_.c_str(), O_RDWR | O_CREAT);
  if (!file_) return fail("can't open");
  return fileSizeIs(std::max(size, fileSize())) ? map(size) : fail("can't extend");
}

// The length counts only behind the lock: before, the writer may still cut the file.
char* Shared::mapForReading(std::uint32_t size) {
  file_ = path_.openFile(name_.c_str(), O_RDONLY);
  if (!file_) return fail("can't open");
  if (!lockForReading()) {
    detach();
    throw BusyException(filename_ + " is being cut by its writer");
  }
  return isThere(size) ? map(fileSize()) : fail("can't map more than there is of");
}

/// Whether the file has all pages of this many bytes.
bool Shared::isThere(std::uint32_t size) const {
  errno = EINVAL;
  return roundUpToWholePage(size) <= roundUpToWholePage(fileSize());
}

char* Shared::map(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size);
  const int access = mode_ == Mode::writer ? PROT_READ | PROT_WRITE : PROT_READ;
  errno = EINVAL;
  void* const memory = !whole || isTooLarge(whole) ? MAP_FAILED
                       : placeOf_                  ? placeOf_(file_.get())
                                  : ::mmap(nullptr, whole, access, MAP_SHARED, file_.get(), 0);
  if (memory == MAP_FAILED) return fail("can't map");
  size_ = whole;
  return base_ = static_cast<char*>(memory);
}

char* Shared::resize(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size);
  errno = EINVAL;
  if (!base_ || isTooLarge(whole)) return fail("can't resize");
  if (mode_ == Mode::reader)
    return isThere(size) ? remapFile(whole) : fail("can't map more than there is of");
  if (whole > fileSize() && !fileSizeIs(whole)) return fail("can't extend");
  if (!remapFile(whole)) return nullptr;
  if (size_ < fileSize()) fileSizeIs(size_);
  return base_;
}

/// A mapping whose place a test has chosen is as long as it will ever be.
char* Shared::remapFile(std::uint32_t size) {
  if (!placeOf_) return remap(size);
  size_ = size;
  return base_;
}

/// Takes all room at once: a store to a file with holes ends the process if the file system is
/// full. In pieces, since a signal can undo one. Answers an error number.
static int extend(const Descriptor& file, std::uint64_t from, std::uint64_t to) {
  constexpr std::uint64_t piece = 16 << 20;
  while (from < to) {
    const int error = ::posix_fallocate(file.get(), static_cast<off_t>(from),
                                        static_cast<off_t>(std::min(piece, to - from)));
    if (error == 0)
      from += piece;
    else if (error != EINTR)
      return error;
  }
  return 0;
}

bool Shared::fileSizeIs(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size), old = fileSize();
  if (whole <= old) return whole == old || cut(whole);
  const int error = isTooLarge(whole) ? EFBIG : extend(file_, old, whole);
  if (error) cut(old);
  errno = error;
  return error == 0;
}

bool Shared::cut(std::uint32_t size) {
  const bool isCut = lock(file_, F_WRLCK) && ::ftruncate(file_.get(), size) == 0;
  lock(file_, F_UNLCK);
  return isCut;
}

void Shared::detach() noexcept {
  if (placeOf_) base_ = nullptr;
  Local::detach();
  file_ = Descriptor();
}

// It opens nothing: a process without a free descriptor would take the file for missing.
std::uint32_t Shared::fileSize() const {
  struct stat status;
  const int result = file_ ? ::fstat(file_.get(), &status) : ::lstat(filename_.c_str(), &status);
  if (result != 0 && isShortage(errno)) throw BusyException("can't look at " + filename_);
  return result == 0 && S_ISREG(status.st_mode) ? clamped(status.st_size) : 0;
}

bool Shared::isRemoved() const {
  struct stat status;
  return file_ && ::fstat(file_.get(), &status) == 0 && status.st_nlink == 0;
}

SharedMemWrapper::SharedMemWrapper(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                                   const char* name, bool localMem)
    : localMem_(localMem), shared_(path, name) {
  Pelto::Platform::log(handler, 5, "SharedMem/SharedMemWrapper", "SharedMemWrapper",
                       "SharedMemWrapper::SharedMemWrapper() prefix:", path.prefix(),
                       " name:", name, " localMem:", localMem);
}

}  // namespace Mem
