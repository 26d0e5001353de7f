#include "Mem/WriterLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <fstream>

#include "Pelto/Exception.h"

namespace Mem {

constexpr char lockFile[] = "writer.lock";
constexpr char ownerFile[] =
    "writer";  // readable by all, which the lock isn't: others could take it

std::string processName() {
  std::string name;
  std::getline(std::ifstream("/proc/self/comm"), name);
  return name;
}

// The file may have been removed, and made anew by another one, before it was locked here.
WriterLock::WriterLock(const RootPath& path) {
  const Descriptor folder = path.open(true);
  struct stat locked, current;
  do {
    file_ = path.openFile(lockFile, O_RDWR | O_CREAT, 0600);
    if (!file_ || ::flock(file_.get(), LOCK_EX | LOCK_NB) != 0)
      throw Pelto::InvalidInitializeException("can't become the writer of " + path.prefix() + ": " +
                                              std::strerror(errno));
  } while (::fstat(file_.get(), &locked) != 0 ||
           ::fstatat(folder.get(), lockFile, &current, AT_SYMLINK_NOFOLLOW) != 0 ||
           locked.st_ino != current.st_ino);
  const std::string owner = std::to_string(::getpid()) + ' ' + processName();
  const Descriptor file = path.openFile(ownerFile, O_WRONLY | O_CREAT | O_TRUNC);
  if (file) (void)!::write(file.get(), owner.data(), owner.size());
}

void WriterLock::removeFiles(const RootPath& path) {
  path.removeFile(ownerFile);
  path.removeFile(lockFile);
  path.cleanup();
}

std::uint32_t WriterLock::readOwnerPid(const RootPath& path, std::string& process) {
  char text[64] = {};
  const Descriptor file = path.openFile(ownerFile, O_RDONLY);
  if (!file || ::read(file.get(), text, sizeof text - 1) <= 0) return 0;
  char* name = nullptr;
  const unsigned long pid = std::strtoul(text, &name, 10);
  process = *name == ' ' ? name + 1 : name;
  return static_cast<std::uint32_t>(pid);
}

}  // namespace Mem
