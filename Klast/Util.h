#pragma once

#include <functional>
#include <string>

#include "Mem/RootPath.h"

namespace Pelto::Platform {
class DebugHandler;
}

namespace Klast::Util {

/// The name under which a table's trace lines can be turned on.
std::string traceHandleName(const std::string& table, const std::string& prefix);

/// Tells the writer that its files look damaged. If it has been told already, or if this user can't
/// tell it, that is only logged.
void writeCorruptionFile(Pelto::Platform::DebugHandler& handler, const Mem::RootPath& path,
                         const std::string& reason);

/// Writes a line to the system log.
void report(const std::string& text);
/// Receives these lines instead; null restores the system log.
void reportsIs(std::function<void(const std::string& text)> output);

}  // namespace Klast::Util
