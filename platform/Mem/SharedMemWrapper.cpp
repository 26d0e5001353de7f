#include "Mem/SharedMemWrapper.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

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
  const bool isWriter = mode == Mode::writer;
  file_ = path_.openFile(name_.c_str(), isWriter ? O_RDWR | O_CREAT : O_RDONLY);
  if (!file_) return fail("can't open");
  if (isWriter && !fileSizeIs(std::max(size, fileSize()))) return fail("can't extend");
  if (!isWriter && !lockForReading()) {
    detach();
    throw BusyException(path_.prefix() + '/' + name_ + " is being cut by its writer");
  }
  return map(isWriter ? size : fileSize());
}

char* Shared::map(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size);
  const int access = mode_ == Mode::writer ? PROT_READ | PROT_WRITE : PROT_READ;
  void* memory = !whole     ? MAP_FAILED
                 : placeOf_ ? placeOf_(file_.get())
                            : ::mmap(nullptr, whole, access, MAP_SHARED, file_.get(), 0);
  if (memory == MAP_FAILED) return fail("can't map");
  size_ = whole;
  return base_ = static_cast<char*>(memory);
}

char* Shared::resize(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size);
  errno = EINVAL;
  if (!base_ || (mode_ == Mode::reader && whole > roundUpToWholePage(fileSize())))
    return fail("can't map more than there is of");
  if (mode_ == Mode::writer && whole > fileSize() && !fileSizeIs(whole))
    return fail("can't extend");
  if (placeOf_)
    size_ = whole;
  else if (!remap(whole))
    return nullptr;
  if (mode_ == Mode::writer && whole < fileSize()) fileSizeIs(whole);
  return base_;
}

// Room is taken at once: a store to a file with holes ends the process if the file system is full.
bool Shared::fileSizeIs(std::uint32_t size) {
  const std::uint32_t whole = roundUpToWholePage(size), old = fileSize();
  if (whole == old) return true;
  if (whole > old) return (errno = ::posix_fallocate(file_.get(), 0, whole)) == 0;
  const bool isCut = lock(file_, F_WRLCK) && ::ftruncate(file_.get(), whole) == 0;
  lock(file_, F_UNLCK);
  return isCut;
}

void Shared::detach() noexcept {
  if (placeOf_) base_ = nullptr;
  Local::detach();
  file_ = Descriptor();
}

std::uint32_t Shared::fileSize() const {
  struct stat status;
  if (file_) return ::fstat(file_.get(), &status) == 0 ? clamped(status.st_size) : 0;
  const Descriptor file = path_.openFile(name_.c_str(), O_RDONLY);
  return file && ::fstat(file.get(), &status) == 0 ? clamped(status.st_size) : 0;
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
