#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "Kiv/Exception.h"

namespace Klast {

/// What a table calls when it changes. One that is left out does nothing.
template <class K, class V>
struct Notify {
  explicit Notify(
      std::function<void()> collection = [] {},
      std::function<void(const V&)> value = [](const V&) {},
      std::function<void(const K&)> key = [](const K&) {},
      std::function<void(const K&)> keyDel = [](const K&) {})
      : collectionFn(std::move(collection)),
        valueFn(std::move(value)),
        keyFn(std::move(key)),
        keyDelFn(std::move(keyDel)) {}

  std::function<void()> collectionFn;      // all of it has to be read
  std::function<void(const V&)> valueFn;   // a shadow has a new or changed record
  std::function<void(const K&)> keyFn;     // a key shadow has a new or changed key
  std::function<void(const K&)> keyDelFn;  // either has dropped one
};

/// Who calls one holds it until that returns: the owner may leave the table meanwhile, and choose
/// others.
template <class K, class V>
using SharedNotify = std::shared_ptr<const Notify<K, V>>;

/// Calls what belongs to the owner. A fault in there must not cost it the changes that follow.
template <class Call>
void tellOwner(const Call& call) noexcept {
  try {
    call();
  } catch (...) {
    Kiv::traceException("the owner of a table");
  }
}

}  // namespace Klast
