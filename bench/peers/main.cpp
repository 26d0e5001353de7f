// Measures what a user would pick instead of this library beside it.
//     peers [runs] [stores|links|maps]
#include <cstdlib>
#include <exception>
#include <iostream>
#include <string>

#include "bench.hpp"

int main(int count, char** arguments) try {
  // atoi() gives 0 for text that is no number; then the loop does not run and the report stays
  // empty.
  const int runs = count > 1 ? std::atoi(arguments[1]) : 3;
  const std::string only = count > 2 ? arguments[2] : "";

  Report report;
  // Runs are the outer loop, so the samples of one cell lie a whole pass apart and their spread
  // shows how the machine drifts.
  for (int run = 1; run <= runs; ++run)
    for (std::size_t entries : {1'000, 100'000, 1'000'000}) {
      // Progress goes to std::cerr, which leaves std::cout to the tables.
      std::cerr << "run " << run << " of " << runs << ", " << shortCount(entries) << " entries\n";
      if (only.empty() || only == "stores") benchStores(report, entries);
      if (only.empty() || only == "links") benchLinks(report, entries);
      if (only.empty() || only == "maps") benchMaps(report, entries);
    }
  report.print(std::cout);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
