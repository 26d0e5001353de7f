/*
 * Has a table's writer check itself once a marker file lies in its directory. The watch reports
 * events there, handle() looks for the marker and starts the timer, and the timer runs check()
 * from the thread's event loop. isDue_ links the two: it is set while a check is pending.
 */
#include "Mem/WriterSentry.h"

#include <fcntl.h>

#include "Mem/loop.h"
#include "Pelto/DebugHandler.h"

namespace Mem {

WriterSentry::WriterSentry(Pelto::Platform::DebugHandler& handler, Notifiee& notifiee,
                           const RootPath& path)
    : handler_(handler),
      notifiee_(notifiee),
      path_(path),
      pause_(loopOfThread(), [this] { check(); }),
      watch_(path,
             [this](const std::string& file, std::uint32_t events) { notify(file, events); }) {
  watch_.initialize();
}

// Checked a second later: the writer may be in the middle of a change, and more readers may follow.
void WriterSentry::handle(const std::string& reason, std::uint32_t events) {
  Pelto::Platform::log(handler_, 5, "SharedMem/WriterSentry", "notify",
                       "WriterSentry::notify() reason:", reason, " events:", events);
  const bool isMarked = static_cast<bool>(path_.openFile("corruption-detected", O_RDONLY));
  // Later events don't restart the timer: with events at 0 s and 0.9 s, the check still comes at 1
  // s, so a steady stream can't put it off.
  if (isMarked && !std::exchange(isDue_, true)) pause_.start(std::chrono::seconds(1));
}

void WriterSentry::check() try {
  // Cleared first, so that even after an exception the next event can start another check.
  isDue_ = false;
  const bool isSound = notifiee_.validate() && notifiee_.validateFiles();
  Pelto::Platform::log(handler_, 0, "SharedMem/WriterSentry", "check", "WriterSentry::check() ",
                       path_.prefix(), " fenixId:", notifiee_.fenixId(),
                       isSound ? " a reader found damage, this writer none" : " is damaged");
} catch (const std::exception& error) {
  Pelto::Platform::log(handler_, 0, "SharedMem/WriterSentry", "check", "WriterSentry::check() ",
                       path_.prefix(), ' ', error.what());
}

}  // namespace Mem
