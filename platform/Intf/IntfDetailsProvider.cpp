#include "Intf/IntfDetailsProvider.h"

#include <vector>

namespace Intf {

// Libraries register while they load, in no certain order.
static std::vector<const IntfDetailsProvider*>& providers() {
  static std::vector<const IntfDetailsProvider*> all;
  return all;
}

void registerIntfDetailsProvider(const IntfDetailsProvider* provider) {
  providers().push_back(provider);
}

const IntfDetailsProvider* intfDetailsProvider(const Interface::IntfStatus& status) {
  for (const IntfDetailsProvider* provider : providers())
    if (provider->intfStatusTypeName() == status.fwkType()->name) return provider;
  return nullptr;
}

}  // namespace Intf
