#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "generator/Errors.h"

namespace schema {

struct SyntaxError {
  Position where;
  std::string what;
};

/// One line of a schema, taken apart into words. What isn't there as expected throws a SyntaxError.
class Line {
 public:
  Line(const std::string& file, int number, std::string_view text);

  bool isBlank() const noexcept { return isBlank_; }
  bool isIndented() const noexcept { return isIndented_; }
  const std::string& comment() const noexcept { return comment_; }

  bool atEnd() const noexcept { return next_ == words_.size(); }
  /// Of the next word; at the end, behind the last one.
  Position position() const;

  /// The next word; `expected` says in an error what should have been there.
  std::string take(const std::string& expected);
  /// Takes the next word if it is this one.
  bool accept(std::string_view word);
  void expect(std::string_view word);
  /// For a line of which something has been taken.
  void expectEnd() const;

  [[noreturn]] void fail(const std::string& what) const { throw SyntaxError{position(), what}; }

 private:
  struct Word {
    std::string text;
    int column;
  };

  Position start_;
  bool isBlank_;
  bool isIndented_;
  std::vector<Word> words_;
  std::size_t next_ = 0;
  int end_;  // the column behind the last word
  std::string comment_;
};

}  // namespace schema
