#pragma once

#include <utility>

#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// An attribute with one value: a number, a text, a value type, an enumeration, or a reference to
/// an entity that is owned elsewhere. `replaced` is the member of the owner that hears of the
/// former value, ahead of the observers, if there is one.
template <auto field, auto is, auto handler, auto... replaced>
struct Scalar {
  using Owner = OwnerOf<field>;
  using Value = TypeOf<field>;

  static void set(Owner& owner, const Value& value) {
    if (owner.*field == value) return;
    // `replaced` may drop the owner, and so may the observers of an entity that ends.
    const Ptr<Owner> held = isHandle<Value> || sizeof...(replaced) > 0 ? &owner : nullptr;
    if constexpr (sizeof...(replaced) > 0) {
      const Value previous = std::exchange(owner.*field, value);
      ((owner.*replaced)(previous), ...);
    } else {
      owner.*field = value;
    }
    notify<handler>(owner);
  }

  /// Adds, wrapping around at the attribute's width, and returns the sum.
  static Value add(Owner& owner, Value summand) {
    const auto sum = static_cast<Value>(owner.*field + summand);
    set(owner, sum);  // an observer may let the owner end
    return sum;
  }

  static constexpr AttributeAccess access = {
      .value = opsOf<Value>,
      .get = [](const void* owner, const void*) -> const void* {
        return addressOf(ownerAt<Owner>(owner).*field);
      },
      .set = [](void* owner, const void*,
                const void* value) { (ownerAt<Owner>(owner).*is)(valueAt<Value>(value)); },
  };
};

}  // namespace Kiv::attribute
