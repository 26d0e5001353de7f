#include "Pelto/EventLoop.h"

#include <pthread.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

namespace Pelto {

// Whatever is called may end anything that is registered, and may dispatch again. So nothing that
// is registered is touched after its call, and each is looked up anew before it: watches by an
// identifier that is never used twice, callbacks and timers at the front of their queue. The loop
// itself may end, too: only the registry, which dispatch() holds, is asked then.

static void require(bool isGood, const char* operation) {
  if (!isGood) throw std::system_error(errno, std::system_category(), operation);
}

// Plain pointers: static loops and timers may outlive everything that has a destructor.
static thread_local EventLoop* oldestLoop = nullptr;
static EventLoop::Clock::time_point (*testClock)() = nullptr;

// Tells a process from those that it descends from. To ask the system for its number would cost as
// much as all else that a dispatch does.
static unsigned process = 0;
[[maybe_unused]] static const int isCounted = ::pthread_atfork(nullptr, nullptr, [] { ++process; });

EventLoop::EventLoop() : registry_(std::make_shared<Registry>()) {
  registry_->process = process;
  registry_->epoll = ::epoll_create1(EPOLL_CLOEXEC);
  require(registry_->epoll >= 0, "EventLoop: epoll_create1");
  EventLoop** last = &oldestLoop;
  while (*last) last = &(*last)->younger_;
  *last = this;
}

EventLoop::~EventLoop() {
  EventLoop** link = &oldestLoop;
  while (*link && *link != this) link = &(*link)->younger_;
  if (*link) *link = younger_;
  ::close(std::exchange(registry_->epoll, -1));
}

EventLoop* EventLoop::ofThread() noexcept { return oldestLoop; }

EventLoop::Clock::time_point EventLoop::now() { return testClock ? testClock() : Clock::now(); }

void EventLoop::clockIs(Clock::time_point (*clock)()) noexcept { testClock = clock; }

double time() { return std::chrono::duration<double>(EventLoop::now().time_since_epoch()).count(); }

int EventLoop::timeout() const noexcept {
  const auto& timers = registry_->timers;
  if (!registry_->callbacks.empty()) return 0;
  if (timers.empty()) return forever;
  const auto left =
      std::chrono::ceil<std::chrono::milliseconds>(timers.begin()->first - now()).count();
  return static_cast<int>(std::clamp<std::int64_t>(left, 0, 1'000'000'000));
}

void EventLoop::dispatch(int longestWait) {
  const std::shared_ptr<Registry> registry = registry_;
  registry->process = process;
  const bool isWaiting = registry->callbacks.empty();
  callCallbacks(*registry);
  if (registry->epoll < 0) return;
  if (const int due = isWaiting ? timeout() : 0; due != forever)
    longestWait = longestWait < 0 ? due : std::min(due, longestWait);
  callWatches(*registry, longestWait);
  callTimers(*registry);
}

// Those that are asked for meanwhile are called by the next dispatch: none can hold up the others.
void EventLoop::callCallbacks(Registry& registry) {
  auto& callbacks = registry.callbacks;
  std::size_t left = callbacks.size();
  for (; left > 0 && !callbacks.empty() && registry.epoll >= 0; --left) {
    const Function<> function = static_cast<Callback&>(callbacks.front()).function_;
    callbacks.pop_front();
    (*function)();
  }
}

void EventLoop::callWatches(Registry& registry, int longestWait) {
  epoll_event events[16];
  const int count = ::epoll_wait(registry.epoll, events, std::size(events), longestWait);
  require(count >= 0 || errno == EINTR, "EventLoop: epoll_wait");
  for (int i = 0; i < count && registry.epoll >= 0; ++i) {
    const std::uint64_t id = events[i].data.u64;  // a copy: the structure is packed
    const auto watch = registry.watches.find(id);
    if (watch == registry.watches.end() || watch->second->wanted_ == Watch::Ready()) continue;
    const bool isBroken = events[i].events & (EPOLLHUP | EPOLLERR);
    const Function<Watch::Ready> function = watch->second->function_;
    (*function)({(events[i].events & EPOLLIN) || isBroken, (events[i].events & EPOLLOUT) != 0});
  }
}

void EventLoop::callTimers(Registry& registry) {
  const auto& timers = registry.timers;
  if (timers.empty()) return;
  const auto time = now();
  while (registry.epoll >= 0 && !timers.empty() && timers.begin()->first <= time) {
    Timer* timer = timers.begin()->second;
    timer->stop();
    const Function<> function = timer->function_;
    (*function)();
  }
}

bool Registered::isInherited() const noexcept { return registry_->process != process; }

void Callback::cancel() noexcept {
  if (is_linked()) registry_->callbacks.erase(registry_->callbacks.iterator_to(*this));
}

void Timer::start(std::chrono::milliseconds after) {
  stop();
  constexpr std::chrono::milliseconds never = std::chrono::years(100);  // the clock goes on for 292
  due_ = EventLoop::now() + std::clamp(after, after.zero(), never);
  registry_->timers.emplace(due_, this);
  isRunning_ = true;
}

void Timer::stop() noexcept {
  if (std::exchange(isRunning_, false)) registry_->timers.erase({due_, this});
}

Watch::Watch(EventLoop& loop, int descriptor, std::function<void(Ready)> function)
    : Registered(loop),
      descriptor_(descriptor),
      id_(++registry_->newestWatch),
      function_(std::make_shared<std::function<void(Ready)>>(std::move(function))) {
  registry_->watches.emplace(id_, this);
}

Watch::~Watch() {
  if (isPlaced_ && hasLoop() && !isInherited())  // the parent has the same epoll instance
    ::epoll_ctl(registry_->epoll, EPOLL_CTL_DEL, descriptor_, nullptr);
  registry_->watches.erase(id_);
}

// A place in the epoll instance is kept until the end: the system may have none left later. It
// tells of a broken connection in any case, but only once while nothing is wanted.
void Watch::wantedIs(Ready wanted) {
  if (wanted == wanted_ || !hasLoop()) return;
  epoll_event event{};
  event.events = (wanted.toRead ? EPOLLIN : 0u) | (wanted.toWrite ? EPOLLOUT : 0u);
  if (!event.events) event.events = EPOLLET;
  event.data.u64 = id_;
  const int operation = isPlaced_ ? EPOLL_CTL_MOD : EPOLL_CTL_ADD;
  require(::epoll_ctl(registry_->epoll, operation, descriptor_, &event) == 0, "Watch: epoll_ctl");
  isPlaced_ = true;
  wanted_ = wanted;
}

}  // namespace Pelto
