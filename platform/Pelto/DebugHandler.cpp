/*
 * Writes a text as one trace line if its level is on.
 */
#include "Pelto/DebugHandler.h"

namespace Pelto::Platform {

void DebugHandler::write(unsigned level, const char* source, const char* function,
                         const std::string& text) {
  // Asked here too, since write() can be called without log().
  if (const auto line = Kiv::TraceHelper::createIfEnabled(handle_, level)) {
    line->stream() << text;
    line->trace(source, 0, function);
  }
}

std::unique_ptr<DebugHandler> getDebugHandler(const std::string& name) {
  return std::make_unique<DebugHandler>(name);
}

}  // namespace Pelto::Platform
