#include "Kiv/NboAttrLog/AnyValue.h"

namespace Kiv::NboAttrLog {

std::string encoded(const ValueOps& ops, const void* key) {
  static thread_local const auto out = Ptr<Out>::adopt(new Out);
  ops.write(out, key);
  const auto bytes = out->unsent();
  std::string text(bytes.begin(), bytes.end());
  out->truncate(0);
  return text;
}

bool isSameEncoding(const ValueOps& ops, const void* a, const void* b) {
  return encoded(ops, a) == encoded(ops, b);
}

}  // namespace Kiv::NboAttrLog
