#include "VxlanController/PortVlanPairV2.h"

namespace VxlanController {

std::uint32_t PortVlanPairV2::hash() const {
  return Kiv::OneAtATimeHash().addWord(portName_.hash()).addWord(vlanId_.hash()).result();
}

// Other processes order these pairs like this, too.
bool PortVlanPairV2::operator<(const PortVlanPairV2& other) const { return hash() < other.hash(); }

}  // namespace VxlanController
