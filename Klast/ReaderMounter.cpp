/*
 * Keeps a table attached to the files that its writer currently offers. File events, the timer and
 * goOn() reach handle() through notify(). It sees whether the table may be touched now, and lets
 * mount() compare the identity in the file "fenix" with the attached one and detach or attach
 * accordingly. As long as something is missing the timer stays armed; a full attachment stops it.
 */
#include "Klast/ReaderMounter.h"

#include <algorithm>

#include "Kiv/Exception.h"
#include "Klast/ControlBase.h"
#include "Klast/RootPath.h"
#include "Klast/Util.h"
#include "Mem/SharedMemWrapper.h"
#include "Mem/loop.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "SharedMem/FenixFile.h"

namespace Klast {

// Given to notify() as an event name, so that handle() can tell its own retries from news.
constexpr char ownTimer[] = "remount timeout";

template <class... Parts>
static void log(const ControlBase& klastMap, unsigned level, const char* function,
                const Parts&... parts) {
  Pelto::Platform::log(klastMap.debugHandler(), level, "Klast/KlastMap", function, parts...);
}

// An error ends here if nobody called who could hear of it. The table is tried again later.
template <class Function>
static auto guarded(ReaderMounter& mounter, Function function) {
  // The function is copied but the mounter is only referred to, so the callback mustn't outlive
  // it.
  return [&mounter, function](const auto&... arguments) {
    try {
      function(arguments...);
    } catch (...) {
      Kiv::traceException("ReaderMounter");
      mounter.retryLater();
    }
  };
}

ReaderMounter::ReaderMounter(ControlBase& klastMap)
    : klastMap_(klastMap),
      watch_(RootPath(klastMap.name()),
             guarded(*this, [this](const std::string& file,
                                   std::uint32_t events) { notify(file, events); })),
      timer_(Mem::loopOfThread(), guarded(*this, [this] { timeout(); })),
      goingOn_(Mem::loopOfThread(), guarded(*this, [this] { notify("goOn", 0); })) {
  if (!watch_.initialize())
    log(klastMap_, 1, "ReaderMounter",
        "ReaderMounter::ReaderMounter() failed to initialize watch, try to recompute path");
}

bool ReaderMounter::fullyAttached() const {
  switch (klastMap_.mode()) {
    case KlastType::shadow:
    case KlastType::keyshadow:
      return klastMap_.mountStatus() == 2;
    case KlastType::reader:
      return klastMap_.mountStatus() == 1;
    default:
      Pelto::debugAndThrowAssertException(&klastMap_.debugHandler(), "Klast/KlastMap",
                                          "fullyAttached", "klastMap.md_.mode() == reader()");
  }
}

// After news pause_ is 0, so the first call starts the timer with 0 ms, and later ones with 10,
// 20, 40 and so on up to 60000. The lower bound lifts the doubled 0 to 10; without it the pause
// would never grow.
void ReaderMounter::retrySoon() {
  timer_.start(pause_);
  pause_ = std::clamp(2 * pause_, shortestPause, longestPause);
}

void ReaderMounter::handle(const std::string& eventName, std::uint32_t) {
  if (!timer_.hasLoop()) return;  // what came now would hear of no change
  // The timer's own tries keep the pause; if they cleared it too, retrySoon() would never slow
  // down.
  if (eventName != ownTimer) pause_ = {};
  log(klastMap_, 5, "notify", "ReaderMounter::notify() ", klastMap_.rootPath(),
      " eventName: ", eventName);
  if (klastMap_.postpone()) return;
  // Returns before mount() reads the identity, so an advertised table stays as it is, even if its
  // writer has changed. Only a report of corruption gets past.
  const bool isIdle = klastMap_.isAdvertised() && !klastMap_.isNotifying();
  if (isIdle && eventName != "corruption-detected")
    return log(klastMap_, 5, "notify",
               "ReaderMounter::notify() ignoring notify, advertised:1 notifying:0");
  try {
    mount(eventName);
  } catch (const Mem::BusyException& reason) {
    // What is there stays. Nothing will tell when more can be known.
    if (eventName != ownTimer)
      log(klastMap_, 0, "notify", "ReaderMounter::notify() ", reason.what());
    return timer_.start(std::chrono::milliseconds(100));
  }
  if (isOver()) return;  // whoever heard of the new table has left it
  if (!fullyAttached()) {
    log(klastMap_, 5, "notify", "KlastMap::ReaderMounter::notify() arming remount timer");
    return retryLater();
  }
  remountTimeouts_ = 0;
  timer_.stop();
}

void ReaderMounter::mount(const std::string& eventName) {
  const SharedMem::FenixId fenix = SharedMem::FenixFile::read(RootPath(klastMap_.name()));
  const SharedMem::FenixId current = klastMap_.fenixId();
  log(klastMap_, 2, "notify", "KlastMap::ReaderMounter::notify() eventName: ", eventName,
      " fenixId: ", fenix, " klastMap.fenixId: ", current, " mode: ", klastMap_.mode());
  // Identities come again when process numbers do. New files are another table all the same.
  if (fenix == current && !klastMap_.filesAreRemoved()) {
    const bool isReader = klastMap_.mode() == KlastType::reader;
    if (fenix != 0 && !isReader && klastMap_.mountStatus() != 2) klastMap_.attach();
    return;
  }
  // From identity 0 to 9 this only attaches; from 7 to 9 it detaches first; from 7 to 0 it
  // detaches and still calls attach().
  if (current != 0 || fenix == 0) klastMap_.detach();
  if (!isOver()) klastMap_.attach();
}

void ReaderMounter::timeout() {
  // Copied before notify(), because handle() sets the member back to 0 on success and the report
  // below needs the number of tries.
  const std::uint32_t timeouts = ++remountTimeouts_;
  if (timeouts == 1)
    log(klastMap_, 1, "timeout", "ReaderMounter::timeout() start retrying to mount ",
        klastMap_.name(), ". This message can be safely ignored if the writer is not running.");
  notify(ownTimer, 0);
  if (isOver() || !fullyAttached()) return;
  const std::string report = "CANARY: " + klastMap_.name() +
                             " ReaderMounter::timeout() remounted after " +
                             std::to_string(timeouts) + " timeouts";
  log(klastMap_, 1, "timeout", report);
  Util::report(report);
}

}  // namespace Klast
