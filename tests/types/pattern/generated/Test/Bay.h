// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/Entity.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/notify.h"

namespace Test {

class Bay : public Kiv::Tracked<Bay, Kiv::Entity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Bay, Kiv::Entity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    virtual void onLabel() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    Bay* notifier() const noexcept { return const_cast<Bay*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  explicit Bay(Bridging::VlanId number);
  ~Bay() override;

  Bridging::VlanId number() const { return number_; }
  const Bridging::VlanId& mapKey() const noexcept { return number_; }

  Kiv::String label() const { return label_; }
  void labelIs(Kiv::String value) { Attribute::label::set(*this, value); }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;
  Kiv::Ptr<Kiv::PtrInterface> mapNext;  // in the map that holds it

 private:
  const Bridging::VlanId number_;
  Kiv::String label_;

  struct Attribute {
    using label = Kiv::attribute::Scalar<&Bay::label_, &Bay::labelIs, &NotifieeConst::onLabel>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Bay> bayFactory(Bridging::VlanId number);

}  // namespace Test
