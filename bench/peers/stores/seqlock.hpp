// What a user would write by hand: an open-addressed array in shared memory, a sequence lock a
// slot. It never grows and never erases.
#pragma once

#include <atomic>
#include <bit>

#include "worker.hpp"
#include "workload.hpp"

class Seqlock {
  // Sequence, key and value take 48 bytes. The alignment pads them to 64, so a slot stays within
  // one 64-byte cache line and shares it with no other slot.
  struct alignas(64) Slot {
    std::atomic<std::uint64_t> sequence;  // 0 when free, odd while the writer is in it
    std::atomic<Key> key;
    SharedValue value;
  };

 public:
  static constexpr const char* name = "seqlock";
  static constexpr auto readers = Worker::Kind::process;
  static constexpr bool concurrent = true;

  // For 1,000,000 entries, 1,500,000 is rounded up to 2,097,152 slots, and the mask is 2,097,151.
  // The power of two lets a mask replace the modulo, and the spare slots keep probes short.
  explicit Seqlock(std::size_t entries)
      : mask_(std::bit_ceil(entries * 3 / 2) - 1), slots_(mask_ + 1) {}

  void put(Key key, const Value& value) {
    std::size_t at = KeyHash{}(key)&mask_;
    std::uint64_t sequence;
    // Probes linearly to the key's slot or the first free one. Relaxed loads are enough, since the
    // only writer reads back what it stored itself.
    while ((sequence = slots_[at].sequence.load(std::memory_order_relaxed)) != 0 &&
           slots_[at].key.load(std::memory_order_relaxed) != key)
      at = (at + 1) & mask_;

    Slot& slot = slots_[at];
    slot.sequence.store(sequence + 1, std::memory_order_relaxed);
    // Keeps the stores of key and value from becoming visible before the odd sequence. An update
    // takes the sequence from 6 to 7 and then to 8, and the release store of the 8 publishes the
    // data before it.
    std::atomic_thread_fence(std::memory_order_release);
    slot.key.store(key, std::memory_order_relaxed);
    slot.value.store(value);
    slot.sequence.store(sequence + 2, std::memory_order_release);
  }
  void flush() {}

  class Reader {
   public:
    explicit Reader(const Seqlock& store) : mask_(store.mask_), slots_(&store.slots_[0]) {}

    bool get(Key key, Value& value) {
      for (std::size_t at = KeyHash{}(key)&mask_;;) {
        const Slot& slot = slots_[at];
        auto sequence = slot.sequence.load(std::memory_order_acquire);
        if (sequence == 0) return false;
        // The writer is in this slot, so the same slot is read again until it has left.
        if (sequence & 1) continue;
        // Needs no second look at the sequence: a slot never changes its key once it is taken.
        if (slot.key.load(std::memory_order_relaxed) != key) {
          at = (at + 1) & mask_;
          continue;
        }
        value = slot.value.load();
        // Keeps the loads of the value before the second load of the sequence. If that finds 7 or
        // 8 after a 6, the value may be mixed, and the loop reads the slot again.
        std::atomic_thread_fence(std::memory_order_acquire);
        if (slot.sequence.load(std::memory_order_relaxed) == sequence) return true;
      }
    }

   private:
    std::size_t mask_;
    const Slot* slots_;
  };

 private:
  std::size_t mask_;
  Shared<Slot> slots_;
};
