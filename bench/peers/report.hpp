// Collects samples from several runs and prints the median of each cell.
#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <utility>
#include <vector>

class Report {
 public:
  void add(const std::string& table, const std::string& row, const std::string& column,
           double sample);
  void print(std::ostream& out) const;

 private:
  // Keeps its names in the order in which they first came.
  template <class T>
  struct Named : std::vector<std::pair<std::string, T>> {
    T& operator[](const std::string& name) {
      for (auto& [known, value] : *this)
        if (known == name) return value;
      return this->emplace_back(name, T{}).second;
    }
  };
  using Samples = std::vector<double>;
  using Row = Named<Samples>;

  std::map<std::string, Named<Row>> tables_;  // printed in the order of their titles
};

// "1k", "100k", "1M"
std::string shortCount(std::size_t count);
