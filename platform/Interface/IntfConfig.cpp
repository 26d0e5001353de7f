#include "Interface/IntfConfig.h"

#include <bit>

namespace Interface {

namespace {

/// A state that is the default follows that of the default configuration, if there is one. These
/// may lead in a circle: `mark` moves ever more rarely, so that the walk comes back to it.
IntfEnabledState stateOf(const IntfConfig& config, IntfEnabledState (IntfConfig::*local)() const) {
  const IntfConfig* each = &config;
  const IntfConfig* mark = nullptr;
  for (unsigned step = 1; each && each != mark; ++step) {
    if ((each->*local)() != IntfEnabledState::stateDefault) return (each->*local)();
    if (std::has_single_bit(step)) mark = each;
    each = each->defaultConfig().get();
  }
  return IntfEnabledState::stateDefault;
}

bool isEnabled(IntfEnabledState state) {
  if (state == IntfEnabledState::stateDefault) return IntfConfig::enabledDefault();
  return state == IntfEnabledState::stateEnabled;
}

IntfEnabledState stateFor(bool isEnabled) {
  return isEnabled ? IntfEnabledState::stateEnabled : IntfEnabledState::stateDisabled;
}

}  // namespace

Kiv::String IntfConfig::prettyName() const { return Kiv::String(intfId_); }

IntfEnabledState IntfConfig::adminEnabledState() const {
  return stateOf(*this, &IntfConfig::adminEnabledStateLocal);
}
bool IntfConfig::adminEnabled() const { return isEnabled(adminEnabledState()); }
void IntfConfig::adminEnabledIs(bool value) { adminEnabledStateLocalIs(stateFor(value)); }

// What the operator has shut down isn't enabled, whatever else is said.
IntfEnabledState IntfConfig::enabledState() const {
  const bool isShutDown = adminEnabledState() == IntfEnabledState::stateDisabled;
  return isShutDown ? IntfEnabledState::stateDisabled
                    : stateOf(*this, &IntfConfig::enabledStateLocal);
}
bool IntfConfig::enabled() const { return isEnabled(enabledState()); }
void IntfConfig::enabledIs(bool value) { enabledStateLocalIs(stateFor(value)); }

}  // namespace Interface
