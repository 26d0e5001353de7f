#pragma once

#include "Kiv/attribute/ValueMap.h"

namespace Kiv::attribute {

/// A map from keys to entities that are owned elsewhere. There is no entry without an entity.
template <auto field, auto is, auto del, auto notifyKey>
struct ReferenceMap : ValueMap<field, is, del, notifyKey> {
  using Base = ValueMap<field, is, del, notifyKey>;

  /// Null removes the entry. What is replaced may end, and with it the owner, or what has the key.
  static void set(typename Base::Owner& owner, const typename Base::Key key,
                  const typename Base::Value& entity) {
    const Ptr<typename Base::Owner> held(&owner);
    if (entity)
      Base::set(owner, key, entity);
    else
      (owner.*del)(key);
  }
};

}  // namespace Kiv::attribute
