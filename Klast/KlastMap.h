#pragma once

#include <memory>
#include <utility>

#include "Klast/ControlBase.h"
#include "Klast/KlastBaseDummy.h"
#include "Klast/Notify.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/shadow/KlastShadow.h"
#include "Klast/writer/KlastTemporary.h"
#include "Klast/writer/KlastWriter.h"
#include "Pelto/Exception.h"

namespace Klast {

/// The front of a table of records V with the keys K. When the table turns out to be damaged, a
/// reader is detached, and its table is empty until it has attached again; a writer's operation
/// throws Pelto::CorruptionDetectedException.
template <class K, class V>
class KlastMap : public ControlBase {
 public:
  using KeyType = K;
  using ValueType = V;
  class BaseIterator;

  /// The default record if the key is absent. It lives until the next call. Read the answer, not
  /// `out`: not every kind of table fills that in.
  const V& safeLookup(const K& key, bool& found, V* out = nullptr) const;
  void safeWrite(const V& value);
  /// The removed record, until the next removal. Null if the key was absent.
  const V* safeRemove(const K& key);

  // A staged change: the caller fills in the record or assigns another one, then commits it. The
  // key stays the one that was asked for. Until then readers and lookups find what was there
  // before, and the table can neither be changed otherwise nor left.
  V* directWrite(const K& key) { return implementation().directWrite(key); }
  /// Null if the key is absent.
  V* directUpdate(const K& key) { return implementation().directUpdate(key); }
  void directCommit();

 protected:
  Notify<K, V> entityNotify_;  // what the owner wants to hear

 private:
  KlastBase<K, V>& implementation() const noexcept { return static_cast<KlastBase<K, V>&>(*impl_); }
  /// A damaged table is put aside also for those who only read.
  void readFailed(const Pelto::Exception& damage) const {
    const_cast<KlastMap*>(this)->corruptionDetected(damage.msg());
  }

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

  void ownerHears(bool isHearing) final {
    notify_ = std::make_shared<Notify<K, V>>(isHearing ? entityNotify_ : Notify<K, V>());
  }
  void collectionChanged() final { SharedNotify<K, V>(notify_)->collectionFn(); }

  SharedNotify<K, V> notify_ = std::make_shared<Notify<K, V>>();  // what the implementations call
  const Ops<K, V> ops_{};
  V removed_{};
};

/// Walks the records. Each step goes on after a key, so it survives every change of the table.
template <class K, class V>
class KlastMap<K, V>::BaseIterator {
 public:
  explicit BaseIterator(const KlastMap& map) noexcept : map_(map) {}

  /// False if there is none.
  bool first(V& value) { return step(&KlastBase<K, V>::first, value, hint_); }
  bool next(const K& key, V& value) { return step(&KlastBase<K, V>::next, key, value, hint_); }

 private:
  template <class Function, class... Arguments>
  bool step(Function function, Arguments&... arguments) try {
    return (map_.implementation().*function)(arguments...);
  } catch (const Pelto::CorruptionDetectedException& damage) {
    map_.readFailed(damage);
    return false;
  }

  const KlastMap& map_;
  IterHint hint_;
};

template <class K, class V>
const V& KlastMap<K, V>::safeLookup(const K& key, bool& found, V* out) const try {
  return implementation().lookup(key, found, out);
} catch (const Pelto::CorruptionDetectedException& damage) {
  readFailed(damage);
  found = false;
  return ops_.defaultValue();
}

template <class K, class V>
void KlastMap<K, V>::safeWrite(const V& value) try {
  implementation().write(value, true);
} catch (const Pelto::CorruptionDetectedException& damage) {
  changeFailed("safeWrite", damage);
}

template <class K, class V>
const V* KlastMap<K, V>::safeRemove(const K& key) try {
  return implementation().remove(key, removed_) ? &removed_ : nullptr;
} catch (const Pelto::CorruptionDetectedException& damage) {
  changeFailed("safeRemove", damage);
}

template <class K, class V>
void KlastMap<K, V>::directCommit() try {
  implementation().directCommit();
} catch (const Pelto::CorruptionDetectedException& damage) {
  changeFailed("directCommit", damage);
}

}  // namespace Klast
