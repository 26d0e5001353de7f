#include "Kiv/NboAttrLog/PeerConnection.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <new>
#include <utility>

#include "Kiv/text.h"

namespace Kiv::NboAttrLog {

// While a record is read nothing else is, also when an observer runs the event loop: the input
// would move, and its entity isn't done with the record. The loop is only told so if it asks.

// The socket of a busy peer holds more than this, and a quiet one's never fills most of it.
constexpr std::uint32_t inputSize = 1 << 17;

// To some records the user answers at once. Who reads so little of what it asks for never will.
constexpr std::size_t mostUnread = 1 << 27;

// A buffer that a long record has made larger than usual stays so for a second: others may follow,
// and to take the memory anew would cost each several times what it takes else.
constexpr std::chrono::seconds shrinkPause(1);

// To send wakes the peer, and with a hundred peers that is most of what a change costs. So each one
// rests after it, a millisecond for every twenty peers that were woken since its last turn, and
// then gets together what has changed. A lone change waits for nothing, and fewer than twenty peers
// never rest; nor does one that is getting a tree or has just sent something.
constexpr unsigned wakingsPerMillisecond = 20;
static std::atomic<unsigned> connections = 0, wakings = 0;

PeerConnection::PeerConnection(Pelto::EventLoop& loop, Mem::Descriptor socket,
                               std::size_t bufferSize, User& user)
    : socket_(std::move(socket)),
      bufferSize_(bufferSize),
      user_(user),
      out_(Ptr<Out>::adopt(new Out)),
      in_(Ptr<In>::adopt(new In(inputSize))),
      send_(loop, [this] { send(); }),
      restEnd_(loop,
               [this] {
                 isResting_ = false;
                 send();
               }),
      shrink_(loop, [this] { shrink(); }),
      watch_(loop, socket_.get(), [this](Pelto::Watch::Ready ready) { onReady(ready); }) {
  wantedIs();
  ++connections;
}

PeerConnection::~PeerConnection() { --connections; }

String PeerConnection::peerName() const {
  ucred peer{};
  socklen_t size = sizeof peer;
  ::getsockopt(socket_.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
  return format("process %s", valueToStrep(peer.pid));
}

void PeerConnection::breakOff() noexcept { ::shutdown(socket_.get(), SHUT_RDWR); }

void PeerConnection::wantedIs() { watch_.wantedIs({!isPaused_, isSocketFull_}); }

bool PeerConnection::makeRoom() {
  sendBytes();
  return out_->unsent().size() < bufferSize_;
}

void PeerConnection::send() {
  const bool isWaking = !isSent();
  sendBytes();
  if (hasRoomForPass()) user_.onRoom();
  if (isWaking && isSent()) rest();
}

// Few peers stay few, however often they were woken meanwhile.
void PeerConnection::rest() {
  const unsigned before = std::exchange(latestWaking_, ++wakings);
  const unsigned woken = std::min<unsigned>(latestWaking_ - before, connections);
  if (woken < wakingsPerMillisecond) return;
  isResting_ = true;
  restEnd_.start(std::chrono::milliseconds(woken / wakingsPerMillisecond));
}

// The output takes up to four times what waits in it.
void PeerConnection::shrinkLater() {
  const std::size_t usual = std::max<std::size_t>(inputSize, 4 * bufferSize_);
  if (isShrinkDue_ || std::max<std::size_t>(in_->capacity(), out_->capacity()) <= usual) return;
  isShrinkDue_ = true;
  shrink_.start(shrinkPause);
}

void PeerConnection::shrink() {
  if (!isReading_ && in_->readableBytes() == 0) in_ = Ptr<In>::adopt(new In(inputSize));
  if (isSent()) out_->capacityDel();
  isShrinkDue_ = false;
  shrinkLater();
}

// A forked process that ends may change much before: its parent's peers must not hear of it.
void PeerConnection::sendBytes() {
  if (watch_.isInherited()) return;
  shrinkLater();
  while (!isSocketFull_ && !out_->unsent().empty()) {
    const auto bytes = out_->unsent();
    const ssize_t sent =
        ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent > 0) {
      out_->sentIs(static_cast<std::size_t>(sent));
    } else if (errno == EAGAIN) {
      isSocketFull_ = true;
      wantedIs();
    } else if (errno != EINTR) {
      return breakOff();  // reading tells the user
    }
  }
}

void PeerConnection::onReady(Pelto::Watch::Ready ready) {
  if (ready.toWrite) {
    isSocketFull_ = false;
    wantedIs();
    send();
  }
  if (!ready.toRead) return;
  if (!isReading_) return void(receive());
  isPaused_ = true;
  wantedIs();
}

bool PeerConnection::isLost() const noexcept {
  pollfd socket{socket_.get(), POLLRDHUP, 0};
  return ::poll(&socket, 1, 0) > 0;
}

void PeerConnection::finish() {
  while (receive()) {
  }
}

/// Returns false, perhaps after the end of this.
bool PeerConnection::end(const char* reason) {
  user_.onEnd(reason);
  return false;
}

/// Returns whether the connection goes on.
bool PeerConnection::receive() {
  if (in_->readableBytes() == 0) {  // from the start of the ring on, records lie in one piece
    in_->positionIs(0);
    in_->readLimitIs(0);
  }
  std::span<char> to;
  try {
    to = in_->space();
  } catch (const std::bad_alloc&) {
    return end("no memory for a record of this length");
  }
  const ssize_t arrived = ::recv(socket_.get(), to.data(), to.size(), MSG_DONTWAIT);
  if (arrived < 0 && (errno == EAGAIN || errno == EINTR)) return true;
  if (arrived == 0 || (arrived < 0 && errno == ECONNRESET)) return end("");
  if (arrived < 0) return end(std::strerror(errno));
  if (unsentBytes() > bufferSize_ + mostUnread) return end("it asks and doesn't read the answers");
  ++reads_;
  in_->arrivedIs(static_cast<std::uint32_t>(arrived));
  if (isResting_) restEnd_.start(std::chrono::milliseconds(0));
  return readRecords();
}

bool PeerConnection::readRecords() {
  while (in_->readableBytes() >= MsgHeader::size) {
    const std::uint32_t start = in_->position();
    const MsgHeader header = MsgHeader::read(in_->next<std::array<char, MsgHeader::size>>().data());
    if (header.sequence != nextSequence_ || header.payloadSize > MsgHeader::greatestPayload)
      return end("its records have lost their order, or one is too long");
    if (in_->readableBytes() < header.payloadSize) {
      in_->positionIs(start);
      break;
    }
    ++nextSequence_;
    const std::uint32_t recordEnd = in_->position() + header.payloadSize;
    const std::uint32_t arrived = in_->readLimit();
    in_->readLimitIs(recordEnd);
    isReading_ = true;
    user_.onRecord(header, *in_);
    isReading_ = false;
    in_->readLimitIs(arrived);
    in_->positionIs(recordEnd);
  }
  shrinkLater();
  if (std::exchange(isPaused_, false)) wantedIs();
  return true;
}

}  // namespace Kiv::NboAttrLog
