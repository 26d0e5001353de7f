// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/attribute/Child.h"
#include "Kiv/attribute/notify.h"
#include "Test/Bay.h"

namespace Test {

/// One that opens as a directory.
class Rack : public Kiv::Tracked<Rack, Kiv::NamedEntity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Rack, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    virtual void onBay(Bridging::VlanId) {}
    // These two are never called.
    virtual void onBaykivImmediate() {}
    virtual void onBay() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    Rack* notifier() const noexcept { return const_cast<Rack*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  explicit Rack(Kiv::Name name);
  ~Rack() override;

  using EntriesOfBay = Kiv::HashMap<Bay, Bridging::VlanId, Bay>;
  const EntriesOfBay& bay() const noexcept { return bay_; }
  Kiv::Ptr<Bay> bay(Bridging::VlanId key) const { return Attribute::bay::get(*this, key); }
  Kiv::ValidPtr<Bay> newBay(Bridging::VlanId key) { return Attribute::bay::create(*this, key); }
  Kiv::Ptr<Bay> bayDel(Bridging::VlanId key) { return Attribute::bay::remove(*this, key); }
  Kiv::Ptr<Bay> bayDel(const EntriesOfBay::Iterator& entry) {
    return Attribute::bay::remove(*this, entry);
  }
  void bayDelAll() { for (EntriesOfBay::Iterator entry(&bay_); entry; ++entry) bayDel(entry); }
  void bayNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onBay)>(*this, key);
  }
  Kiv::ValidPtr<Bay> bayIs(Bridging::VlanId key) { return Attribute::bay::set(*this, key); }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 private:
  EntriesOfBay bay_;

  struct Attribute {
    using bay = Kiv::attribute::ChildMap<258, &Rack::bay_, &Rack::bayIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Rack::bayDel), &Rack::bayNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Rack> rackFactory(Kiv::Name name);

}  // namespace Test
