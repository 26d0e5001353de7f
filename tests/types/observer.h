#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "Kiv/Builtin.h"
#include "Kiv/GenericNotifiee.h"

namespace Test {

/// Notes each change of an entity: what changed, for which key, and the value that is there by
/// then.
class Observer final : public Kiv::GenericNotifieeConst {
 public:
  explicit Observer(const Kiv::Ptr<Kiv::Entity>& entity)
      : entity_(entity.get()),
        notifiee_(static_cast<Kiv::Entity::NotifieeConst*>(
            entity->fwkType()->genericIfNotifiee(this).get())) {
    notifiee_->notifierIs(entity);
    notifiee_->isRegisteredNotifieeIs(true);
  }

  /// "changes = 3; member '10.0.0.1' = True"
  std::string takeNotes() { return std::exchange(notes_, {}); }

  void onRawAttribute(Kiv::AttributeId id, const void* key) override {
    const Kiv::KivType& type = *entity_->fwkType();
    const auto attributes = std::span(type.attributes, type.attributeCount);
    const Kiv::KivAttr& attribute = *std::ranges::find(attributes, id, &Kiv::KivAttr::id);
    Kiv::GenericArguments keys;
    if (key) keys.push_back(attribute.keyType->genericIf(key, true));
    const auto value = Kiv::genericIf(entity_)->get(attribute.name, keys);
    notes_.append(notes_.empty() ? "" : "; ").append(attribute.name);
    if (key) notes_.append(" ").append(keys.front()->strRep().view());
    notes_.append(" = ").append(value ? value->strRep().view() : "none");
  }

 private:
  Kiv::Entity* const entity_;
  const Kiv::Ptr<Kiv::Entity::NotifieeConst> notifiee_;
  std::string notes_;
};

}  // namespace Test
