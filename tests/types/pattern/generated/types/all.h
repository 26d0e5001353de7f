// Made from the schemas. Changes belong there.
#pragma once

#include <span>

#include "types/Pattern.h"

namespace types {

/// The records of all schemas' types, schema by schema.
inline constexpr std::span<const Kiv::KivType* const> all[] = {
    Pattern,
};

}  // namespace types
