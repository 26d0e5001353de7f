#include <signal.h>
#include <sys/wait.h>

#include <cstdlib>
#include <optional>
#include <thread>

#include "Test/Host.h"
#include "mounting.h"

namespace Test {
namespace {

using Corvel::IntfId;
using Kiv::dump;
using Kiv::Ptr;

/// Another process, which mounts the tree and, once `enabled` is set there, answers with its dump.
class Follower {
 public:
  explicit Follower(const Path& path) {
    EXPECT_EQ(::pipe(answer_), 0);
    process_ = ::fork();
    if (process_ == 0) follow(path);
    ::close(answer_[1]);
  }
  ~Follower() {
    ::close(answer_[0]);
    ::waitpid(process_, nullptr, 0);
  }

  void kill() { ::kill(process_, SIGKILL); }
  Kiv::String answer(Pelto::EventLoop& loop) {
    std::string text(1 << 16, ' ');
    pollfd waiting{answer_[0], POLLIN, 0};
    EXPECT_TRUE(becomes(loop, [&] { return ::poll(&waiting, 1, 0) > 0; }));
    text.resize(static_cast<std::size_t>(::read(answer_[0], text.data(), text.size())));
    return Kiv::String(text);
  }

 private:
  [[noreturn]] void follow(const Path& path) {
    Pelto::EventLoop loop;
    MountedRoots mounted(loop, path);
    const auto& root = mounted.mount("host", readOnly);
    const auto host = [&] { return dynamic_cast<Host*>(root.entity.get()); };
    const bool isIn =
        becomes(loop, [&] { return root.state == State::inStep && host()->enabled(); });
    const Kiv::String text = isIn ? dump(*host()) : "not in step";
    const bool isWritten = ::write(answer_[1], text.characters(), text.length()) > 0;
    ::_exit(isWritten ? 0 : 1);
  }

  int answer_[2];
  pid_t process_;
};

// One is there before the owner, one ends without a word, and one comes late.
TEST(Processes, endWithTheSameTree) {
  const Path path;
  Follower early(path), killed(path);
  Pelto::EventLoop loop;
  OfferedRoots offered(loop, path);
  const Ptr<Host> host = hostFactory("a");
  offered.rootIs("host", host);
  for (unsigned i = 1; i < 4000; ++i) {
    host->vniOfVlanIs(i, i);
    if (i % 100 == 0) loop.dispatch(1);
    if (i == 2000) killed.kill();
  }
  host->cardIs(IntfId("Ethernet1"), "x")->voltageIs(3);
  for (unsigned i = 1; i < 3900; ++i) host->vniOfVlanDel(i);
  Follower late(path);
  host->enabledIs(true);
  EXPECT_EQ(early.answer(loop), dump(*host));
  EXPECT_EQ(late.answer(loop), dump(*host));
}

/// An owner that makes a last change as its process ends.
struct LastWords {
  ~LastWords() {
    host->enabledIs(true);
    while (!offered->isSent()) loop->dispatch(1);
  }

  std::optional<Pelto::EventLoop> loop;
  std::optional<OfferedRoots> offered;
  Ptr<Host> host;
};

// The thread that has driven the loop is gone by then, and all that was made after the owner.
TEST(Processes, tellTheirLastChanges) {
  const Path path;
  const pid_t owner = ::fork();
  if (owner == 0) {
    static LastWords words;
    std::thread([&] {
      words.offered.emplace(words.loop.emplace(), path);
      words.host = hostFactory("a");
      words.offered->rootIs("host", words.host, writable);
      becomes(*words.loop, [&] { return words.host->title() == "end"; });
    }).join();
    std::exit(0);
  }
  Pelto::EventLoop loop;
  MountedRoots mounted(loop, path);
  const auto& root = mounted.mount("host", writable);
  ASSERT_TRUE(becomes(loop, [&] { return root.state == State::inStep; }));
  auto& host = dynamic_cast<Host&>(*root.entity);
  host.titleIs("end");
  EXPECT_TRUE(becomes(loop, [&] { return host.enabled(); }));
  int status = -1;
  ::waitpid(owner, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace Test
