#include "Interface/IntfConfig.h"

namespace Interface {

namespace {

/// A state that is the default follows that of the default configuration, if there is one.
IntfEnabledState stateOf(const IntfConfig& config, IntfEnabledState (IntfConfig::*local)() const,
                         IntfEnabledState (IntfConfig::*state)() const) {
  const IntfEnabledState own = (config.*local)();
  const auto defaultConfig = config.defaultConfig();
  const bool isInherited = own == IntfEnabledState::stateDefault && defaultConfig;
  return isInherited ? ((*defaultConfig).*state)() : own;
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
  return stateOf(*this, &IntfConfig::adminEnabledStateLocal, &IntfConfig::adminEnabledState);
}
bool IntfConfig::adminEnabled() const { return isEnabled(adminEnabledState()); }
void IntfConfig::adminEnabledIs(bool value) { adminEnabledStateLocalIs(stateFor(value)); }

IntfEnabledState IntfConfig::enabledState() const {
  return stateOf(*this, &IntfConfig::enabledStateLocal, &IntfConfig::enabledState);
}
bool IntfConfig::enabled() const { return isEnabled(enabledState()); }
void IntfConfig::enabledIs(bool value) { enabledStateLocalIs(stateFor(value)); }

}  // namespace Interface
