// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Corvel/IntfId.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"

namespace Test {

/// A level on which others stand.
class Device : public Kiv::Tracked<Device, Kiv::Entity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Device, Kiv::Entity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    // Makes the class abstract without forcing a derived notifiee to override any of the callbacks
    // below.
    ~NotifieeConst() override = 0;

    virtual void onNeighbour() {}
    virtual void onSpeed() {}
    virtual void onPort(Bridging::VlanId) {}
    // These two are never called.
    virtual void onPortkivImmediate() {}
    virtual void onPort() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Replaces the const access of NotifieeConst with one that also allows setters to be called.
    Device* notifier() const noexcept { return const_cast<Device*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  ~Device() override;

  /// Takes over its speed
  virtual void follow(const Kiv::Ptr<const Device>& other);

  virtual Kiv::Ptr<const Kiv::Entity> controller() const { return controller_; }
  // Chosen for a non-const Device. A const Device gets the form above, through which the
  // controller cannot be changed.
  virtual Kiv::Ptr<Kiv::Entity> controller() { return controller_; }

  Corvel::IntfId slot() const { return slot_; }
  // Returns a reference to the field, so it must not outlive the Device. The field is const, which
  // keeps the key stable while a map holds the object.
  const Corvel::IntfId& mapKey() const noexcept { return slot_; }

  Kiv::String model() const { return model_; }

  Kiv::Ptr<const Device> neighbour() const { return neighbour_; }
  // Attribute is private, so an override in a derived class has to call Device::neighbourIs to
  // store the value.
  virtual void neighbourIs(const Kiv::Ptr<const Device>& value) {
    Attribute::neighbour::set(*this, value);
  }

  std::uint32_t speed() const { return speed_; }
  virtual std::uint32_t speedInc(std::uint32_t summand) {
    return Attribute::speed::add(*this, summand);
  }
  virtual void speedIs(std::uint32_t value) { Attribute::speed::set(*this, value); }

  bool isFast() const;

  // A constant with no field behind it. It is static, yet the access table can still offer it next
  // to the real attributes.
  static constexpr std::uint32_t fastSpeed() { return 1000; }

  struct KivPort : Kiv::ValueEntry<KivPort, Bridging::VlanId, bool> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfPort = Kiv::HashMap<KivPort, Bridging::VlanId, bool>;
  const EntriesOfPort& port() const noexcept { return port_; }
  bool port(Bridging::VlanId key) const { return Attribute::port::get(*this, key); }
  Kiv::Ptr<KivPort> newPort(Bridging::VlanId key, bool value) {
    return Attribute::port::create(*this, key, value);
  }
  virtual bool portDel(Bridging::VlanId key) { return Attribute::port::remove(*this, key); }
  // Both forms of portDel are virtual and independent. A class that overrides just the one with a
  // key does not see removals made by iterator, and it also hides this form from its own callers.
  virtual bool portDel(const EntriesOfPort::Iterator& entry) {
    return Attribute::port::remove(*this, entry);
  }
  void portDelAll() {
    // portDelAll is not virtual itself, but the call to portDel is, so overrides in derived
    // classes also take part when the map is cleared.
    Kiv::attribute::removeAll(*this, port_, [this](const auto& entry) { portDel(entry); });
  }
  virtual void portNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onPort)>(*this, key);
  }
  virtual void portIs(Bridging::VlanId key, bool value) { Attribute::port::set(*this, key, value); }

  virtual void isFastIs(bool value);
  // Assigns directly and tells no notifiee, unlike neighbourIs and speedIs. There is no callback
  // for the controller.
  virtual void controllerIs(const Kiv::Ptr<Kiv::Entity>& entity) { controller_ = entity; }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 protected:
  // Protected, so a Device exists only as part of a derived object such as Card.
  Device(Corvel::IntfId slot, Kiv::String model);

 private:
  const Corvel::IntfId slot_;
  const Kiv::String model_;
  // Points to a const Device, so the neighbour can be read through it but not changed.
  Kiv::Ptr<const Device> neighbour_;
  std::uint32_t speed_{};
  Kiv::Ptr<Kiv::Entity> controller_;
  EntriesOfPort port_;

  // The setters named here are virtual, and a pointer to a virtual member calls the override of
  // the actual object. Changes made through these pointers therefore reach derived classes.
  struct Attribute {
    using neighbour = Kiv::attribute::Scalar<&Device::neighbour_, &Device::neighbourIs,
        &NotifieeConst::onNeighbour>;
    using speed =
        Kiv::attribute::Scalar<&Device::speed_, &Device::speedIs, &NotifieeConst::onSpeed>;
    using port = Kiv::attribute::ValueMap<&Device::port_, &Device::portIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Device::portDel), &Device::portNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

}  // namespace Test
