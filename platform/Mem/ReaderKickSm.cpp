#include "Mem/ReaderKickSm.h"

#include <cerrno>
#include <cstring>

#include "Kiv/Exception.h"
#include "Mem/WriterLock.h"
#include "Mem/loop.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Mem {

ReaderKickSm::ReaderKickSm(Pelto::Platform::DebugHandler& handler, const RootPath& path)
    : handler_(handler), path_(path), loop_(loopOfThread()), run_(loop_, [this] { run(); }) {}

void ReaderKickSm::doConnect(std::uint32_t fenixId) {
  doCloseWriterConnection();
  socket_ = connectToKickSocket(path_);
  if (!socket_) {
    if (errno == EACCES)
      throw Pelto::InvalidInitializeException("only processes of the writer's user can follow " +
                                              path_.prefix() + "; others can use mode reader");
    return Pelto::Platform::log(handler_, 1, "SharedMem/ReaderKickSm", "doConnect",
                                "ReaderKickSm::doConnect() ", path_.prefix(), ": ",
                                std::strerror(errno));
  }
  KickMessage hello{KickMessage::hello, 0, fenixId};
  processName().copy(hello.process, sizeof hello.process - 1);
  hello.sendTo(socket_);
  watch_.emplace(loop_, socket_.get(), [this](Pelto::Watch::Ready) { receive(); });
  watch_->wantedIs({.toRead = true});
  connected = true;
  handleConnected();
}

void ReaderKickSm::doCloseWriterConnection() noexcept {
  watch_.reset();
  socket_ = Descriptor();
  connected = conquerReady = enabled = false;
}

// A writer that is busy for long lets the socket fill up. It will answer what is in there, and kick,
// since there is more: then the shadow tells again how far it is.
void ReaderKickSm::sendSequence(std::uint64_t sequence) {
  if (KickMessage{KickMessage::sequence, 0, sequence}.sendTo(socket_)) previousSeqSent = sequence;
}

void ReaderKickSm::notifying(bool isOn) {
  stop = !isOn;
  if (isOn) doConquer();  // a kick that came meanwhile comes only once
}

// All that have come at once. Each sequence has two answers: unread ones would pile up until the
// writer took the shadow for lost, and with each old one it would compare its copy again. The hooks
// come last: they may end the connection.
void ReaderKickSm::receive() try {
  bool isOver = false;
  std::uint32_t answers = 0, kicks = 0;
  while (const auto message = KickMessage::receiveFrom(socket_, isOver))
    ++(message->kind == KickMessage::ack ? answers : kicks);
  if (isOver) {
    doCloseWriterConnection();
    return handleConnected();
  }
  if (kicks > 0) {
    readerKicksCounterInc(kicks);
    doConquer();
  }
  if (answers > 0) {
    conquerReady = true;
    handleAck();
  }
} catch (...) {
  Kiv::traceException("ReaderKickSm::receive");
}

// A shadow that never catches up tells how far it is all the same: else its writer could drop
// nothing. But what was told already isn't told again: the writer would answer, and so on without
// end.
void ReaderKickSm::run() try {
  if (!connected || !enabled || stop) return;
  yield = false;
  const std::uint64_t sequence = doProcessNotifications();
  if (connected && sequence > previousSeqSent) sendSequence(sequence);
  if (yield) doConquer();
} catch (...) {
  Kiv::traceException("ReaderKickSm::run");
}

}  // namespace Mem
