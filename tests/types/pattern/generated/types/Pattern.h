// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/KivType.h"

namespace types {

/// The records of the schema's types, in its order.
extern const Kiv::KivType* const Pattern[15];

}  // namespace types
