/*
 * Limits a string to 100 bytes when it is built from text: the constructors for a C string and for
 * a log stream both delegate to the one that holds the check.
 */
#pragma once

#include "Corvel/text.h"
#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"
#include "Kiv/String.h"

namespace L3 {

/// The name of a VRF: at most 100 bytes.
class VrfName : public Kiv::String {
 public:
  using WrittenLike = Kiv::String;
  static constexpr std::uint32_t maxLength = 100;

  VrfName() = default;
  VrfName(const char* text) : VrfName(Kiv::String(text)) {}
  VrfName(Kiv::String text) : Kiv::String(std::move(text)) {
    // Exactly 100 bytes pass, 101 raise.
    if (length() > maxLength)
      Kiv::throwRangeException("VrfName::bytes > VrfName::maxLength not allowed");
  }
  VrfName(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) : VrfName(in->nextString()) {}
};

using Corvel::sequenceToValue, Corvel::valueToStrep;

}  // namespace L3
