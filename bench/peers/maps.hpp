// Maps inside one process that tell an observer of each entry that comes or goes.
#pragma once

#include <boost/intrusive/unordered_set.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/intrusive_ref_counter.hpp>
#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered_map.hpp>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "workload.hpp"

// The maps below call it after their own change, and not for an insert of a known key or an erase
// of an absent one.
struct Observer {
  virtual ~Observer() = default;
  virtual void inserted(Key key) = 0;
  virtual void erased(Key key) = 0;
};

// An entry that others can hold on to after it has left its map.
template <class Counter>
struct CountedEntry : boost::intrusive_ref_counter<CountedEntry<Counter>, Counter>,
                      boost::intrusive::unordered_set_base_hook<> {
  CountedEntry(Key key, const Value& value) : key(key), value(value) {}

  Key key;
  Value value;
};
using Entry = CountedEntry<boost::thread_unsafe_counter>;
using EntryPointer = boost::intrusive_ptr<Entry>;

// Any map from Key to Value or to EntryPointer.
template <class Map>
class StandardMap {
 public:
  explicit StandardMap(Observer& observer) : observer_(observer) {}

  void insert(Key key, const Value& value) {
    if (map_.emplace(key, stored(key, value)).second) observer_.inserted(key);
  }
  const Value* find(Key key) const {
    auto found = map_.find(key);
    return found == map_.end() ? nullptr : valueOf(found->second);
  }
  void erase(Key key) {
    if (map_.erase(key)) observer_.erased(key);
  }

 private:
  // decltype(auto) keeps the reference in the plain case, so no copy is made on the way to
  // emplace(). The counted case returns a raw pointer, from which the map makes an EntryPointer
  // that raises the count from 0 to 1.
  static decltype(auto) stored(Key key, const Value& value) {
    if constexpr (std::is_same_v<typename Map::mapped_type, EntryPointer>)
      return new Entry(key, value);
    else
      return (value);
  }
  static const Value* valueOf(const Value& value) { return &value; }
  static const Value* valueOf(const EntryPointer& entry) { return &entry->value; }

  Observer& observer_;
  Map map_;
};

// Boost.Intrusive: the entries are the map's nodes, and it holds a count on each. Its user owns the
// buckets and makes them grow.
class IntrusiveMap {
  struct KeyOf {
    using type = Key;
    const Key& operator()(const Entry& entry) const { return entry.key; }
  };
  using Set = boost::intrusive::unordered_set<Entry, boost::intrusive::key_of_value<KeyOf>,
                                              boost::intrusive::hash<KeyHash>,
                                              boost::intrusive::power_2_buckets<true>>;

 public:
  explicit IntrusiveMap(Observer& observer)
      : observer_(observer),
        buckets_(16),
        set_(Set::bucket_traits(buckets_.data(), buckets_.size())) {}
  // Gives up the map's count on each entry while the buckets still exist. Without it, entries
  // would outlive the map with no one to free them.
  ~IntrusiveMap() { set_.clear_and_dispose(release); }

  void insert(Key key, const Value& value) {
    // Doubles at one entry per bucket: 16 entries fill the first 16 buckets and the next insert
    // makes 32. Doubling also keeps the power of two that power_2_buckets asks for.
    if (set_.size() == buckets_.size()) grow();
    // The pointer owns the entry until the set has taken it, so a known key frees it on return.
    // detach() lets go without lowering the count, which thereby passes to the map.
    EntryPointer entry(new Entry(key, value));
    if (!set_.insert(*entry).second) return;
    entry.detach();
    observer_.inserted(key);
  }
  const Value* find(Key key) const {
    auto found = set_.find(key);
    return found == set_.end() ? nullptr : &found->value;
  }
  void erase(Key key) {
    if (set_.erase_and_dispose(key, release)) observer_.erased(key);
  }

 private:
  static void release(Entry* entry) { intrusive_ptr_release(entry); }

  void grow() {
    // The old buckets must live until rehash() has moved the entries out of them. swap() exchanges
    // the vectors' storage without moving a bucket, so the set's pointer to the new ones stays
    // valid, and the old ones go with wider.
    std::vector<Set::bucket_type> wider(buckets_.size() * 2);
    set_.rehash(Set::bucket_traits(wider.data(), wider.size()));
    buckets_.swap(wider);
  }

  Observer& observer_;
  // Declared before set_, which is built on these buckets and must be destroyed before them.
  std::vector<Set::bucket_type> buckets_;
  Set set_;
};
