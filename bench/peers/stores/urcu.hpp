// liburcu's hash table: readers without locks, but only threads of the writer's process.
#pragma once

#define _LGPL_SOURCE  // inline the reader's side
#include <urcu.h>
#include <urcu/rculfhash.h>

#include "worker.hpp"
#include "workload.hpp"

class Urcu {
  // link must stay the first member, because nodeOf() casts its address to that of the node.
  struct Node {
    cds_lfht_node link;
    rcu_head head;
    Key key;
    Value value;
  };

  static Node* nodeOf(cds_lfht_node* link) { return reinterpret_cast<Node*>(link); }

  static int matches(cds_lfht_node* link, const void* key) {
    return nodeOf(link)->key == *static_cast<const Key*>(key);
  }

  // Frees the node only after a grace period, as readers that found it before it was unlinked may
  // still be copying its value.
  static void retire(cds_lfht_node* link) {
    call_rcu(&nodeOf(link)->head,
             [](rcu_head* head) { delete caa_container_of(head, Node, head); });
  }

 public:
  static constexpr const char* name = "urcu";
  static constexpr auto readers = Worker::Kind::thread;
  static constexpr bool concurrent = true;

  // Without ACCOUNTING it grows until hardly two keys share a bucket: gigabytes for a million.
  explicit Urcu(std::size_t) {
    // The writer enters read-side sections as well, so its thread has to be registered like a
    // reader's.
    rcu_register_thread();
    // Starts with 1024 buckets, and the 0 sets no upper limit.
    table_ = cds_lfht_new(1024, 1024, 0, CDS_LFHT_AUTO_RESIZE | CDS_LFHT_ACCOUNTING, nullptr);
  }
  Urcu(const Urcu&) = delete;

  ~Urcu() {
    cds_lfht_iter at;
    cds_lfht_node* link;
    rcu_read_lock();
    // The read lock keeps each retired node in memory while the loop steps on from it to the next.
    cds_lfht_for_each(table_, &at, link) {
      cds_lfht_del(table_, link);
      retire(link);
    }
    rcu_read_unlock();
    // Waits until the queued callbacks have freed their nodes. It must come after the read
    // section, since waiting for a grace period inside one would never end.
    rcu_barrier();
    cds_lfht_destroy(table_, nullptr);
    rcu_unregister_thread();
  }

  void put(Key key, const Value& value) {
    auto* node = new Node{{}, {}, key, value};
    rcu_read_lock();
    // An update swaps in a new node instead of changing the old value in place. A reader so finds
    // either the old record or the new one, each whole. The result is null when the key is new.
    auto* old = cds_lfht_add_replace(table_, KeyHash{}(key), matches, &key, &node->link);
    rcu_read_unlock();
    if (old) retire(old);
  }
  void flush() {}

  class Reader {
   public:
    // Registers the calling thread, so a Reader must be made, used and destroyed in the same one.
    explicit Reader(const Urcu& store) : table_(store.table_) { rcu_register_thread(); }
    Reader(const Reader&) = delete;
    ~Reader() { rcu_unregister_thread(); }

    bool get(Key key, Value& value) {
      cds_lfht_iter at;
      rcu_read_lock();
      cds_lfht_lookup(table_, KeyHash{}(key), matches, &key, &at);
      auto* link = cds_lfht_iter_get_node(&at);
      // Copied inside the read section; after it the node may be freed.
      if (link) value = nodeOf(link)->value;
      rcu_read_unlock();
      return link;
    }

   private:
    cds_lfht* table_;
  };

 private:
  cds_lfht* table_;
};
