#include "Klast/ControlBase.h"

#include <cstdlib>
#include <utility>

#include "Klast/ReaderMounter.h"
#include "Klast/RootPath.h"
#include "Klast/Util.h"
#include "Mem/VersionAnchor.h"
#include "Mem/WriterLock.h"
#include "Mem/WriterSentry.h"
#include "Pelto/EventLoop.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

// Whatever the front calls may call it back: an implementation reports corruption or readiness, and
// the owner, who hears of it, may detach the table or choose other options. So nothing is taken for
// granted after such a call, and what may itself be calling ends later: see drop().
namespace Klast {

using Pelto::InvalidInitializeException;

template <class... Parts>
void ControlBase::fail(const char* function, const Parts&... parts) const {
  Pelto::debugAndThrowAssertException(debugHandler_.get(), "Klast/KlastMap", function,
                                      Pelto::Util::text(parts...));
}

/// Traces an operation that is passed on.
template <class... Parts>
Implementation& ControlBase::ask(const char* operation, const Parts&... parts) const {
  if (debugHandler_->enabled(5))
    log(5, operation, "KlastMap::", operation, "() ", impl_->rootPath(), parts...);
  return *impl_;
}

ControlBase::ControlBase() = default;

ControlBase::~ControlBase() {
  log(2, "~KlastMap", "KlastMap::~KlastMap() deleting state");
  watcher_ = nullptr;
  impl_ = nullptr;
}

// Options.

void ControlBase::init(KlastType mode, bool localMem, std::uint32_t maxSize) {
  init(MapDescriptor{.mode = mode, .localMem = localMem, .maxSize = maxSize});
}

void ControlBase::init(const MapDescriptor& descriptor) {
  log(1, "init", "KlastMap::init() name:", name_, ' ', descriptor);
  if (initialized_) return requireSame(descriptor);
  impl_->requirePaired("init");
  check(descriptor);
  drop(std::move(watcher_));
  drop(std::move(impl_));
  descriptor_ = descriptor;
  traceHandleIs(Util::traceHandleName(name_, "Klast"));
  initialized_ = true;  // first: the owner may leave the table when it hears of it
  try {
    descriptor.localMem || mode() == KlastType::writer ? buildWriter() : buildReader();
    impl_->sampleIs(sample_);
    if (descriptor.mode == KlastType::writer) collectionReadyIs(true);
  } catch (...) {
    drop(std::move(watcher_));
    drop(std::exchange(impl_, newPlaceholder(nullptr)));
    initialized_ = false;
    throw;
  }
}

void ControlBase::requireSame(const MapDescriptor& descriptor) const {
  const std::string text =
      Pelto::Util::text("KlastMap::init() name:", name_, " already initialized with ", descriptor_);
  if (!(descriptor_ == descriptor)) throw InvalidInitializeException(text);
  log(1, "init", text);
}

/// Also chooses the callbacks, as the first two options allow it.
void ControlBase::check(const MapDescriptor& descriptor) {
  if (descriptor.useHeap && !descriptor.localMem)
    throw InvalidInitializeException("KlastMap::init() cannot initialize collection " + name_ +
                                     " heap allocation in non-local mode not allowed");
  if (descriptor.mode == KlastType::writer && descriptor.maxSize == 0)
    throw InvalidInitializeException(
        "KlastMap::init() 0 is not a valid initialization size for collection " + name_ +
        " in writer mode");
  advertised_ = !descriptor.asynchronous;
  ownerHears(advertised_);
  if (descriptor.onReadyFn && !descriptor.asynchronous)
    throw InvalidInitializeException("KlastMap::init() onReadyFn specified in synchronous mode");
  if (descriptor.asynchronous && !notifying_)
    fail("init",
         "KlastMap::init() notifications unexpectedly disabled prior to initialization with "
         "asynchronous mode");
}

void ControlBase::buildReader() {
  if (mode() > KlastType::keyshadow)
    fail("init", "KlastMap::init() not a valid reader type:", mode());
  impl_ = newPlaceholder(nullptr);
  try {
    watcher_ = std::make_unique<ReaderMounter>(*this);
    watcher_->notify("KlastMap::init()", 0);
  } catch (const InvalidInitializeException&) {
    // Set where programs run in a changed root: a table that can't be had there stays empty.
    if (!std::getenv("Z9_CHROOT")) throw;
  }
}

void ControlBase::buildWriter() {
  impl_ = newWriter();
  if (!impl_->initialize())
    throw InvalidInitializeException("KlastMap::init() failed to initialize collection " + name_);
  if (descriptor_.localMem) return;
  watcher_ = std::make_unique<Mem::WriterSentry>(*debugHandler_, *this, impl_->rootPath());
  watcher_->notify("KlastMap::init()", 0);
}

void ControlBase::traceHandleIs(const std::string& name) {
  debugHandler_ = Pelto::Platform::getDebugHandler(name);
}

void ControlBase::startLocally() {
  drop(std::move(watcher_));
  // The owner may look at the table while it hears what is dropped.
  drop(std::exchange(impl_, newPlaceholder(nullptr)));
  initialized_ = false;
  descriptor_ = {};
  impl_ = newTemporary();
  if (!impl_->initialize())
    fail("createDefaultLocalWriter",
         "KlastMap::createDefaultLocalWriter(): unable to initialize local KlastTemporary");
}

// What is replaced.

/// It may be what is calling: a shadow loses its connection and looks for the new writer, or calls
/// the owner, who leaves the table. And who has staged a change may still fill in the record. So it
/// ends when the event loop calls next or, without one, when something else is replaced.
void ControlBase::drop(std::unique_ptr<Implementation> implementation) {
  if (!implementation) return;
  const auto handler = debugHandler_;  // the owner may choose another one
  implementation->directDrop();
  implementation->detach();
  endReplacedSoon();  // first: without an event loop this ends at once what is there
  replaced_.handlers.push_back(handler);
  replaced_.implementations.push_back(std::move(implementation));
}

void ControlBase::drop(std::unique_ptr<Watcher> watcher) {
  if (!watcher) return;
  watcher->end();
  replaced_.handlers.push_back(debugHandler_);
  replaced_.watchers.push_back(std::move(watcher));
  endReplacedSoon();
}

void ControlBase::drop(Kiv::Ptr<const Kiv::PtrInterface> holder) {
  replaced_.holder = std::move(holder);
  endReplacedSoon();
}

void ControlBase::endReplacedSoon() {
  const auto end = [this] {
    if (!postpone()) std::exchange(replaced_, {});
  };
  Pelto::EventLoop* loop = Pelto::EventLoop::ofThread();
  if (!loop) return end();  // there are no events either
  emptying_ = std::make_unique<Pelto::Callback>(*loop, end);
  emptying_->schedule();
}

/// What the owner has kept waiting.
void ControlBase::goOn() {
  isAwaited_ = false;
  endReplacedSoon();
  if (watcher_) watcher_->goOn();
}

// Attaching and detaching.

void ControlBase::attach() {
  if (mode() == KlastType::writer) fail("attach", "KlastMap::attach() invoked for a writer");
  // A shadow that is still there only connects again.
  const bool isKept = impl_->type() == KlastType::shadow;
  std::unique_ptr<Implementation> fallback =
      isKept ? newPlaceholder(nullptr) : std::exchange(impl_, newReader());
  Implementation* const attached = impl_.get();
  log(2, "attach", "KlastMap::attach() attempting to attach ", attached->rootPath(), " as ",
      mode());
  attached->yieldTimeIs(yieldTime_);
  attached->sampleIs(sample_);
  attached->notifying(notifying_);
  bool isUsable = false;
  try {
    isUsable = attached->initialize();
  } catch (...) {
    if (impl_.get() == attached) std::swap(impl_, fallback);
    drop(std::move(fallback));
    if (watcher_) watcher_->retryLater();
    throw;
  }
  if (impl_.get() != attached) return drop(std::move(fallback));  // detached meanwhile
  if (!isUsable) {
    log(1, "attach", "KlastMap::attach() initialize failed for ", attached->rootPath());
    return drop(std::exchange(impl_, std::move(fallback)));
  }
  log(2, "attach", "KlastMap::attach() successful");
  drop(std::move(fallback));
  if (attached->type() == KlastType::reader) collectionReadyIs(true);
}

void ControlBase::tryAttach() {
  ask("tryAttach");
  if (!watcher_ || mode() == KlastType::writer) return;
  if (const int status = impl_->mountStatus())
    return log(5, "tryAttach", "KlastMap::tryAttach() ", impl_->rootPath(),
               " is already mounted, mountStatus:", status);
  watcher_->notify("tryAttach", 0);
  const int status = mountStatus();
  if (status == 0) return;
  const std::string text =
      "CANARY: mounted " + rootPath() + " mountStatus:" + std::to_string(status);
  Util::report(text);
  log(1, "tryAttach", "KlastMap::tryAttach() ", text);
}

void ControlBase::detach() {
  log(1, "detach", "KlastMap::detach() ", rootPath());
  const Implementation* const detached = impl_.get();
  impl_->detach();
  if (impl_.get() != detached) return;  // the owner has heard of it, and chosen anew
  impl_ = newPlaceholder(std::move(impl_));
  collectionReadyIs(false);
}

// A writer refuses it while a change is staged. Then nothing has changed.
void ControlBase::controlDetach() {
  if (impl_->type() == KlastType::writer) impl_->detach();
  drop(std::move(watcher_));
  initialized_ = false;
  detach();
}

void ControlBase::cleanup() { ask("cleanup").cleanup(); }

void ControlBase::cleanupAndDetach() {
  ask("cleanupAndDetach");
  if (!initialized_)
    fail("cleanupAndDetach",
         "KlastMap::cleanupAndDetach() trying to cleanup uninitialized klast. initialized_:0");
  cleanup();
  controlDetach();
}

void ControlBase::corruptionDetected(const std::string& reason) {
  const std::string text = "KlastMap::corruptionDetected() " + rootPath() + ' ' + reason;
  log(1, "corruptionDetected", text);
  if (mode() == KlastType::writer) throw Pelto::CorruptionDetectedException(text);
  if (!descriptor_.localMem) {
    Util::writeCorruptionFile(*debugHandler_, impl_->rootPath(), reason);
    if (watcher_) watcher_->retryLater();  // a marker that stands there already is no event
  }
  detach();  // last: the owner hears of it, and may throw
}

void ControlBase::changeFailed(const char* operation, const Pelto::Exception& damage) {
  corruptionDetected(damage.msg());
  fail(operation, "KlastMap::", operation, "() in no man's land");
}

void ControlBase::handleDisconnect(bool isRefused) {
  const std::string reason = "KlastMap::handleDisconnect()";
  log(1, "handleDisconnect", reason);
  if (mode() != KlastType::shadow && mode() != KlastType::keyshadow)
    fail("handleDisconnect", "ReaderMounter::handleDisconnect() wrong type:", mode());
  if (!watcher_) return;
  isRefused ? watcher_->retrySoon() : watcher_->notify(reason, 0);
}

// Readiness.

void ControlBase::collectionReadyIs(bool isReady) {
  const Telling telling(*this);
  log(5, "collectionReadyIs", "KlastMap::collectionReadyIs() ready:", isReady,
      " notifying:", notifying_);
  if (const auto onReady = descriptor_.onReadyFn)  // a copy, since it may choose other options
    onReady(this, isReady);
  else if (descriptor_.asynchronous && isReady && !advertised_)
    advertiseCollectionReady();
}

void ControlBase::advertiseCollectionReady() {
  constexpr char function[] = "advertiseCollectionReady";
  log(1, function, "KlastMap::advertiseCollectionReady()");
  if (!descriptor_.asynchronous)
    fail(function, "KlastMap::advertiseCollectionReady() in synchronous mode");
  if (advertised_)
    fail(function, "KlastMap::advertiseCollectionReady() collection already advertised");
  if (!notifying_)
    fail(function, "KlastMap::advertiseCollectionReady() notifications unexpectedly disabled");
  const Telling telling(*this);
  advertised_ = true;
  ownerHears(true);
  collectionChanged();
}

void ControlBase::notifying(bool isOn) {
  ask("notifying", " notifying:", isOn);
  if (initialized_ && !advertised_)
    fail("notifying", "KlastMap::notifying() not allowed at this time, initialized:1 advertised:0");
  notifying_ = isOn;
  impl_->notifying(isOn);
  if (isOn && watcher_) watcher_->notify("Notifications enabled", 0);
}

// What is passed on.

void ControlBase::yieldTimeIs(double seconds) {
  yieldTime_ = seconds;
  ask("yieldTimeIs", " yieldTime:", seconds).yieldTimeIs(seconds);
}

void ControlBase::sampleIs(std::uint32_t items) {
  sample_ = items;
  ask("sampleIs", " sample:", items).sampleIs(items);
}

std::string ControlBase::rootPath() const { return impl_->rootPath().prefix(); }
std::string ControlBase::klastName() const { return impl_->klastName(); }

std::string ControlBase::owner() const {
  std::string process;
  const std::uint32_t id = Mem::WriterLock::readOwnerPid(impl_->rootPath(), process);
  return process + ':' + std::to_string(id);
}

std::uint32_t ControlBase::fenixId() const { return impl_->fenixId(); }
int ControlBase::mountStatus() const { return ask("mountStatus").mountStatus(); }
std::uint32_t ControlBase::members() const { return impl_->members(); }
std::uint32_t ControlBase::maxSize() const { return impl_->maxSize(); }
std::uint32_t ControlBase::capacity() const { return impl_->capacity(); }
std::uint64_t ControlBase::sequence() const { return ask("sequence").sequence(); }
bool ControlBase::validate() { return ask("validate").validate(); }
bool ControlBase::validateFiles() { return ask("validateFiles").validateFiles(); }
bool ControlBase::quiesced() const { return ask("quiesced", " type:", impl_->type()).quiesced(); }
bool ControlBase::clientQuiesced(const std::string& readerName) const {
  return ask("clientQuiesced", " readerName:", readerName).clientQuiesced(readerName);
}

Writer::Counters ControlBase::writerCounters() const {
  Writer::Counters counters = impl_->writerCounters();
  if (watcher_) counters.reserved2 = watcher_->notifications();
  return counters;
}

Reader::Counters ControlBase::readerCounters() const {
  Reader::Counters counters = impl_->readerCounters();
  if (!watcher_) return counters;
  counters.watchEvents = static_cast<std::uint32_t>(watcher_->notifications());
  counters.remountTimeouts = watcher_->remountTimeouts();
  return counters;
}

void ControlBase::validateVersionAnchor() const { impl_->validateVersionAnchor(); }
Mem::CacheVersionAnchor ControlBase::getCacheVersionAnchor() const {
  return impl_->getCacheVersionAnchor();
}
bool ControlBase::compareVersionAnchor(const Mem::CacheVersionAnchor& anchor) const {
  return anchor == getCacheVersionAnchor();
}

}  // namespace Klast
