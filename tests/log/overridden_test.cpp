/*
 * Writes and deletes one entry of a collection along several ways (direct calls, the reflective
 * interface, records that arrive on a socket) and checks which overrides of a subclass run, and in
 * what order. The overrides append a word to `calls` and hand on to the base class. callsOf() puts
 * the entry into a known state, empties `calls`, makes the change and returns what was noted. The
 * fixture plays the mounting process itself, at the other end of a socket pair.
 */
#include <functional>

#include "Mlag/VxlanStatus.h"
#include "byHand.h"

// An agent's class that overrides a setter, a deleter and a notify sees every way to them.
namespace Test {
namespace {

using Bridging::VlanId;
using Kiv::genericIf;
using Kiv::NboAttrLog::Transaction;

constexpr unsigned vlan = 7;
constexpr AttributeId sharedDynVlan = 261;

struct Status : Mlag::VxlanStatus {
  using VxlanStatus::sharedDynVlanDel;
  using VxlanStatus::VxlanStatus;
  void sharedDynVlanIs(VlanId key, bool isShared) override {
    // Noted before the base is called, since the base calls the notify from within: the other way
    // round, the calls would read "notify set ".
    note("set ", key);
    VxlanStatus::sharedDynVlanIs(key, isShared);
  }
  bool sharedDynVlanDel(VlanId key) override {
    note("delete ", key);
    return VxlanStatus::sharedDynVlanDel(key);
  }
  void sharedDynVlanNotify(VlanId key) override {
    note("notify ", key);
    VxlanStatus::sharedDynVlanNotify(key);
  }
  void note(const char* call, VlanId key) {
    // Other keys are left out, so a way that touches more than key 7 still yields the same text.
    if (key == VlanId(vlan)) calls += call;
  }
  std::string calls;
};

struct Overridden : testing::Test {
  Overridden() {
    offered.rootIs("status", status, writable);
    offered.connectionIs(sockets.ends[1]);
    // The hello with version 3, then the request for the tree: number 0, its name, and true for
    // writable.
    record(0, 1, [](auto& to) { to << 3u; });
    record(0, 2, [](auto& to) { to << 0u << "status" << true; });
  }

  void record(EntityId entity, AttributeId attribute, const Write& payload) {
    write(out, entity, attribute, payload);
    sockets.send(unsent(out));
    settle(loop);
  }
  void marker(Transaction type) {
    record(top, Kiv::NboAttrLog::transaction,
           [=](auto& to) { to << sharedDynVlan << static_cast<std::uint8_t>(type); });
  }
  /// What is called if the VLAN was there, and not shared.
  std::string callsOf(const std::function<void()>& change) {
    // The qualified call goes round the setter's override, but the notify is still virtual and may
    // be noted, hence the clear() after it.
    status->VxlanStatus::sharedDynVlanIs(vlan, false);
    status->calls.clear();
    change();
    return status->calls;
  }

  Pelto::EventLoop loop;
  OfferedRoots offered{loop};
  SocketPair sockets;
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  const Ptr<Status> status = Kiv::allocate<Status>(Kiv::Name("peer"));
  const Ptr<Kiv::GenericIf> reflected = genericIf(status.get());
};

TEST_F(Overridden, settersSeeEveryWay) {
  const std::function<void()> ways[] = {
      [&] { status->sharedDynVlanIs(vlan, true); },
      [&] { status->resetSharedDynVlans(); },
      [&] {
        reflected->set("sharedDynVlan", {genericIf(vlan), genericIf(true)});
      },
      [&] { record(top, sharedDynVlan, [](auto& to) { to << std::uint16_t{vlan} << true; }); },
  };
  for (const auto& way : ways) EXPECT_EQ(callsOf(way), "set notify ") << "way " << &way - ways;
}

TEST_F(Overridden, deletersSeeEveryWay) {
  const std::function<void()> ways[] = {
      [&] { status->sharedDynVlanDel(vlan); },
      [&] {
        status->sharedDynVlanDel(
            Status::EntriesOfSharedDynVlan::Iterator(&status->sharedDynVlan()));
      },
      [&] { status->sharedDynVlanDelAll(); },
      [&] { reflected->del("sharedDynVlan", {genericIf(vlan)}); },
      [&] { record(top, -sharedDynVlan, [](auto& to) { to << std::uint16_t{vlan}; }); },
      [&] {
        // Between the two markers nothing is sent again, so the end deletes the entry.
        marker(Transaction::begin);
        marker(Transaction::end);
      },
  };
  for (const auto& way : ways) EXPECT_EQ(callsOf(way), "delete notify ") << "way " << &way - ways;
}

}  // namespace
}  // namespace Test
