#include <fcntl.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/syscall.h>

#include <cerrno>
#include <vector>

#include "Test/Host.h"
#include "mounting.h"

// How processes come to an owner, what that costs, and what becomes of a socket that nobody can
// wait for.

static bool isWithoutWatches = false;
static int polls = 0;

// These take the place of the C library's, also for the code that is tested.
extern "C" int epoll_ctl(int epoll, int operation, int descriptor, epoll_event* event) noexcept {
  if (isWithoutWatches && operation == EPOLL_CTL_ADD) {
    errno = ENOSPC;
    return -1;
  }
  return static_cast<int>(::syscall(SYS_epoll_ctl, epoll, operation, descriptor, event));
}
extern "C" int poll(pollfd* descriptors, nfds_t count, int milliseconds) {
  ++polls;
  const timespec longestWait{milliseconds / 1000, milliseconds % 1000 * 1'000'000};
  return ::ppoll(descriptors, count, milliseconds < 0 ? nullptr : &longestWait, nullptr);
}

namespace Test {
namespace {

using Kiv::Ptr;
using testing::HasSubstr;

struct Connections : testing::Test {
  ~Connections() override {
    isWithoutWatches = false;
    Pelto::EventLoop::clockIs(nullptr);
  }

  Reports reports;
  Pelto::EventLoop loop;
  const Path path;
  const Ptr<Host> host = hostFactory("a");
  OfferedRoots offered{loop, path};
};

TEST_F(Connections, areTakenManyInATurn) {
  for (const int together : {40, 1, 16, 1}) {
    std::vector<int> sockets(static_cast<std::size_t>(together));
    for (int& each : sockets) each = Pelto::connectTo(path);
    for (int turns = together / 16 + 2; turns > 0; --turns) loop.dispatch();
    for (const int each : sockets) {
      char hello;
      EXPECT_EQ(::recv(each, &hello, 1, MSG_DONTWAIT), 1);
      ::close(each);
    }
    settle(loop);
  }
}

// However many trees a process asks for at once, the owner looks at the other ones once, or never.
TEST_F(Connections, arentDisturbedByRequests) {
  constexpr int others = 5, trees = 100;
  std::list<MountedRoots> mounted;
  for (int i = 0; i < others; ++i) mounted.emplace_back(loop, path);
  for (int i = 0; i < trees; ++i) offered.rootIs(Kiv::String(std::to_string(i)), host);
  settle(loop);
  const auto pollsFor = [&](const char* prefix) {
    const MountedRoots::Root* last = nullptr;
    for (int i = 0; i < trees; ++i)
      last = &mounted.front().mount(Kiv::String(prefix + std::to_string(i)), readOnly);
    polls = 0;
    for (int turns = 0; turns < 10; ++turns) loop.dispatch();
    EXPECT_EQ(last->state != State::absent, !*prefix);
    return polls;
  };
  EXPECT_EQ(pollsFor("unknown"), 0);
  EXPECT_LE(pollsFor(""), others);
}

// A file is no socket: nobody can wait for it.
TEST_F(Connections, closeWhatTheyCantServe) {
  const auto file = [&] { return ::open("/proc/self/exe", O_RDONLY | O_CLOEXEC); };
  const int first = file();
  EXPECT_THROW(offered.connectionIs(first), std::system_error);
  EXPECT_EQ(::fcntl(first, F_GETFD), -1);
  const int second = file();
  EXPECT_THROW(MountedRoots(loop, second), std::system_error);
  EXPECT_EQ(::fcntl(second, F_GETFD), -1);
}

TEST_F(Connections, areMadeOnceTheSystemHasRoom) {
  Kiv::traceLevelsIs("AttributeLog", 0b11);
  offered.rootIs("host", host);
  isWithoutWatches = true;
  MountedRoots mounted(loop, path);
  const auto& root = mounted.mount("host", readOnly);
  const auto errors = [&] { return reports.text.find("can't serve") != std::string::npos; };
  EXPECT_TRUE(becomes(loop, errors));
  isWithoutWatches = false;
  EXPECT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  Kiv::traceLevelsIs("AttributeLog", 0b01);
  const char* const reason = "Watch: epoll_ctl: No space left on device";
  EXPECT_THAT(reports.text, HasSubstr(std::string("can't connect: ") + reason));
  EXPECT_THAT(reports.text, HasSubstr(std::string("can't serve who connects: ") + reason));
}

// One rests while an observer runs the loop, and needs no new watch behind that.
TEST_F(Connections, goOnWhileTheSystemHasNoRoom) {
  struct Observer : Host::Notifiee {
    void onTitle() override { answer(); }
    std::function<void()> answer;
  };
  MountedRoots mounted(loop, path);
  const auto& root = mounted.mount("host", readOnly);
  offered.rootIs("host", host);
  settle(loop);
  const auto observer = observe<Observer>(root.entity);
  observer->answer = [&] {
    host->changesInc(1);
    settle(loop);
  };
  isWithoutWatches = true;
  host->titleIs("x");
  settle(loop);
  EXPECT_EQ(dump(*root.entity), dump(*host));
}

// Of what a long record has taken, nothing is left a second later.
TEST_F(Connections, giveMemoryBack) {
  static Pelto::EventLoop::Clock::time_point time;
  time = Pelto::EventLoop::Clock::now();
  Pelto::EventLoop::clockIs([] { return time; });
  MountedRoots mounted(loop, path);
  const auto& root = mounted.mount("host", readOnly);
  offered.rootIs("host", host);
  const auto memoryWith = [&](std::size_t length) {
    Part part(Place(1, 1), Colour::red);
    part.labelIs(Kiv::String(std::string(length, 'x')));
    host->partIs(part);
    settle(loop);
    EXPECT_EQ(dynamic_cast<Host&>(*root.entity).part(Place(1, 1)).label().length(), length);
    const auto memory = ::mallinfo2();  // always 0 with a sanitizer
    return memory.uordblks + memory.hblkhd;
  };
  const std::size_t before = memoryWith(1);
  memoryWith(8 << 20);
  time += std::chrono::seconds(1);
  EXPECT_LT(memoryWith(1), before + 100'000);
}

}  // namespace
}  // namespace Test
