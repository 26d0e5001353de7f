#pragma once

#include <tuple>

#include "Kiv/Entity.h"
#include "Kiv/ValueOps.h"
#include "Kiv/allocate.h"

namespace Kiv {

/// Creates an entity from its constructor's arguments, which the attribute log brings. None is
/// created if one of them isn't valid.
template <class T, class... Arguments>
ValidPtr<Entity> newEntityForAttrLog([[maybe_unused]] NboAttrLog::In* in, std::uint32_t,
                                     std::uint32_t) {
  std::tuple<Arguments...> arguments{nextValue<Arguments>(*in)...};  // braces read them in order
  return std::apply(
      [](Arguments&... each) { return ValidPtr<Entity>(allocate<T>(std::move(each)...)); },
      arguments);
}

}  // namespace Kiv
