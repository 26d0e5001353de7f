// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Child.h"
#include "Kiv/attribute/notify.h"
#include "Test/Bay.h"
#include "Test/Host.h"

namespace Test {

/// One that opens as a directory, and has levels below it.
class Rack : public Kiv::Tracked<Rack, Kiv::NamedEntity> {
 public:
  // The callbacks have empty bodies, so a subclass overrides just those it needs. Overriding one
  // overload of onBay or onHost hides the other in that subclass.
  class NotifieeConst : public Kiv::NotifieeOf<Rack, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    // Pure, so that this class cannot be instantiated itself; the body is in Rack.cpp.
    ~NotifieeConst() override = 0;

    // This overload gets the key of the entry concerned and is the one that bayNotify() uses. The
    // overload without a parameter carries no key.
    virtual void onBay(Bridging::VlanId) {}
    // These two are never called.
    virtual void onBaykivImmediate() {}
    virtual void onBay() {}
    virtual void onHost(Kiv::Name) {}
    // These two are never called.
    virtual void onHostkivImmediate() {}
    virtual void onHost() {}
    virtual void onSpare() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Hides the base's method of the same name and removes const, so that a Notifiee can change
    // the rack it watches.
    Rack* notifier() const noexcept { return const_cast<Rack*>(NotifieeConst::notifier()); }
  };
  // Defined in Rack.cpp, so to other files it is an incomplete type.
  class GenericNotifiee_;

  explicit Rack(Kiv::Name name);
  ~Rack() override;

  using EntriesOfBay = Kiv::HashMap<Bay, Bridging::VlanId, Bay>;
  const EntriesOfBay& bay() const noexcept { return bay_; }
  // Attribute is declared further down, which is allowed here because member bodies are compiled
  // as if after the whole class.
  Kiv::Ptr<Bay> bay(Bridging::VlanId key) const { return Attribute::bay::get(*this, key); }
  Kiv::ValidPtr<Bay> newBay(Bridging::VlanId key) { return Attribute::bay::create(*this, key); }
  Kiv::Ptr<Bay> bayDel(Bridging::VlanId key) { return Attribute::bay::remove(*this, key); }
  // Removes by position in the map instead of by key. bayDelAll() comes through bayDel() too, so
  // removal code lives in one place, Attribute::bay.
  Kiv::Ptr<Bay> bayDel(const EntriesOfBay::Iterator& entry) {
    return Attribute::bay::remove(*this, entry);
  }
  void bayDelAll() {
    Kiv::attribute::removeAll(*this, bay_, [this](const auto& entry) { bayDel(entry); });
  }
  // keyed() picks the overload of onBay that takes a key; the bare name would be ambiguous.
  void bayNotify(Bridging::VlanId key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onBay)>(*this, key);
  }
  Kiv::ValidPtr<Bay> bayIs(Bridging::VlanId key) { return Attribute::bay::set(*this, key); }

  using EntriesOfHost = Kiv::HashMap<Host, Kiv::Name, Host>;
  const EntriesOfHost& host() const noexcept { return host_; }
  Kiv::Ptr<Host> host(Kiv::Name key) const { return Attribute::host::get(*this, key); }
  Kiv::ValidPtr<Host> newHost(Kiv::Name key) { return Attribute::host::create(*this, key); }
  Kiv::Ptr<Host> hostDel(Kiv::Name key) { return Attribute::host::remove(*this, key); }
  Kiv::Ptr<Host> hostDel(const EntriesOfHost::Iterator& entry) {
    return Attribute::host::remove(*this, entry);
  }
  void hostDelAll() {
    // The lambda is needed because hostDel is overloaded and cannot be passed by name alone.
    Kiv::attribute::removeAll(*this, host_, [this](const auto& entry) { hostDel(entry); });
  }
  void hostNotify(Kiv::Name key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onHost)>(*this, key);
  }
  Kiv::ValidPtr<Host> hostIs(Kiv::Name key) { return Attribute::host::set(*this, key); }

  Kiv::Ptr<Host> spare() const { return spare_; }
  // create gets only the name and not this rack, so spare_ stays as it is. spareIs() is the call
  // that hands over the rack.
  Kiv::ValidPtr<Host> newSpare(Kiv::Name name) { return Attribute::spare::create(name); }
  Kiv::Ptr<Host> spareDel() { return Attribute::spare::remove(*this); }
  Kiv::ValidPtr<Host> spareIs(Kiv::Name name) { return Attribute::spare::set(*this, name); }

  // Gives the record of the object's own class through a base pointer. A subclass that does not
  // override this reports itself as Rack.
  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 protected:
  // Virtual, but the destructor of Rack runs Rack's own version even for an object of a subclass.
  void kivChildrenDel() noexcept override;

 private:
  EntriesOfBay bay_;
  EntriesOfHost host_;
  Kiv::Ptr<Host> spare_;

  // Ties each attribute's storage to the public methods that change it and announce the change.
  // byKey selects the overload of bayDel or hostDel that takes a key. The identifiers 258, 259 and
  // 260 appear again in the rows and in GenericNotifiee_ in Rack.cpp, and have to be changed
  // together.
  struct Attribute {
    using bay = Kiv::attribute::ChildMap<258, &Rack::bay_, &Rack::bayIs,
        Kiv::attribute::byKey<Bridging::VlanId>(&Rack::bayDel), &Rack::bayNotify>;
    using host = Kiv::attribute::ChildMap<259, &Rack::host_, &Rack::hostIs,
        Kiv::attribute::byKey<Kiv::Name>(&Rack::hostDel), &Rack::hostNotify>;
    using spare = Kiv::attribute::SingleChild<260, &Rack::spare_, &Rack::spareIs, &Rack::spareDel,
        &NotifieeConst::onSpare>;
  };
  // Defined in Rack.cpp from the aliases above; being private, they can be named there because the
  // definition is a member's.
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Rack> rackFactory(Kiv::Name name);

}  // namespace Test
