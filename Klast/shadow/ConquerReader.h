#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "Klast/ReaderCounters.h"
#include "Klast/Tracer.h"
#include "Klast/files/ConquerTable.h"
#include "Mem/ReaderKickSm.h"

namespace Klast {

class ShadowFollower;

/// Reads the queue of changes for a shadow, in its order, and tells the writer how far it has come.
class ConquerReader final : private Conquer, public Mem::ReaderKickSm {
 public:
  ConquerReader(ShadowFollower& shadow, Pelto::Platform::DebugHandler& handler,
                const RootPath& path, Reader::Counters& counters);

  /// Attaches to the queue of this writer and connects to it, if it runs.
  bool initialize(std::uint32_t fenixId);
  void detach() noexcept;
  bool isRemoved() const { return regions_[0].isRemoved() || regions_[1].isRemoved(); }

  // These throw Pelto::CorruptionDetectedException if the queue contradicts itself.

  /// Of the writer's newest change; 0 before the first one.
  std::uint64_t latestSequence();
  /// Whether the notification that is being read still stands: no later one has replaced it.
  bool validateNotif() const;

  /// Whether the shadow has the writer's newest change.
  bool quiesced();
  bool isReady() const noexcept { return conquerReady; }
  /// Goes on reading behind the shadow's sequence.
  void enable();

 private:
  /// A notification, as it was read.
  struct Entry {
    std::uint64_t sequence;
    std::uint32_t slot;
  };

  using Conquer::path_;

  void readerKicksCounterInc(std::uint32_t kicks) override { counters_.readerKicks += kicks; }
  std::uint64_t doProcessNotifications() override;
  void handleConnected() override;
  void handleAck() override;
  void handleEnabled() override;

  bool attachConquer(ConquerTableId id);
  bool isSound(ConquerTableId id, std::uint32_t fenixId, std::string& reason);
  bool doResize();
  std::uint32_t generationOfQueue() const noexcept { return queue()->current.loadAtomic().version; }
  bool isCurrent() const noexcept { return generationOfQueue() == generation_; }
  /// Lets the position be searched before the next notification is read.
  void forgetPosition() noexcept { --generation_; }
  bool findPosition();
  std::uint32_t positionBehind(std::uint64_t sequence, std::uint32_t count);
  const Notification& at(std::uint32_t pos) const;

  template <class Reading>
  bool attempt(Reading reading);
  void conquer();
  bool applyNext(std::uint32_t& count);
  std::optional<Entry> readNext();
  bool apply(const Entry& next);
  bool isOutOfSync() const noexcept;

  const Tracer log_;
  ShadowFollower& shadow_;
  Reader::Counters& counters_;
  std::array<Mem::VerU32, 2> mapped_{};  // how many notifications of each file
  std::uint64_t lastSeq_ = 0;            // read, or passed over
  std::uint32_t currentPos_ = 0;         // of the next one
  bool isAccepted_ = false;              // by the writer, with the copy's own sequence
};

}  // namespace Klast
