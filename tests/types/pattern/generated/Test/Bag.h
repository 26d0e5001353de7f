// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"
#include "Test/Place.h"

namespace Test {

/// One that nothing finds.
class Bag : public Kiv::Tracked<Bag, Kiv::Entity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Bag, Kiv::Entity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    virtual void onPlace(Bridging::VlanId) {}
    // These two are never called.
    virtual void onPlacekivImmediate() {}
    virtual void onPlace() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    Bag* notifier() const noexcept { return const_cast<Bag*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  Bag();
  ~Bag() override;

  struct KivPlace : Kiv::ValueEntry<KivPlace, Bridging::VlanId, Place> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfPlace = Kiv::HashMap<KivPlace, Bridging::VlanId, Place>;
  const EntriesOfPlace& place() const noexcept { return place_; }
  Place place(Bridging::VlanId key) const { return Attribute::place::get(*this, key); }
  Kiv::Ptr<KivPlace> newPlace(Bridging::VlanId key, const Place& value) {
    return Attribute::place::create(*this, key, value);
  }
  Place placeDel(Bridging::VlanId key) { return Attribute::place::remove(*this, key); }
  Place placeDel(const EntriesOfPlace::Iterator& entry) {
    return Attribute::place::remove(*this, entry);
  }
  void placeDelAll() {
    Kiv::attribute::removeAll(*this, place_, [this](const auto& entry) { placeDel(entry); });
  }
  void placeNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onPlace)>(*this, key);
  }
  void placeIs(Bridging::VlanId key, const Place& value) {
    Attribute::place::set(*this, key, value);
  }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 private:
  EntriesOfPlace place_;

  struct Attribute {
    using place = Kiv::attribute::ValueMap<&Bag::place_, &Bag::placeIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Bag::placeDel), &Bag::placeNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Bag> bagFactory();

}  // namespace Test
