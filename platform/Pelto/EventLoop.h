#pragma once

#include <boost/intrusive/list.hpp>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>

/// What the libraries above wait for, and how they let the process go on meanwhile.
namespace Pelto {

class Callback;
class Timer;
class Watch;

/// What is called. It may end whose it is, itself included, so the call holds it.
template <class... Arguments>
using Function = std::shared_ptr<const std::function<void(Arguments...)>>;

/// Calls back when something is due: a descriptor is ready, a time has come, or a callback was
/// asked for. A loop and all that registers with it belong to one thread. What outlives its loop
/// does nothing any more. A forked process has them once it runs the loop: what ends there before,
/// as in exit(), leaves alone what its parent has too. A parent that leaves them to it ends by
/// _exit(), as in daemon(). A process without a loop of its own lets this one wait:
///     while (isRunning) loop.dispatch(EventLoop::forever);
/// Any other loop waits for its descriptor to become readable, at most for its timeout:
///     pollfd waiting{loop.descriptor(), POLLIN, 0};
///     ::poll(&waiting, 1, loop.timeout());
///     loop.dispatch();
class EventLoop {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr int forever = -1;  // any negative number is, as for poll()

  EventLoop();
  EventLoop(const EventLoop&) = delete;
  ~EventLoop();

  /// The oldest loop of this thread, for those who aren't given one. Null without any.
  static EventLoop* ofThread() noexcept;
  /// What timers go by. A test can let time pass; null restores the clock.
  static Clock::time_point now();
  static void clockIs(Clock::time_point (*clock)()) noexcept;

  int descriptor() const noexcept { return registry_->epoll; }
  /// Milliseconds until something is due that the descriptor doesn't tell, or forever.
  int timeout() const noexcept;
  /// Calls all that is due, once. Without any, waits for it, at most so many milliseconds. What is
  /// called may itself call dispatch(), or end the loop: then nothing more is called.
  void dispatch(int longestWait = 0);

 private:
  friend class Registered;
  friend class Callback;

  /// A callback's place among those that were asked for.
  struct Place : boost::intrusive::list_base_hook<> {};
  /// Who is to be called. All of them share it with the loop: when that has ended, they come and go
  /// as ever, and nobody looks.
  struct Registry {
    int epoll = -1;        // without the loop
    unsigned process = 0;  // that has run the loop last, or made it
    boost::intrusive::list<Place> callbacks;
    std::set<std::pair<Clock::time_point, Timer*>> timers;
    std::unordered_map<std::uint64_t, Watch*> watches;
    std::uint64_t newestWatch = 0;
  };

  static void callCallbacks(Registry& registry);
  static void callWatches(Registry& registry, int longestWait);
  static void callTimers(Registry& registry);

  const std::shared_ptr<Registry> registry_;
  EventLoop* younger_ = nullptr;  // of the same thread
};

/// What the following have in common.
class Registered {
 public:
  Registered(const Registered&) = delete;

  /// Whether the loop is still there.
  bool hasLoop() const noexcept { return registry_->epoll >= 0; }
  /// Whether this process was forked, and hasn't run the loop since. Then what isn't in its own
  /// memory is its parent's, and stays as it is when this ends.
  bool isInherited() const noexcept;

 protected:
  explicit Registered(EventLoop& loop) : registry_(loop.registry_) {}
  ~Registered() = default;

  const std::shared_ptr<EventLoop::Registry> registry_;
};

/// Something to be called once, soon after schedule().
class Callback : public Registered, private EventLoop::Place {
 public:
  Callback(EventLoop& loop, std::function<void()> function)
      : Registered(loop), function_(std::make_shared<std::function<void()>>(std::move(function))) {}
  ~Callback() { cancel(); }

  void schedule() {
    if (!is_linked()) registry_->callbacks.push_back(*this);
  }
  void cancel() noexcept;

 private:
  friend class EventLoop;

  const Function<> function_;
};

/// Something to be called once, when a time has passed since start().
class Timer : public Registered {
 public:
  Timer(EventLoop& loop, std::function<void()> function)
      : Registered(loop), function_(std::make_shared<std::function<void()>>(std::move(function))) {}
  ~Timer() { stop(); }

  /// Starts anew if it runs.
  void start(std::chrono::milliseconds after);
  void stop() noexcept;

 private:
  friend class EventLoop;

  const Function<> function_;
  EventLoop::Clock::time_point due_;
  bool isRunning_ = false;
};

/// Something to be called whenever a descriptor is ready for what the watcher wants: at first
/// nothing. The descriptor stays the user's, who closes it after the watch has ended. A loop takes
/// one watch for each: wantedIs() of a second one raises "File exists".
class Watch : public Registered {
 public:
  struct Ready {
    bool toRead = false;  // also at the end of the stream, or after an error
    bool toWrite = false;
    friend bool operator==(const Ready&, const Ready&) = default;
  };

  Watch(EventLoop& loop, int descriptor, std::function<void(Ready)> function);
  ~Watch();

  void wantedIs(Ready wanted);

 private:
  friend class EventLoop;

  const int descriptor_;
  const std::uint64_t id_;
  const Function<Ready> function_;
  Ready wanted_;
  bool isPlaced_ = false;  // in the loop's epoll instance
};

/// The event loop's time in seconds.
double time();

}  // namespace Pelto
