#pragma once

#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// What is given to the constructor and only read afterwards.
template <auto field>
struct Key {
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
      .get = Key<field>::access.get,
      .set = [](void* owner, const void*, const void* value) -> Ptr<Entity> {
        ownerAt<OwnerOf<field>>(owner).*field = valueAt<TypeOf<field>>(value);
        return nullptr;
      },
  };
};

}  // namespace Kiv::attribute
