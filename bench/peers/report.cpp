/*
 * Gathers samples under a table, a row and a column, and prints each table in Markdown with the
 * median of every cell. Samples go in through add(), over as many runs as there are, and print()
 * reads them without changing them. Below each table, a line tells how far the runs lay apart, so
 * that a reader can judge whether a difference between two columns means anything.
 */
#include "report.hpp"

#include <ostream>

#include "../compare.h"

namespace {

// For 10, 11 and 12 this is (12 - 10) / 11, about 0.18. One sample gives 0; an empty list is not
// allowed.
double spread(const std::vector<double>& samples) {
  auto [low, high] = std::minmax_element(samples.begin(), samples.end());
  return (*high - *low) / median(samples);
}

// The size picks the decimals: 3.14159 gives 3.14, 31.4159 gives 31.4 and 314.159 gives 314. The
// choice comes before the rounding, so 9.999 becomes 10.00.
std::string threeDigits(double value) {
  char text[32];
  std::snprintf(text, sizeof text, "%.*f", value < 10 ? 2 : value < 100 ? 1 : 0, value);
  return text;
}

// Adding 0.5 before the cast rounds to the nearest: 0.187 becomes 19.2 and then 19 %.
std::string percent(double ratio) {
  return std::to_string(static_cast<int>(ratio * 100 + 0.5)) + " %";
}

}  // namespace

void Report::add(const std::string& table, const std::string& row, const std::string& column,
                 double sample) {
  tables_[table][row][column].push_back(sample);
}

void Report::print(std::ostream& out) const {
  for (const auto& [title, rows] : tables_) {
    // Collected from all rows first, since a row may lack a column that another has; such a cell
    // prints as a dash.
    std::vector<std::string> columns;
    for (const auto& [name, row] : rows)
      for (const auto& [column, samples] : row)
        if (std::find(columns.begin(), columns.end(), column) == columns.end())
          columns.push_back(column);

    out << "\n**" << title << "**\n\n|";
    for (const auto& column : columns) out << " | " << column;
    out << " |\n|---";
    for (std::size_t i = 0; i < columns.size(); ++i) out << "|--:";
    out << "|\n";

    std::vector<double> spreads;
    std::string widest;
    for (const auto& [name, row] : rows) {
      out << "| " << name;
      for (const auto& column : columns) {
        auto cell =
            std::find_if(row.begin(), row.end(), [&](auto& cell) { return cell.first == column; });
        // median() reorders a copy, so the stored samples keep their order. For an even number it
        // takes the upper of the middle two.
        out << " | " << (cell == row.end() ? "-" : threeDigits(median(cell->second)));
        if (cell == row.end()) continue;
        spreads.push_back(spread(cell->second));
        // True when the spread just added is the largest so far; on a tie the later cell is named.
        if (spreads.back() == *std::max_element(spreads.begin(), spreads.end()))
          widest = name + ", " + column;
      }
      out << " |\n";
    }
    out << "\nBetween runs, (highest - lowest) / median: " << percent(median(spreads))
        << " in the median cell, " << percent(*std::max_element(spreads.begin(), spreads.end()))
        << " in the worst (" << widest << ").\n";
  }
}

// The division drops the rest: 1'500'000 gives 1M and 999 gives 0k.
std::string shortCount(std::size_t count) {
  return count < 1'000'000 ? std::to_string(count / 1'000) + "k"
                           : std::to_string(count / 1'000'000) + "M";
}
