#include "Mlag/VxlanStatus.h"

namespace Mlag {

void VxlanStatus::resetSharedDynVlans() {
  for (std::uint16_t vlan = Bridging::VlanId::min; vlan <= Bridging::VlanId::max; ++vlan)
    sharedDynVlanIs(vlan, true);
}

}  // namespace Mlag
