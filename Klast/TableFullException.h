#pragma once

#include "Pelto/Exception.h"

namespace Klast {

/// A table of fixed size has no room for another record.
struct TableFullException : Pelto::Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Klast::TableFullException"; }
};

}  // namespace Klast
