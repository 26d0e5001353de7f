#pragma once

#include "Kiv/ByteConnection.h"

namespace Kiv {

/// Marks the constructors that read a value from the attribute log.
struct StreamBogon {};

namespace NboAttrLog {

/// The records of an attribute log that have arrived.
class In : public ByteConnection::In {
 public:
  using ByteConnection::In::In;
};

}  // namespace NboAttrLog
}  // namespace Kiv
