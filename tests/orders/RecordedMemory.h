#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace Test {

/// The files of a table, in the memory of the one process that writes and reads them here. It
/// remembers each store. So a reader can come when all is done, and still meet the writer at work.
//
// All stores release and all loads acquire. So whoever finds a stored word also finds all that was
// stored before it; nothing else is sure on every processor. A load may find what its word is at
// the reader's time, or what becomes of it later; then it is that late for the reader. Who tries
// each of these at each load has tried all orders of the writer's stores and the reader's loads.
class RecordedMemory {
 public:
  /// Files that are mapped from now on lie in it.
  RecordedMemory();
  RecordedMemory(const RecordedMemory&) = delete;
  ~RecordedMemory() { release(); }
  /// Files are mapped as usual again. Whoever has one must have detached.
  void release() noexcept;

  /// Remembers the stores from now on. A plain one, which Mem::Atomics doesn't make, is a failure
  /// as soon as the next one follows, or somebody asks.
  void record();
  void findPlainStore();
  /// How many there were, which is also the time behind the last one.
  std::size_t stores() const noexcept { return stores_.size(); }
  /// The last one at this time: its number, and where it went.
  std::string store(std::size_t time) const;
  /// Writes the files to this folder as they were at this time, and as long as before the next
  /// store.
  void save(std::size_t time, const std::filesystem::path& folder) const;

  /// Readers find what there was at this time.
  void timeIs(std::size_t time) noexcept;
  /// The same, but the writer goes on while they load, in another order each time.
  void timeRunsFrom(std::size_t time) noexcept;
  /// Whether there is one more order. If not, the next one is the first again.
  bool hasAnotherOrder() noexcept;
  /// How late it is for the reader.
  std::size_t time() const noexcept { return time_; }
  /// The stores behind which the reader began and went on.
  std::string order() const;

  // In place of the processor's, for Mem::Atomics.
  template <int order, class Word>
  static Word load(const Word* word) {
    static_assert(order == __ATOMIC_ACQUIRE);
    if (!current_) return __atomic_load_n(word, order);
    const std::size_t byte = current_->offsetOf(word);
    return static_cast<Word>(current_->find(byte / 8) >> byte % 8 * 8);
  }
  template <int order, class Word>
  static void store(Word* word, Word value) {
    static_assert(order == __ATOMIC_RELEASE);
    const bool isChange = __atomic_load_n(word, __ATOMIC_ACQUIRE) != value;
    __atomic_store_n(word, value, order);
    if (current_ && isChange) current_->stored(current_->offsetOf(word));
  }

 private:
  /// What eight bytes are from a time on.
  struct Version {
    std::size_t time;
    std::uint64_t bytes;
  };
  using Versions = std::vector<Version>;
  /// Which of the possible versions a load has found.
  struct Choice {
    std::size_t taken, possible;
  };

  static void* placeOf(int file);
  static Versions::const_iterator at(std::size_t time, const Versions& versions) noexcept;
  std::size_t offsetOf(const void* word) const noexcept {
    return static_cast<const char*>(word) - reinterpret_cast<const char*>(memory_.data());
  }
  std::uint64_t find(std::size_t index);
  void stored(std::size_t offset);
  std::string nameOf(std::size_t offset) const;
  std::vector<std::size_t> sizes() const;

  static inline RecordedMemory* current_ = nullptr;

  std::vector<std::filesystem::path> files_;
  std::vector<std::uint64_t> memory_;            // of the files, one after the other
  std::vector<std::uint64_t> known_;             // the same without plain stores
  std::vector<Versions> versions_;               // of each of its words
  std::vector<std::size_t> stores_;              // the offsets to which they went
  std::vector<std::vector<std::size_t>> sizes_;  // of the files, at each of them

  // The reader.
  std::size_t time_ = 0;
  bool isRunning_ = false;
  std::vector<Choice> choices_;  // of this order, and of the next one as far as it is the same
  std::size_t chosen_ = 0;
  std::vector<std::size_t> seen_;  // the times of this order
};

}  // namespace Test
