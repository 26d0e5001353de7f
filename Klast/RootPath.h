#pragma once

#include "Mem/RootPath.h"

namespace Klast {

/// Where the files of the table with this name are.
class RootPath : public Mem::RootPath {
 public:
  explicit RootPath(const std::string& name) : Mem::RootPath("klast", name), klastName_(name) {}

  const std::string& klastName() const noexcept { return klastName_; }

 private:
  std::string klastName_;
};

}  // namespace Klast
