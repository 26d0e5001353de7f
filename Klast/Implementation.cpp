/*
 * Turns an unsupported operation's name into the exception thrown for it.
 */
#include "Klast/Implementation.h"

#include "Mem/VersionAnchor.h"
#include "Pelto/Exception.h"

namespace Klast {

void Implementation::refuse(const char* operation) {
  throw Pelto::NoPermissionException(std::string(operation) + " to read-only Klast table");
}

void Implementation::throwUnimplemented(const char* operation) {
  throw Pelto::UnimplementedException(std::string(operation) + "() not implemented");
}

// Defined here because a body returning Mem::CacheVersionAnchor needs the complete type, which the
// header only declares.
Mem::CacheVersionAnchor Implementation::getCacheVersionAnchor() const {
  throwUnimplemented("getCacheVersionAnchor");
}

}  // namespace Klast
