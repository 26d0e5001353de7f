#include "Mem/RootPath.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <ostream>
#include <utility>

#include "Pelto/Util.h"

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

// Any user may take the name of the folder of all tables, or of one table's, and change what it has
// put there between any two calls here. So no link is followed, a folder is judged when it is open,
// and a writer then looks whether it is still in its place.

constexpr mode_t everybodys = 01777;  // of the folder of all tables
constexpr mode_t ownersOnly = 0755;   // of one table's

/// The folder. None, with an error number, if others could have taken away from it what isn't
/// theirs or, if it is one table's, put anything there.
static Descriptor judged(Descriptor folder, mode_t mode) {
  struct stat status;
  if (!folder || ::fstat(folder.get(), &status) != 0) return Descriptor();
  const bool isClosed = !(status.st_mode & 022);
  const bool isTrusted = status.st_uid == 0 || status.st_uid == ::geteuid();
  const bool isSticky = status.st_mode & S_ISVTX;
  if (mode == everybodys ? isClosed || isSticky : isClosed && isTrusted) return folder;
  errno = EPERM;
  return Descriptor();
}

static Descriptor openAsItIs(const Descriptor& in, const std::string& name) {
  return Descriptor(
      ::openat(in.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

/// Also makes it root's if this process is, and that first: its owner could change the mode again.
static void modeIs(const Descriptor& folder, mode_t mode) {
  struct stat status;
  if (!folder || ::fstat(folder.get(), &status) != 0) return;
  if (::geteuid() == 0 && status.st_uid != 0 && ::fchown(folder.get(), 0, -1) != 0) return;
  if ((status.st_mode & 07777) != mode) ::fchmod(folder.get(), mode);
}

static bool isAt(const Descriptor& in, const std::string& name, const Descriptor& folder) {
  struct stat there, own;
  return ::fstatat(in.get(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0 &&
         ::fstat(folder.get(), &own) == 0 && there.st_dev == own.st_dev &&
         there.st_ino == own.st_ino;
}

/// Puts a new folder in the place of whatever is there, which gets a name that no table can have.
/// In one step: else somebody could take the place again before the folder is made.
static void replace(const Descriptor& in, const std::string& name, mode_t mode) {
  const auto now = std::chrono::system_clock::now().time_since_epoch().count();
  const std::string other = name.substr(0, 200) + '.' + std::to_string(now);
  const auto rename = [&](unsigned how) {
    return ::renameat2(in.get(), other.c_str(), in.get(), name.c_str(), how) == 0;
  };
  if (::mkdirat(in.get(), other.c_str(), mode) != 0) return;
  modeIs(openAsItIs(in, other), mode);
  if (!rename(RENAME_EXCHANGE) && !rename(RENAME_NOREPLACE))
    ::unlinkat(in.get(), other.c_str(), AT_REMOVEDIR);
}

// The process's umask may hide a new folder from the readers of other users: chmod ignores it. And
// another writer's clean-up may remove it before it is opened, or somebody else take the name,
// again and again: on a busy machine he won ten times in a row. Writers of root take turns: one
// could move away what another one has just made.
static Descriptor makeFolder(const Descriptor& in, const std::string& name, mode_t mode) {
  const bool isRoot = ::geteuid() == 0;
  if (isRoot) Pelto::lockFolder(in.get(), std::chrono::milliseconds(100));
  int reason = 0;
  for (int tries = 0; tries < 100; ++tries) {
    const bool isNew = ::mkdirat(in.get(), name.c_str(), mode) == 0;
    if (!isNew && errno != EEXIST) break;
    Descriptor folder = openAsItIs(in, name);
    if (isNew || mode == everybodys) modeIs(folder, mode);
    folder = judged(std::move(folder), mode);
    if (folder && isAt(in, name, folder)) return folder;
    if (folder || errno == ENOENT) continue;
    if (reason == 0) reason = errno;
    const bool isUnfit = errno == EPERM || errno == ENOTDIR || errno == ELOOP;
    if (!isRoot || !isUnfit) break;  // what can't be looked at may be good
    replace(in, name, mode);
  }
  if (reason != 0) errno = reason;
  return Descriptor();
}

static Descriptor openFolder(const Descriptor& in, const std::string& name, mode_t mode,
                             bool create) {
  return create ? makeFolder(in, name, mode) : judged(openAsItIs(in, name), mode);
}

Descriptor RootPath::openTables(bool create) const {
  const Descriptor base(::open(base_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return base ? openFolder(base, kind_, everybodys, create) : Descriptor();
}

Descriptor RootPath::open(bool create) const {
  const Descriptor tables = openTables(create);
  return tables ? openFolder(tables, directory_, ownersOnly, create) : Descriptor();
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
  const Descriptor folder = open();
  if (folder && ::unlinkat(folder.get(), name.c_str(), 0) != 0 && errno == EISDIR)
    ::unlinkat(folder.get(), name.c_str(), AT_REMOVEDIR);
}

void RootPath::removeUnlessFile(const std::string& name) const {
  struct stat status;
  const Descriptor folder = open();
  if (folder && ::fstatat(folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
      !S_ISREG(status.st_mode))
    removeFile(name);
}

void RootPath::cleanup() const {
  if (const Descriptor tables = openTables(false))
    ::unlinkat(tables.get(), directory_.c_str(), AT_REMOVEDIR);
}

std::array<std::string, 3> RootPath::folders() const {
  return {base_, prefix_.substr(0, prefix_.rfind('/')), prefix_};
}

std::ostream& operator<<(std::ostream& out, const RootPath& path) { return out << path.prefix(); }

}  // namespace Mem
