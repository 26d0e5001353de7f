#include "types/VxlanIntf.h"
#include "types/all.h"

namespace {

// What happens when the library is loaded. The order in which its files are initialised isn't
// certain, so it all happens here, and what it needs is constant or made by its first use.
const bool isRegistered = [] {
  for (const auto& schema : types::all)
    for (const Kiv::KivType* type : schema) Kiv::typeNodeIs(type);
  Vxlan::registerVxlanIntfDetails();
  return true;
}();

}  // namespace
