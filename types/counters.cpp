#include "Vxlan/VarpCounterId.h"
#include "Vxlan/VxlanCounterId.h"

namespace Vxlan {

std::uint16_t VxlanCounterId::enumVal(VxlanCounterIdEnum id) const {
  return static_cast<std::uint16_t>(id);
}
std::uint32_t VxlanCounterId::hash() const { return value_; }

std::uint16_t VarpCounterId::enumVal(VarpCounterIdEnum id) const {
  return static_cast<std::uint16_t>(id);
}
std::uint32_t VarpCounterId::hash() const { return value_; }

}  // namespace Vxlan
