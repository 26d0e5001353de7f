#include "SharedMem/FenixFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "Pelto/Exception.h"

namespace SharedMem {

FenixId FenixFile::read(const Mem::RootPath& path) {
  const Mem::Descriptor file = path.openFile("fenix", O_RDONLY);
  FenixId id = 0;
  char further;
  const bool isWhole = file && ::read(file.get(), &id, sizeof id) == sizeof id &&
                       ::read(file.get(), &further, 1) == 0;
  return isWhole ? id : 0;
}

// Readers see the old file or the whole new one.
void FenixFile::write(const Mem::RootPath& path, FenixId id) {
  constexpr char temporary[] = "fenix.new";
  path.removeFile(temporary);
  path.removeUnlessFile("fenix");  // a folder can't be replaced by a file
  const Mem::Descriptor folder = path.open();
  const Mem::Descriptor file = path.openFile(temporary, O_WRONLY | O_CREAT | O_EXCL);
  const bool isWritten = file && ::write(file.get(), &id, sizeof id) == sizeof id &&
                         ::renameat(folder.get(), temporary, folder.get(), "fenix") == 0;
  if (isWritten) return;
  const int error = errno;
  path.removeFile(temporary);
  // A full file system has no room for a new file. The old one will do if only its time changes.
  if (read(path) == id && ::utimensat(folder.get(), "fenix", nullptr, 0) == 0) return;
  throw Pelto::InvalidInitializeException("can't write " + path.prefix() +
                                          "/fenix: " + std::strerror(error));
}

}  // namespace SharedMem
