// A VLAN-to-VNI map that is changed while someone walks it.
#include <Bridging/VlanId.h>
#include <Kiv/HashMap.h>
#include <Vxlan/VniOrNone.h>

#include <iostream>

struct VlanToVni : Kiv::ValueEntry<VlanToVni, Bridging::VlanId, Vxlan::VniOrNone> {
  using ValueEntry::ValueEntry;
};
using Map = Kiv::HashMap<VlanToVni, Bridging::VlanId, Vxlan::VniOrNone>;

int main() {
  Map map;
  for (const int vlan : {10, 20, 30, 40}) map.newMember(Kiv::allocate<VlanToVni>(vlan, 5000 + vlan));

  // An entry lives as long as anyone holds it, also outside the map.
  const Kiv::Ptr<VlanToVni> held = map[20];
  for (Map::Iterator entry(&map); entry; ++entry) {
    std::cout << "VLAN " << entry->key << " -> VNI " << entry->value << "\n";
    if (entry.get() == held.get()) map.deleteMember(entry->key);
  }
  std::cout << map.count() << " entries are left; the one that left is still VLAN " << held->key
            << " -> VNI " << held->value << "\n";
}
