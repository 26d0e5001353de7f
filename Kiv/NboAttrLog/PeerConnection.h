#pragma once

#include <memory>

#include "Kiv/NboAttrLog/Record.h"
#include "Mem/Descriptor.h"
#include "Pelto/EventLoop.h"

namespace Kiv::NboAttrLog {

/// Two streams of records, to and from a peer, over a connected socket. Writing never waits: what
/// the socket doesn't take stays in the output, and it is for the user to write no more than there
/// is room for.
class PeerConnection {
 public:
  /// Whom a connection tells. What arrives is read by onRecord(), whose input ends with the record.
  class User {
   public:
    virtual void onRecord(const MsgHeader& header, In& in) = 0;
    /// There is room for a pass.
    virtual void onRoom() = 0;
    /// The last call. The connection may end in it. Without a reason the peer has ended it.
    virtual void onEnd(const String& reason) = 0;

   protected:
    ~User() = default;
  };

  /// `bufferSize` is how much output may wait for the peer.
  PeerConnection(Pelto::EventLoop& loop, Mem::Descriptor socket, std::size_t bufferSize,
                 User& user);
  PeerConnection(const PeerConnection&) = delete;
  ~PeerConnection();

  /// A record that is written to it goes out soon, with all that are written meanwhile.
  const Ptr<Out>& out() noexcept {
    if (!isResting_) send_.schedule();
    return out_;
  }
  /// Whether a change may be written at once. It is a threshold and not a limit: what is written
  /// then may be longer than the buffer.
  bool hasRoomForChange() { return out_->unsent().size() < bufferSize_ || makeRoom(); }
  /// Whether to go on with what the peer lacks. It leaves half of the buffer to changes, so that
  /// these don't wait until all is sent.
  bool hasRoomForPass() const noexcept { return out_->unsent().size() <= bufferSize_ / 2; }
  /// Sends at once what the socket has room for.
  void sendBytes();
  bool isSent() const noexcept { return out_->unsent().empty(); }
  std::size_t unsentBytes() const noexcept { return out_->unsent().size(); }
  std::size_t bufferSize() const noexcept { return bufferSize_; }
  /// Who the peer is, for messages.
  String peerName() const;
  /// Lets the connection end soon, through onEnd().
  void breakOff() noexcept;
  /// Whether the peer has ended it and some of what it has sent may not be read yet.
  bool isLost() const noexcept;
  /// Whether a record is being applied. Until that is done, no other one is read.
  bool isReading() const noexcept { return isReading_; }
  /// How often it has read from the socket.
  unsigned reads() const noexcept { return reads_; }
  /// Reads all that is left of a lost connection, up to onEnd().
  void finish();

 private:
  bool makeRoom();
  void send();
  void rest();
  void shrinkLater();
  void shrink();
  void onReady(Pelto::Watch::Ready ready);
  bool receive();
  bool readRecords();
  bool end(const char* reason);
  void wantedIs();

  const Mem::Descriptor socket_;
  const std::size_t bufferSize_;
  User& user_;
  const Ptr<Out> out_;
  Ptr<In> in_;
  std::uint16_t nextSequence_ = 0;
  unsigned reads_ = 0;
  bool isReading_ = false;
  bool isPaused_ = false;
  bool isSocketFull_ = false;
  bool isResting_ = false;
  bool isShrinkDue_ = false;
  unsigned latestWaking_ = 0;  // this peer's, in the count of all
  Pelto::Callback send_;
  Pelto::Timer restEnd_;
  Pelto::Timer shrink_;
  Pelto::Watch watch_;
};

}  // namespace Kiv::NboAttrLog
