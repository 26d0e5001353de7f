#pragma once

#include "Kiv/Entity.h"
#include "Kiv/GenericIf.h"

namespace Kiv {

/// A notifiee that passes everything on to a target, which may be null. The generated class that
/// derives from it has one line for each handler, those of the bases too:
///     void onVlanToVniMap(Bridging::VlanId key) override { changed(518, &key); }
template <class Notifiee>
class ForwardingNotifiee : public Notifiee {
 public:
  explicit ForwardingNotifiee(GenericNotifieeConst* target)
      : Notifiee(Notifiee::itsLevel, target && target->isVisitedFirst()), target_(target) {}

  void onZeroReferences() override {
    if (target_) target_->onZeroReferences();
  }
  // A target that has ended in the call that failed has turned this off.
  void onNotificationException() override {
    if (target_ && this->hasNotificationActive()) target_->onNotificationException();
  }

 protected:
  void changed(AttributeId id, const void* key = nullptr) {
    if (target_) target_->onRawAttribute(id, key);
  }

 private:
  GenericNotifieeConst* const target_;
};

}  // namespace Kiv
