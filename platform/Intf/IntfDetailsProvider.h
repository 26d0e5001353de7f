#pragma once

#include <cstdint>

#include "Corvel/IpGenAddr.h"
#include "Corvel/Octets.h"
#include "Interface/IntfStatus.h"

namespace Intf {

/// A 64-bit extended unique identifier.
using Eui64 = Corvel::Octets<8>;

/// Answers what tools ask of every interface, for one kind of them. Any thread may ask. The status
/// can be null, or that of another kind.
class IntfDetailsProvider {
 public:
  using Status = Kiv::Ptr<const Interface::IntfStatus>;

  virtual ~IntfDetailsProvider() = default;

  /// The type of the status of the interfaces that it answers for.
  virtual Kiv::String intfStatusTypeName() const = 0;
  /// The interface's index in management tables; -1 if it has none.
  virtual std::int32_t ifIndex(const Status& status) const = 0;
  /// The number that IANA has registered for this kind of interface.
  virtual std::int32_t ianaType(const Status& status) const = 0;
  /// In bits per second.
  virtual double speed(const Status& status) const = 0;
  virtual Kiv::String physAddr(const Status& status) const = 0;
  virtual bool connectorPresent(const Status& status) const = 0;
  virtual Eui64 eui64(const Status& status) const = 0;
  virtual Corvel::IpGenAddr remoteTunnelEndpoint(const Status&) const { return {}; }
};

/// Must stay valid until the process ends.
void registerIntfDetailsProvider(const IntfDetailsProvider* provider);
/// That for the interface of this status; null if there is none.
const IntfDetailsProvider* intfDetailsProvider(const Interface::IntfStatus& status);

}  // namespace Intf
