/*
 * Gives counter identifiers their numbers and hashes, and pairs an agent's counter collections
 * with the agent as their controls.
 */
#include "Vxlan/VarpCounterId.h"
#include "Vxlan/VxlanAgentCounter.h"
#include "Vxlan/VxlanCounterId.h"

namespace Vxlan {

// Converts the argument alone; the object's own value_ isn't read.
std::uint16_t VxlanCounterId::enumVal(VxlanCounterIdEnum id) const {
  return static_cast<std::uint16_t>(id);
}
std::uint32_t VxlanCounterId::hash() const { return value_; }

std::uint16_t VarpCounterId::enumVal(VarpCounterIdEnum id) const {
  return static_cast<std::uint16_t>(id);
}
std::uint32_t VarpCounterId::hash() const { return value_; }

KivKlast::CollectionControl VxlanAgentCounter::vxlanCounterControl() const {
  return {this, vxlanCounter_};
}
KivKlast::CollectionControl VxlanAgentCounter::varpCounterControl() const {
  return {this, varpCounter_};
}

}  // namespace Vxlan
