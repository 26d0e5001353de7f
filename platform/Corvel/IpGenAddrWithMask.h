#pragma once

#include "Corvel/IpGenPrefixBase.h"

namespace Corvel {

/// The address of an interface, with the length of its network's mask: "10.0.0.1/8".
class IpGenAddrWithMask : public IpGenPrefixBase {
 public:
  using IpGenPrefixBase::IpGenPrefixBase;
};

}  // namespace Corvel
