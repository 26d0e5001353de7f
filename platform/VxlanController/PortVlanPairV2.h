/*
 * Holds a port name and a VLAN as one value, which the Record base can reach through the names and
 * members listed in fields(). One hash is mixed from both parts, the name first, and it decides
 * the order of two pairs.
 */
#pragma once

#include "Bridging/VlanIdOrNone.h"
#include "Corvel/Record.h"

namespace VxlanController {

/// A port and a VLAN on it. Collections order these pairs by their hash.
class PortVlanPairV2 : public Corvel::Record<PortVlanPairV2> {
 public:
  static constexpr char typeName[] = "VxlanController::PortVlanPairV2";
  static constexpr auto fields() {
    return std::tuple(std::pair("portName", &PortVlanPairV2::portName_),
                      std::pair("vlanId", &PortVlanPairV2::vlanId_));
  }

  PortVlanPairV2() = default;
  explicit PortVlanPairV2(Kiv::String portName, Bridging::VlanIdOrNone vlanId = {})
      : portName_(std::move(portName)), vlanId_(vlanId) {}
  // Members are initialised in the order of their declaration, so the name is read before the
  // VLAN. Swapping the two fields would change the format of the stream.
  PortVlanPairV2(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
      : portName_(in->nextString()), vlanId_(in, bogon) {}

  const Kiv::String& portName() const noexcept { return portName_; }
  Bridging::VlanIdOrNone vlanId() const noexcept { return vlanId_; }

  std::uint32_t hash() const noexcept {
    return Kiv::OneAtATimeHash().addWord(portName_.hash()).addWord(vlanId_.hash()).result();
  }

 private:
  Kiv::String portName_;
  Bridging::VlanIdOrNone vlanId_;
};

}  // namespace VxlanController
