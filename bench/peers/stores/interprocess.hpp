// boost::unordered_map in a managed shared memory segment, behind one lock for all of it.
#pragma once

#include <pthread.h>
#include <unistd.h>

#include <boost/interprocess/allocators/allocator.hpp>
#include <boost/interprocess/managed_shared_memory.hpp>
#include <boost/interprocess/sync/interprocess_sharable_mutex.hpp>
#include <boost/interprocess/sync/scoped_lock.hpp>
#include <boost/interprocess/sync/sharable_lock.hpp>
#include <boost/unordered_map.hpp>
#include <string>

#include "worker.hpp"
#include "workload.hpp"

struct BoostLock : boost::interprocess::interprocess_sharable_mutex {
  static constexpr const char* storeName = "Boost mutex";
};

// Much faster than Boost's between readers, but lets them starve the writer.
class PosixLock {
 public:
  static constexpr const char* storeName = "Boost rwlock";

  // The lock lies in the shared segment and reader processes take it too, so it needs
  // PTHREAD_PROCESS_SHARED. The default attribute covers only the threads of one process.
  PosixLock() {
    pthread_rwlockattr_t attributes;
    pthread_rwlockattr_init(&attributes);
    pthread_rwlockattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_rwlock_init(&lock_, &attributes);
  }
  void lock() { pthread_rwlock_wrlock(&lock_); }
  void unlock() { pthread_rwlock_unlock(&lock_); }
  void lock_sharable() { pthread_rwlock_rdlock(&lock_); }
  void unlock_sharable() { pthread_rwlock_unlock(&lock_); }

 private:
  pthread_rwlock_t lock_;
};

template <class Lock>
class Interprocess {
  using Segment = boost::interprocess::managed_shared_memory;
  using Allocator =
      boost::interprocess::allocator<std::pair<const Key, Value>, Segment::segment_manager>;

  // Lock and map lie in the segment itself, so every process that opens it finds both. The
  // allocator works with offsets instead of raw pointers, because each process may map the segment
  // at another address.
  struct Table {
    explicit Table(Segment::segment_manager* segment) : map(Allocator(segment)) {}

    Lock lock;
    boost::unordered_map<Key, Value, KeyHash, std::equal_to<Key>, Allocator> map;
  };

 public:
  static constexpr const char* name = Lock::storeName;
  static constexpr auto readers = Worker::Kind::process;
  static constexpr bool concurrent = true;

  // The segment keeps the size it gets here: 1 MiB plus 256 bytes an entry, so 257,048,576 bytes
  // for 1,000,000 entries. That has to cover the nodes, the buckets and, during a rehash, the old
  // and the new bucket array together. create_only throws if the name exists, so an earlier store
  // of this process must be destroyed first.
  explicit Interprocess(std::size_t entries)
      : path_("peers-boost-" + std::to_string(getpid())),
        segment_(boost::interprocess::create_only, path_.c_str(), (1 << 20) + entries * 256),
        table_(segment_.template construct<Table>("table")(segment_.get_segment_manager())) {}

  ~Interprocess() { boost::interprocess::shared_memory_object::remove(path_.c_str()); }

  void put(Key key, const Value& value) {
    // Held exclusively for the whole insertion, since a rehash moves buckets that a reader might
    // be walking.
    boost::interprocess::scoped_lock guard(table_->lock);
    table_->map.insert_or_assign(key, value);
  }
  void flush() {}

  class Reader {
   public:
    // Maps the segment once more and looks the table up by name, as the store's own pointer holds
    // only for the store's mapping. segment_ must stay declared before table_, which is
    // initialised from it.
    explicit Reader(const Interprocess& store)
        : segment_(boost::interprocess::open_only, store.path_.c_str()),
          table_(segment_.template find<Table>("table").first) {}

    bool get(Key key, Value& value) {
      boost::interprocess::sharable_lock guard(table_->lock);
      auto found = table_->map.find(key);
      if (found == table_->map.end()) return false;
      // Copied while the lock is held, because the writer may overwrite the record as soon as it
      // is released.
      value = found->second;
      return true;
    }

   private:
    Segment segment_;
    Table* table_;
  };

 private:
  std::string path_;
  Segment segment_;
  Table* table_;
};
