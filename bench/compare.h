// Measures two ways to do the same.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdio>
#include <vector>

constexpr int runs = 11;
constexpr double leastSeconds = 0.01;

// Makes the compiler compute what it would otherwise leave out as unused.
template <class T>
void keep(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}

// Nanoseconds for each of `count` objects that `work` goes through. Not inline, so that all works
// are compiled alike.
template <class Work>
[[gnu::noinline]] double nanoseconds(std::size_t count, Work& work) {
  using Clock = std::chrono::steady_clock;
  const auto begin = Clock::now();
  std::chrono::duration<double> elapsed{};
  std::size_t rounds = 0;
  for (; elapsed.count() < leastSeconds; ++rounds) {
    work();
    elapsed = Clock::now() - begin;
  }
  return elapsed.count() * 1e9 / static_cast<double>(rounds * count);
}

inline double median(std::vector<double> samples) {
  const auto middle = samples.begin() + static_cast<std::ptrdiff_t>(samples.size() / 2);
  std::nth_element(samples.begin(), middle, samples.end());
  return *middle;
}

// Prints the medians and their ratio. The two take turns, so that both see the same moods of the
// machine.
template <class Ours, class Others>
void compare(const char* what, std::size_t count, Ours ours, Others others) {
  std::vector<double> our, other;
  for (int run = 0; run < runs; ++run) {
    our.push_back(nanoseconds(count, ours));
    other.push_back(nanoseconds(count, others));
  }
  std::printf("%8zu  %-28s %8.2f %8.2f %7.2fx\n", count, what, median(our), median(other),
              median(our) / median(other));
}
