// What the mutators of an entity cost beside the same changes of a plain member and a plain map:
// first without observers, then with one, for whom the plain side makes a virtual call. Prints
// nanoseconds, the median of several runs, and how many times the plain side's they are.
#include "../compare.h"
#include "Vxlan/VtiConfig.h"
#include "Vxlan/VxlanHwStatus.h"

namespace {

using Bridging::VlanId;
using Vxlan::VniOrNone;

// Each workload is a closure that needs only `portIs`, `vniIs` and `vniDel`, so the same loop
// drives an entity and its hand-written counterpart. Two small adapters give the entity types
// these three names, and say which observer calls belong to them. Every workload runs first while
// the observer exists but is not registered, then again once it is. The entity lives through both
// passes, while the plain side starts anew in each.
constexpr unsigned vlans = 1000;

/// An entity whose base, with the list of observers, is the interface library's.
struct Tunnel {
  using Entity = Vxlan::VtiConfig;
  struct Observer : Entity::Notifiee {
    void onUdpPort() override { keep(this); }
    void onVlanToVniMap(VlanId vlan) override { keep(vlan); }
  };
  // Takes the base class, so the override is chosen through a virtual call.
  static void tellOfPort(Entity::Notifiee& observer) { observer.onUdpPort(); }
  static void tellOfVni(Entity::Notifiee& observer, VlanId vlan) { observer.onVlanToVniMap(vlan); }

  void portIs(std::uint16_t port) { entity.udpPortIs(port); }
  void vniIs(VlanId vlan, VniOrNone vni) { entity.vlanToVniMapIs(vlan, vni); }
  void vniDel(VlanId vlan) { entity.vlanToVniMapDel(vlan); }

  // A reference, since the workloads copy the adapter into their closures and every copy has to
  // change the same entity.
  Entity& entity;
};

struct HardwareStatus {
  using Entity = Vxlan::VxlanHwStatus;
  struct Observer : Entity::Notifiee {
    void onPortId() override { keep(this); }
    void onPendingVlanToVniMap(VlanId vlan) override { keep(vlan); }
  };
  static void tellOfPort(Entity::Notifiee& observer) { observer.onPortId(); }
  static void tellOfVni(Entity::Notifiee& observer, VlanId vlan) {
    observer.onPendingVlanToVniMap(vlan);
  }

  void portIs(std::uint16_t port) { entity.portIdIs(port); }
  void vniIs(VlanId vlan, VniOrNone vni) { entity.pendingVlanToVniMapIs(vlan, vni); }
  void vniDel(VlanId vlan) { entity.pendingVlanToVniMapDel(vlan); }

  Entity& entity;
};

/// What an entity has of all this, written by hand. It calls the observer itself, if any.
template <class Type, bool isObserved>
class Plain {
  using Observer = typename Type::Entity::Notifiee;

 public:
  explicit Plain(Observer& observer) : observer_(observer) {}

  void portIs(std::uint16_t port) {
    // An equal value ends here, so the observer hears only of real changes.
    if (port_ == port) return;
    port_ = port;
    // A template argument decides this, so the unobserved variant has no observer to test for at
    // run time.
    if (isObserved) Type::tellOfPort(observer_);
  }
  void vniIs(VlanId vlan, VniOrNone vni) {
    if (Entry* entry = vnis_[vlan]) {
      if (entry->value == vni) return;
      entry->value = vni;
    } else {
      vnis_.newMember(Kiv::allocate<Entry>(vlan, vni));
    }
    if (isObserved) Type::tellOfVni(observer_, vlan);
  }
  void vniDel(VlanId vlan) {
    // The deletion has to stand first: after `isObserved` it would be skipped whenever nobody
    // observes. A VLAN that isn't in the map causes no call.
    if (vnis_.deleteMember(vlan) && isObserved) Type::tellOfVni(observer_, vlan);
  }

 private:
  struct Entry : Kiv::ValueEntry<Entry, VlanId, VniOrNone> {
    using Kiv::ValueEntry<Entry, VlanId, VniOrNone>::ValueEntry;
  };

  Observer& observer_;
  Kiv::HashMap<Entry, VlanId, VniOrNone> vnis_;
  std::uint16_t port_ = 0;
};

template <class Changed>
auto setPort(Changed changed) {
  return [changed]() mutable {
    // A run ends at 1000 and the next begins at 1, so no call meets the value it sets.
    for (std::uint16_t port = 1; port <= vlans; ++port) {
      changed.portIs(port);
      keep(changed);
    }
  };
}
template <class Changed>
auto overwrite(Changed changed) {
  return [changed, vni = 0u]() mutable {
    // Alternates between 1 and 0, so that each run differs from the one before: VLAN 10 gets 11,
    // then 10, then 11 again.
    vni = (vni + 1) % 2;
    for (unsigned vlan = 1; vlan <= vlans; ++vlan)
      changed.vniIs(VlanId(static_cast<std::uint16_t>(vlan)), VniOrNone(vlan + vni));
  };
}
template <class Changed>
auto insertAndDelete(Changed changed) {
  return [changed]() mutable {
    for (unsigned vlan = 1; vlan <= vlans; ++vlan) {
      // Keys 1001 to 2000 lie beyond those that `overwrite` leaves behind, so each insertion adds
      // an entry and each deletion finds it.
      const VlanId another(static_cast<std::uint16_t>(vlans + vlan));
      changed.vniIs(another, VniOrNone(vlan));
      changed.vniDel(another);
    }
  };
}

template <class Type, bool isObserved>
void compareAll(typename Type::Entity& entity, typename Type::Entity::Notifiee& observer) {
  using Plain = Plain<Type, isObserved>;
  // Copied into the closures in place of the `Plain` itself, so all three workloads share one map,
  // as they do on the entity's side.
  struct Reference {
    void portIs(std::uint16_t port) { plain.portIs(port); }
    void vniIs(VlanId vlan, VniOrNone vni) { plain.vniIs(vlan, vni); }
    void vniDel(VlanId vlan) { plain.vniDel(vlan); }
    Plain& plain;
  };
  const auto plain = std::make_unique<Plain>(observer);
  keep(*plain);
  compare("set a number", vlans, setPort(Type{entity}), setPort(Reference{*plain}));
  compare("overwrite in a map", vlans, overwrite(Type{entity}), overwrite(Reference{*plain}));
  compare("insert and delete", vlans, insertAndDelete(Type{entity}),
          insertAndDelete(Reference{*plain}));
}

template <class Type>
void compareWithPlain(const char* name, const Kiv::Ptr<typename Type::Entity>& entity) {
  const auto observer = Kiv::allocate<typename Type::Observer>();
  std::printf("%s\n", name);
  compareAll<Type, false>(*entity, *observer);
  // Has to come between the two passes, as `isObserved` tells only the plain side whether to call
  // the observer.
  observer->notifierIs(entity);
  observer->isRegisteredNotifieeIs(true);
  std::printf("%s, observed\n", name);
  compareAll<Type, true>(*entity, *observer);
}

}  // namespace

int main() {
  const Corvel::IntfId name("Vxlan1");
  std::printf(" changes  nanoseconds                      ours    plain   ratio\n");
  compareWithPlain<Tunnel>("Vxlan::VtiConfig", Vxlan::vtiConfigFactory(name));
  compareWithPlain<HardwareStatus>("Vxlan::VxlanHwStatus", Vxlan::vxlanHwStatusFactory(name));
}
