#include "Intf/IntfDetailsProvider.h"

#include <vector>

namespace Intf {

// Libraries register while they load, in no certain order, and may ask until the process has ended.
static std::vector<const IntfDetailsProvider*>& providers() {
  static auto& all = *new std::vector<const IntfDetailsProvider*>;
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
