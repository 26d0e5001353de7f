#pragma once

#include <cstdint>
#include <optional>

#include "Mem/kick.h"
#include "Pelto/EventLoop.h"

namespace Pelto::Platform {
class DebugHandler;
}

namespace Mem {

/// A shadow's end of the connection to its writer. It runs the shadow's reading of the queue: soon
/// after the writer has told of changes, as long as it is connected and enabled, and not stopped.
class ReaderKickSm {
 public:
  ReaderKickSm(Pelto::Platform::DebugHandler& handler, const RootPath& path);
  ReaderKickSm(const ReaderKickSm&) = delete;
  virtual ~ReaderKickSm() = default;

  /// Connects to the writer of this identity. Without one it stays unconnected. Throws
  /// Pelto::InvalidInitializeException if the writer belongs to another user.
  void doConnect(std::uint32_t fenixId);
  /// Tells the writer how far the shadow has read.
  void sendSequence(std::uint64_t sequence);
  /// Lets the queue be read soon.
  void doConquer() { run_.schedule(); }
  void notifying(bool isOn);
  /// Silently: no hook hears of it.
  void doCloseWriterConnection() noexcept;

  bool isConnected() const noexcept { return connected; }

 protected:
  /// The writer has said that there is more.
  virtual void readerKicksCounterInc(std::uint32_t kicks) = 0;
  /// Reads the queue, and answers how far the shadow is then. Sets `yield` if it stopped early.
  virtual std::uint64_t doProcessNotifications() = 0;
  /// `connected` has changed.
  virtual void handleConnected() = 0;
  /// The writer has taken a sequence into account.
  virtual void handleAck() = 0;
  /// Reading the queue has been enabled.
  virtual void handleEnabled() = 0;

  bool connected = false;
  bool conquerReady = false;  // the writer has answered
  bool enabled = false;
  bool yield = false;
  bool stop = false;
  std::uint64_t previousSeqSent = 0;

 private:
  void receive();
  void run();

  Pelto::Platform::DebugHandler& handler_;
  const RootPath path_;
  Pelto::EventLoop& loop_;
  Descriptor socket_;
  std::optional<Pelto::Watch> watch_;
  Pelto::Callback run_;
};

}  // namespace Mem
