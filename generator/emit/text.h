#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <string_view>

namespace schema {

/// Calls `visit` for each line, without its end.
template <class Visit>
void eachLine(std::string_view text, const Visit& visit) {
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    visit(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

/// The texts of a pattern's holes, by their names.
using Holes = std::map<std::string, std::string, std::less<>>;

/// The pattern, one or several lines, with its holes filled. It looks like what it becomes: {x} is
/// the hole called x. A hole on a line of its own takes several lines, which get its indentation,
/// or none at all.
std::string filled(std::string_view pattern, const Holes& holes);

/// The same for a pattern that is a part of a line.
std::string phrase(std::string_view pattern, const Holes& holes);

}  // namespace schema
