/*
 * Joins three parts behind one table interface: a reader of the writer's memory, a store with the
 * shadow's copy, and a follower that is given both. Ordinary lookups and iteration go to the
 * store, while sizes and direct lookups go to the reader. Starting, stopping and pacing go to the
 * follower. The reader owns the counters that the follower also gets by reference, so the member
 * count and the sequence are read from there.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Klast/ControlBase.h"
#include "Klast/KlastBase.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/shadow/KeyShadowStore.h"
#include "Klast/shadow/ShadowFollower.h"
#include "Klast/shadow/ShadowStore.h"

namespace Klast {

/// Follows the table of another process: answers from a copy of its own, and tells the owner of
/// each change. A key shadow copies the keys alone, and reads the records in the writer's memory.
/// The copy is filled when the shadow is initialized or, of an asynchronous table, soon after. The
/// thread's event loop keeps it up to date.
template <class K, class V>
class KlastShadow final : public KlastBase<K, V> {
 public:
  /// The owner's callbacks may change.
  KlastShadow(ControlBase& front, const Ops<K, V>& ops, const SharedNotify<K, V>& owner)
      : KlastBase<K, V>(ops),
        path_(front.name()),
        reader_(front.debugHandler(), front.name(), ops),
        store_(newStore(front, owner)),
        follower_(front, reader_, *store_, reader_.counters(), path_) {}

  bool initialize() override { return this->initialized_ = follower_.initialize(); }
  // The flag is cleared first, so it no longer vouches for the table while the follower takes it
  // down.
  void detach() override {
    this->initialized_ = false;
    follower_.detach();
  }

  // In a key shadow the copy has only the key: KeyShadowSlot::record() reads the writer's slot
  // and, if that holds another key by now, looks the key up in the writer's table.
  const V& lookup(const K& key, bool& found, V* out = nullptr) const override {
    return store_->lookup(key, found, out);
  }
  // Passes by the copy, so the answer may differ from lookup() while a change is still waiting to
  // be applied, and sequence() says nothing about its age.
  const V& directLookup(const K& key, bool& found, V* out = nullptr) const override {
    return reader_.lookup(key, found, out);
  }
  bool first(V& value, IterHint& hint) const override { return store_->first(value, hint); }
  bool next(const K& key, V& value, IterHint& hint) const override {
    return store_->next(key, value, hint);
  }

  std::uint32_t members() const override { return reader_.counters().shadowMembers; }
  std::uint32_t minSize() const override { return 0; }
  std::uint32_t maxSize() const override { return reader_.maxSize(); }
  std::uint32_t capacity() const override { return reader_.capacity(); }
  // A key shadow gives this answer too; the mode matters only in newStore().
  KlastType type() const override { return KlastType::shadow; }
  Reader::Counters readerCounters() const override { return reader_.counters(); }

  void notifying(bool isOn) override { follower_.notifying(isOn); }
  void yieldTimeIs(double seconds) override { follower_.yieldTimeIs(seconds); }
  void sampleIs(std::uint32_t items) override { follower_.sampleIs(items); }

  // ConquerReader::apply() moves this forward before it calls doSlot(), and puts it back if that
  // fails: from 7 it reads 8 while change 8 is applied, then 7 again if the notification has lost
  // its meaning.
  std::uint64_t sequence() const override { return reader_.counters().shadowSeq; }
  bool quiesced() const override { return follower_.quiesced(); }
  RootPath rootPath() const override { return path_; }
  std::string klastName() const override { return path_.klastName(); }
  int mountStatus() const override { return follower_.mountStatus(); }
  std::uint32_t fenixId() const override { return reader_.fenixId(); }
  bool filesAreRemoved() const override {
    return reader_.filesAreRemoved() || follower_.filesAreRemoved();
  }
  void validateVersionAnchor() const override { reader_.validateVersionAnchor(); }
  Mem::CacheVersionAnchor getCacheVersionAnchor() const override {
    return reader_.getCacheVersionAnchor();
  }

 private:
  // Runs within the constructor's initializer list, so it may use the base's ops_ and reader_, but
  // not store_ or follower_, which don't exist yet.
  std::unique_ptr<ShadowStoreBase<K, V>> newStore(ControlBase& front,
                                                  const SharedNotify<K, V>& owner) {
    const bool notifyFlush = front.descriptor().notifyFlush;
    if (front.mode() == KlastType::keyshadow)
      return std::make_unique<KeyShadowStore<K, V>>(front.debugHandler(), this->ops_, reader_,
                                                    owner, notifyFlush);
    return std::make_unique<ShadowStore<K, V>>(front.debugHandler(), this->ops_, reader_, owner,
                                               notifyFlush);
  }

  // The order of these members matters: each is built from those above it, and destruction runs
  // backwards, so the follower goes while the store and reader it refers to still exist.
  const RootPath path_;
  KlastReader<K, V> reader_;
  // Never replaced, since the follower keeps working on the object behind it.
  const std::unique_ptr<ShadowStoreBase<K, V>> store_;
  ShadowFollower follower_;
};

}  // namespace Klast
