#include "Mlag/VxlanStatus.h"

namespace Mlag {

void VxlanStatus::resetSharedDynVlans() {
  const Kiv::Ptr<VxlanStatus> held(this);  // an observer may drop the last handle
  for (std::uint16_t vlan = Bridging::VlanId::min; vlan <= Bridging::VlanId::max; ++vlan)
    sharedDynVlanIs(vlan, true);
}

}  // namespace Mlag
