#pragma once

#include <string>
#include <utility>

#include "Kiv/Entity.h"
#include "KivKlast/KivKlastMapValueWrapper.h"
#include "Klast/KlastMap.h"
#include "Ombra/Writer.h"

namespace KivKlast {

/// How often a table was changed through its entity, and told it of a change: numbers of the
/// process, for all tables of this name together.
struct Calls {
  std::uint64_t* is = nullptr;
  std::uint64_t* del = nullptr;
  std::uint64_t* notify = nullptr;
};

/// A table that is an attribute of an entity. The entity's place in the tree gives it its name:
/// "agents/agent/vxlanCounter". Its records hold their key, which keyOf finds.
///     auto& table = counters->vxlanCounter();
///     table.init(Klast::KlastType::reader, false, 0);
///     for (VxlanAgentCounter::EntriesOfVxlanCounter::Iterator i(&table); i; ++i)
///       std::cout << i->key() << ": " << i->counterValue() << "\n";
template <class Record, class Key, auto keyOf>
class KivKlastMap : public Klast::KlastMap<Key, KivKlastMapValueWrapper<Record, Key, keyOf>> {
 public:
  using RecordType = Record;
  using StoredType = typename KivKlastMap::ValueType;
  class Iterator;

  ~KivKlastMap() override {
    this->log(2, "~KivKlastMap", "KivKlastMap::~KivKlastMap() deleting state");
  }

  static const Key& keyIn(const Record& record) { return (record.*keyOf)(); }
  const Calls& calls() const noexcept { return calls_; }

  /// The owner's constructor calls it. A shadow tells `notifyKey` which key has changed or gone; an
  /// asynchronous table tells `notifyCollection` when it is complete. Who wants to hear of that
  /// derives from the owner, and calls this again with functions of its own. It starts the table
  /// anew, so it comes before init():
  ///     class Counters : public Vxlan::VxlanAgentCounter {
  ///      public:
  ///       explicit Counters(const Kiv::Name& name) : VxlanAgentCounter(name) {
  ///         vxlanCounter().entity("vxlanCounter", this, &Counters::changed, &Counters::complete);
  ///       }
  ///       void changed(const Vxlan::VxlanCounterId& key) { ... }
  ///       void complete() {}
  ///     };
  ///     const auto counters = Kiv::allocate<Counters>("agent");
  ///     counters->vxlanCounter().init(Klast::KlastType::shadow, false, 0);
  template <class Owner>
  void entity(const std::string& attribute, Owner* owner, void (Owner::*notifyKey)(const Key&),
              void (Owner::*notifyCollection)()) {
    owner_ = owner;
    this->holderIs(owner);
    attribute_ = attribute;
    const auto notify = [=](const Key& key) { (owner->*notifyKey)(key); };
    this->entityNotify_ = Klast::Notify<Key, StoredType>(
        [=] { (owner->*notifyCollection)(); },
        [=](const StoredType& record) { notify(record.fwkKey()); }, notify, notify);
    this->impl_ = nullptr;  // it refers to the trace handle of before
    this->traceHandleIs("KlastTemp-" + attribute);
    this->nameIs(ownName());
    this->log(5, "entity", "KivKlastMap::entity() creating local KlastWriter ", this->name());
    this->startLocally();
    const auto counter = [&](const char* operation) {
      return Ombra::writer().counter(attribute + operation);
    };
    calls_ = {.is = counter("Is"), .del = counter("Del"), .notify = counter("Notify")};
  }

  /// The owner calls it when it has a new parent, or none any more. The first parent completes the
  /// name, under which the table starts anew; there can't be a second one. Without a parent the
  /// table is detached.
  void handleParent() {
    const Kiv::Ptr<Kiv::Entity> parent = owner_->parent();
    const std::string path = parent ? std::string(parent->fullName().view()) + '/' : "";
    const std::string old = this->name();
    this->nameIs(path + ownName());
    if (!parent) {
      this->log(5, "handleParent", "KivKlastMap::handleParent(): ", this->name(),
                " is now an orphan");
      this->impl_->directDrop();  // the parent has gone already, so nothing can refuse that
      return this->controlDetach();
    }
    if (std::exchange(hadParent_, true))
      throw Pelto::InvalidInitializeException("Entity " + std::string(owner_->name().view()) +
                                              " already initialized");
    this->log(5, "handleParent", "KivKlastMap::handleParent(): old: ", old, " new: ", this->name());
    this->startLocally();
  }

  std::string classType() const override { return owner_->fwkType()->name; }
  bool validateFiles() override {
    this->log(5, "validateFiles",
              "KivKlastMap::validateFiles() delegating to KlastMap::validateFiles");
    return Klast::ControlBase::validateFiles();
  }

 private:
  std::string ownName() const { return std::string(owner_->name().view()) + '/' + attribute_; }

  const Kiv::Entity* owner_ = nullptr;  // which holds this table
  std::string attribute_;
  bool hadParent_ = false;
  Calls calls_;
};

/// Walks the records, and survives every change of the table.
template <class Record, class Key, auto keyOf>
class KivKlastMap<Record, Key, keyOf>::Iterator {
 public:
  /// At the first record.
  explicit Iterator(const KivKlastMap* map) : position_(*map), isThere_(position_.first(record_)) {}
  /// At the record with this key, or else at the end.
  Iterator(const KivKlastMap* map, const Key& key) : position_(*map) {
    record_ = map->safeLookup(key, isThere_);
  }
  /// At the record that follows the place of this key.
  static Iterator behind(const KivKlastMap* map, const Key& key) {
    Iterator iterator(map, key);
    iterator.isThere_ = iterator.position_.next(key, iterator.record_);
    return iterator;
  }

  explicit operator bool() const noexcept { return isThere_; }
  Iterator& operator++() {
    const Key key = record_.fwkKey();
    isThere_ = position_.next(key, record_);
    return *this;
  }
  /// A copy, as it was read.
  const Record& operator*() const noexcept { return record_; }
  const Record* operator->() const noexcept { return &record_; }
  const Key& mapKey() const noexcept { return record_.fwkKey(); }

 private:
  typename KivKlastMap::BaseIterator position_;
  StoredType record_;
  bool isThere_ = false;
};

}  // namespace KivKlast
