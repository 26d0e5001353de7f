#pragma once

#include <string>
#include <vector>

namespace schema {

/// Lines and columns count from 1.
struct Position {
  std::string file;
  int line = 0;
  int column = 0;
};

/// What is wrong with a set of schemas, all of it in one run.
class Errors {
 public:
  void add(const Position& where, std::string what);
  /// A contradiction between two places; `otherwise` says what stands at the other one.
  void add(const Position& where, std::string what, const Position& other, std::string otherwise);

  bool empty() const noexcept { return errors_.empty(); }
  /// By file and line, in the form that editors and build tools jump to.
  std::string text() const;

 private:
  struct Error {
    Position where;
    std::string what;
    Position other;  // without a line if there is none
    std::string otherwise;
  };

  std::vector<Error> errors_;
};

}  // namespace schema
