// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Bridging/VlanId.h"
#include "Kiv/Entity.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/RbTreeMap.h"
#include "Kiv/String.h"
#include "Kiv/attribute/Scalar.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"

namespace Test {

// Holds a VLAN id fixed at construction, a label, and a map from strings to booleans, and lets
// notifiees follow changes to the last two. The setters and removers pass the work to the aliases
// in Attribute, which tie each field to the members that change and announce it. A notifiee
// overrides just the callbacks it needs, since the defaults do nothing. The id doubles as the map
// key, and being const it cannot change while a map holds the Bay.
class Bay : public Kiv::Tracked<Bay, Kiv::Entity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Bay, Kiv::Entity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    virtual void onLabel() {}
    virtual void onTag(Kiv::String) {}
    // These two are never called.
    virtual void onTagkivImmediate() {}
    virtual void onTag() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Gives a notifiee write access where NotifieeConst has a const view. Writing through the
    // result is defined only if the Bay itself was not created const.
    Bay* notifier() const noexcept { return const_cast<Bay*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  explicit Bay(Bridging::VlanId number);
  ~Bay() override;

  Bridging::VlanId number() const { return number_; }
  const Bridging::VlanId& mapKey() const noexcept { return number_; }

  Kiv::String label() const { return label_; }
  void labelIs(Kiv::String value) { Attribute::label::set(*this, value); }

  struct KivTag : Kiv::RbTreeNode<KivTag, Kiv::String, bool> { using RbTreeNode::RbTreeNode; };
  using EntriesOfTag = Kiv::RbTreeMap<KivTag, Kiv::String, bool>;
  const EntriesOfTag& tag() const noexcept { return tag_; }
  bool tag(Kiv::String key) const { return Attribute::tag::get(*this, key); }
  Kiv::Ptr<KivTag> newTag(Kiv::String key, bool value) {
    return Attribute::tag::create(*this, key, value);
  }
  bool tagDel(Kiv::String key) { return Attribute::tag::remove(*this, key); }
  bool tagDel(const EntriesOfTag::Iterator& entry) { return Attribute::tag::remove(*this, entry); }
  void tagDelAll() {
    // Removal is handed over as a call to tagDel, so clearing the map takes the same path as
    // deleting single entries.
    Kiv::attribute::removeAll(*this, tag_, [this](const auto& entry) { tagDel(entry); });
  }
  void tagNotify(Kiv::String key) {
    // onTag is overloaded, and the key passed along calls for the form that takes one.
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onTag)>(*this, key);
  }
  void tagIs(Kiv::String key, bool value) { Attribute::tag::set(*this, key, value); }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;
  Kiv::Ptr<Kiv::PtrInterface> mapNext;  // in the map that holds it

 private:
  const Bridging::VlanId number_;
  Kiv::String label_;
  EntriesOfTag tag_;

  // Stands after the members it names, because these aliases can only refer to what is already
  // declared. The inline bodies above may still use it, as they are compiled as if they followed
  // the class.
  struct Attribute {
    using label = Kiv::attribute::Scalar<&Bay::label_, &Bay::labelIs, &NotifieeConst::onLabel>;
    using tag = Kiv::attribute::ValueMap<&Bay::tag_, &Bay::tagIs,
        Kiv::attribute::byKey<Kiv::String>(&Bay::tagDel), &Bay::tagNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Bay> bayFactory(Bridging::VlanId number);

}  // namespace Test
