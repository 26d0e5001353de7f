#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>

#include "Kiv/ValueOps.h"

namespace Kiv::NboAttrLog {

/// A value whose type isn't known at compile time, read from the log.
class AnyValue {
 public:
  /// Null `ops` stand for no value.
  AnyValue(const ValueOps* ops, In& in) : ops_(ops) {
    if (!ops) return;
    if (ops->size > sizeof inside_) outside_.reset(new char[ops->size]);
    address_ = outside_ ? outside_.get() : inside_;
    ops->read(&in, address_);
  }
  AnyValue(const AnyValue&) = delete;
  ~AnyValue() {
    if (ops_ && ops_->destroy) ops_->destroy(address_);
  }

  /// Null without a value.
  void* address() noexcept { return address_; }

 private:
  const ValueOps* const ops_;
  void* address_ = nullptr;
  std::unique_ptr<char[]> outside_;
  alignas(std::max_align_t) char inside_[64];
};

/// A key as it travels. That is how keys of every type are kept.
std::string encoded(const ValueOps& ops, const void* key);
/// Calls `use` with the address of the key that was encoded.
template <class Use>
void withDecoded(const ValueOps& ops, const std::string& key, const Use& use) {
  const auto in = Ptr<In>::adopt(new In(static_cast<std::uint32_t>(key.size())));
  in->append(key);
  AnyValue value(&ops, *in);
  use(value.address());
}

bool isSameEncoding(const ValueOps& ops, const void* a, const void* b);
/// Values with the same bytes are the same. Others may be too: a text is a pointer to its
/// characters.
inline bool isSameValue(const ValueOps& ops, const void* a, const void* b) {
  const auto haveSame = [&](auto bytes) {
    return std::memcmp(a, b, sizeof bytes) == 0 || isSameEncoding(ops, a, b);
  };
  if (a == b) return true;
  if (ops.size == 2) return haveSame(std::uint16_t());
  if (ops.size == 4) return haveSame(std::uint32_t());
  if (ops.size == 8) return haveSame(std::uint64_t());
  return std::memcmp(a, b, ops.size) == 0 || isSameEncoding(ops, a, b);
}

}  // namespace Kiv::NboAttrLog
