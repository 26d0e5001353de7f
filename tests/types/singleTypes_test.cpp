/*
 * Checks what belongs to one type at a time: key hashes, counter layout and numbering, the VLAN
 * sweep of the MLAG status, configuration changes of a tunnel status, and the details given for
 * tunnel interfaces. Observers and subclasses local to a test record what they are told, and the
 * assertions read that record afterwards. The tests build their own objects; only the last one
 * touches process-wide state, the trace output and levels, and clears it again.
 */
#include <gtest/gtest.h>

#include "Intf/IntfDetailsProvider.h"
#include "Kiv/Trace.h"
#include "Mlag/VxlanStatus.h"
#include "Vxlan/ArpRewritePendingListKey.h"
#include "Vxlan/MacVlanPair.h"
#include "Vxlan/VarpCounter.h"
#include "Vxlan/VtepPrefix.h"
#include "Vxlan/VtiConfig.h"
#include "Vxlan/VtiStatus.h"
#include "Vxlan/VxlanCounter.h"

// What single types have of their own.
namespace Vxlan {
namespace {

using Corvel::EthAddr;
using Corvel::IntfId;
using Corvel::IpGenAddr;
using Corvel::IpGenPrefix;
using Kiv::Ptr;
using Kiv::String;

TEST(Keys, HaveTheHashesThatOtherProcessesCompute) {
  const EthAddr mac("02:00:00:00:00:01");
  EXPECT_EQ(MacVlanPair(mac, 10).hash(), mac.hash() ^ 10);
  const IpGenPrefix prefix(String("10.0.0.0/8"));
  EXPECT_EQ(VtepPrefix(prefix).hash(), prefix.hash());
  const std::uint32_t ofAddress = Corvel::Ip6Addr().hash();
  // A default key feeds 0x1000000 as its VNI word, one past the largest 24-bit VNI. The order of
  // the two words matters to this hash, so swapping them would break agreement with other
  // processes.
  EXPECT_EQ(ArpRewritePendingListKey().hash(),
            Kiv::OneAtATimeHash().addWord(0x1000000).addWord(ofAddress).result());
}

TEST(VtepPrefix, IsWrittenAsItsPrefix) {
  EXPECT_EQ(valueToStrep(VtepPrefix(IpGenPrefix(String("10.0.0.0/8")))), "'10.0.0.0/8'");
}

TEST(Counters, HaveTheirLayoutInSharedMemory) {
  VxlanCounter counter{VxlanCounterId(0x0102)};
  counter.counterValueIs(0x1112131415161718);
  VarpCounter varpCounter{VarpCounterId(0x0102)};
  varpCounter.counterValueIs(0x11121314);
  // Copies bytes because the 64-bit value sits at offset 4, where a direct read could be
  // misaligned. The last argument only gives the type to read.
  const auto wordAt = [](const auto& value, std::size_t offset, auto word) {
    std::memcpy(&word, reinterpret_cast<const char*>(&value) + offset, sizeof word);
    return word;
  };
  // 12 is 4 bytes up to the value plus 8 of value; padding to 8-byte alignment would make it 16.
  static_assert(sizeof counter == 12 && sizeof varpCounter == 8);
  EXPECT_EQ(wordAt(counter, 0, std::uint16_t()), 0x0102);
  EXPECT_EQ(wordAt(counter, 4, std::uint64_t()), 0x1112131415161718);
  EXPECT_EQ(wordAt(varpCounter, 0, std::uint16_t()), 0x0102);
  EXPECT_EQ(wordAt(varpCounter, 4, std::uint32_t()), 0x11121314u);
}

TEST(Counters, AreKnownByTheirNumbers) {
  using Id = VxlanCounterId::VxlanCounterIdEnum;
  // The object's own 5 plays no part: the result is the number of the enumerator passed in.
  EXPECT_EQ(VxlanCounterId(5).enumVal(Id::vxlanCounterMax), 53);
  EXPECT_EQ(VxlanCounterId::VxlanCounterIdEnumInstance("arpRxqRcvd"), Id::arpRxqRcvd);
  EXPECT_EQ(static_cast<int>(Id::arpRxqRcvd), 37);
  // The same name is 37 in one enumeration and 33 in the other, so numbers can't be carried
  // across.
  EXPECT_EQ(static_cast<int>(VarpCounterId::VarpCounterIdEnum::arpRxqRcvd), 33);
  EXPECT_EQ(VxlanCounterId(37).hash(), 37u);
  EXPECT_EQ(valueToStrep(VxlanCounterId(65535)), "65535");
}

TEST(MlagStatus, CanShareEveryVlan) {
  struct Counter : Mlag::VxlanStatus::Notifiee {
    void onSharedDynVlan(Bridging::VlanId vlan) override {
      // Each VLAN has to be higher than the one before, which also rules out repeats.
      EXPECT_GT(vlan.value(), last);
      last = vlan.value();
      ++count;
    }
    int count = 0, last = 0;
  };
  const Ptr<Mlag::VxlanStatus> status = Mlag::vxlanStatusFactory("peer");
  const auto counter = Kiv::allocate<Counter>();
  counter->notifierIs(status);
  counter->isRegisteredNotifieeIs(true);
  status->resetSharedDynVlans();
  EXPECT_EQ(counter->count, 4094);
  // All VLANs are shared by now, so a second sweep changes nothing and notifies nobody.
  status->resetSharedDynVlans();
  EXPECT_EQ(counter->count, 4094);
}

TEST(MlagStatus, SharesEveryVlanThoughAnObserverLetsItGo) {
  struct Dropper : Mlag::VxlanStatus::Notifiee {
    void onSharedDynVlan(Bridging::VlanId) override {
      ++count;
      // Lets go of the status on the first call, while its sweep is still running. The sweep goes
      // on because resetSharedDynVlans() holds a handle of its own.
      status = nullptr;
    }
    int count = 0;
    Ptr<Mlag::VxlanStatus> status = Mlag::vxlanStatusFactory("peer");
  };
  const auto dropper = Kiv::allocate<Dropper>();
  dropper->notifierIs(dropper->status);
  dropper->isRegisteredNotifieeIs(true);
  // A weak observer doesn't keep the status alive, so once the sweep ends the status is gone and
  // notifier() is null.
  dropper->isWeakReferenceIs(true);
  dropper->status->resetSharedDynVlans();
  EXPECT_EQ(dropper->count, 4094);
  EXPECT_EQ(dropper->notifier(), nullptr);
}

TEST(VtiStatus, IsToldWhichConfigurationAnotherOneReplaces) {
  struct Following : VtiStatus {
    using VtiStatus::VtiStatus;
    void handleIntfConfig(const Ptr<const Interface::IntfConfig>& previous) override {
      replaced.push_back(previous);
      // The new configuration is already in place when the handler runs.
      EXPECT_NE(intfConfig(), previous);
    }
    std::vector<Ptr<const Interface::IntfConfig>> replaced;
  };
  const Ptr<VtiConfig> config = vtiConfigFactory(IntfId("Vxlan1"));
  const auto status = Kiv::allocate<Following>(IntfId("Vxlan1"), 1u);
  // Setting the same configuration twice makes one call, so three assignments record two
  // predecessors: null, then config.
  for (const Ptr<VtiConfig>& each : {config, config, Ptr<VtiConfig>()}) status->intfConfigIs(each);
  EXPECT_EQ(status->replaced, (std::vector<Ptr<const Interface::IntfConfig>>{nullptr, config}));
}

TEST(IntfDetails, OfATunnelInterface) {
  const Ptr<const VtiStatus> tunnel = vtiStatusFactory(IntfId("Vxlan1"), 1);
  const Intf::IntfDetailsProvider* provider = Intf::intfDetailsProvider(*tunnel);
  ASSERT_TRUE(provider);
  EXPECT_EQ(provider->intfStatusTypeName(), "Vxlan::VtiStatus");
  EXPECT_EQ(provider->ifIndex(nullptr), -1);
  EXPECT_EQ(provider->ianaType(tunnel), 1);
  EXPECT_EQ(provider->remoteTunnelEndpoint(tunnel), IpGenAddr());

  std::string line;
  Kiv::traceOutputIs([&](const std::string& traced) { line = traced; });
  // The levels are a bit mask; bit 8 matches the level 8 that ifIndex() traces at.
  Kiv::traceLevelsIs("Vxlan::VxlanIntf", 1u << 8);
  EXPECT_EQ(provider->ifIndex(tunnel), 7000000);
  Kiv::traceLevelsIs("Vxlan::VxlanIntf", 0);
  // The callback refers to the local line, so it must be removed before the test returns.
  Kiv::traceOutputIs(nullptr);
  for (const char* part : {"VxlanIntf", "31", "ifIndex(Interface::IntfStatus::PtrConst)"})
    EXPECT_NE(line.find(part), std::string::npos) << line;
}

}  // namespace
}  // namespace Vxlan
