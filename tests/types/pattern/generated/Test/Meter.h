// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/Entity.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/attribute/notify.h"
#include "KivKlast/CollectionControl.h"
#include "KivKlast/Table.h"
#include "Test/Code.h"
#include "Test/Sample.h"

namespace Test {

/// One whose records lie in shared memory.
class Meter : public Kiv::Tracked<Meter, Kiv::NamedEntity> {
 public:
  // Adds no callback for samples, so a subclass can override only what it inherits.
  class NotifieeConst : public Kiv::NotifieeOf<Meter, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    Meter* notifier() const noexcept { return const_cast<Meter*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  explicit Meter(Kiv::Name name);
  ~Meter() override;

  using EntriesOfSample = KivKlast::KivKlastMap<Sample, Code, &Sample::code>;
  // The overload for a non-const Meter gives direct write access to the table, which a const Meter
  // doesn't. Host and Log offer their collections as const only.
  EntriesOfSample& sample() noexcept { return sample_; }
  const EntriesOfSample& sample() const noexcept { return sample_; }
  // Returns nothing, whereas the new methods for the maps of Host return a pointer to the entry.
  void newSample(const Sample& record) { Attribute::sample::create(*this, record); }
  Sample sampleDel(const Code& key) { return Attribute::sample::remove(*this, key); }
  Sample sampleDel(const EntriesOfSample::Iterator& record) {
    return Attribute::sample::remove(*this, record);
  }
  void sampleDelAll() {
    Kiv::attribute::removeAll(*this, sample_, [this](const auto& record) { sampleDel(record); });
  }
  // The argument is ignored: the commit is made for the table of this Meter and not for one
  // record.
  void sampleCommit(const Sample*) { Attribute::sample::commit(*this); }
  // Called back by sample_, to which the constructor gave its address. The key is dropped, so what
  // follows learns that the table changed but not which record did.
  void sampleNotify(const Code&) { Attribute::sample::changed(*this); }
  // Does nothing, but has to exist because the constructor passes its address to the table.
  void sampleNotifyCollection() {}
  void sampleIs(const Sample& record) { Attribute::sample::set(*this, record); }

  KivKlast::CollectionControl sampleControl() const;

  // Passes on the event and not the new parent, so sample_ has to get any details from what it was
  // given in the constructor.
  void handleParent(const Kiv::Ptr<Kiv::Entity>&) override {
    sample_.handleParent();
  }
  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 private:
  // The key of a record is its own code, read through Sample::code, so sampleIs needs no separate
  // key.
  EntriesOfSample sample_;

  struct Attribute {
    using sample = KivKlast::Table<&Meter::sample_, &Meter::sampleIs,
        Kiv::attribute::byKey<const Code&>(&Meter::sampleDel)>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Meter> meterFactory(Kiv::Name name);

}  // namespace Test
