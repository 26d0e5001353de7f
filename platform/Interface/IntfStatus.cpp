#include "Interface/IntfStatus.h"

namespace Interface {

// For the kinds of interfaces that follow their configuration.
void IntfStatus::handleIntfConfig(const Kiv::Ptr<const IntfConfig>&) {}

}  // namespace Interface
