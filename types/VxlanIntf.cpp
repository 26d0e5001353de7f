/*
 * Answers the interface library's questions about tunnel interfaces. A single stateless provider
 * gives fixed answers, except that ifIndex() looks at the status it gets and can trace the call.
 * registerVxlanIntfDetails() hands the library a pointer to that provider.
 */
#include "types/VxlanIntf.h"

#include "Intf/IntfDetailsProvider.h"
#include "Kiv/Trace.h"
#include "Vxlan/VtiStatus.h"

namespace Vxlan {

namespace {

const Kiv::TraceHandle& _defaultTraceHandle() {
  // Made on first use and never deleted, so it stays usable while other statics are destroyed.
  static const auto& handle = *new Kiv::TraceHandle("Vxlan::VxlanIntf", false);
  return handle;
}

class VxlanIntfDetailsProvider final : public Intf::IntfDetailsProvider {
 public:
  Kiv::String intfStatusTypeName() const override { return VtiStatus::_kivType.name; }
  std::int32_t ifIndex(const Status& status) const override;
  std::int32_t ianaType(const Status&) const override { return 1; }
  double speed(const Status&) const override { return 0; }
  Kiv::String physAddr(const Status&) const override { return {}; }
  bool connectorPresent(const Status&) const override { return false; }
  Intf::Eui64 eui64(const Status&) const override { return {}; }

 private:
  static constexpr std::int32_t tunnelIndex = 7000000;
};

// People search the trace for the text and for the place that it names.
std::int32_t VxlanIntfDetailsProvider::ifIndex(const Status& status) const {
  // Null for a null status as well as for one of another type; both end in -1.
  const Kiv::Ptr<const VtiStatus> tunnel = dynamic_cast<const VtiStatus*>(status.get());
  if (const auto helper = Kiv::TraceHelper::createIfEnabled(_defaultTraceHandle(), 8)) {
    helper->stream() << "virtual S32 {anonymous}::VxlanIntfDetailsProvider::ifIndex("
                        "Interface::IntfStatus::PtrConst)"
                     << static_cast<const Kiv::Entity*>(tunnel.get());
    helper->trace("VxlanIntf", 31, "ifIndex");
  }
  return tunnel ? tunnelIndex : -1;
}

}  // namespace

void registerVxlanIntfDetails() {
  // Static because the library gets only a pointer, which must stay valid after this returns.
  static const VxlanIntfDetailsProvider provider;
  Intf::registerIntfDetailsProvider(&provider);
}

}  // namespace Vxlan
