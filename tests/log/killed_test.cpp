#include <signal.h>
#include <sys/time.h>
#include <sys/wait.h>

#include <algorithm>
#include <deque>
#include <optional>
#include <tuple>
#include <vector>

#include "randomHost.h"
#include "randomTree.h"

// Processes that share a tree are killed and started again at any moment, while it changes. Once it
// is calm, all have the same.
namespace Test {
namespace {

using std::chrono::seconds;
using std::chrono::steady_clock;

/// What a process does with the tree.
struct Role {
  const char* name;
  const Path* from = nullptr;  // where it mounts the tree, unless it is the owner
  const Path* at = nullptr;    // where it offers it
  std::optional<RandomHost::Which> changes = {};
};

/// What a process is told. Who changes the tree does so until asked for it. The writer sets the
/// gateway to each new question, and again whenever it comes in step: the owner may have started
/// anew.
enum Question : char { none, forTree, forTreeWithoutReferences };

/// All that a process does, until it is killed or the test ends.
[[noreturn]] void run(const Role& role, int questions, unsigned seed) noexcept {
  std::mt19937 random(seed);
  const std::size_t bufferSize = std::size_t{1} << random() % 17;
  const Reports reports;
  Pelto::EventLoop loop;
  std::optional<OfferedRoots> offered;
  std::optional<MountedRoots> mounted;
  std::optional<RandomHost> changes;
  Ptr<Host> host;  // null until it is in step for the first time
  bool isInStep = false;
  Question question = none, next = none;
  const auto change = [&](unsigned below) {
    for (unsigned count = changes ? random() % below : 0; count > 0; --count) changes->make();
    if (changes && role.from) host->gatewayIs(Corvel::IpAddr(question));
  };
  const auto begin = [&](const Ptr<Host>& root) {
    host = root;
    if (role.changes) changes.emplace(*host, random, 0, *role.changes);
    if (offered) offered->rootIs("host", host, writable);
  };
  if (role.at) offered.emplace(loop, *role.at, bufferSize);
  if (role.from) {
    mounted.emplace(loop, *role.from, bufferSize);
    mounted->mount<Host>("host", role.changes ? writable : readOnly, [&](const auto& root) {
      isInStep = root.state == State::inStep;
      if (isInStep && !host) begin(dynamic_cast<Host*>(root.entity.get()));
      if (isInStep) change(100);
    });
  } else {
    begin(hostFactory("a"));
    isInStep = true;
  }

  while (true) {
    if (question == none) change(20);
    loop.dispatch(question == none && changes ? 0 : 1);
    const ssize_t heard = ::recv(questions, &next, 1, MSG_DONTWAIT);
    if (heard == 0) ::_exit(0);  // the test has ended
    if (heard < 0) continue;
    if (question != none && next != none) settle(loop);  // all others are calm too
    if (std::exchange(question, next) != next) change(1);
    if (question == none) continue;
    if (changes && question == forTreeWithoutReferences) changes->dropLost();
    const Kiv::String answer = Kiv::String(reports.text) + (isInStep ? dump(*host) : "not in step");
    const std::uint32_t size = answer.length();
    ::send(questions, &size, sizeof size, 0);
    ::send(questions, answer.characters(), size, 0);
  }
}

class Process {
 public:
  explicit Process(const Role& role) : role_(role) {}
  Process(const Process&) = delete;
  ~Process() {
    if (isRunning()) kill();
  }

  const char* name() const { return role_.name; }
  bool isRunning() const { return process_ > 0; }
  void start(unsigned seed) {
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const timeval longestWait{60, 0};
    ::setsockopt(ends[0], SOL_SOCKET, SO_RCVTIMEO, &longestWait, sizeof longestWait);
    process_ = ::fork();
    if (process_ == 0) {
      ::close(ends[0]);
      run(role_, ends[1], seed);
    }
    ::close(ends[1]);
    socket_ = ends[0];
  }
  void kill() {
    int status = 0;
    ::kill(process_, SIGKILL);
    ::waitpid(std::exchange(process_, 0), &status, 0);
    ::close(socket_);
    EXPECT_EQ(status, SIGKILL) << "the " << name() << " had ended by itself";
  }

  void tell(Question question) { ::send(socket_, &question, 1, MSG_NOSIGNAL); }
  std::string answer(Question question) {
    std::uint32_t size = 0;
    tell(question);
    if (::recv(socket_, &size, sizeof size, MSG_WAITALL) != sizeof size)
      ADD_FAILURE() << "the " << name() << " doesn't answer";
    std::string text(size, ' ');
    ::recv(socket_, text.data(), size, MSG_WAITALL);
    return text;
  }

 private:
  const Role role_;
  pid_t process_ = 0;
  int socket_ = -1;
};

/// The parameters say which attributes the owner changes, the others being the writer's, and how
/// many processes more follow it.
struct KilledProcesses : testing::TestWithParam<std::tuple<RandomHost::Which, unsigned>> {
  KilledProcesses() {
    const auto [owners, more] = GetParam();
    const auto writers = owners == RandomHost::some ? RandomHost::others : RandomHost::some;
    processes.emplace_back(Role{.name = "owner", .at = &path, .changes = owners});
    processes.emplace_back(Role{.name = "writer", .from = &path, .changes = writers});
    processes.emplace_back(Role{.name = "middle", .from = &path, .at = &middlesPath});
    processes.emplace_back(Role{.name = "far end", .from = &middlesPath});
    for (unsigned i = 0; i <= more; ++i)
      processes.emplace_back(Role{.name = "follower", .from = &path});
  }

  /// Expects that the processes from `first` on end with the same tree, in which the writer has
  /// heard the question.
  void expectToEndEqual(std::size_t first, Question question) {
    const std::string gateway = "gateway: '0.0.0." + std::to_string(question) + "'";
    std::vector<std::string> answers;
    const auto areEqual = [&] {
      answers.clear();
      for (Process& each : processes) answers.push_back(each.answer(question));
      return answers.back().find(gateway) != std::string::npos &&
             std::equal(answers.begin() + first + 1, answers.end(), answers.begin() + first);
    };
    const auto end = steady_clock::now() + seconds(60);
    while (!(areEqual() && areEqual()) && !HasFailure())
      if (steady_clock::now() > end) ADD_FAILURE() << "not the same trees, or no " << gateway;
    for (std::size_t i = first; i < answers.size(); ++i)
      EXPECT_EQ(answers[i], answers.back()) << "from the " << processes[i].name();
  }

  const Path path, middlesPath;
  std::deque<Process> processes;
};

TEST_P(KilledProcesses, comeBackToTheSameTree) {
  Random random;
  const auto pause = [&] { ::usleep(1u << random() % 16); };
  const auto end = steady_clock::now() + seconds(1);
  while (!HasFailure() && steady_clock::now() < end) {
    for (unsigned steps = random() % 10; steps > 0; --steps) {
      Process& any = processes[random() % 5];  // all others are like the last of these
      any.isRunning() ? any.kill() : any.start(random());
      pause();
    }
    for (Process& each : processes)
      if (!each.isRunning()) each.start(random());
    pause();
    expectToEndEqual(2, forTree);  // the first two may refer to what has left the tree
    if (!HasFailure()) expectToEndEqual(0, forTreeWithoutReferences);
    for (Process& each : processes) each.tell(none);
  }
}

INSTANTIATE_TEST_SUITE_P(Owners, KilledProcesses,
                         testing::Combine(testing::Values(RandomHost::some, RandomHost::others),
                                          testing::Values(0, 30)));

}  // namespace
}  // namespace Test
