#include "types/Arp.h"
#include "types/Interface.h"
#include "types/Vxlan.h"
#include "types/VxlanClient.h"
#include "types/VxlanController.h"
#include "types/VxlanHw.h"
#include "types/VxlanIntf.h"

namespace {

template <std::size_t n>
void registerTypes(const Kiv::KivType* const (&types)[n]) {
  for (const Kiv::KivType* type : types) Kiv::typeNodeIs(type);
}

// What happens when the library is loaded. The order in which its files are initialised isn't
// certain, so it all happens here, and what it needs is constant or made by its first use.
const bool isRegistered = [] {
  registerTypes(types::Arp);
  registerTypes(types::Interface);
  registerTypes(types::VxlanController);
  registerTypes(types::VxlanHw);
  registerTypes(types::Vxlan);
  Vxlan::registerVxlanIntfDetails();
  registerTypes(types::VxlanClient);
  return true;
}();

}  // namespace
