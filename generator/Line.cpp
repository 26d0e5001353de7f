/*
 * Splits a line of a schema into words with their columns, all in the constructor, and then hands
 * them out from left to right. take(), accept() and expect() move next_ forward, and errors point
 * at the word there.
 */
#include "generator/Line.h"

#include <algorithm>

namespace schema {

namespace {

constexpr std::string_view blanks = " \t\r";
constexpr std::string_view signs = "(),=";  // each a word of its own

/// The length of the word at the start of the text.
std::size_t wordLength(std::string_view text) {
  // The text must not be empty: the constructor calls this at a character that isn't a blank.
  if (signs.find(text[0]) != signs.npos) return 1;
  return std::min(text.find_first_of(std::string(blanks) + std::string(signs)), text.size());
}

}  // namespace

Line::Line(const std::string& file, int number, std::string_view text)
    : start_{file, number, 1},
      isBlank_(text.find_first_not_of(blanks) == text.npos),
      isIndented_(text.find_first_not_of(blanks) != 0),
      end_(1) {
  std::size_t at = 0;
  // A '#' starts a comment only where a word could start: 'a#b' is one word, while 'a #b' is a
  // word and a comment.
  while ((at = text.find_first_not_of(blanks, at)) != text.npos && text[at] != '#') {
    const std::size_t length = wordLength(text.substr(at));
    words_.push_back({std::string(text.substr(at, length)), static_cast<int>(at) + 1});
    at += length;
    end_ = static_cast<int>(at) + 1;
  }
  if (at == text.npos) return;
  // Leading '#' and spaces go, so '## text' gives 'text' and a lone '#' an empty comment.
  text.remove_prefix(std::min(text.find_first_not_of("# ", at), text.size()));
  comment_ = text.substr(0, text.find_last_not_of(blanks) + 1);
}

Position Line::position() const {
  return {start_.file, start_.line, atEnd() ? end_ : words_[next_].column};
}

std::string Line::take(const std::string& expected) {
  // A sign is never taken as a name or a value: it fails here, and next_ stays on it.
  if (atEnd() || signs.find(words_[next_].text) != signs.npos) fail("expected " + expected);
  return words_[next_++].text;
}

bool Line::accept(std::string_view word) {
  if (atEnd() || words_[next_].text != word) return false;
  ++next_;
  return true;
}

void Line::expect(std::string_view word) {
  if (!accept(word)) fail("expected '" + std::string(word) + "'");
}

void Line::expectEnd() const {
  if (atEnd()) return;
  fail("'" + words_[next_].text + "' has no meaning behind '" + words_[next_ - 1].text + "'");
}

}  // namespace schema
