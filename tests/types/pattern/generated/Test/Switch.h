// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Corvel/IntfId.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Child.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"
#include "Test/Card.h"
#include "Test/Log.h"

namespace Test {

/// An entity whose setters users can override.
class Switch : public Kiv::Tracked<Switch, Kiv::NamedEntity> {
 public:
  // A base for watchers that see the switch as const. Each callback does nothing by default, so a
  // subclass overrides only what it wants to hear of.
  class NotifieeConst : public Kiv::NotifieeOf<Switch, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    // Keeps the class abstract although none of its callbacks is pure.
    ~NotifieeConst() override = 0;

    virtual void onState() {}
    virtual void onVlan(Bridging::VlanId) {}
    // These two are never called.
    virtual void onVlankivImmediate() {}
    virtual void onVlan() {}
    virtual void onLog() {}
    // cardNotify() uses this overload; its key says which card is meant.
    virtual void onCard(Corvel::IntfId) {}
    // These two are never called.
    virtual void onCardkivImmediate() {}
    virtual void onCard() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Removes the const that the base's version adds, so that a watcher may call setters such as
    // stateIs().
    Switch* notifier() const noexcept { return const_cast<Switch*>(NotifieeConst::notifier()); }
  };
  // Only declared here, because its body is needed in Switch.cpp alone.
  class GenericNotifiee_;

  explicit Switch(Kiv::Name name);
  ~Switch() override;

  bool state() const { return state_; }
  // An override that still wants the value stored has to call Switch::stateIs(). Attribute::state
  // holds a pointer to this method, and a call through that pointer reaches the override.
  virtual void stateIs(bool value) { Attribute::state::set(*this, value); }

  // A bool cannot be an entry of the map by itself, so this struct carries it with its key. For
  // card no such struct is needed, as Card is both entry and value.
  struct KivVlan : Kiv::ValueEntry<KivVlan, Bridging::VlanId, bool> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfVlan = Kiv::HashMap<KivVlan, Bridging::VlanId, bool>;
  const EntriesOfVlan& vlan() const noexcept { return vlan_; }
  bool vlan(Bridging::VlanId key) const { return Attribute::vlan::get(*this, key); }
  Kiv::Ptr<KivVlan> newVlan(Bridging::VlanId key, bool value) {
    return Attribute::vlan::create(*this, key, value);
  }
  // There are two virtual overloads, by key and by position. A subclass that must see each removal
  // has to override both.
  virtual bool vlanDel(Bridging::VlanId key) { return Attribute::vlan::remove(*this, key); }
  virtual bool vlanDel(const EntriesOfVlan::Iterator& entry) {
    return Attribute::vlan::remove(*this, entry);
  }
  void vlanDelAll() {
    // Calls the virtual vlanDel() for each entry instead of clearing the map, so overrides take
    // part in a bulk removal as well.
    Kiv::attribute::removeAll(*this, vlan_, [this](const auto& entry) { vlanDel(entry); });
  }
  // An override can act on a change before or after the watchers are told, or keep the notice back
  // by not calling this version.
  virtual void vlanNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onVlan)>(*this, key);
  }
  virtual void vlanIs(Bridging::VlanId key, bool value) { Attribute::vlan::set(*this, key, value); }

  Kiv::Ptr<Log> log() const { return log_; }
  // Gets no reference to the switch, so the new log does not replace log_; use logIs() for that.
  Kiv::ValidPtr<Log> newLog(Kiv::Name name) { return Attribute::log::create(name); }
  virtual Kiv::Ptr<Log> logDel() { return Attribute::log::remove(*this); }
  virtual Kiv::Ptr<Log> logIs(Kiv::Name name) { return Attribute::log::set(*this, name); }

  using EntriesOfCard = Kiv::HashMap<Card, Corvel::IntfId, Card>;
  const EntriesOfCard& card() const noexcept { return card_; }
  Kiv::Ptr<Card> card(Corvel::IntfId key) const { return Attribute::card::get(*this, key); }
  // Not virtual, unlike cardIs(), so a subclass cannot step in here.
  Kiv::ValidPtr<Card> newCard(Corvel::IntfId key, Kiv::String model) {
    return Attribute::card::create(*this, key, model);
  }
  virtual Kiv::Ptr<Card> cardDel(Corvel::IntfId key) { return Attribute::card::remove(*this, key); }
  virtual Kiv::Ptr<Card> cardDel(const EntriesOfCard::Iterator& entry) {
    return Attribute::card::remove(*this, entry);
  }
  void cardDelAll() {
    Kiv::attribute::removeAll(*this, card_, [this](const auto& entry) { cardDel(entry); });
  }
  virtual void cardNotify(Corvel::IntfId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onCard)>(*this, key);
  }
  // model is needed besides the key because a Card takes both, in this order.
  virtual Kiv::Ptr<Card> cardIs(Corvel::IntfId key, Kiv::String model) {
    return Attribute::card::set(*this, key, model);
  }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 protected:
  // Called from the destructor, so it must not rely on anything a subclass adds.
  void kivChildrenDel() noexcept override;

 private:
  // False until stateIs() is called; the constructor does not set it.
  bool state_{};
  EntriesOfVlan vlan_;
  Kiv::Ptr<Log> log_;
  EntriesOfCard card_;

  // Links each attribute's storage with its setter, its remover and its callback. The members
  // named are virtual in most cases, and a call through a pointer to a virtual member still finds
  // the override. log and card repeat their identifiers, 260 and 261, which must equal those in
  // Switch.cpp. card also passes &Card::model, the argument besides the key.
  struct Attribute {
    using state =
        Kiv::attribute::Scalar<&Switch::state_, &Switch::stateIs, &NotifieeConst::onState>;
    using vlan = Kiv::attribute::ValueMap<&Switch::vlan_, &Switch::vlanIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Switch::vlanDel), &Switch::vlanNotify>;
    using log = Kiv::attribute::SingleChild<260, &Switch::log_, &Switch::logIs, &Switch::logDel,
        &NotifieeConst::onLog>;
    using card = Kiv::attribute::ChildMap<261, &Switch::card_, &Switch::cardIs,
        Kiv::attribute::byKey<Corvel::IntfId>(&Switch::cardDel), &Switch::cardNotify, &Card::model>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Switch> switchFactory(Kiv::Name name);

}  // namespace Test
