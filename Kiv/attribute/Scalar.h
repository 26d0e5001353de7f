#pragma once

#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// An attribute with one value: a number, a text, a value type, an enumeration, or a reference to
/// an entity that is owned elsewhere.
template <auto field, auto is, auto handler>
struct Scalar {
  using Owner = OwnerOf<field>;
  using Value = TypeOf<field>;

  static void set(Owner& owner, const Value& value) {
    if (owner.*field == value) return;
    owner.*field = value;
    notify<handler>(owner);
  }

  /// Adds, wrapping around at the attribute's width, and returns what is stored then.
  static Value add(Owner& owner, Value summand) {
    set(owner, static_cast<Value>(owner.*field + summand));
    return owner.*field;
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
