#pragma once

#include "Corvel/Number.h"
#include "Corvel/text.h"

namespace Corvel {

/// The name of an interface, packed into 8 bytes that are the same in every process. Identifiers
/// are ordered by the kind of interface, then by its numbers.
///
/// It holds any name that fits: Ethernet, Loopback, Management and Port-Channel interfaces with up
/// to four numbers ("Ethernet3/1/2.100"), others with up to eight letters ("Vxlan1"). Another name
/// raises a range error.
class IntfId : public Number<IntfId, std::uint64_t> {
 public:
  using WrittenLike = Kiv::String;

  /// That of the empty name.
  constexpr IntfId() noexcept : Number(0) {}
  explicit IntfId(const Kiv::String& name);
  /// Raises a range error if no name packs to the bytes that have arrived.
  IntfId(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon);

  explicit operator Kiv::String() const;

  /// How many identifiers that arrived have been refused in this process. Any thread may ask.
  static std::uint32_t refusedCount() noexcept;
};

}  // namespace Corvel
