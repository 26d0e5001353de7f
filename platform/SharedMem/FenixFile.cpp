#include "SharedMem/FenixFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "Mem/SharedMemWrapper.h"

namespace SharedMem {

FenixId FenixFile::read(const Mem::RootPath& path) {
  std::array<FenixId, 2> content{};  // a whole file has one
  const Mem::Descriptor file = path.openFile("fenix", O_RDONLY);
  const ssize_t size = file ? ::read(file.get(), content.data(), sizeof content) : -1;
  if (size < 0 && Mem::isShortage(errno))
    throw Mem::BusyException("can't read " + path.prefix() + "/fenix: " + std::strerror(errno));
  return size == sizeof(FenixId) ? content[0] : 0;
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
