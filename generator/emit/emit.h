#pragma once

#include <map>
#include <string>

#include "generator/model.h"

namespace schema {

/// The C++ code of a schema without errors: the content of each file by its path.
///
/// Every type has a header of its name, `Vxlan/VtiConfig.h`, and a source file beside it. Each
/// schema file has a header and a source file for the list of its types, and `types/all.h` has all
/// these lists.
std::map<std::string, std::string> emit(const Schema& schema);

}  // namespace schema
