// The VXLAN agent counts packets in memory that it shares. Another process reads the counters
// there.
//
// With a mode, the program serves a table by itself: `counters writer agent`, then in another
// terminal `counters shadow agent`. Each line that it reads is a command, and gets one line back:
//     7 1000   sets counter 7, in a writer
//     7 -      removes it
//     7        tells it
//     all      tells all, by their number
//     status   tells how far it is attached, and the latest change that it knows
#include <Mem/RootPath.h>
#include <Pelto/EventLoop.h>
#include <Vxlan/VxlanAgentCounter.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <map>
#include <sstream>
#include <stdexcept>

using Klast::KlastType;
using Pelto::EventLoop;
using Vxlan::VxlanAgentCounter;
using Vxlan::VxlanCounter;
using Vxlan::VxlanCounterId;

constexpr std::uint32_t maxCounters = 64;

VxlanCounter counter(VxlanCounterId id, std::uint64_t value) {
  VxlanCounter made{id};
  made.counterValueIs(value);
  return made;
}

VxlanCounterId idFrom(const std::string& text) {
  const unsigned long number = std::stoul(text);
  if (number > UINT16_MAX) throw std::out_of_range("there can't be a counter " + text);
  return VxlanCounterId{static_cast<std::uint16_t>(number)};
}

std::string all(const VxlanAgentCounter& agent) {
  std::map<std::uint16_t, std::uint64_t> values;
  using Counters = VxlanAgentCounter::EntriesOfVxlanCounter;
  for (Counters::Iterator i(&agent.vxlanCounter()); i; ++i)
    values[i->key().value()] = i->counterValue();
  std::ostringstream text;
  for (const auto& [id, value] : values) text << id << ':' << value << ' ';
  return text.str();
}

std::string answer(VxlanAgentCounter& agent, const std::string& command) {
  std::istringstream words(command);
  std::string first, value;
  words >> first >> value;
  const auto& table = agent.vxlanCounter();
  if (first == "all") return all(agent);
  if (first == "status")
    return std::to_string(table.mountStatus()) + ' ' + std::to_string(table.sequence());
  const VxlanCounterId id = idFrom(first);
  bool isThere = true;
  if (value == "-")
    agent.vxlanCounterDel(id);
  else if (!value.empty())
    agent.vxlanCounterIs(counter(id, std::stoull(value)));
  else
    value = std::to_string(table.safeLookup(id, isThere).counterValue());
  return isThere ? value : "none";
}

void serve(KlastType mode, const Kiv::Name& name) {
  EventLoop loop;
  const auto agent = Vxlan::vxlanAgentCounterFactory(name);
  agent->vxlanCounter().init(mode, false, maxCounters);
  std::string input;
  bool isOpen = true;
  Pelto::Watch commands(loop, STDIN_FILENO, [&](Pelto::Watch::Ready) {
    char bytes[4096];
    const ssize_t count = read(STDIN_FILENO, bytes, sizeof bytes);
    isOpen = count > 0;
    if (isOpen) input.append(bytes, static_cast<std::size_t>(count));
    for (std::size_t end; (end = input.find('\n')) != input.npos; input.erase(0, end + 1)) try {
        std::cout << answer(*agent, input.substr(0, end)) << std::endl;
      } catch (const std::exception& error) {
        std::cout << error.what() << std::endl;
      }
  });
  commands.wantedIs({.toRead = true});
  while (isOpen) loop.dispatch(EventLoop::forever);
}

// Prints a counter of another process whenever it has changed, until it has this value.
void follow(const Kiv::Name& name, VxlanCounterId id, std::uint64_t last) {
  EventLoop loop;
  const auto agent = Vxlan::vxlanAgentCounterFactory(name);
  agent->vxlanCounter().init(KlastType::reader, false, 0);
  for (std::uint64_t seen = 0; seen != last; loop.dispatch(10)) {
    bool isThere;
    const std::uint64_t now = agent->vxlanCounter().safeLookup(id, isThere).counterValue();
    if (now != seen) std::cout << "reader: " << now << " packets\n";
    seen = now;
  }
}

void show() {
  const Kiv::Name name = "counters-" + Kiv::valueToStrep(getpid());
  const VxlanCounterId id{7};
  const std::uint64_t last = 5;
  std::cout << std::unitbuf;    // two processes write to it
  const pid_t reader = fork();  // before there is a table: its lock belongs to one process
  if (reader == 0) {
    follow(name, id, last);
    _exit(0);
  }
  EventLoop loop;
  const auto agent = Vxlan::vxlanAgentCounterFactory(name);
  agent->vxlanCounter().init(KlastType::writer, false, maxCounters);
  for (std::uint64_t packets = 1; packets <= last; ++packets) {
    std::cout << "writer: " << packets << " packets\n";
    agent->vxlanCounterIs(counter(id, packets));
    usleep(20'000);
  }
  waitpid(reader, nullptr, 0);
  agent->vxlanCounter().cleanupAndDetach();
}

int main(int count, char** arguments) {
  if (count < 3) return show(), 0;
  if (count > 3) Mem::RootPath::baseIs(arguments[3]);
  const std::string mode = arguments[1];
  serve(mode == "writer"   ? KlastType::writer
        : mode == "shadow" ? KlastType::shadow
        : mode == "reader" ? KlastType::reader
                           : KlastType::keyshadow,
        arguments[2]);
}
