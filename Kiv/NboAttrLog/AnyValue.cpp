/*
 * Writes values through their ValueOps into a temporary log buffer, so types unknown here compare
 * by their bytes.
 */
#include "Kiv/NboAttrLog/AnyValue.h"

namespace Kiv::NboAttrLog {

std::string encoded(const ValueOps& ops, const void* key) {
  const auto out = Ptr<Out>::adopt(new Out);
  ops.write(out, key);
  const auto bytes = out->unsent();
  // Copied, because `out` gives up its buffer on return.
  return {bytes.begin(), bytes.end()};
}

bool isSameEncoding(const ValueOps& ops, const void* a, const void* b) {
  return encoded(ops, a) == encoded(ops, b);
}

}  // namespace Kiv::NboAttrLog
