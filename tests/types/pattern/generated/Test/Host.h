// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Corvel/IntfId.h"
#include "Corvel/IpAddr.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/RbTreeMap.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Child.h"
#include "Kiv/attribute/ReferenceMap.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"
#include "Test/Card.h"
#include "Test/Colour.h"
#include "Test/Log.h"
#include "Test/Part.h"
#include "Test/Place.h"
#include "Vxlan/VniOrNone.h"

namespace Test {

/// Every kind that an entity can have without a level below it.
class Host : public Kiv::Tracked<Host, Kiv::NamedEntity> {
 public:
  // Watches a Host. The callbacks have empty bodies, so a subclass overrides just the ones it
  // needs. For a scalar attribute the callback is named in Attribute next to the field; for a
  // collection, the matching Notify method of Host leads to the callback that takes the key.
  class NotifieeConst : public Kiv::NotifieeOf<Host, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    // Pure, so NotifieeConst can't be instantiated, yet it still needs a definition outside the
    // class, because the destructor of a subclass calls it. Without that definition the program
    // doesn't link.
    ~NotifieeConst() override = 0;

    virtual void onEnabled() {}
    virtual void onChanges() {}
    virtual void onColour() {}
    virtual void onUptime() {}
    virtual void onTitle() {}
    virtual void onGateway() {}
    virtual void onHome() {}
    // Two overloads share this name. This one says which VLAN the change concerns and is the one
    // vniOfVlanNotify selects; the other carries no key. A subclass that overrides just one of
    // them hides the other from calls made through its own type.
    virtual void onVniOfVlan(Bridging::VlanId) {}
    // These two are never called.
    virtual void onVniOfVlankivImmediate() {}
    virtual void onVniOfVlan() {}
    virtual void onHits(const Place&) {}
    // These two are never called.
    virtual void onHitskivImmediate() {}
    virtual void onHits() {}
    virtual void onMember(Corvel::IpAddr) {}
    // These two are never called.
    virtual void onMemberkivImmediate() {}
    virtual void onMember() {}
    virtual void onPart(const Place&) {}
    // These two are never called.
    virtual void onPartkivImmediate() {}
    virtual void onPart() {}
    virtual void onRank(Corvel::IpAddr) {}
    // These two are never called.
    virtual void onRankkivImmediate() {}
    virtual void onRank() {}
    virtual void onJournal(Kiv::String) {}
    // These two are never called.
    virtual void onJournalkivImmediate() {}
    virtual void onJournal() {}
    virtual void onCard(Corvel::IntfId) {}
    // These two are never called.
    virtual void onCardkivImmediate() {}
    virtual void onCard() {}
    virtual void onLog() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Strips the const that the base returns, which is what lets a Notifiee call the setters of
    // the Host it watches. A class derived straight from NotifieeConst gets read access only.
    // Writing through the result is undefined if the Host object was itself defined const.
    Host* notifier() const noexcept { return const_cast<Host*>(NotifieeConst::notifier()); }
  };
  // Left incomplete here and nested, so code that includes this header can name the type but not
  // create one or call into it.
  class GenericNotifiee_;

  explicit Host(Kiv::Name name);
  ~Host() override;

  bool enabled() const { return enabled_; }
  // The write goes through Attribute and not straight to enabled_, because Scalar is given
  // onEnabled together with the field. Assigning the field by hand would leave that callback out.
  // The other scalar setters follow the same path.
  void enabledIs(bool value) { Attribute::enabled::set(*this, value); }

  std::uint64_t changes() const { return changes_; }
  std::uint64_t changesInc(const std::uint64_t& summand) {
    return Attribute::changes::add(*this, summand);
  }
  void changesIs(const std::uint64_t& value) { Attribute::changes::set(*this, value); }

  Colour colour() const { return colour_; }
  void colourIs(Colour value) { Attribute::colour::set(*this, value); }

  /// Seconds
  double uptime() const { return uptime_; }
  void uptimeIs(const double& value) { Attribute::uptime::set(*this, value); }

  // Returns a copy, like the other scalar getters of Host. The caller keeps the value as it was at
  // the time of the call, and changing the copy leaves the host as it is.
  Kiv::String title() const { return title_; }
  void titleIs(Kiv::String value) { Attribute::title::set(*this, value); }

  Corvel::IpAddr gateway() const { return gateway_; }
  void gatewayIs(Corvel::IpAddr value) { Attribute::gateway::set(*this, value); }

  Place home() const { return home_; }
  void homeIs(const Place& value) { Attribute::home::set(*this, value); }

  struct KivVniOfVlan : Kiv::ValueEntry<KivVniOfVlan, Bridging::VlanId, Vxlan::VniOrNone> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfVniOfVlan = Kiv::HashMap<KivVniOfVlan, Bridging::VlanId, Vxlan::VniOrNone>;
  // This is a reference into the host and not a snapshot: later changes show through it, and it
  // must not outlive the host. It is const, so entries are added and removed through the methods
  // below.
  const EntriesOfVniOfVlan& vniOfVlan() const noexcept { return vniOfVlan_; }
  Vxlan::VniOrNone vniOfVlan(Bridging::VlanId key) const {
    return Attribute::vniOfVlan::get(*this, key);
  }
  Kiv::Ptr<KivVniOfVlan> newVniOfVlan(Bridging::VlanId key, Vxlan::VniOrNone value) {
    return Attribute::vniOfVlan::create(*this, key, value);
  }
  Vxlan::VniOrNone vniOfVlanDel(Bridging::VlanId key) {
    return Attribute::vniOfVlan::remove(*this, key);
  }
  // Takes a position in place of a key, for a caller that is already walking the collection. An
  // iterator to an entry that has been removed must not be passed again.
  Vxlan::VniOrNone vniOfVlanDel(const EntriesOfVniOfVlan::Iterator& entry) {
    return Attribute::vniOfVlan::remove(*this, entry);
  }
  // Removes through vniOfVlanDel for each entry and doesn't clear the map in one step. Whatever a
  // single removal does therefore happens here as well, and a change to vniOfVlanDel applies to
  // both.
  void vniOfVlanDelAll() {
    Kiv::attribute::removeAll(*this, vniOfVlan_, [this](const auto& entry) {
      vniOfVlanDel(entry);
    });
  }
  // The bare name onVniOfVlan stands for two overloads, so its address alone would be ambiguous.
  // The wrapper keyed() settles on the one that takes a key.
  void vniOfVlanNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onVniOfVlan)>(*this, key);
  }
  void vniOfVlanIs(Bridging::VlanId key, Vxlan::VniOrNone value) {
    Attribute::vniOfVlan::set(*this, key, value);
  }

  struct KivHits : Kiv::ValueEntry<KivHits, Place, std::uint32_t> { using ValueEntry::ValueEntry; };
  using EntriesOfHits = Kiv::HashMap<KivHits, Place, std::uint32_t>;
  const EntriesOfHits& hits() const noexcept { return hits_; }
  std::uint32_t hits(const Place& key) const { return Attribute::hits::get(*this, key); }
  Kiv::Ptr<KivHits> newHits(const Place& key, std::uint32_t value) {
    return Attribute::hits::create(*this, key, value);
  }
  std::uint32_t hitsDel(const Place& key) { return Attribute::hits::remove(*this, key); }
  std::uint32_t hitsDel(const EntriesOfHits::Iterator& entry) {
    return Attribute::hits::remove(*this, entry);
  }
  void hitsDelAll() {
    Kiv::attribute::removeAll(*this, hits_, [this](const auto& entry) { hitsDel(entry); });
  }
  // Takes the key by value, where hitsIs and hitsDel take a reference. The copy stays valid during
  // the callbacks even if the entry that supplied the key is gone by then.
  void hitsNotify(Place key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onHits)>(*this, key);
  }
  std::uint32_t hitsInc(const Place& key, std::uint32_t summand) {
    return Attribute::hits::add(*this, key, summand);
  }
  void hitsIs(const Place& key, std::uint32_t value) { Attribute::hits::set(*this, key, value); }

  struct KivMember : Kiv::ValueEntry<KivMember, Corvel::IpAddr, bool> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfMember = Kiv::HashMap<KivMember, Corvel::IpAddr, bool>;
  const EntriesOfMember& member() const noexcept { return member_; }
  // A bool has no spare value that could stand for a missing key. To find out whether a key is
  // stored at all, look in the collection that the overload without arguments returns.
  bool member(Corvel::IpAddr key) const { return Attribute::member::get(*this, key); }
  Kiv::Ptr<KivMember> newMember(Corvel::IpAddr key, bool value) {
    return Attribute::member::create(*this, key, value);
  }
  bool memberDel(Corvel::IpAddr key) { return Attribute::member::remove(*this, key); }
  bool memberDel(const EntriesOfMember::Iterator& entry) {
    return Attribute::member::remove(*this, entry);
  }
  void memberDelAll() {
    Kiv::attribute::removeAll(*this, member_, [this](const auto& entry) { memberDel(entry); });
  }
  void memberNotify(Corvel::IpAddr key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onMember)>(*this, key);
  }
  void memberIs(Corvel::IpAddr key, bool value) { Attribute::member::set(*this, key, value); }

  // The key isn't stored beside the element but read from it through Part::place. That works
  // because Part has no setter for its place.
  struct KivPart : Kiv::ElementEntry<KivPart, Part, &Part::place> {
    using ElementEntry::ElementEntry;
  };
  using EntriesOfPart = Kiv::HashMap<KivPart, Place, Part>;
  const EntriesOfPart& part() const noexcept { return part_; }
  // Gives a copy of the stored Part. Changing its colour or label has no effect on the host until
  // the copy is handed back with partIs.
  Part part(const Place& key) const { return Attribute::part::get(*this, key); }
  Kiv::Ptr<KivPart> newPart(const Part& element) { return Attribute::part::create(*this, element); }
  Part partDel(const Place& key) { return Attribute::part::remove(*this, key); }
  Part partDel(const EntriesOfPart::Iterator& entry) {
    return Attribute::part::remove(*this, entry);
  }
  void partDelAll() {
    Kiv::attribute::removeAll(*this, part_, [this](const auto& entry) { partDel(entry); });
  }
  void partNotify(Place key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onPart)>(*this, key);
  }
  // No key argument is needed, as the element brings its own. A Part with another place addresses
  // another entry, so moving a part also takes a partDel for the old place.
  void partIs(const Part& element) { Attribute::part::set(*this, element); }

  // The one collection of Host that is a red-black tree and not a hash map. Such a tree keeps its
  // nodes ordered by key, so code that walks it may depend on that order, which a hash map
  // wouldn't give.
  struct KivRank : Kiv::RbTreeNode<KivRank, Corvel::IpAddr, bool> { using RbTreeNode::RbTreeNode; };
  using EntriesOfRank = Kiv::RbTreeMap<KivRank, Corvel::IpAddr, bool>;
  const EntriesOfRank& rank() const noexcept { return rank_; }
  bool rank(Corvel::IpAddr key) const { return Attribute::rank::get(*this, key); }
  Kiv::Ptr<KivRank> newRank(Corvel::IpAddr key, bool value) {
    return Attribute::rank::create(*this, key, value);
  }
  bool rankDel(Corvel::IpAddr key) { return Attribute::rank::remove(*this, key); }
  bool rankDel(const EntriesOfRank::Iterator& entry) {
    return Attribute::rank::remove(*this, entry);
  }
  void rankDelAll() {
    Kiv::attribute::removeAll(*this, rank_, [this](const auto& entry) { rankDel(entry); });
  }
  void rankNotify(Corvel::IpAddr key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onRank)>(*this, key);
  }
  void rankIs(Corvel::IpAddr key, bool value) { Attribute::rank::set(*this, key, value); }

  // The values are pointers to const Log: the journal refers to logs that exist elsewhere and
  // gives no way to change them. Compare card, whose entries are made from a key and a model.
  struct KivJournal : Kiv::ValueEntry<KivJournal, Kiv::String, Kiv::Ptr<const Log>> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfJournal = Kiv::HashMap<KivJournal, Kiv::String, Kiv::Ptr<const Log>>;
  const EntriesOfJournal& journal() const noexcept { return journal_; }
  Kiv::Ptr<const Log> journal(Kiv::String key) const { return Attribute::journal::get(*this, key); }
  Kiv::Ptr<KivJournal> newJournal(Kiv::String key, const Kiv::Ptr<const Log>& value) {
    return Attribute::journal::create(*this, key, value);
  }
  Kiv::Ptr<const Log> journalDel(Kiv::String key) { return Attribute::journal::remove(*this, key); }
  Kiv::Ptr<const Log> journalDel(const EntriesOfJournal::Iterator& entry) {
    return Attribute::journal::remove(*this, entry);
  }
  void journalDelAll() {
    Kiv::attribute::removeAll(*this, journal_, [this](const auto& entry) { journalDel(entry); });
  }
  void journalNotify(Kiv::String key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onJournal)>(*this, key);
  }
  void journalIs(Kiv::String key, const Kiv::Ptr<const Log>& value) {
    Attribute::journal::set(*this, key, value);
  }

  using EntriesOfCard = Kiv::HashMap<Card, Corvel::IntfId, Card>;
  // Card is both the node type and the value type of this map, so there is no separate entry
  // struct as for the other collections.
  const EntriesOfCard& card() const noexcept { return card_; }
  // A const Host still hands out a Card that can be changed. The const covers which cards the host
  // has, not their contents.
  Kiv::Ptr<Card> card(Corvel::IntfId key) const { return Attribute::card::get(*this, key); }
  Kiv::ValidPtr<Card> newCard(Corvel::IntfId key, Kiv::String model) {
    return Attribute::card::create(*this, key, model);
  }
  Kiv::Ptr<Card> cardDel(Corvel::IntfId key) { return Attribute::card::remove(*this, key); }
  Kiv::Ptr<Card> cardDel(const EntriesOfCard::Iterator& entry) {
    return Attribute::card::remove(*this, entry);
  }
  void cardDelAll() {
    Kiv::attribute::removeAll(*this, card_, [this](const auto& entry) { cardDel(entry); });
  }
  void cardNotify(Corvel::IntfId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onCard)>(*this, key);
  }
  // Takes what is needed to describe a Card and not a finished one, and returns the Card so that
  // the caller can go on to set it up.
  Kiv::ValidPtr<Card> cardIs(Corvel::IntfId key, Kiv::String model) {
    return Attribute::card::set(*this, key, model);
  }

  Kiv::Ptr<Log> log() const { return log_; }
  Kiv::ValidPtr<Log> newLog(Kiv::Name name) { return Attribute::log::create(name); }
  Kiv::Ptr<Log> logDel() { return Attribute::log::remove(*this); }
  Kiv::ValidPtr<Log> logIs(Kiv::Name name) { return Attribute::log::set(*this, name); }

  // Static and constexpr, so it can size an array or serve in a static_assert without a Host at
  // hand.
  static constexpr std::uint16_t maxCards() { return 8; }

  std::uint32_t cardCount() const;

  // The return type is wider than the arguments. Two 16-bit values can total 65535 + 65535 =
  // 131070, which fits in 32 bits but not in 16.
  std::uint32_t sum(std::uint16_t a, std::uint16_t b) const;

  /// Forgets all members
  void reset();

  // Lets code that holds just a base pointer reach the type record of the actual class. A class
  // derived from Host would report Host unless it overrides this too.
  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;
  Kiv::Ptr<Kiv::PtrInterface> mapNext;  // in the map that holds it

 protected:
  // Host overrides this while Log and Meter don't; it is the class with child attributes, card and
  // log. Since it is noexcept, an exception that leaves it ends the program.
  void kivChildrenDel() noexcept override;

 private:
  // The empty braces matter for the built-in types: without them, reading the value before the
  // first write would be undefined. With them, enabled starts false and the numbers start at zero.
  bool enabled_{};
  std::uint64_t changes_{};
  // Named outright, so a new Host stays blue even if the enumerators of Colour are put in another
  // order.
  Colour colour_ = Colour::blue;
  double uptime_{};
  Kiv::String title_;
  Corvel::IpAddr gateway_ = Corvel::IpAddr(0x0a000001);
  Place home_;
  EntriesOfVniOfVlan vniOfVlan_;
  EntriesOfHits hits_;
  EntriesOfMember member_;
  EntriesOfPart part_;
  EntriesOfRank rank_;
  EntriesOfJournal journal_;
  EntriesOfCard card_;
  // Members are destroyed in reverse order of declaration, so this pointer goes first, then card_,
  // then journal_. Moving a field changes that order.
  Kiv::Ptr<Log> log_;

  // Binds each field to the public methods that work on it. The inline methods above can use it
  // although it comes later, since their bodies are compiled as if placed after the class. In
  // byKey the type must match the parameter of the Del overload exactly: const Place& for hits,
  // but plain Bridging::VlanId for vniOfVlan.
  struct Attribute {
    using enabled =
        Kiv::attribute::Scalar<&Host::enabled_, &Host::enabledIs, &NotifieeConst::onEnabled>;
    using changes =
        Kiv::attribute::Scalar<&Host::changes_, &Host::changesIs, &NotifieeConst::onChanges>;
    using colour =
        Kiv::attribute::Scalar<&Host::colour_, &Host::colourIs, &NotifieeConst::onColour>;
    using uptime =
        Kiv::attribute::Scalar<&Host::uptime_, &Host::uptimeIs, &NotifieeConst::onUptime>;
    using title = Kiv::attribute::Scalar<&Host::title_, &Host::titleIs, &NotifieeConst::onTitle>;
    using gateway =
        Kiv::attribute::Scalar<&Host::gateway_, &Host::gatewayIs, &NotifieeConst::onGateway>;
    using home = Kiv::attribute::Scalar<&Host::home_, &Host::homeIs, &NotifieeConst::onHome>;
    using vniOfVlan = Kiv::attribute::ValueMap<&Host::vniOfVlan_, &Host::vniOfVlanIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Host::vniOfVlanDel), &Host::vniOfVlanNotify>;
    using hits = Kiv::attribute::ValueMap<&Host::hits_, &Host::hitsIs,
        Kiv::attribute::byKey<const Place&>(&Host::hitsDel), &Host::hitsNotify>;
    using member = Kiv::attribute::ValueMap<&Host::member_, &Host::memberIs,
        Kiv::attribute::byKey<Corvel::IpAddr>(&Host::memberDel), &Host::memberNotify>;
    using part = Kiv::attribute::ElementMap<&Host::part_, &Host::partIs,
        Kiv::attribute::byKey<const Place&>(&Host::partDel), &Host::partNotify>;
    using rank = Kiv::attribute::ValueMap<&Host::rank_, &Host::rankIs,
        Kiv::attribute::byKey<Corvel::IpAddr>(&Host::rankDel), &Host::rankNotify>;
    using journal = Kiv::attribute::ReferenceMap<&Host::journal_, &Host::journalIs,
        Kiv::attribute::byKey<Kiv::String>(&Host::journalDel), &Host::journalNotify>;
    using card = Kiv::attribute::ChildMap<271, &Host::card_, &Host::cardIs,
        Kiv::attribute::byKey<Corvel::IntfId>(&Host::cardDel), &Host::cardNotify, &Card::model>;
    using log = Kiv::attribute::SingleChild<272, &Host::log_, &Host::logIs, &Host::logDel,
        &NotifieeConst::onLog>;
  };
  // Declared without a bound, so its length is known only where it is defined.
  static const Kiv::AttributeAccess kivAccess[];
};

// Has the same form as logFactory and meterFactory, which pass the name on to Kiv::allocate.
Kiv::ValidPtr<Host> hostFactory(Kiv::Name name);

}  // namespace Test
