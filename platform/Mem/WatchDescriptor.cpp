#include "Mem/WatchDescriptor.h"

#include <sys/inotify.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <optional>
#include <utility>

#include "Kiv/Exception.h"
#include "Mem/loop.h"

namespace Mem {

// Each table's directory is watched, and so are the two above it, where it may appear. Asking again
// for a watch that exists gives the same number. So after any event that concerns them, all that
// exist are simply asked for again; if the table's directory has got another number, it is a new
// one, whose files may be older than the watch.
//
// A process may have no free descriptor, and a user no further watch. Nothing tells when it has one
// again, nor what happens meanwhile. So as long as the system refuses a part, the handler is called
// once a minute.

constexpr std::uint32_t awaited = IN_CREATE | IN_DELETE | IN_MOVED_TO | IN_ATTRIB;
constexpr std::chrono::minutes pause(1);
constexpr int lost = -1;  // in place of a watch's number: anything may have happened

/// What all watches of an event loop share: a process may have few of these.
class Inotify : public std::enable_shared_from_this<Inotify> {
 public:
  explicit Inotify(Pelto::EventLoop& loop) : loop_(loop) { open(); }

  /// That of this thread's loop. What outlives an older loop keeps that one's.
  static std::shared_ptr<Inotify> shared() {
    static thread_local std::weak_ptr<Inotify> current;
    std::shared_ptr<Inotify> inotify = current.lock();
    if (!inotify || !inotify->watch_->hasLoop())
      current = inotify = std::make_shared<Inotify>(loopOfThread());
    return inotify;
  }

  /// The number of the watch, or -1 with an error number.
  int watch(const std::string& folder, std::uint32_t events) {
    if (!descriptor_) open();
    return ::inotify_add_watch(descriptor_.get(), folder.c_str(), events | IN_ONLYDIR);
  }
  void memberIs(WatchDescriptor& member) { members_.push_back(&member); }
  void memberDel(WatchDescriptor& member) {
    std::erase(members_, &member);
    if (!watch_->isInherited()) release(member.watches_);
  }
  /// Ends those that no member has.
  void release(const std::vector<int>& watches) const {
    const auto hasMember = [&](int watch) {
      return std::ranges::any_of(members_, [&](const WatchDescriptor* member) {
        return std::ranges::count(member->watches_, watch) > 0;
      });
    };
    for (const int watch : watches)
      if (!hasMember(watch)) ::inotify_rm_watch(descriptor_.get(), watch);
  }

 private:
  void open() {
    descriptor_ = Descriptor(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    watch_.emplace(loop_, descriptor_.get(), [this](Pelto::Watch::Ready) { read(); });
    if (descriptor_) watch_->wantedIs({.toRead = true});
  }

  void read() {
    const std::shared_ptr<Inotify> self = shared_from_this();  // a handler may end the last member
    alignas(inotify_event) char events[4096];
    const ssize_t size = ::read(descriptor_.get(), events, sizeof events);
    for (ssize_t at = 0; at < size;) {
      const auto* event = reinterpret_cast<const inotify_event*>(events + at);
      at += static_cast<ssize_t>(sizeof *event + event->len);
      tell(event->mask & IN_Q_OVERFLOW ? lost : event->wd, event->len ? event->name : "",
           event->mask);
    }
  }

  // A handler may end any of them.
  void tell(int watch, const std::string& file, std::uint32_t events) {
    const std::vector<WatchDescriptor*> told = members_;
    for (WatchDescriptor* each : told)
      if (std::ranges::count(members_, each) > 0) each->handle(watch, file, events);
  }

  Pelto::EventLoop& loop_;
  Descriptor descriptor_;
  std::vector<WatchDescriptor*> members_;
  std::optional<Pelto::Watch> watch_;
};

WatchDescriptor::WatchDescriptor(const RootPath& path, Handler handler)
    : folders_(path.folders()),
      handler_(std::make_shared<const Handler>(std::move(handler))),
      inotify_(Inotify::shared()),
      retry_(loopOfThread(), [this] { handle(lost, "", 0); }) {}

WatchDescriptor::~WatchDescriptor() { inotify_->memberDel(*this); }

bool WatchDescriptor::initialize() {
  inotify_->memberIs(*this);
  return arm();
}

// A directory may be made first and opened to others then, which is an event above it. Only the
// topmost one may be a link.
bool WatchDescriptor::arm() {
  retry_.start(pause);  // unless nothing is refused
  const std::vector<int> old = std::exchange(watches_, {});
  bool isRefused = false;
  for (const std::string& folder : folders_) {
    const bool isTop = watches_.empty();
    const int watch = inotify_->watch(folder, awaited | (isTop ? 0 : IN_DONT_FOLLOW));
    if (watch < 0) {
      isRefused = isTop || errno != ENOENT;
      break;
    }
    watches_.push_back(watch);
  }
  inotify_->release(old);
  if (!isRefused) retry_.stop();
  return !isRefused;
}

/// Whether an event in one of the directories is about the next one.
bool WatchDescriptor::concernsNext(std::size_t folder, const std::string& file) const {
  return file.empty() || folders_[folder + 1] == folders_[folder] + '/' + file;
}

void WatchDescriptor::handle(int watch, const std::string& file, std::uint32_t events) try {
  const std::shared_ptr<const Handler> handler = handler_;  // it may end this
  const std::vector<int> old = watches_;
  const bool isLost = watch == lost;
  const auto folder = static_cast<std::size_t>(std::ranges::find(old, watch) - old.begin());
  if (!isLost && folder == old.size()) return;
  if (!isLost && folder == folders_.size() - 1 && !(events & IN_IGNORED)) {
    const bool isMarker = file == "corruption-detected" && events & (IN_CREATE | IN_MOVED_TO);
    if (file == "fenix" || isMarker) (*handler)(file, events);
    return;
  }
  if (!isLost && !(events & IN_IGNORED) && !concernsNext(folder, file)) return;
  const bool isRefused = !arm();
  const bool isNew = watches_.size() == folders_.size() && watches_ != old;
  if (isLost || isRefused || isNew) (*handler)("fenix", 0);
} catch (...) {
  Kiv::traceException("WatchDescriptor::handle");
}

}  // namespace Mem
