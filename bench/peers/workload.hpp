// What every store holds and how it is walked: 8-byte keys 0..entries-1, 32-byte values.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

using Key = std::uint64_t;

struct Value {
  std::uint64_t words[4];

  static Value stamped(std::uint64_t stamp) {
    stamp *= 0x9E3779B97F4A7C15;  // large, so that a torn value's parity is beyond every key
    return {{stamp, stamp * 3, stamp * 5, stamp ^ (stamp * 3) ^ (stamp * 5)}};
  }

  // 0 for a whole value, something else for one mixed from two writes. A reader adds it to the next
  // key: a torn value then leads to a missing key, and no lookup can start before the previous one
  // has its value. So a lookup's time is its latency, as in a pointer chase.
  std::uint64_t parity() const { return words[0] ^ words[1] ^ words[2] ^ words[3]; }
};

// A value that one process writes while others read it.
class SharedValue {
 public:
  void store(const Value& value) {
    for (int i = 0; i < 4; ++i) words_[i].store(value.words[i], std::memory_order_relaxed);
  }
  Value load() const { return {{load(0), load(1), load(2), load(3)}}; }

 private:
  std::uint64_t load(int i) const { return words_[i].load(std::memory_order_relaxed); }

  std::atomic<std::uint64_t> words_[4];
};

struct KeyHash {
  using is_avalanching = void;  // tells boost::unordered_flat_map not to mix again

  std::size_t operator()(Key key) const {
    key *= 0x9E3779B97F4A7C15;
    return key ^ (key >> 32);
  }
};

// Random keys, another sequence for each seed.
class RandomKeys {
 public:
  RandomKeys(std::size_t entries, std::uint64_t seed) : entries_(entries), state_(seed << 40) {}

  Key operator()() {
    std::uint64_t mixed = ++state_ * 0xBF58476D1CE4E5B9;
    mixed = (mixed ^ (mixed >> 31)) * 0x94D049BB133111EB;
    return ((mixed >> 32) * entries_) >> 32;
  }

 private:
  std::uint64_t entries_;
  std::uint64_t state_;
};

// Every key once, far from in order. `entries` must be a power of ten.
template <class Use>
void forEachKey(std::size_t entries, std::uint64_t stride, Use use) {
  Key key = 0;
  for (std::size_t i = 0; i < entries; ++i) {
    use(key);
    key += stride % entries;
    if (key >= entries) key -= entries;
  }
}
inline constexpr std::uint64_t insertStride = 618'033'989;
inline constexpr std::uint64_t eraseStride = 414'213'563;
