#pragma once

#include "Kiv/Entity.h"

namespace Kiv {

/// What the observers of one entity type add to those of its base, `Base`: they know the type. The
/// generated class that derives from it adds the handlers, all empty:
///     class NotifieeConst : public NotifieeOf<VtiConfig, Interface::EthIntfConfig::NotifieeConst>
template <class Owner, class Base>
class NotifieeOf : public Base {
 public:
  static constexpr int itsLevel = Base::itsLevel + 1;

  const Owner* notifier() const noexcept { return static_cast<const Owner*>(this->notifier_); }

 protected:
  explicit NotifieeOf(int level = itsLevel, bool isVisitedFirst = false) noexcept
      : Base(level, isVisitedFirst) {}

  const Entity* observable(const PtrInterface* object) const override {
    return dynamic_cast<const Owner*>(object);
  }
};

}  // namespace Kiv
