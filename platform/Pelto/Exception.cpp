/*
 * Traces a failed assertion before throwing it, so the message is logged even if a caller swallows
 * the exception.
 */
#include "Pelto/Exception.h"

#include "Pelto/DebugHandler.h"

namespace Pelto {

void debugAndThrowAssertException(Platform::DebugHandler* handler, const char* source,
                                  const char* function, const std::string& message) {
  if (handler) Platform::log(*handler, 0, source, function, message);
  throw AssertionException(message);
}

}  // namespace Pelto
