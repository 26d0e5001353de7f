#include "Vxlan/ArpRewritePendingListKey.h"
#include "Vxlan/MacVlanPair.h"
#include "Vxlan/VtepPrefix.h"

// The hashes of keys. Other processes compute the same.
namespace Vxlan {

std::uint32_t MacVlanPair::hash() const { return vlanId_.value() ^ macAddr_.hash(); }

std::uint32_t VtepPrefix::hash() const { return ipPrefix_.hash(); }

std::uint32_t ArpRewritePendingListKey::hash() const {
  return Kiv::OneAtATimeHash().addWord(vni_.value()).addWord(ip_.ip6Addr().hash()).result();
}

}  // namespace Vxlan
