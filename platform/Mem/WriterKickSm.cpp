#include "Mem/WriterKickSm.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>

#include "Kiv/Exception.h"
#include "Mem/loop.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Mem {

// A shadow that can't be reached stays connected until its socket says so: the writer may be in the
// middle of a change that counts on their number.

constexpr std::chrono::seconds patience(5);

struct WriterKickSm::Reader {
  Reader(WriterKickSm& writer, Pelto::EventLoop& loop, Descriptor connection)
      : socket(std::move(connection)),
        watch(loop, socket.get(), [this, &writer](Pelto::Watch::Ready) { writer.receive(*this); }) {
    watch.wantedIs({.toRead = true});
  }
  void kick() const noexcept {
    if (!KickMessage{KickMessage::kick}.sendTo(socket)) ::shutdown(socket.get(), SHUT_RDWR);
  }

  Descriptor socket;
  std::string name;  // empty until it has said hello
  std::uint64_t sequence = 0;
  bool isAsleep = false;
  Pelto::Watch watch;
};

WriterKickSm::WriterKickSm(Pelto::Platform::DebugHandler& handler, const RootPath& path,
                           bool localMem)
    : handler_(handler), path_(path), localMem_(localMem) {}

WriterKickSm::~WriterKickSm() { deleteKickSocket(); }

void WriterKickSm::createKickSocket() {
  if (localMem_) return;
  loop_ = &loopOfThread();
  lock_.emplace(path_);
  socket_ = kickSocketAt(path_);
  if (!socket_) fail("can't make the kick socket of ");
}

void WriterKickSm::fail(const char* operation) {
  const std::string reason = operation + path_.prefix() + ": " + std::strerror(errno);
  deleteKickSocket();
  throw Pelto::InvalidInitializeException(reason);
}

void WriterKickSm::doEnableListen(std::uint32_t fenixId) {
  if (localMem_) return;
  if (::listen(socket_.get(), SOMAXCONN) != 0) fail("can't listen at the kick socket of ");
  fenixId_ = fenixId;
  watch_.emplace(*loop_, socket_.get(), [this](Pelto::Watch::Ready) { accept(); });
  retry_.emplace(*loop_, [this] { watch_->wantedIs({.toRead = true}); });
  patience_.emplace(*loop_, [this] {
    isWaiting_ = false;
    updateNumReaders();
  });
  watch_->wantedIs({.toRead = true});
  isWaiting_ = numReaders() > 0;
  if (isWaiting_) patience_->start(patience);
}

void WriterKickSm::deleteKickSocket() noexcept {
  const bool isOwn = holdsLock() && !isInherited();  // the socket: not that of the next writer
  patience_.reset();
  retry_.reset();
  watch_.reset();
  all_.clear();
  readers_ = sleepers_ = 0;
  isWaiting_ = false;
  if (socket_ && isOwn) removeKickSocket(path_);
  socket_ = Descriptor();
  lock_.reset();
}

void WriterKickSm::accept() try {
  Descriptor connection(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
  if (connection) {
    all_.emplace_back(*this, *loop_, std::move(connection));
  } else {
    watch_->wantedIs({});  // without a free descriptor it stays ready
    retry_->start(std::chrono::milliseconds(100));
  }
} catch (...) {
  Kiv::traceException("WriterKickSm::accept");
}

// The latest sequence says all that those before it do. Each one would have two answers: after a
// long pause here, more than a shadow can take at once. But nobody else waits for one that sends
// without end. The hook comes last: it may end the connection.
void WriterKickSm::receive(Reader& reader) try {
  bool isOver = false;
  std::optional<KickMessage> latest;
  for (int left = reader.name.empty() ? 1 : 64; left > 0; --left) {
    const auto message = KickMessage::receiveFrom(reader.socket, isOver);
    if (!message) break;
    latest = message;
  }
  if (isOver || (latest && !handle(reader, *latest))) drop(reader);
} catch (...) {
  Kiv::traceException("WriterKickSm::receive");
}

// One that has read more than there is follows another writer's files.
bool WriterKickSm::handle(Reader& reader, const KickMessage& message) {
  if (reader.name.empty()) {
    if (message.kind != KickMessage::hello || message.value != fenixId_) return false;
    reader.name = message.process[0] ? message.process : "?";
    ++readers_;
    updateNumReaders();
    return true;
  }
  if (message.kind != KickMessage::sequence || message.value > sequence_) return false;
  const std::uint64_t previous = reader.sequence;
  fallAsleep(reader, message.value);
  updateSequence(previous, message.value);
  return true;
}

void WriterKickSm::fallAsleep(Reader& reader, std::uint64_t sequence) {
  reader.sequence = sequence;
  if (!std::exchange(reader.isAsleep, true)) ++sleepers_;
  KickMessage{KickMessage::ack, 0, sequence}.sendTo(reader.socket);
  if (sequence < sequence_) wake(reader);
}

void WriterKickSm::wake(Reader& reader) {
  reader.isAsleep = false;
  --sleepers_;
  reader.kick();
}

void WriterKickSm::kick() {
  for (Reader& each : all_)
    if (each.isAsleep) wake(each);
}

// Those that sleep still count as asleep: who finds nothing new doesn't answer.
void WriterKickSm::kickAll() {
  for (const Reader& each : all_) each.kick();
}

void WriterKickSm::drop(Reader& reader) {
  Pelto::Platform::log(handler_, 5, "SharedMem/WriterKickSm", "drop",
                       "WriterKickSm::drop() reader:", reader.name, " sequence:", reader.sequence);
  const bool isCounted = !reader.name.empty();
  if (reader.isAsleep) --sleepers_;
  all_.remove_if([&](const Reader& each) { return &each == &reader; });
  if (!isCounted) return;
  --readers_;
  updateNumReaders();
}

std::uint64_t WriterKickSm::lowestSequence(const std::string& reader) const {
  std::uint64_t lowest = std::numeric_limits<std::uint64_t>::max();
  for (const Reader& each : all_)
    if (!each.name.empty() && (reader.empty() || each.name == reader))
      lowest = std::min(lowest, each.sequence);
  return lowest;
}

}  // namespace Mem
