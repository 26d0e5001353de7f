#pragma once

#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// What the attribute log and reflection only read: what the constructor sets, or a plain pointer.
template <auto field>
struct ReadOnly {
  static constexpr AttributeAccess access = {
      .value = opsOf<TypeOf<field>>,
      .get = [](const void* owner, const void*) -> const void* {
        return addressOf(ownerAt<OwnerOf<field>>(owner).*field);
      },
  };
};

/// A field of a value that can be changed, unobserved.
template <auto field>
struct Field {
  static constexpr AttributeAccess access = {
      .get = ReadOnly<field>::access.get,
      .set =
          [](void* owner, const void*, const void* value) {
            ownerAt<OwnerOf<field>>(owner).*field = valueAt<TypeOf<field>>(value);
          },
  };
};

}  // namespace Kiv::attribute
