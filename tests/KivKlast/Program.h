// The example `counters` as another process.
#pragma once

#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "Mem/Descriptor.h"
#include "Mem/RootPath.h"

namespace Test {

class Program {
 public:
  Program(const std::string& command, const std::string& mode, const std::string& table) {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends))
      throw std::runtime_error("pair");
    talk_ = Mem::Descriptor(ends[0]);
    const Mem::Descriptor its(ends[1]);
    std::istringstream written(command + ' ' + mode + ' ' + table + ' ' + Mem::RootPath::base());
    std::vector<std::string> words;
    for (std::string word; written >> word;) words.push_back(word);
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO})
      ::posix_spawn_file_actions_adddup2(&actions, its.get(), standard);
    const int error =
        ::posix_spawnp(&process_, arguments[0], &actions, nullptr, arguments.data(), environ);
    ::posix_spawn_file_actions_destroy(&actions);
    if (error) throw std::runtime_error(command + " doesn't start");
  }
  Program(const Program&) = delete;
  ~Program() {
    if (process_) kill();
  }

  /// Its answer, a line.
  std::string ask(const std::string& command) {
    const std::string line = command + '\n';
    std::string answer;
    if (::send(talk_.get(), line.data(), line.size(), MSG_NOSIGNAL) < 0) return answer;
    for (char character; ::read(talk_.get(), &character, 1) == 1 && character != '\n';)
      answer += character;
    return answer;
  }
  /// Lets it work on as many of the commands as it can take now, and answers how many bytes those
  /// have. What it says is lost.
  std::size_t send(std::string_view commands) {
    char answers[4096];
    while (::recv(talk_.get(), answers, sizeof answers, MSG_DONTWAIT) > 0) continue;
    const ssize_t sent =
        ::send(talk_.get(), commands.data(), commands.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    return sent < 0 ? 0 : static_cast<std::size_t>(sent);
  }

  void signal(int number) const { ::kill(process_, number); }
  void kill() {
    signal(SIGKILL);
    wait();
  }
  /// Lets it end when it has done what was asked. Answers whether it did so in order.
  bool end() {
    ::shutdown(talk_.get(), SHUT_WR);
    char answers[4096];
    while (::recv(talk_.get(), answers, sizeof answers, 0) > 0) continue;
    return wait() == 0;
  }

 private:
  int wait() {
    int status = -1;
    ::waitpid(std::exchange(process_, 0), &status, 0);
    return status;
  }

  pid_t process_ = 0;
  Mem::Descriptor talk_;
};

}  // namespace Test
