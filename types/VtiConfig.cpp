/*
 * Finds a VLAN other than the given one mapped to the VNI, else 0.
 */
#include "Vxlan/VtiConfig.h"

namespace Vxlan {

std::uint16_t VtiConfig::vniInVlanCheck(Bridging::VlanId vlanId, VniOrNone vni) const {
  for (EntriesOfVlanToVniMap::IteratorConst i(&vlanToVniMap_); i; ++i)
    if (i->value == vni && i->key != vlanId) return i->key.value();
  return 0;
}

}  // namespace Vxlan
