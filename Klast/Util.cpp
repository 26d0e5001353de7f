/*
 * Helpers by which a table makes itself heard: a name for its trace lines, a file that reports
 * damage, and lines for the system log or a function in its place.
 */
#include "Klast/Util.h"

#include <fcntl.h>
#include <syslog.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Pelto/DebugHandler.h"

namespace Klast::Util {

std::string traceHandleName(const std::string& table, const std::string& prefix) {
  return prefix + '-' + table;
}

void writeCorruptionFile(Pelto::Platform::DebugHandler& handler, const Mem::RootPath& path,
                         const std::string& reason) {
  // With O_EXCL only the first report creates the file; later ones fail here, and the first reason
  // stays.
  const Mem::Descriptor file = path.openFile("corruption-detected", O_WRONLY | O_CREAT | O_EXCL);
  if (!file)
    return Pelto::Platform::log(handler, 1, "Klast/Util", "writeCorruptionFile",
                                "Util::writeCorruptionFile() ", path.prefix(), ": ",
                                std::strerror(errno));
  (void)!::write(file.get(), reason.data(), reason.size());
}

static std::function<void(const std::string&)>& output() {
  // Never deleted, so that report() still works while static objects are destroyed at exit.
  static auto& function = *new std::function<void(const std::string&)>;
  return function;
}

void reportsIs(std::function<void(const std::string&)> function) { output() = std::move(function); }

void report(const std::string& text) {
  if (output()) return output()(text);
  ::openlog(nullptr, LOG_PID | LOG_NDELAY, LOG_LOCAL5);
  ::syslog(LOG_DEBUG, "%s", text.c_str());
  ::closelog();
}

}  // namespace Klast::Util
