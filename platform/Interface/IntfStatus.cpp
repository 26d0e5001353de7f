#include "Interface/IntfStatus.h"

namespace Interface {

// Called with the configuration that another one has replaced, for the kinds of interfaces that
// follow theirs.
void IntfStatus::handleIntfConfig(const Kiv::Ptr<const IntfConfig>&) {}

}  // namespace Interface
