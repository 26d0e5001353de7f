/*
 * Fills the holes of text patterns from which C++ code is built. filled() cuts a pattern into
 * lines and hands them to phrase(), which copies a text and puts in what each hole stands for;
 * both ask holeAt() whether a brace opens a hole. Text that was put in isn't searched for holes
 * again.
 */
#include "generator/emit/text.h"

#include <algorithm>
#include <cassert>
#include <cctype>

namespace schema {

namespace {

/// The name of the hole that starts here; empty if it is an ordinary brace.
std::string_view holeAt(std::string_view text) {
  // The text starts with the brace. {T} gives T, while {} gives an empty name and so stays as it
  // is.
  const auto end = std::find_if_not(text.begin() + 1, text.end(),
                                    [](unsigned char letter) { return std::isalnum(letter); });
  return end != text.end() && *end == '}' ? text.substr(1, end - text.begin() - 1) : "";
}

}  // namespace

std::string phrase(std::string_view line, const Holes& holes) {
  std::string text;
  for (std::size_t brace; (brace = line.find('{')) != line.npos;) {
    const std::string_view hole = holeAt(line.substr(brace));
    text += line.substr(0, hole.empty() ? brace + 1 : brace);
    line.remove_prefix(brace + 1);
    if (hole.empty()) continue;
    const auto found = holes.find(hole);
    assert(found != holes.end());
    text += found->second;
    // The brace is gone already, so for {size} this drops the five characters size}.
    line.remove_prefix(hole.size() + 1);
  }
  return text.append(line);
}

std::string filled(std::string_view pattern, const Holes& holes) {
  std::string text;
  const auto addLine = [&](std::size_t indentation, std::string_view line) {
    if (!line.empty()) text.append(indentation, ' ');
    text.append(line) += '\n';
  };
  if (pattern.starts_with('\n')) pattern.remove_prefix(1);  // behind the quotes
  eachLine(pattern, [&](std::string_view line) {
    const std::size_t start = std::min(line.find_first_not_of(' '), line.size());
    const std::string_view content = line.substr(start);
    const bool isHole = content.starts_with('{') && holeAt(content).size() + 2 == content.size();
    // A lone hole with an empty text has no lines to visit, so its line vanishes, while a blank
    // line of the pattern stays.
    if (isHole)
      eachLine(phrase(content, holes), [&](std::string_view part) { addLine(start, part); });
    else
      addLine(0, phrase(line, holes));
  });
  return text;
}

}  // namespace schema
