#pragma once

#include "Kiv/Entity.h"

namespace Kiv {

/// An entity and all that it holds, as a text with a line for each value: what its type declares,
/// in that order, and collections in the order in which they are walked. Two processes that have
/// the same data get the same text.
///     Vxlan::VtiConfigDir 'all'
///       vtiConfig:
///         'Vxlan1': Vxlan::VtiConfig
///           intfId: 'Vxlan1'
String dump(const Entity& entity);

}  // namespace Kiv
