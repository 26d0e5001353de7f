#pragma once

#include <cstdint>

namespace Klast::Reader {

/// What a reader has done. Tools know the words by their number.
struct Counters {
  std::uint32_t shadowMembers = 0;
  std::uint32_t lookasideReads = 0;
  std::uint32_t shadowBucketGrows = 0;
  std::uint32_t shadowBucketShrinks = 0;
  std::uint32_t bucketResizes = 0;
  std::uint32_t bucketRemaps = 0;  // resizes that moved the mapping, here and below
  std::uint32_t shadowGrows = 0;
  std::uint32_t shadowShrinks = 0;
  std::uint32_t slotResizes = 0;
  std::uint32_t chainRetries = 0;
  std::uint32_t slotRemaps = 0;
  std::uint32_t shadowBucketPatches = 0;
  std::uint32_t syncYields = 0;
  [[gnu::packed]] std::uint64_t syncSeq = 0;
  std::uint32_t conquerSwaps = 0;
  std::uint32_t conquerSearchSteps = 0;
  std::uint32_t conquerEmpty = 0;
  std::uint32_t conquerCaughtUp = 0;
  std::uint32_t readerKicks = 0;
  std::uint32_t conquerSkipped = 0;
  std::uint32_t conquerNotifications = 0;
  std::uint32_t conquerYields = 0;
  std::uint32_t connections = 0;
  [[gnu::packed]] std::uint64_t shadowSeq = 0;
  std::uint32_t conquerResizes = 0;
  std::uint32_t conquerRemaps = 0;
  std::uint32_t shadowKeyMismatches = 0;
  std::uint32_t shadowHintMisses = 0;
  std::uint32_t shadowMapWrites = 0;
  std::uint32_t resyncs = 0;
  std::uint32_t shadowKeyMoves = 0;
  std::uint32_t watchEvents = 0;      // this one and the next only in the copy that the front
  std::uint32_t remountTimeouts = 0;  // hands out
  std::uint32_t shadowCacheHits = 0;
  std::uint32_t shadowCacheMisses = 0;
  std::uint32_t doSlotFailures = 0;
};
static_assert(sizeof(Counters) == 38 * 4);

}  // namespace Klast::Reader
