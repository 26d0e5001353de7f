#pragma once

#include <array>
#include <cstdint>

namespace Klast::Writer {

/// What a writer has done since it attached its files.
struct Counters {
  std::uint64_t slotAllocs = 0;
  std::uint64_t removes = 0;
  std::uint64_t slotRemaps = 0;  // resizes that moved the mapping, here and below
  std::uint64_t slotGrows = 0;
  std::uint64_t slotShrinks = 0;
  std::uint64_t reserved1 = 0;
  std::uint64_t bucketResizes = 0;
  std::uint64_t bucketRemaps = 0;
  std::uint64_t tombstones = 0;
  std::uint64_t notifies = 0;
  std::uint32_t uniqueNotifications = 0;  // live entries of the queue
  std::uint64_t compactions = 0;
  std::uint64_t prunes = 0;  // compactions that dropped something
  std::uint64_t pruned = 0;  // entries that they dropped
  std::uint64_t sequence = 0;
  std::uint64_t conquerResizes = 0;
  std::uint64_t conquerRemaps = 0;
  std::array<std::uint32_t, 4> kickSocketStats{};  // the third: connected readers
  std::uint64_t directBegins = 0;
  std::uint64_t directCommits = 0;
  std::uint64_t reserved2 = 0;  // events of the file watch, in the copy that the front hands out
  std::uint64_t nextSlowPaths = 0;
};

}  // namespace Klast::Writer
