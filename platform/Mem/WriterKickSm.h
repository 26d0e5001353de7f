#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "Mem/WriterLock.h"
#include "Mem/kick.h"
#include "Pelto/EventLoop.h"

namespace Pelto::Platform {
class DebugHandler;
}

namespace Mem {

/// The writer's end of the connections to its shadows: wakes those that wait for changes, and knows
/// how far each has read. It also holds the right to write the table. Nothing that a shadow does,
/// or doesn't do, keeps the writer waiting.
class WriterKickSm {
 public:
  WriterKickSm(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem);
  WriterKickSm(const WriterKickSm&) = delete;
  virtual ~WriterKickSm();

  // In this order. The hooks are called from doEnableListen() on, by the event loop and never
  // during deleteKickSocket(). A local table has no sockets.
  void createKickSocket();
  void doEnableListen(std::uint32_t fenixId);
  void deleteKickSocket() noexcept;

  /// After each change that shadows may wait for.
  void doKickSleepers() {
    if (sleepers_ > 0) [[unlikely]]
      kick();
  }
  /// Also wakes those that were woken already, and may have found nothing.
  void kickAll();
  /// How far the shadow of this name has read or, without one, the slowest of all. All ones if
  /// there is none.
  std::uint64_t lowestSequence(const std::string& reader) const;
  bool validateSocket() const noexcept { return localMem_ || socket_; }
  bool holdsLock() const noexcept { return lock_ && lock_->holds(); }
  /// Whether the table is still the parent's, from which this process was forked.
  bool isInherited() const noexcept { return watch_ && watch_->isInherited(); }

 protected:
  /// How many shadows the writer before had.
  virtual std::uint32_t numReaders() const = 0;
  /// Their number has changed, or it isn't waited for them any more.
  virtual void updateNumReaders() = 0;
  /// One that had read up to `previous` has read up to `sequence`.
  virtual void updateSequence(std::uint64_t previous, std::uint64_t sequence) = 0;

  std::uint64_t sequence_ = 0;  // of the newest change
  std::uint32_t readers_ = 0;   // that are connected
  bool isWaiting_ = false;      // for the shadows of the writer before to come back

 private:
  struct Reader;

  /// Gives up the right to write, and throws.
  [[noreturn]] void fail(const char* operation);
  void accept();
  void receive(Reader& reader);
  /// Returns whether the connection goes on.
  bool handle(Reader& reader, const KickMessage& message);
  void drop(Reader& reader);
  void kick();
  void wake(Reader& reader);
  void fallAsleep(Reader& reader, std::uint64_t sequence);

  Pelto::Platform::DebugHandler& handler_;
  const RootPath path_;
  const bool localMem_;
  Pelto::EventLoop* loop_ = nullptr;
  std::uint32_t fenixId_ = 0;
  std::optional<WriterLock> lock_;
  Descriptor socket_;
  std::list<Reader> all_;
  std::uint32_t sleepers_ = 0;
  std::optional<Pelto::Watch> watch_;
  std::optional<Pelto::Timer> retry_;
  std::optional<Pelto::Timer> patience_;
};

}  // namespace Mem
