#include "Mem/WriterLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <csignal>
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

/// Throws with the reason that the system gave last, and says who the writer is or, if there is
/// none, whose the folders are.
[[noreturn]] static void refuse(const RootPath& path) {
  const bool isTaken = errno == EWOULDBLOCK;
  std::string text = "can't become the writer of " + path.prefix() + ": " + std::strerror(errno);
  std::string process;
  if (const std::uint32_t id = isTaken ? WriterLock::readOwnerPid(path, process) : 0) {
    const bool hasEnded = ::kill(static_cast<pid_t>(id), 0) != 0 && errno == ESRCH;
    text += " (the writer is process " + std::to_string(id) + ", " + process +
            (hasEnded ? ": it has ended, but a child that it forked may keep the lock)" : ")");
  }
  struct stat status;
  for (const std::string& folder : path.folders())
    if (!isTaken && ::lstat(folder.c_str(), &status) == 0)
      text += " (" + folder + " of user " + std::to_string(status.st_uid) + ')';
  throw Pelto::InvalidInitializeException(text);
}

WriterLock::WriterLock(const RootPath& path) {
  while (!lock(path)) {
  }
  const std::string owner = std::to_string(::getpid()) + ' ' + processName();
  path.removeUnlessFile(ownerFile);
  const Descriptor file = path.openFile(ownerFile, O_WRONLY | O_CREAT | O_TRUNC);
  if (file) (void)!::write(file.get(), owner.data(), owner.size());
}

// The clean-up of the writer before may remove the directory before the file is made in it, or the
// file before it is locked. Then all is made anew.
bool WriterLock::lock(const RootPath& path) {
  const bool isThere = static_cast<bool>(path.open(true));
  file_ = isThere ? path.openFile(lockFile, O_RDWR | O_CREAT, 0600) : Descriptor();
  if (isThere && !file_ && errno == ENOENT) return false;
  if (!file_ || ::flock(file_.get(), LOCK_EX | LOCK_NB) != 0) refuse(path);
  return holds();
}

bool WriterLock::holds() const noexcept {
  struct stat status;
  return ::fstat(file_.get(), &status) != 0 || status.st_nlink > 0;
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
