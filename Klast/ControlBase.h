#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"
#include "Klast/Implementation.h"
#include "Klast/MapDescriptor.h"
#include "Mem/Watcher.h"
#include "Mem/WriterSentry.h"
#include "Pelto/DebugHandler.h"

namespace Pelto {
class Callback;
class Exception;
}  // namespace Pelto

namespace Klast {

/// The front of a table, apart from its records: KlastMap adds these. It lives as long as the
/// table's owner, while the implementation behind it changes. A table starts in process memory.
/// init() makes it the one writer of shared files, or a reader of another process's; the records
/// written before are dropped. All calls, and the event loop that a shared table needs, belong to
/// one thread. Whoever is called back may leave the table and let the event loop run, but not end
/// the table. Only where that is a part of a counted object may the last handle on it be dropped:
/// it ends with the event loop's next turn.
class ControlBase : public Mem::WriterSentry::Notifiee {
 public:
  class Telling;

  ControlBase(const ControlBase&) = delete;
  virtual ~ControlBase();

  /// Throws Pelto::InvalidInitializeException if the options don't go together, if the table has
  /// others already, or if its files can't be had. A reader whose writer isn't there is no error:
  /// the table is empty until the writer comes.
  void init(const MapDescriptor& descriptor);
  /// With the usual options. A writer must give a `maxSize`, which is no limit: up to so many
  /// records the table doubles when it is full, and beyond it grows by a tenth.
  void init(KlastType mode, bool localMem, std::uint32_t maxSize);
  bool initialized() const noexcept { return initialized_; }
  /// Leaves the table; init() can then choose anew.
  void controlDetach();
  /// Removes the files too. Only a writer can.
  void cleanupAndDetach();
  void cleanup();

  KlastType mode() const noexcept { return descriptor_.mode; }
  const std::string& name() const noexcept { return name_; }
  std::string rootPath() const;
  std::string klastName() const;
  /// The type of the entity that has this table, which the writer notes in its files.
  virtual std::string classType() const { return {}; }
  /// Which process is the writer: its name, a colon and its id.
  std::string owner() const;
  std::uint32_t fenixId() const override;
  /// 0: there are no shared files, or not yet. 1: the table is attached to them. 2: it is a shadow,
  /// and connected to its writer as well.
  int mountStatus() const;
  std::uint32_t members() const;
  std::uint32_t maxSize() const;
  std::uint32_t capacity() const;
  std::uint64_t sequence() const;
  bool validate() override;
  bool validateFiles() override;

  /// Whether the readers, or the one of this name, have seen all changes.
  bool quiesced() const;
  bool clientQuiesced(const std::string& readerName) const;
  Writer::Counters writerCounters() const;
  Reader::Counters readerCounters() const;

  /// Whether a shadow follows its writer. It can't be changed between the init() of an asynchronous
  /// table and its advertisement.
  void notifying(bool isOn);
  /// Seconds that a shadow may take at a time, 0.05 at first; 0 is no limit.
  void yieldTimeIs(double seconds);
  /// Items that it handles between two looks at the clock, 8 at first.
  void sampleIs(std::uint32_t items);
  /// Looks at once for the writer of a table that isn't mounted.
  void tryAttach();
  /// The table is complete: tells the owner, who hears of every change from now on.
  void advertiseCollectionReady();

  /// A version anchor is that of the record read last. In the mode `shadow` it means nothing but in
  /// the owner's callback, for the record that this is about.
  void validateVersionAnchor() const;
  Mem::CacheVersionAnchor getCacheVersionAnchor() const;
  /// Whether the record read last is still the one that gave this anchor.
  bool compareVersionAnchor(const Mem::CacheVersionAnchor& anchor) const;

  // For implementations and file watches.

  Pelto::Platform::DebugHandler& debugHandler() const noexcept { return *debugHandler_; }
  const MapDescriptor& descriptor() const noexcept { return descriptor_; }
  bool isAdvertised() const noexcept { return advertised_; }
  bool isNotifying() const noexcept { return notifying_; }
  bool filesAreRemoved() const { return impl_->filesAreRemoved(); }
  /// Answers whether the owner is hearing something. Then the watcher is told to go on afterwards.
  bool postpone() noexcept { return tellings_ > 0 && (isAwaited_ = true); }
  /// Puts a reader or shadow in place of the placeholder, if there is a writer.
  void attach();
  /// Puts a placeholder in place of what is there.
  void detach();
  /// A reader is detached, and tells the writer; of a writer's table it throws
  /// Pelto::CorruptionDetectedException.
  void corruptionDetected(const std::string& reason);
  void collectionReadyIs(bool isReady);
  /// A shadow has lost its writer. It looks for another one; if that has refused it, after a pause.
  void handleDisconnect(bool isRefused = false);

 protected:
  ControlBase();

  template <class... Parts>
  void log(unsigned level, const char* function, const Parts&... parts) const {
    if (debugHandler_)
      Pelto::Platform::log(*debugHandler_, level, "Klast/KlastMap", function, parts...);
  }

  // For who binds the table to its owner.

  void nameIs(const std::string& name) { name_ = name; }
  /// The counted object of which the table is a part.
  void holderIs(const Kiv::PtrInterface* holder) { holder_ = holder; }
  void traceHandleIs(const std::string& name);
  /// Starts anew in process memory. What was there is dropped.
  void startLocally();

  /// Reports damage that a change met. Throws in any case: no reader changes a table.
  [[noreturn]] void changeFailed(const char* operation, const Pelto::Exception& damage);

  std::string name_;
  std::shared_ptr<Pelto::Platform::DebugHandler> debugHandler_;
  std::unique_ptr<Implementation> impl_;

 private:
  using Watcher = Mem::InotifyMgr::Watcher;
  /// What ends later, the handlers last: the others refer to them. A holder that ends takes the
  /// table along.
  struct Replaced {
    Kiv::Ptr<const Kiv::PtrInterface> holder;
    std::vector<std::shared_ptr<Pelto::Platform::DebugHandler>> handlers;
    std::vector<std::unique_ptr<Implementation>> implementations;
    std::vector<std::unique_ptr<Watcher>> watchers;
  };

  // What depends on the records.
  virtual std::unique_ptr<Implementation> newTemporary() = 0;
  virtual std::unique_ptr<Implementation> newWriter() = 0;
  virtual std::unique_ptr<Implementation> newReader() = 0;  // as the mode says
  virtual std::unique_ptr<Implementation> newPlaceholder(std::unique_ptr<Implementation> held) = 0;
  virtual void ownerHears(bool isHearing) = 0;
  virtual void collectionChanged() = 0;

  template <class... Parts>
  [[noreturn]] void fail(const char* function, const Parts&... parts) const;
  template <class... Parts>
  Implementation& ask(const char* operation, const Parts&... parts) const;
  void requireSame(const MapDescriptor& descriptor) const;
  void check(const MapDescriptor& descriptor);
  void buildReader();
  void buildWriter();
  void drop(std::unique_ptr<Implementation> implementation);
  void drop(std::unique_ptr<Watcher> watcher);
  void drop(Kiv::Ptr<const Kiv::PtrInterface> holder);
  void endReplacedSoon();
  void goOn();

  const Kiv::PtrInterface* holder_ = nullptr;
  bool initialized_ = false;
  bool advertised_ = false;
  std::unique_ptr<Watcher> watcher_;
  MapDescriptor descriptor_;
  bool notifying_ = true;
  double yieldTime_ = 0.05;
  std::uint32_t sample_ = 8;
  Replaced replaced_;
  std::unique_ptr<Pelto::Callback> emptying_;
  unsigned tellings_ = 0;
  bool isAwaited_ = false;  // the end of the last one
};

/// Exists while the owner may hear of something, and may do whatever it likes then. Until that is
/// over nothing ends that may be calling, and the table looks for no writer.
class ControlBase::Telling {
 public:
  explicit Telling(ControlBase& front) noexcept : front_(front), holder_(front.holder_) {
    ++front.tellings_;
  }
  Telling(const Telling&) = delete;
  ~Telling() {
    if (--front_.tellings_ == 0 && front_.isAwaited_) front_.goOn();
    if (holder_ && holder_->references() == 1) front_.drop(std::move(holder_));
  }

 private:
  ControlBase& front_;
  Kiv::Ptr<const Kiv::PtrInterface> holder_;
};

}  // namespace Klast
