#pragma once

#include "Corvel/IpAddr.h"
#include "Corvel/Record.h"

namespace VxlanController {

/// What BFD, which watches whether a remote VTEP can be reached, reports of it.
class BfdPeerStatusV2 : public Corvel::Record<BfdPeerStatusV2> {
 public:
  static constexpr char typeName[] = "VxlanController::BfdPeerStatusV2";
  static constexpr auto fields() {
    return std::tuple(
        std::pair("vtepIp", &BfdPeerStatusV2::vtepIp_),
        std::pair("localDetectMultiplier", &BfdPeerStatusV2::localDetectMultiplier_),
        std::pair("remoteDetectMultiplier", &BfdPeerStatusV2::remoteDetectMultiplier_),
        std::pair("diagnostic", &BfdPeerStatusV2::diagnostic_));
  }

  BfdPeerStatusV2() = default;
  BfdPeerStatusV2(Corvel::IpAddr vtepIp, std::uint32_t localDetectMultiplier,
                  std::uint32_t remoteDetectMultiplier, Kiv::String diagnostic)
      : vtepIp_(vtepIp),
        localDetectMultiplier_(localDetectMultiplier),
        remoteDetectMultiplier_(remoteDetectMultiplier),
        diagnostic_(std::move(diagnostic)) {}
  BfdPeerStatusV2(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon)
      : vtepIp_(in, bogon),
        localDetectMultiplier_(in->nextU32()),
        remoteDetectMultiplier_(in->nextU32()),
        diagnostic_(in->nextString()) {}

  const Corvel::IpAddr& vtepIp() const noexcept { return vtepIp_; }
  /// How many packets in a row may be missing until this side, or the VTEP, takes the other for
  /// unreachable.
  std::uint32_t localDetectMultiplier() const noexcept { return localDetectMultiplier_; }
  std::uint32_t remoteDetectMultiplier() const noexcept { return remoteDetectMultiplier_; }
  /// Why the VTEP can't be reached, or empty.
  const Kiv::String& diagnostic() const noexcept { return diagnostic_; }

 private:
  Corvel::IpAddr vtepIp_;
  std::uint32_t localDetectMultiplier_ = 3;
  std::uint32_t remoteDetectMultiplier_ = 3;
  Kiv::String diagnostic_;
};

}  // namespace VxlanController
