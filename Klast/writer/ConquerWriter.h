#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Klast/Tracer.h"
#include "Klast/WriterCounters.h"
#include "Klast/files/ConquerTable.h"
#include "Mem/WriterKickSm.h"

namespace Klast {

/// Can make its table shorter.
class KlastShrinker {
 public:
  virtual void shrink() = 0;

 protected:
  ~KlastShrinker() = default;
};

/// The writer's end of the queue: tells the shadows which slots have changed, and drops what they
/// have all seen. Each slot has one notification that counts, its latest.
///
/// While the slot table shrinks, records move, and a shadow must hear of each move in its order,
/// whatever happens to the slots later. So the notifications of a shrink are in a corral: none of
/// them is superseded until all shadows have passed its end, and until then there is no other
/// shrink. Nor is there one while a shadow compares its copy: it goes from slot to slot, and would
/// take a record that moves for one that has gone.
class ConquerWriter : public Conquer, public Mem::WriterKickSm {
 public:
  static constexpr std::uint32_t none = ~0u;

  ConquerWriter(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                Writer::Counters& counters, bool localMem, bool pruneConquer,
                KlastShrinker& shrinker)
      : Conquer(handler, path, localMem),
        WriterKickSm(handler, path, localMem),
        log_(handler, "Klast/ConquerWriter", "ConquerWriter::"),
        counters_(counters),
        pruneConquer_(pruneConquer),
        shrinker_(shrinker) {}

  // As those of SlotWriterTable, for both files.
  bool attach(std::uint32_t fenixId);
  void create(std::uint32_t fenixId);
  void detach() noexcept;
  void removeFiles() const;

  /// The slot has changed.
  void notify(std::uint32_t slot);
  /// Takes back the slot's notification, unless that is in the corral.
  void withdraw(std::uint32_t slot);
  /// Whether a shadow needs all records to stay in their slots.
  bool holdsSlots() const { return queue()->corralStart != 0 || isBeingCompared(); }
  void markShrinkStart();
  void markShrinkEnd();

  /// Where each slot's latest notification is, unless that is in the corral.
  using Positions = std::vector<std::uint32_t>;
  static std::uint32_t positionOf(std::uint32_t slot, const Positions& positions) noexcept {
    return slot < positions.size() ? positions[slot] : none;
  }
  /// What the files say. The writer remembers the same.
  struct Contents {
    Positions positions;
    std::uint32_t live = 0;  // notifications that are no tombstones
    std::uint64_t newest = 0;
  };
  /// Whether the queue is sound. Changes nothing but `found` and `reason`.
  bool validate(std::uint32_t fenixId, std::uint32_t mostSlots, Contents& found,
                std::string& reason) const;
  void goOnFrom(Contents found) noexcept;
  /// Forgets all changes: the shadows compare their copies. A new queue takes the place of one that
  /// is damaged, or empty.
  void forget(std::uint32_t fenixId);
  /// Leads the shadows back to the file that is in use, if somebody has written over its number.
  void mendSwitch();
  const Header& table() const noexcept { return *current(); }
  const Header& shared() const noexcept { return *queue(); }

  std::uint64_t sequence() const noexcept { return sequence_; }
  std::uint32_t readers() const noexcept { return readers_; }
  bool quiesced() const;
  bool clientQuiesced(const std::string& reader) const;

 private:
  /// How many notifications a file has room for. Its header says it too, but that can be damaged.
  struct Room {
    std::uint32_t capacity = 0;
    std::uint32_t shrinkBelow = 0;  // what is needed
  };

  bool attachConquer(ConquerTableId id, std::uint32_t fenixId);
  void map(ConquerTableId id, std::uint64_t notifications);
  void resize(ConquerTableId id, std::uint32_t notifications);
  void growPositions(std::uint32_t slots);

  std::uint32_t replaceable(std::uint32_t slot) const;
  void tombstone(std::uint32_t pos) noexcept;
  Room& room(ConquerTableId id) noexcept { return rooms_[static_cast<std::size_t>(id)]; }
  const Room& room(ConquerTableId id) const noexcept {
    return rooms_[static_cast<std::size_t>(id)];
  }
  bool isSwitchRight() const noexcept;
  void switchTo(ConquerTableId id);
  bool isBeingCompared() const;
  std::uint64_t prune() const;
  void compact(std::uint64_t minSeq);
  template <class Use>
  void forEach(std::uint32_t first, std::uint32_t end, Use use) const;
  std::uint32_t firstToKeep(std::uint64_t minSeq) const;
  std::uint32_t liveFrom(std::uint32_t first) const;
  void makeRoom(std::uint32_t live);
  void drop(std::uint32_t first, std::uint64_t minSeq);
  void copyFrom(std::uint32_t first);
  void adjustCorral(std::uint64_t minSeq);
  std::string findFault(std::uint32_t fenixId, std::uint32_t mostSlots, Contents& found) const;

  std::uint32_t numReaders() const override { return queue()->numReaders; }
  void updateNumReaders() override;
  void updateSequence(std::uint64_t previous, std::uint64_t sequence) override;

  const Tracer log_;
  Writer::Counters& counters_;
  const bool pruneConquer_;
  KlastShrinker& shrinker_;
  Positions positions_;
  std::array<Room, 2> rooms_{};
};

}  // namespace Klast
