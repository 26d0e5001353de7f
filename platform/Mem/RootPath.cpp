#include "Mem/RootPath.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <ostream>

namespace Mem {

std::string& RootPath::base_ = *new std::string("/dev/shm");  // static tables may outlive others

static std::string escaped(const std::string& name) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string text;
  for (const unsigned char byte : name) {
    const bool isPlain = (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') ||
                         (byte >= 'a' && byte <= 'z') || byte == '_' || byte == '-';
    if (isPlain)
      text += static_cast<char>(byte);
    else
      (text += '%') += {digits[byte >> 4], digits[byte & 15]};
  }
  return text;
}

RootPath::RootPath(const char* kind, const std::string& name)
    : kind_(kind), directory_(escaped(name)), prefix_(base_ + '/' + kind_ + '/' + directory_) {}

// The process's umask may hide new files from the readers of other users: chmod ignores it. And
// another writer's clean-up may remove the directory before it is opened here.
static Descriptor openFolder(const Descriptor& in, const std::string& name, bool create) {
  bool isNew = false, isThere = false;
  Descriptor folder;
  do {
    isNew = create && ::mkdirat(in.get(), name.c_str(), 0755) == 0;
    isThere = isNew || (create && errno == EEXIST);
    folder = Descriptor(
        ::openat(in.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  } while (!folder && isThere && errno == ENOENT);
  struct stat file;
  if (!folder || ::fstat(folder.get(), &file) != 0) return Descriptor();
  if (isNew) ::fchmod(folder.get(), 0755);
  if ((file.st_uid == 0 || file.st_uid == ::geteuid()) && !(file.st_mode & 022)) return folder;
  errno = EPERM;
  return Descriptor();
}

Descriptor RootPath::openTables(bool create) const {
  const Descriptor base(::open(base_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return base ? openFolder(base, kind_, create) : Descriptor();
}

Descriptor RootPath::open(bool create) const {
  const Descriptor tables = openTables(create);
  return tables ? openFolder(tables, directory_, create) : Descriptor();
}

Descriptor RootPath::openFile(const char* name, int flags, unsigned mode) const {
  const Descriptor folder = open();
  if (!folder) return Descriptor();
  // Not blocking: a pipe of this name would let a reader wait for ever.
  Descriptor file(::openat(folder.get(), name, flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, mode));
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return Descriptor();
  if (!S_ISREG(status.st_mode)) {
    errno = EINVAL;
    return Descriptor();
  }
  if (flags & O_CREAT) ::fchmod(file.get(), mode);
  return file;
}

void RootPath::removeFile(const std::string& name) const {
  if (const Descriptor folder = open()) ::unlinkat(folder.get(), name.c_str(), 0);
}

void RootPath::cleanup() const {
  if (const Descriptor tables = openTables(false))
    ::unlinkat(tables.get(), directory_.c_str(), AT_REMOVEDIR);
}

std::ostream& operator<<(std::ostream& out, const RootPath& path) { return out << path.prefix(); }

}  // namespace Mem
