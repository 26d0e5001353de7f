#include "Vxlan/VniSviInfo.h"

#include "Vxlan/VniSource.h"

// How what several sources say about one VNI is ordered, compared and merged.
namespace Vxlan {

namespace {

using SviIps = VniSviInfo::EntriesOfSviIp;

void require(bool isTrue, const char* condition) {
  if (!isTrue) Kiv::throwInternalException(condition);
}

/// A lower one wins. Numbers that are no enumerators arrive from other processes.
std::int32_t number(VniSviInfo::VniPriority priority) {
  return static_cast<std::int32_t>(priority);
}

bool differ(const Kiv::String& a, const Kiv::String& b) {
  return !a.empty() && !b.empty() && !(a == b);
}

}  // namespace

Kiv::String VniSviInfo::source() const {
  const bool isEvpn =
      table_ == stringValue(VniSource::evpncli) || table_ == stringValue(VniSource::evpnrib);
  return isEvpn ? stringValue(VniSource::evpn) : table_;
}

std::uint32_t VniSviInfo::hash() const { return vni_.value(); }

bool VniSviInfo::operator<(const VniSviInfo& arg) const {
  require(vni_ == arg.vni_, "vni() == arg.vni()");
  if (priority_ != arg.priority_) return number(priority_) < number(arg.priority_);
  const Kiv::String ownSource = source(), otherSource = arg.source();
  return ownSource == otherSource ? vlan_ < arg.vlan_ : ownSource < otherSource;
}

/// Asks whether all addresses of this one are in use by the other, so a false entry counts here and
/// not there.
bool VniSviInfo::isSviIpEqual(const VniSviInfo& arg) const {
  if (sviIp_.count() != arg.sviIp_.count()) return false;
  for (SviIps::IteratorConst i(&sviIp_); i; ++i)
    if (!arg.sviIp(i->key)) return false;
  return true;
}

bool VniSviInfo::sviIpHasAf(Corvel::AddressFamily af) const {
  for (SviIps::IteratorConst i(&sviIp_); i; ++i)
    if (i->key.address().af() == af) return true;
  return false;
}

bool VniSviInfo::isConflicting(const VniSviInfo& arg) const {
  require(vni_ == arg.vni_, "vni() == arg.vni()");
  if (!hasSvi_ || !arg.hasSvi_) return false;
  if (differ(vrf_, arg.vrf_)) return true;
  if (sviIp_.count() && arg.sviIp_.count() && !isSviIpEqual(arg)) return true;
  const Corvel::EthAddr none;
  return sviMac_ != none && arg.sviMac_ != none && sviMac_ != arg.sviMac_;
}

VniSviInfo VniSviInfo::merge(const VniSviInfo& arg) const {
  require(!isConflicting(arg), "!isConflicting( arg )");
  VniSviInfo merged = arg;
  merged.secondTable_ = table_;
  if (number(priority_) < number(arg.priority_)) {
    merged.priority_ = priority_;
    merged.table_ = table_;
    merged.secondTable_ = arg.table_;
  }
  if (!vrf_.empty()) merged.vrf_ = vrf_;
  if (!hasSvi_) return merged;
  merged.hasSvi_ = true;
  for (SviIps::IteratorConst i(&sviIp_); i; ++i) merged.sviIpIs(i->key, true);
  if (sviMac_ != Corvel::EthAddr()) merged.sviMac_ = sviMac_;
  return merged;
}

}  // namespace Vxlan
