#pragma once

#include <atomic>

#include "Kiv/allocate.h"
#include "Kiv/attribute/notify.h"
#include "KivKlast/KivKlastMap.h"

namespace KivKlast {

/// A table in shared memory: an attribute like those in Kiv/attribute/, but its records reach other
/// processes by themselves. So they don't travel on the attribute log, an equal record is written
/// anew, and nobody observes them: who wants to hear of each change reads the table as a shadow,
/// and gives it a function to call by KivKlastMap::entity().
template <auto field, auto is, auto del>
struct Table {
  using Owner = Kiv::attribute::OwnerOf<field>;
  using Map = Kiv::attribute::TypeOf<field>;
  using Key = typename Map::KeyType;
  using Record = typename Map::RecordType;
  using Iterator = typename Map::Iterator;

  /// Another thread may have a table of the same name.
  static void count(std::uint64_t* calls) noexcept {
    if (Kiv::VFPtrInterface::enableThreadSafePointers.load(std::memory_order_relaxed))
      std::atomic_ref(*calls).fetch_add(1, std::memory_order_relaxed);
    else
      ++*calls;
  }

  static void create(Owner& owner, const Record& record) { (owner.*field).safeWrite(record); }
  static void set(Owner& owner, const Record& record) {
    count((owner.*field).calls().is);
    create(owner, record);
  }
  static void commit(Owner& owner) {
    count((owner.*field).calls().is);
    (owner.*field).directCommit();
  }

  static Record remove(Owner& owner, const Key& key) {
    count((owner.*field).calls().del);
    const Record* removed = (owner.*field).safeRemove(key);
    return removed ? *removed : Record();
  }
  /// Removes what the iterator stands on.
  static Record remove(Owner& owner, const Iterator& iterator) {
    count((owner.*field).calls().del);
    return iterator ? (owner.*del)(iterator.mapKey()) : Record();
  }

  static void changed(Owner& owner) { count((owner.*field).calls().notify); }

  // For reflection, whose iterators hold an entry.

  struct Copy : Kiv::Tracked<Copy, Kiv::PtrInterface> {
    explicit Copy(const Record& its) : record(its) {}
    const Record record;
  };
  static Kiv::PtrInterface* copyAt(const Iterator& iterator) {
    return iterator ? Kiv::allocate<Copy>(*iterator).detach() : nullptr;
  }
  static const Map& mapOf(const void* owner) {
    return Kiv::attribute::ownerAt<Owner>(owner).*field;
  }
  static const Record& recordOf(const Kiv::PtrInterface* entry) {
    return static_cast<const Copy*>(entry)->record;
  }

  static constexpr Kiv::CollectionAccess collection = {
      .givesCopies = true,
      .count = [](const void* owner) { return mapOf(owner).members(); },
      .generation = [](const void*) -> std::uint32_t { return 0; },
      .from = [](const void* owner, const void* key) -> Kiv::PtrInterface* {
        const Map& map = mapOf(owner);
        if (!key) return copyAt(Iterator(&map));
        const Key& itsKey = Kiv::attribute::valueAt<Key>(key);
        const Iterator found(&map, itsKey);
        return copyAt(found ? found : Iterator::behind(&map, itsKey));
      },
      .behind = [](const void* owner, const void* key) -> Kiv::PtrInterface* {
        return copyAt(Iterator::behind(&mapOf(owner), Kiv::attribute::valueAt<Key>(key)));
      },
      .keyOf = [](const Kiv::PtrInterface* entry) -> const void* {
        return &Map::keyIn(recordOf(entry));
      },
      .valueOf = [](const Kiv::PtrInterface* entry) -> const void* { return &recordOf(entry); },
  };

  static constexpr Kiv::AttributeAccess access = {
      .key = &Kiv::valueOps<Key>,
      .value = &Kiv::valueOps<Record>,
      .collection = &collection,
      .keyIn = [](const void* record) -> const void* {
        return &Map::keyIn(Kiv::attribute::valueAt<Record>(record));
      },
      .get = [](const void* owner, const void* key) -> const void* {
        bool found;
        const Record& record = mapOf(owner).safeLookup(Kiv::attribute::valueAt<Key>(key), found);
        return found ? &record : nullptr;
      },
      .set =
          [](void* owner, const void*, const void* record) {
            (Kiv::attribute::ownerAt<Owner>(owner).*is)(Kiv::attribute::valueAt<Record>(record));
          },
      .del =
          [](void* owner, const void* key) {
            (Kiv::attribute::ownerAt<Owner>(owner).*del)(Kiv::attribute::valueAt<Key>(key));
          },
  };
};

}  // namespace KivKlast
