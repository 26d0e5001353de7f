#include "Mem/WatchDescriptor.h"

#include <sys/inotify.h>

#include <algorithm>

#include "Pelto/EventLoop.h"
#include "Pelto/Exception.h"

namespace Mem {

// Each table's directory is watched, and so are the two above it, where it may appear. Asking again
// for a watch that exists gives the same number. So after any event there, all that exists is
// simply asked for again; if the table's directory has got another number, it is a new one, whose
// files may be older than the watch.

constexpr std::uint32_t awaited = IN_CREATE | IN_DELETE | IN_MOVED_TO;

/// What all watches of an event loop share: a process may have few of these.
class Inotify {
 public:
  explicit Inotify(Pelto::EventLoop& loop)
      : descriptor_(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC)),
        watch_(loop, descriptor_.get(), [this](Pelto::Watch::Ready) { read(); }) {
    if (descriptor_) watch_.wantedIs({.toRead = true});
  }
  ~Inotify() { watch_.wantedIs({}); }

  /// That of this thread's loop.
  static std::shared_ptr<Inotify> shared() {
    static thread_local std::weak_ptr<Inotify> current;
    if (const std::shared_ptr<Inotify> inotify = current.lock()) return inotify;
    Pelto::EventLoop* const loop = Pelto::EventLoop::ofThread();
    if (!loop) throw Pelto::InvalidInitializeException("a shared table needs an event loop");
    const auto inotify = std::make_shared<Inotify>(*loop);
    current = inotify;
    return inotify;
  }

  int watch(const std::string& path) {
    return ::inotify_add_watch(descriptor_.get(), path.c_str(),
                               awaited | IN_ONLYDIR | IN_DONT_FOLLOW);
  }
  void memberIs(WatchDescriptor& member) { members_.push_back(&member); }
  void memberDel(WatchDescriptor& member) {
    std::erase(members_, &member);
    for (const int watch : member.watches_)
      if (std::ranges::none_of(members_, [&](const WatchDescriptor* other) {
            return std::ranges::count(other->watches_, watch) > 0;
          }))
        ::inotify_rm_watch(descriptor_.get(), watch);
  }

 private:
  void read() {
    alignas(inotify_event) char events[4096];
    const ssize_t size = ::read(descriptor_.get(), events, sizeof events);
    for (ssize_t at = 0; at < size;) {
      const auto* event = reinterpret_cast<const inotify_event*>(events + at);
      at += static_cast<ssize_t>(sizeof *event + event->len);
      tell(event->mask & IN_Q_OVERFLOW ? -1 : event->wd, event->len ? event->name : "",
           event->mask);
    }
  }

  // A handler may end any of them.
  void tell(int watch, const std::string& file, std::uint32_t events) {
    const std::vector<WatchDescriptor*> told = members_;
    for (WatchDescriptor* each : told)
      if (std::ranges::count(members_, each) > 0) each->handle(watch, file, events);
  }

  const Descriptor descriptor_;
  std::vector<WatchDescriptor*> members_;
  Pelto::Watch watch_;
};

WatchDescriptor::WatchDescriptor(const RootPath& path, Handler handler)
    : path_(path),
      handler_(std::make_shared<const Handler>(std::move(handler))),
      inotify_(Inotify::shared()) {}

WatchDescriptor::~WatchDescriptor() { inotify_->memberDel(*this); }

bool WatchDescriptor::initialize() {
  inotify_->memberIs(*this);
  arm();
  return !watches_.empty();
}

void WatchDescriptor::arm() {
  watches_.clear();
  const std::string& directory = path_.prefix();
  const std::string tables = directory.substr(0, directory.rfind('/'));
  for (const std::string& each : {RootPath::base(), tables, directory}) {
    const int watch = inotify_->watch(each);
    if (watch < 0) return;
    watches_.push_back(watch);
  }
}

void WatchDescriptor::handle(int watch, const std::string& file, std::uint32_t events) {
  const std::shared_ptr<const Handler> handler = handler_;  // it may end this
  const std::vector<int> old = watches_;
  const bool isLost = watch < 0;
  if (!isLost && std::ranges::count(old, watch) == 0) return;
  if (old.size() == 3 && watch == old.back() && !(events & IN_IGNORED)) {
    const bool isMarker = file == "corruption-detected" && !(events & IN_DELETE);
    if (file == "fenix" || isMarker) (*handler)(file, events);
    return;
  }
  arm();
  if (isLost || (watches_.size() == 3 && watches_ != old)) (*handler)("fenix", 0);
}

}  // namespace Mem
