#pragma once

#include <boost/intrusive/list.hpp>
#include <cstdint>
#include <memory>
#include <string>

#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// An entry that has changed since the peer was told of it, or a single value. As long as it exists
/// it stands on the list of its connection.
struct Mark
    : boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
  /// A long text that is being sent in pieces.
  struct Text {
    String text;  // as it was when the first piece was sent
    std::uint32_t sent = 0;
    bool isOutdated = false;
    std::shared_ptr<void> untilSent = nullptr;
  };

  StreamAdapter* adapter = nullptr;
  const std::string* key = nullptr;
  std::unique_ptr<Text> text;
  std::uint8_t place = 0;
  bool isInOrder = false;  // among those of an ordered collection
};
using Marks = boost::intrusive::list<Mark, boost::intrusive::constant_time_size<false>>;

}  // namespace Kiv::NboAttrLog
