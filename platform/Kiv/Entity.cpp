#include "Kiv/Entity.h"

#include <ostream>
#include <utility>

#include "Kiv/GenericIfImpl.h"
#include "Kiv/text.h"

namespace Kiv {

// Handles are dropped where nobody can catch an observer's exception.
void Entity::zeroReferencesIs(bool) try {
  notifiees_.doVisit(
      [](PtrInterface::NotifieeConst* notifiee, const void*) { notifiee->onZeroReferences(); });
} catch (...) {
  traceException("zeroReferencesIs");
}

// An observer that hears of the children may create one again. The destructor lets that go, once
// nobody is left to hear of it.
void Entity::maybeDelete() const {
  const_cast<Entity*>(this)->kivChildrenDel();
  notifiees_.deleteAll();
  PtrInterface::maybeDelete();
}

// For the attribute log an entity ends with its place, even if others still hold it.
void Entity::parentIs(const Ptr<Entity>& parent) {
  if (!parent)
    notifiees_.doVisit([](PtrInterface::NotifieeConst* notifiee, const void*) {
      if (notifiee->isVisitedFirst()) notifiee->onZeroReferences();
    });
  parent_ = parent.get();
  handleParent(parent);
}

String Entity::parentAttrName() const {
  if (!parent_ || !parent_->fwkType()) return {};
  for (const KivAttr& attribute : parent_->fwkType()->allAttributes())
    if (attribute.id == parentAttrId_) return attribute.name;
  return {};
}

namespace {

/// What an entity is found by, the first argument of its constructor, as plain text. It is read
/// without a handle, so that an entity that ends can be asked, too.
String keyOf(const Entity& entity) {
  const KivType* type = entity.fwkType();
  const KivArgument* key = type ? type->constructorArguments : nullptr;
  if (!key || key->name == std::string_view("name")) return entity.name();
  const GenericAttributeOp get{type->attribute(key->name), GenericAttributeOp::get};
  const String text =
      GenericIfImpl::askLevels(*type, const_cast<Entity*>(&entity), true, get, nullptr, nullptr)
          ->strRep();
  if (!text.view().starts_with('\'')) return text;
  String::IteratorConst cursor = text.begin();
  return sequenceToValue(cursor, text.end(), static_cast<String*>(nullptr));
}

}  // namespace

Name Entity::fullName() const {
  const String key = keyOf(*this);
  if (!parent_) return key;
  const String place = parent_->fullName() + "/" + parentAttrName();
  return key.empty() ? place : place + "/" + key;
}

bool Entity::isReadOnly() const noexcept {
  return notifiees_.haveAny(NotifieeConst::readOnlyBit) || (parent_ && parent_->isReadOnly());
}

std::ostream& operator<<(std::ostream& out, const Entity* entity) {
  if (!entity) return out << "null";
  const KivType* type = entity->fwkType();
  return out << (type ? type->name : "Kiv::Entity") << ' ' << valueToStrep(entity->fullName());
}

// The notifier is counted unless the reference is weak. A weak notifiee stays on the list also
// while it isn't registered, and is passed over then: whenever the notifier ends, it loses it. See
// NotifieeList::deleteAll().

// Its members may change the entity as they end. It stays its notifier until then: destructors read
// and change it, too.
void Entity::NotifieeConst::maybeDelete() const {
  const_cast<NotifieeConst*>(this)->NotifieeConst::isRegisteredNotifieeIs(false);
  PtrInterface::maybeDelete();
}

Entity::NotifieeConst::~NotifieeConst() {
  if (!notifier_) return;
  relist(nullptr, false);
  if (!isWeakReference_) notifier_->referencesDec();
}

// Joins first: that may fail, and then nothing has changed.
void Entity::NotifieeConst::relist(const PtrInterface* notifier, bool isListed) {
  if (notifier && isListed) notifier->notifieeList()->newMember(this);
  if (notifier_ && (isRegisteredNotifiee() || isWeakReference_))
    notifier_->notifieeList()->deleteMember(this);
}

void Entity::NotifieeConst::isRegisteredNotifieeIs(bool registered) {
  if (registered == isRegisteredNotifiee()) return;
  if (registered || !isWeakReference_) relist(notifier_, registered);
  PtrInterface::NotifieeConst::isRegisteredNotifieeIs(registered);
}

// An entity that ends still tells of its children. Who observes it only then could neither keep it
// nor be told that it is gone.
void Entity::NotifieeConst::notifierIs(const Ptr<const PtrInterface>& notifier) {
  const bool isEnding = notifier && notifier->isEnding();
  const PtrInterface* next = isEnding ? nullptr : observable(notifier.get());
  if (next == notifier_) return;
  const Ptr<const PtrInterface> old = notifier_;
  relist(next, isRegisteredNotifiee() || isWeakReference_);
  if (!isWeakReference_) {
    if (next) next->referencesInc();
    if (notifier_) notifier_->referencesDec();
  }
  notifier_ = next;
}

void Entity::NotifieeConst::isWeakReferenceIs(bool weak) {
  if (weak == isWeakReference_) return;
  if (notifier_ && notifier_->isEnding()) notifierIs(nullptr);
  if (!isRegisteredNotifiee()) relist(notifier_, weak);
  isWeakReference_ = weak;
  if (!notifier_) return;
  if (weak)
    notifier_->referencesDec();
  else
    notifier_->referencesInc();
}

}  // namespace Kiv
