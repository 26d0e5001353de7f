#pragma once

#include "Klast/shadow/ShadowStore.h"
#include "Mem/page.h"

namespace Klast {

/// What a key shadow keeps of a record: its key.
template <class K, class V>
struct KeyShadowSlot : ShadowLink {
  K held;

  const K& key() const { return held; }
  // What changed in the writer's record can't be told from here.
  bool holdsSameAs(const KeyShadowSlot&) const { return false; }
  bool take(const V& record, bool /*compares*/) {
    held = record.fwkKey();
    return true;
  }
  const V* record(const KlastReader<K, V>& reader, std::uint32_t slot, V& room) const {
    if (reader.safeValue(slot, room)) {
      if (room.fwkKey() == held) return &room;
      ++reader.counters().shadowKeyMismatches;
    }
    bool found;
    reader.lookup(held, found, &room);  // it may have moved since
    return found ? &room : nullptr;
  }
  static const V& answer(const V& told, V* out) { return out ? *out = told : told; }
  static void tell(const Notify<K, V>& owner, const V& record) { owner.keyFn(record.fwkKey()); }
};

/// A copy of the keys alone. The records are read from the writer's memory.
template <class K, class V>
class KeyShadowStore final : public ShadowStore<K, V, KeyShadowSlot<K, V>> {
  using Base = ShadowStore<K, V, KeyShadowSlot<K, V>>;

 public:
  KeyShadowStore(Pelto::Platform::DebugHandler& handler, const Ops<K, V>& ops,
                 const KlastReader<K, V>& reader, const SharedNotify<K, V>& owner, bool notifyFlush)
      : Base(handler, ops, reader, owner, notifyFlush),
        handler_(handler),
        fenix_(handler, reader.rootPath(), "fenix", false) {}

  bool initialize() override {
    if (fenix_.attach(Mem::pageSize_, Mem::Mode::reader)) return Base::initialize();
    Pelto::Platform::log(
        handler_, 0, "Klast/KlastShadow", "initialize",
        "KeyShadowStore::initialize() failed to map fenix: ", fenix_.getFilename());
    return false;
  }
  void flush() override {
    Pelto::Platform::log(handler_, 5, "Klast/KlastShadow", "flush", "KeyShadowStore::flush()");
    fenix_.detach();
    Base::flush();
  }

 private:
  Pelto::Platform::DebugHandler& handler_;
  Mem::SharedMemWrapper fenix_;  // the writer's identity, held as long as its keys
};

}  // namespace Klast
