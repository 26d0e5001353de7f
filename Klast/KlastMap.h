#pragma once

#include <memory>
#include <utility>

#include "Klast/ControlBase.h"
#include "Klast/KlastBase.h"
#include "Klast/Notify.h"

namespace Klast {

template <class K, class V>
class KlastBaseDummy;
template <class K, class V>
class KlastReader;
template <class K, class V>
class KlastShadow;
template <class K, class V>
class KlastTemporary;
template <class K, class V>
class KlastWriter;

/// The front of a table of records V with the keys K.
template <class K, class V>
class KlastMap : public ControlBase {
 public:
  using KeyType = K;
  using ValueType = V;

  /// An iteration that survives any change of the table: each step goes on after a key.
  class BaseIterator {
   public:
    explicit BaseIterator(KlastMap& map) noexcept : map_(map) {}
    bool first(V& value);
    bool next(const K& key, V& value);

   private:
    KlastMap& map_;
    IterHint hint_;
  };

  // What a damaged table answers is said at corruptionDetected().

  void safeWrite(const V& value);
  /// The removed record, or null. It lives until the next removal.
  const V* safeRemove(const K& key);
  /// The default record if the key is absent. It lives until the next call.
  const V& safeLookup(const K& key, bool& found, V* out = nullptr);
  V* directWrite(const K& key) { return implementation().directWrite(key); }
  V* directUpdate(const K& key) { return implementation().directUpdate(key); }
  void directCommit();

 protected:
  KlastBase<K, V>& implementation() const noexcept { return static_cast<KlastBase<K, V>&>(*impl_); }

  /// What the owner wants to hear. Implementations call those that are active.
  Notify<K, V> entityNotify_;

 private:
  // The constructors of the kinds of tables are used here and nowhere else.

  std::unique_ptr<Implementation> newTemporary() final {
    return std::make_unique<KlastTemporary<K, V>>(debugHandler(), name_, ops_);
  }
  std::unique_ptr<Implementation> newWriter() final {
    return std::make_unique<KlastWriter<K, V>>(debugHandler(), name_, ops_, descriptor(),
                                               classType());
  }
  std::unique_ptr<Implementation> newReader() final {
    if (mode() == KlastType::reader)
      return std::make_unique<KlastReader<K, V>>(debugHandler(), name_, ops_);
    // The front gives it name, handler and options, and hears of corruption and readiness.
    return std::make_unique<KlastShadow<K, V>>(static_cast<ControlBase&>(*this), ops_,
                                               std::as_const(notify_));
  }
  std::unique_ptr<Implementation> newPlaceholder(std::unique_ptr<Implementation> held) final {
    return std::make_unique<KlastBaseDummy<K, V>>(debugHandler(), name_, ops_, std::move(held));
  }

  void ownerHears(bool isHearing) final { notify_ = isHearing ? entityNotify_ : Notify<K, V>(); }
  void collectionChanged() final { notify_.collectionFn(); }

  Notify<K, V> notify_;
  const Ops<K, V> ops_;
  V removed_{};
};

}  // namespace Klast
