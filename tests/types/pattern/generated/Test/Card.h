// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"
#include "Test/Device.h"

namespace Test {

/// One whose constructor takes more than the key.
class Card : public Kiv::Tracked<Card, Device> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Card, Device::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    // Being pure, this keeps NotifieeConst abstract even though every callback has a default. The
    // body is in the source file.
    ~NotifieeConst() override = 0;

    virtual void onVoltage() {}
    // The key tells which entry changed. A class that overrides one form of onLoad hides the
    // others for calls made through that class.
    virtual void onLoad(Bridging::VlanId) {}
    // These two are never called.
    virtual void onLoadkivImmediate() {}
    virtual void onLoad() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // The const_cast turns the const view of NotifieeConst into one through which a notifiee may
    // call setters such as voltageIs.
    Card* notifier() const noexcept { return const_cast<Card*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  Card(Corvel::IntfId slot, Kiv::String model);
  ~Card() override;

  std::uint16_t voltage() const { return voltage_; }
  void voltageIs(std::uint16_t value) { Attribute::voltage::set(*this, value); }

  // Names itself as the first template argument, so the base can work with the finished entry
  // type. The inherited constructors spare it any of its own.
  struct KivLoad : Kiv::ValueEntry<KivLoad, Bridging::VlanId, double> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfLoad = Kiv::HashMap<KivLoad, Bridging::VlanId, double>;
  const EntriesOfLoad& load() const noexcept { return load_; }
  double load(Bridging::VlanId key) const { return Attribute::load::get(*this, key); }
  Kiv::Ptr<KivLoad> newLoad(Bridging::VlanId key, const double& value) {
    return Attribute::load::create(*this, key, value);
  }
  double loadDel(Bridging::VlanId key) { return Attribute::load::remove(*this, key); }
  double loadDel(const EntriesOfLoad::Iterator& entry) {
    return Attribute::load::remove(*this, entry);
  }
  void loadDelAll() {
    // The lambda names loadDel, not Attribute::load::remove, so a change to loadDel also takes
    // effect when the whole map is cleared.
    Kiv::attribute::removeAll(*this, load_, [this](const auto& entry) { loadDel(entry); });
  }
  void loadNotify(Bridging::VlanId key) {
    // Selects the onLoad that takes a VlanId, so notifiees learn the key and not just that the map
    // changed.
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onLoad)>(*this, key);
  }
  void loadIs(Bridging::VlanId key, const double& value) {
    Attribute::load::set(*this, key, value);
  }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;
  Kiv::Ptr<Kiv::PtrInterface> mapNext;  // in the map that holds it

 private:
  // A new Card reports 230 until voltageIs is called, as the constructor does not touch this
  // field.
  std::uint16_t voltage_ = 230;
  EntriesOfLoad load_;

  // byKey picks the loadDel that takes a VlanId. A plain &Card::loadDel would be ambiguous because
  // of the overload for iterators.
  struct Attribute {
    using voltage =
        Kiv::attribute::Scalar<&Card::voltage_, &Card::voltageIs, &NotifieeConst::onVoltage>;
    using load = Kiv::attribute::ValueMap<&Card::load_, &Card::loadIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Card::loadDel), &Card::loadNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Card> cardFactory(Corvel::IntfId slot, Kiv::String model);

}  // namespace Test
