#include <gmock/gmock.h>

#include <functional>
#include <stdexcept>

#include "Test/Bag.h"
#include "Test/Host.h"
#include "Test/Switch.h"
#include "Vxlan/FdbStatus.h"
#include "Vxlan/VxlanConfigDir.h"
#include "Vxlan/VxlanStatusDir.h"
#include "observer.h"

// What entities and their observers do beside storing and notifying.
namespace Test {
namespace {

using Bridging::VlanId;
using Corvel::IntfId;
using Kiv::allocate;
using Kiv::Ptr;
using testing::ElementsAre;

template <class Notifiee>
Ptr<Notifiee> observed(const Ptr<Kiv::Entity>& entity) {
  const Ptr<Notifiee> notifiee = allocate<Notifiee>();
  notifiee->notifierIs(entity);
  notifiee->isRegisteredNotifieeIs(true);
  return notifiee;
}

// An entity calls handlers of its own type, which such an observer doesn't have.
template <class Notifiee>
struct Derived : Notifiee {
  using Notifiee::Notifiee;
  const Kiv::Entity* observable(const Kiv::PtrInterface*) const override { return nullptr; }
  template <class Self = Derived>
  static constexpr bool canBeMade() {
    return requires { Self(Notifiee::itsLevel, false); };
  }
};
static_assert(!Derived<Kiv::Entity::NotifieeConst>::canBeMade());

TEST(Entity, StartsWithItsDefaults) {
  const Ptr<Host> host = hostFactory("h");
  EXPECT_EQ(host->references(), 1u);
  EXPECT_EQ(host->name(), "h");
  EXPECT_EQ(host->colour(), Colour::blue);
  EXPECT_EQ(host->gateway(), Corvel::IpAddr("10.0.0.1"));
  EXPECT_EQ(host->log()->parent(), host);
  EXPECT_TRUE(host->kivHasAttrLogInterface());
  EXPECT_EQ(Host::maxCards(), 8);
  host->nameIsFromBackup("i");
  EXPECT_EQ(host->name(), "i");
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  EXPECT_EQ(card->name(), "");
  EXPECT_EQ(card->slot(), IntfId("Ethernet1"));
  EXPECT_EQ(card->voltage(), 230);
  EXPECT_EQ(card->parentAttrName(), "card");
}

TEST(Entity, SaysWhereItIsEvenWhileItEnds) {
  struct Observer : Vxlan::VxlanConfig::Notifiee {
    void onVlanToVtepList(VlanId) override { place = notifier()->fullName(); }
    Kiv::Name place;
  };
  const Ptr<Vxlan::VxlanConfigDir> dir = Vxlan::vxlanConfigDirFactory("dir");
  Ptr<Vxlan::VxlanConfig> config = dir->vxlanConfigIs(IntfId("Vxlan1"));
  const auto observer = observed<Observer>(config);
  observer->isWeakReferenceIs(true);
  EXPECT_EQ(config->vlanToVtepListIs(7)->fullName(), "dir/vxlanConfig/Vxlan1/vlanToVtepList/7");
  EXPECT_EQ(observer->place, "dir/vxlanConfig/Vxlan1");
  dir->vxlanConfigDel(IntfId("Vxlan1"));
  config = nullptr;
  EXPECT_EQ(observer->place, "Vxlan1");
}

// As they are, whatever the type of the key.
TEST(Entity, HasPlainKeysInItsFullName) {
  const Ptr<Vxlan::VxlanStatusDir> dir = Vxlan::vxlanStatusDirFactory("it's");
  const Ptr<Vxlan::VxlanStatus> status = dir->vxlanStatusIs(IntfId("Vxlan1"));
  EXPECT_EQ(status->vccIpPortTableIs("a\\'b")->fullName(),
            "it's/vxlanStatus/Vxlan1/vccIpPortTable/a\\'b");
}

// The first entry is created by this program, the second one by the library.
TEST(Entity, HasOneCountOfItsEntriesInTheProcess) {
  const Ptr<Vxlan::VtepList> list = Vxlan::vtepListFactory(7);
  list->remoteVtepAddrIs(Corvel::IpAddr("10.0.0.1"), true);
  Kiv::genericIf(list.get())
      ->set("remoteVtepAddr", {Kiv::genericIf("10.0.0.2"), Kiv::genericIf(true)});
  EXPECT_EQ(Vxlan::VtepList::KivRemoteVtepAddr::kivAllocTrackTypeInfo_.load()->objects(), 2);
}

TEST(Entity, MayLoseAnEntryToTheObserverThatHearsOfIt) {
  struct Remover : Host::Notifiee {
    void onHits(const Place& place) override {
      notifier()->hitsDel(place);
      EXPECT_EQ(place, Place(1, 2));  // also if the key of what is removed was given
    }
    void onCard(Corvel::IntfId slot) override { notifier()->cardDel(slot); }
  };
  const Ptr<Host> host = hostFactory("h");
  const auto remover = observed<Remover>(host);
  EXPECT_EQ(host->hitsInc(Place(1, 2), 5), 5u);
  EXPECT_EQ(host->hits().count(), 0u);
  host->newHits(Place(1, 2), 5);
  host->hitsIs(host->hits()[Place(1, 2)]->key, 6);
  EXPECT_EQ(host->hits().count(), 0u);
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  EXPECT_EQ(card->parent(), nullptr);
  EXPECT_EQ(card->references(), 1u);
}

// The first observer removes what has the key. Here that gets another value instead.
TEST(Entity, TellsAllObserversOfTheKeyThatWasChanged) {
  struct Observer : Vxlan::FdbStatus::Notifiee {
    void onLearnedHost(const Vxlan::MacVlanPair& host) override { hear(host); }
    void onMultiVtepLearnedHost(const Vxlan::MacVlanPair& host) override { hear(host); }
    void hear(const Vxlan::MacVlanPair& host) {
      EXPECT_EQ(host.vlanId(), 7);
      *key = Vxlan::MacVlanPair(Corvel::EthAddr(), 8);
    }
    Vxlan::MacVlanPair* key;
  };
  const Ptr<Vxlan::FdbStatus> status = Vxlan::fdbStatusFactory("");
  Vxlan::MacVlanPair key;
  const auto first = observed<Observer>(status), second = observed<Observer>(status);
  first->key = second->key = &key;
  const std::function<void()> changes[] = {
      [&] { status->learnedHostIs(Vxlan::LearnedHost(key, {}, {})); },
      [&] { status->learnedHostDel(key); },
      [&] { status->learnedHostNotify(key); },
      [&] { status->multiVtepLearnedHostIs(key); },
      [&] { status->multiVtepLearnedHostDel(key); },
  };
  for (const auto& change : changes) {
    key = Vxlan::MacVlanPair(Corvel::EthAddr(), 7);
    change();
    EXPECT_EQ(key.vlanId(), 8);
  }
}

TEST(Entity, MayEndWithTheObserverThatHearsOfIt) {
  struct Dropper : Host::Notifiee {
    void onChanges() override { host = nullptr; }
    Ptr<Host> host;
  };
  const auto dropper = allocate<Dropper>();
  static_assert(!std::is_copy_constructible_v<Dropper>);  // it would give back its notifier's count
  dropper->host = hostFactory("h");
  dropper->notifierIs(dropper->host);
  dropper->isRegisteredNotifieeIs(true);
  dropper->isWeakReferenceIs(true);
  EXPECT_EQ(dropper->host->changesInc(3), 3u);
  EXPECT_EQ(dropper->notifier(), nullptr);
}

/// Counts the changes of an entity that it doesn't keep alive. Calls back for each, and at the end.
struct Listener final : Kiv::GenericIf::NotifieeConst {
  explicit Listener(
      const Kiv::Entity* entity, std::function<void()> itsCall = [] {})
      : call(std::move(itsCall)), notifiee(Kiv::genericIf(entity)->notifiee(this)) {
    static_cast<Kiv::Entity::NotifieeConst&>(*notifiee).isWeakReferenceIs(true);
  }
  void onRawAttribute(Kiv::AttributeId, const void*) override { ++changes, call(); }
  void onZeroReferences() override { call(); }

  const std::function<void()> call;
  const Ptr<Kiv::PtrInterface> notifiee;
  int changes = 0;
};

TEST(Entity, MayEndBeforeAllIsDeleted) {
  for (void (*deleteAll)(Host&) : {
           +[](Host& host) {
             for (const char* member : {"10.0.0.1", "10.0.0.2"})
               host.newMember(Corvel::IpAddr(member), true);
             host.memberDelAll();
           },
           +[](Host& host) {
             for (const char* slot : {"Ethernet1", "Ethernet2"}) host.newCard(IntfId(slot), "x");
             host.cardDelAll();
           },
       }) {
    Ptr<Host> host = hostFactory("h");
    host->logDel();
    const Listener listener(host.get(), [&] { host = nullptr; });
    deleteAll(*host);
    EXPECT_EQ(listener.changes, 2);
  }
}

// Who hears of the end of what a change replaces deletes the entry, and drops the owner.
TEST(Entity, MayEndWithWhatAChangeReplaces) {
  for (void (*change)(Host&) : {
           +[](Host& host) { host.logIs("l"); },
           +[](Host& host) { host.journalIs("x", host.log()); },
       }) {
    Ptr<Host> host = hostFactory("h");
    host->journalIs("x", logFactory("j"));
    const auto drop = [&] {
      if (host) host->journalDel("x");
      host = nullptr;
    };
    const Listener ofHost(host.get()), ofLog(host->log().get(), drop),
        ofJournal(host->journal("x").get(), drop);
    change(*host);
    EXPECT_EQ(host, nullptr);
    EXPECT_EQ(ofHost.changes, 3);  // the last one is that the log goes with the host
  }
  Ptr<Card> card = cardFactory(IntfId("Ethernet1"), "x");
  card->neighbourIs(cardFactory(IntfId("Ethernet2"), "x"));
  const Listener ofCard(card.get()), ofNeighbour(card->neighbour().get(), [&] { card = nullptr; });
  card->neighbourIs(nullptr);
  EXPECT_EQ(card, nullptr);
  EXPECT_EQ(ofCard.changes, 1);
}

// The function of its own that hears of the former value drops it.
TEST(Entity, MayEndWithWhoHearsOfTheFormerValue) {
  struct Gauge : Kiv::Entity {
    struct NotifieeConst : Kiv::NotifieeOf<Gauge, Kiv::Entity::NotifieeConst> {
      virtual void onLevel() {}
    };
    Gauge(Ptr<Gauge>& itsHandle, bool& itsEnd) : handle(itsHandle), hasEnded(itsEnd) {}
    ~Gauge() override { hasEnded = true; }
    void levelIs(int value) {
      Kiv::attribute::Scalar<&Gauge::level, &Gauge::levelIs, &NotifieeConst::onLevel,
                             &Gauge::handleLevel>::set(*this, value);
    }
    void handleLevel(int) {
      handle = nullptr;
      EXPECT_FALSE(hasEnded);
    }
    Ptr<Gauge>& handle;
    bool& hasEnded;
    int level = 0;
  };
  bool hasEnded = false;
  Ptr<Gauge> gauge;
  gauge = allocate<Gauge>(gauge, hasEnded);
  gauge->levelIs(1);
  EXPECT_TRUE(hasEnded);
}

TEST(Entity, KeepsAChangeWhoseObserverFails) {
  struct Failing : Host::Notifiee {
    void onChanges() override { throw std::runtime_error("no"); }
  };
  const Ptr<Host> host = hostFactory("h");
  const auto failing = observed<Failing>(host);
  EXPECT_THROW(host->changesIs(3), std::runtime_error);
  EXPECT_EQ(host->changes(), 3u);
}

// A target that turns its notifiee off while it is called may end there.
TEST(Entity, LeavesATargetAloneThatHasLeftBeforeItFails) {
  for (const bool isLeaving : {false, true}) {
    struct Target final : Kiv::GenericIf::NotifieeConst {
      void onRawAttribute(Kiv::AttributeId, const void*) override {
        notifiee->hasNotificationActiveIs(!isLeaving);
        throw std::runtime_error("no");
      }
      void onNotificationException() override { isTold = true; }
      bool isLeaving, isTold = false;
      Ptr<Kiv::PtrInterface> notifiee;
    };
    const Ptr<Host> host = hostFactory("h");
    Target target;
    target.isLeaving = isLeaving;
    target.notifiee = Kiv::genericIf(host.get())->notifiee(&target);
    EXPECT_THROW(host->changesIs(3), std::runtime_error);
    EXPECT_EQ(target.isTold, !isLeaving);
  }
}

// Whoever drops the last handle can't catch anything, and the other observers hear of every child.
TEST(Entity, EndsThoughAnObserverFails) {
  struct Failing : Host::Notifiee {
    void onZeroReferences() override { throw std::runtime_error("no"); }
    void onCard(IntfId) override { throw std::runtime_error("no"); }
  };
  struct Counter : Host::Notifiee {
    void onCard(IntfId) override { ++cardsGone; }
    void onLog() override { ++logsGone; }
    int cardsGone = 0, logsGone = 0;
  };
  Ptr<Host> host = hostFactory("h");
  for (const char* slot : {"Ethernet1", "Ethernet2", "Ethernet3"}) host->cardIs(IntfId(slot), "x");
  const auto failing = observed<Failing>(host);
  const auto counter = observed<Counter>(host);
  failing->isWeakReferenceIs(true);
  counter->isWeakReferenceIs(true);
  host = nullptr;
  EXPECT_EQ(failing->notifier(), nullptr);
  EXPECT_EQ(counter->cardsGone, 3);
  EXPECT_EQ(counter->logsGone, 1);
}

// Its observer creates a child again while the parent ends, and keeps it.
TEST(Entity, LetsGoOfAllChildrenWhenItEnds) {
  struct Recreator : Host::Notifiee {
    void onCard(Corvel::IntfId slot) override {
      if (notifier()->card(slot)) return;
      const Ptr<Card> card = notifier()->cardIs(slot, "again");
      cards.push_back(card);
    }
    void onLog() override { ++logsGone; }
    std::vector<Ptr<Card>> cards;
    int logsGone = 0;
  };
  Ptr<Host> host = hostFactory("h");
  const Ptr<Card> card = host->cardIs(IntfId("Ethernet1"), "x");
  const auto recreator = observed<Recreator>(host);
  recreator->isWeakReferenceIs(true);
  host = nullptr;
  EXPECT_EQ(card->parent(), nullptr);
  ASSERT_EQ(recreator->cards.size(), 1u);
  EXPECT_EQ(recreator->cards[0]->parent(), nullptr);
  EXPECT_EQ(recreator->cards[0]->references(), 1u);
  EXPECT_EQ(recreator->logsGone, 1);
  EXPECT_EQ(recreator->notifier(), nullptr);
}

// What an observer owns changes the entity once more, or is the last to hold it.
TEST(Entity, IsLeftByAnObserverBeforeWhatThatOwnsEnds) {
  struct Lease {
    ~Lease() { host->changesInc(1); }
    Ptr<Host> host;
  };
  struct Observer : Host::Notifiee {
    ~Observer() override { notifier()->changesInc(1); }
    void onChanges() override { ++*calls; }
    int* calls;
    Lease lease;
  };
  for (const bool isWeak : {false, true}) {
    int calls = 0;
    Ptr<Host> host = hostFactory("h");
    auto observer = observed<Observer>(host);
    observer->isWeakReferenceIs(isWeak);
    observer->calls = &calls;
    observer->lease.host = std::exchange(host, nullptr);
    observer->notifier()->changesInc(1);
    observer = nullptr;
    EXPECT_EQ(calls, 1);
  }
}

// Observers hear of its children and of what it alone has held: a class derived from it is still
// there then, or there is no entity any more.
TEST(Entity, IsSeenWholeOrNotAtAllWhenItEnds) {
  struct Own : Host {
    explicit Own(bool& its) : Host("h"), isWhole(its) {}
    ~Own() override { isWhole = false; }
    bool& isWhole;
    const Ptr<Log> kept = logFactory("kept");
  };
  struct Observer : Host::Notifiee {
    void onCard(IntfId) override { look(); }
    void look() {
      ++looks;
      EXPECT_TRUE(!notifier() || *isWhole);
    }
    const bool* isWhole;
    int looks = 0;
  };
  bool isWhole = true;
  Ptr<Own> host = allocate<Own>(isWhole);
  host->cardIs(IntfId("Ethernet1"), "x");
  const auto observer = observed<Observer>(host);
  observer->isWeakReferenceIs(true);
  observer->isWhole = &isWhole;
  const Listener ofKept(host->kept.get(), [&] { observer->look(); });
  host = nullptr;
  EXPECT_EQ(observer->looks, 2);

  Ptr<Card> card = cardFactory(IntfId("Ethernet1"), "x");  // has no children
  card->neighbourIs(cardFactory(IntfId("Ethernet2"), "x"));
  const auto ofCard = observed<Card::Notifiee>(card);
  ofCard->isWeakReferenceIs(true);
  const Listener ofNeighbour(card->neighbour().get(),
                             [&] { EXPECT_EQ(ofCard->notifier(), nullptr); });
  card = nullptr;
}

// They hear of the children that go, and see the entity once more.
TEST(Entity, TakesNoNewObserverWhenItEnds) {
  struct Adder : Host::Notifiee {
    void onLog() override {
      for (const bool isRegistered : {false, true})
        for (const bool isWeak : {false, true}) {
          const auto& added = all.emplace_back(allocate<Host::Notifiee>());
          added->isRegisteredNotifieeIs(isRegistered);
          added->isWeakReferenceIs(isWeak);
          added->notifierIs(notifier());
        }
      isWeakReferenceIs(false);
    }
    std::vector<Ptr<Host::Notifiee>> all;
  };
  Ptr<Host> host = hostFactory("h");
  const auto adder = observed<Adder>(host);
  adder->isWeakReferenceIs(true);
  host = nullptr;
  EXPECT_EQ(adder->notifier(), nullptr);
  for (const auto& added : adder->all) EXPECT_EQ(added->notifier(), nullptr);
  EXPECT_EQ(adder->all.size(), 4u);
}

// Also while it isn't on duty.
TEST(Entity, IsForgottenByItsWeakObserversWhenItEnds) {
  struct Counter : Host::Notifiee {
    void onChanges() override { ++changes; }
    int changes = 0;
  };
  Ptr<Host> host = hostFactory("h");
  const auto counter = observed<Counter>(host);
  counter->isWeakReferenceIs(true);
  for (const bool isOnDuty : {false, true}) {
    counter->hasNotificationActiveIs(isOnDuty);
    host->changesIs(host->changes() + 1);
    EXPECT_EQ(counter->changes, isOnDuty);
  }
  counter->isRegisteredNotifieeIs(false);
  host = nullptr;
  EXPECT_EQ(counter->notifier(), nullptr);
  host = hostFactory("i");
  counter->notifierIs(host);
  counter->isRegisteredNotifieeIs(true);
  host->changesIs(1);
  EXPECT_EQ(counter->changes, 2);
}

TEST(Entity, TellsEachObserverWhatItsLevelKnows) {
  struct DeviceObserver : Device::Notifiee {
    void onSpeed() override { ++speeds; }
    int speeds = 0;
  };
  struct CardObserver : Card::Notifiee {
    void onSpeed() override { ++speeds; }
    void onVoltage() override { ++voltages; }
    int speeds = 0, voltages = 0;
  };
  const Ptr<Card> card = cardFactory(IntfId("Ethernet1"), "x");
  const auto ofDevice = observed<DeviceObserver>(card);
  const auto ofCard = observed<CardObserver>(card);
  card->voltageIs(110);
  card->isFastIs(true);
  EXPECT_EQ(ofDevice->speeds, 1);
  EXPECT_EQ(ofCard->speeds, 1);
  EXPECT_EQ(ofCard->voltages, 1);

  ofCard->notifierIs(hostFactory("h"));  // of another type, so none
  card->voltageIs(220);
  EXPECT_EQ(ofCard->voltages, 1);
  EXPECT_EQ(ofCard->notifier(), nullptr);
}

// Whoever changes a Switch, a user's class hears of it.
TEST(Entity, CanHaveSettersThatUsersOverride) {
  struct Counted : Switch {
    using Switch::Switch;
    bool vlanDel(VlanId vlan) override { return ++deletions, Switch::vlanDel(vlan); }
    void vlanNotify(VlanId vlan) override { ++notifications, Switch::vlanNotify(vlan); }
    void vlanIs(VlanId vlan, bool isMember) override { ++changes, Switch::vlanIs(vlan, isMember); }
    Ptr<Log> logIs(Kiv::Name) override { return Switch::logIs("own"); }
    using Switch::vlanDel;
    int changes = 0, deletions = 0, notifications = 0;
  };
  const Ptr<Counted> counted = allocate<Counted>(Kiv::Name("s"));
  const auto reflected = Kiv::genericIf(counted.get());
  reflected->set("vlan", {Kiv::genericIf(7), Kiv::genericIf(true)});
  reflected->set("log", {Kiv::genericIf("x")});
  counted->vlanIs(8, true);
  counted->vlanDelAll();
  EXPECT_EQ(counted->changes, 2);
  EXPECT_EQ(counted->deletions, 2);
  EXPECT_EQ(counted->notifications, 4);
  EXPECT_EQ(counted->log()->name(), "own");
}

TEST(Entity, ArrivesOnTheLogOnlyWithAValidKey) {
  const auto created = [](const Kiv::KivType& type, auto... arguments) {
    const auto out = allocate<Kiv::NboAttrLog::Out>();
    (void)(out << ... << arguments);
    const auto in = allocate<Kiv::NboAttrLog::In>();
    in->append(out->unsent());
    return Ptr<Kiv::Entity>(type.newEntityForAttrLog(in.get(), 0, 0));
  };
  const auto card = created(Card::_kivType, IntfId("Ethernet1"), Kiv::String("x"));
  EXPECT_EQ(static_cast<Card&>(*card).model(), "x");
  EXPECT_EQ(created(Host::_kivType, Kiv::String("h"))->name(), "h");
  EXPECT_EQ(created(Bag::_kivType)->fwkType(), &Bag::_kivType);
  EXPECT_THROW(created(Card::_kivType, std::uint64_t{1}, Kiv::String("x")), Kiv::RangeException);
  EXPECT_THROW(created(Card::_kivType, IntfId("Ethernet1")), Kiv::RangeException);
}

}  // namespace
}  // namespace Test
