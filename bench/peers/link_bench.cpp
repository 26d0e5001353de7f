// Case c: one process changes small keyed values, another receives and applies the changes.
#include <atomic>
#include <vector>

#include "../compare.h"
#include "bench.hpp"
#include "links.hpp"
#include "own_link.hpp"
#include "worker.hpp"

namespace {

constexpr double window = 100;  // milliseconds

template <class Link>
void bench(Report& report, std::size_t entries) {
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) != 0)
    throw std::system_error(errno, std::system_category(), "socketpair");

  Shared<std::atomic<std::size_t>> applied;
  Worker worker(Worker::Kind::process, [&] {
    // The worker drops its copy of the sending end. While it held that copy open, its own read
    // would not see the end of the stream.
    close(sockets[0]);
    typename Link::Receiver receiver(sockets[1], entries);
    std::size_t total = 0;
    while (std::size_t changes = receiver.receive())
      applied->store(total += changes, std::memory_order_release);
  });
  close(sockets[1]);

  std::size_t sent = 0;
  {
    typename Link::Sender sender(sockets[0], entries);
    RandomKeys keys(entries, 1);
    // sent serves as both the count and the value, so each change writes a value unlike the one
    // before.
    auto change = [&] { sender.change(keys(), ++sent); };
    auto waitUntilApplied = [&] {
      sender.flush();
      for (int polls = 1; *applied < sent; ++polls)
        if (polls % 1'000'000 == 0) worker.check();
    };

    change();  // the receiver has its values before the clock starts
    waitUntilApplied();

    std::vector<double> delays;
    // Each change is flushed alone and awaited before the next, so a delay covers one full trip
    // until the worker's count has caught up.
    for (const double end = now() + window; now() < end;) {
      const double changed = now();
      change();
      waitUntilApplied();
      delays.push_back(now() - changed);
    }

    // Here changes pile up, and the clock is read once per 100 of them. The time also covers the
    // last wait, so changes still under way are not counted as done.
    const std::size_t before = sent;
    const double begin = now();
    while (now() < begin + window)
      for (int i = 0; i < 100; ++i) change();
    waitUntilApplied();

    const std::string size = shortCount(entries);
    // now() counts milliseconds, so changes per millisecond are thousands per second: 50'000
    // changes in 100 ms give 500.
    report.add("c. Changes from process to process", size + " thousand changes/s", Link::name,
               (sent - before) / (now() - begin));
    report.add("c. Changes from process to process", size + " median latency, us", Link::name,
               median(delays) * 1e3);
  }
  // With the sending end closed, receive() returns 0 and the worker's loop ends. Joining first
  // would wait for a loop that still reads.
  close(sockets[0]);
  worker.join();
}

}  // namespace

void benchLinks(Report& report, std::size_t entries) {
  bench<RawLink>(report, entries);
  bench<PackedLink>(report, entries);
  bench<ProtobufLink>(report, entries);
  bench<OwnLink>(report, entries);
}
