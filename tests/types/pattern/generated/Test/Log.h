// Made from the schema Pattern. Changes belong there.
#pragma once

#include "Kiv/Entity.h"
#include "Kiv/HashMap.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/String.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/attribute/notify.h"
#include "Vxlan/Vni.h"

namespace Test {

// Holds text lines keyed by VNI and reports changes to them. Reads go straight to the map, while
// changes pass through Attribute::line, which knows the setter, the removal by key and lineNotify.
// From lineNotify a change reaches onLine with its key in the notifiees. Host creates such objects
// as its child log and also refers to them, as const, from its journal.
class Log : public Kiv::Tracked<Log, Kiv::NamedEntity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<Log, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    virtual void onLine(Vxlan::Vni) {}
    // These two are never called.
    virtual void onLinekivImmediate() {}
    virtual void onLine() {}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    // Gives write access to the watched Log, so a callback may change the very object that is
    // reporting. Changing lines from within onLine can lead to onLine being called again.
    Log* notifier() const noexcept { return const_cast<Log*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  explicit Log(Kiv::Name name);
  ~Log() override;

  struct KivLine : Kiv::ValueEntry<KivLine, Vxlan::Vni, Kiv::String> {
    using ValueEntry::ValueEntry;
  };
  using EntriesOfLine = Kiv::HashMap<KivLine, Vxlan::Vni, Kiv::String>;
  const EntriesOfLine& line() const noexcept { return line_; }
  Kiv::String line(Vxlan::Vni key) const { return Attribute::line::get(*this, key); }
  Kiv::Ptr<KivLine> newLine(Vxlan::Vni key, Kiv::String value) {
    return Attribute::line::create(*this, key, value);
  }
  Kiv::String lineDel(Vxlan::Vni key) { return Attribute::line::remove(*this, key); }
  // lineDelAll ends up in lineDel for each entry, so both forms must keep the same effects.
  Kiv::String lineDel(const EntriesOfLine::Iterator& entry) {
    return Attribute::line::remove(*this, entry);
  }
  void lineDelAll() {
    Kiv::attribute::removeAll(*this, line_, [this](const auto& entry) { lineDel(entry); });
  }
  // Public because Attribute::line is given its address, and it changes no data itself.
  void lineNotify(Vxlan::Vni key) {
    Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::onLine)>(*this, key);
  }
  void lineIs(Vxlan::Vni key, Kiv::String value) { Attribute::line::set(*this, key, value); }

  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 private:
  EntriesOfLine line_;

  struct Attribute {
    using line = Kiv::attribute::ValueMap<&Log::line_, &Log::lineIs,
        Kiv::attribute::byKey<Vxlan::Vni>(&Log::lineDel), &Log::lineNotify>;
  };
  static const Kiv::AttributeAccess kivAccess[];
};

Kiv::ValidPtr<Log> logFactory(Kiv::Name name);

}  // namespace Test
