#pragma once

#include "Klast/Implementation.h"
#include "Klast/IterHint.h"
#include "Klast/Ops.h"

namespace Klast {

/// A table of records V with the keys K, as its front sees it. A reference or pointer to a record
/// lives until the next call.
template <class K, class V>
class KlastBase : public Implementation {
 public:
  explicit KlastBase(const Ops<K, V>& ops) : ops_(ops) {}

  /// Stores a record, and answers where; without `overwrite` a present one stays.
  virtual V* write(const V& /*value*/, bool /*overwrite*/) { refuse("write"); }
  /// Answers whether the key was there, and fills in its record.
  virtual bool remove(const K& /*key*/, V& /*removed*/) { refuse("remove"); }

  /// Answers the default record if the key is absent. Some kinds copy the answer to `out` and some
  /// use it as room for it, so read the answer, not `out`.
  virtual const V& lookup(const K& key, bool& found, V* out = nullptr) const = 0;
  /// The same from the writer's memory, where lookup() reads a copy.
  virtual const V& directLookup(const K& key, bool& found, V* out = nullptr) const {
    return lookup(key, found, out);
  }
  virtual bool first(V& value, IterHint& hint) const = 0;
  /// The record after the one with this key, which may be gone.
  virtual bool next(const K& key, V& value, IterHint& hint) const = 0;

  // A staged change: fill in the record, then commit it. No other change may come in between.
  virtual V* directWrite(const K& /*key*/) { refuse("write"); }
  /// Null if the key is absent.
  virtual V* directUpdate(const K& /*key*/) { refuse("write"); }
  virtual void directCommit() { refuse("write"); }

 protected:
  const Ops<K, V> ops_;
};

}  // namespace Klast
