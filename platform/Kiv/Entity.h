#pragma once

#include <iosfwd>

#include "Kiv/KivType.h"
#include "Kiv/Notifiee.h"
#include "Kiv/PtrInterface.h"
#include "Kiv/String.h"

namespace Kiv {

class StreamAdapter;

/// An object of the shared data model: it has attributes, observers, and perhaps a parent that
/// holds it. It belongs to one thread, with all its handles, unless VFPtrInterface says otherwise.
class Entity : public PtrInterface {
 public:
  class NotifieeConst;
  /// Keeps an entity of any type in step with its counterpart in another process.
  using KivNboAttrLogSa = StreamAdapter;

  /// Lets its children go, and then its observers: these see all of it, or nothing.
  void maybeDelete() const override;
  NotifieeList* notifieeList() const override { return &notifiees_; }
  void zeroReferencesIs(bool) override;

  /// Replaces the name silently, in a type that has one.
  virtual void nameIsFromBackup(const Name&) {}
  /// Empty for a type with another key, or none.
  virtual Name name() const { return {}; }
  /// Called after each change of the parent.
  virtual void handleParent(const Ptr<Entity>&) {}

  Ptr<Entity> parent() const noexcept { return parent_; }
  /// Called by the parent alone, for an entity that it takes in or lets go.
  void parentIs(const Ptr<Entity>& parent);
  /// The parent's attribute that holds or last held this entity.
  AttributeId parentAttrId() const noexcept { return parentAttrId_; }
  void parentAttrIdIs(AttributeId id) noexcept { parentAttrId_ = id; }
  String parentAttrName() const;
  /// The path from the topmost parent: "tunnels/vtiConfig/Vxlan1".
  Name fullName() const;
  /// Whether it, or what holds it, belongs to another process, which lets this one only read it.
  bool isReadOnly() const noexcept;
  /// Other processes can mount any entity.
  bool kivHasAttrLogInterface() const noexcept { return true; }

 protected:
  Entity() noexcept = default;
  ~Entity() override = default;

  /// Lets the children go that its class and the bases of that hold.
  virtual void kivChildrenDel() noexcept {}

 private:
  static constexpr AttributeId noParentAttr = 136;

  AttributeId parentAttrId_ = noParentAttr;
  Entity* parent_ = nullptr;  // which holds this entity
  mutable NotifieeList notifiees_;
};

/// The entity's type and full name, or "null".
std::ostream& operator<<(std::ostream& out, const Entity* entity);

/// Base of the observers of entities. It keeps its notifier alive, unless it is weak, and lives
/// only as long as somebody holds it. An entity calls handlers of its own type, so observers derive
/// from that type's Notifiee, or are GenericNotifieeConst.
class Entity::NotifieeConst : public Tracked<Entity::NotifieeConst, PtrInterface::NotifieeConst> {
 public:
  static constexpr int itsLevel = 1;

  ~NotifieeConst() override;

  /// Leaves the notifier's list first: its members end before it does.
  void maybeDelete() const override;
  void isRegisteredNotifieeIs(bool registered) override;
  /// An entity counts as null if it is of another type than this notifiee observes, or ends.
  void notifierIs(const Ptr<const PtrInterface>& notifier) override;
  /// A weak notifiee doesn't keep its notifier alive, and has none once that has ended.
  void isWeakReferenceIs(bool weak);

  /// The entity's level of inheritance up to which this notifiee has handlers. An entity's list may
  /// also hold notifiees that know only its base.
  int level() const noexcept { return level_; }

 protected:
  /// The entity if it is of the type that this notifiee observes, or null.
  virtual const Entity* observable(const PtrInterface* object) const = 0;

 private:
  template <class Owner, class Base>
  friend class NotifieeOf;
  explicit NotifieeConst(int level, bool isVisitedFirst) noexcept
      : Tracked(isVisitedFirst), level_(level) {}

  void relist(const PtrInterface* notifier, bool isListed);

  const int level_;
};

}  // namespace Kiv
