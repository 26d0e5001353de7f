#include <map>
#include <sstream>

#include "generator/check.h"
#include "generator/records.h"

namespace schema {

namespace {

/// A line of the list, by what it starts with: a type, or a type and an attribute.
struct Entry {
  std::string line;
  Position position;
  bool isInSchema = false;
};
using Released = std::map<std::string, Entry>;

Released read(const std::string& file, std::string_view text) {
  Released released;
  std::istringstream lines{std::string(text)};
  std::string line;
  for (int number = 1; std::getline(lines, line); ++number) {
    std::istringstream words(line);
    std::string type, second, third;
    if (!(words >> type >> second) || type[0] == '#') continue;
    const std::string name = words >> third ? type + ' ' + second : type;
    released[name] = {line, {file, number, 1}};
  }
  return released;
}

class Comparison {
 public:
  Comparison(const std::string& file, std::string_view text, Errors& errors)
      : file_(file), released_(read(file, text)), errors_(errors) {}

  /// `name` is what `line` starts with.
  void compare(const std::string& name, const std::string& line, const Position& position) {
    const auto found = released_.find(name);
    if (found == released_.end())
      return errors_.add(position, "this is new: add the line '" + line + "' to " + file_);
    Entry& entry = found->second;
    entry.isInSchema = true;
    if (entry.line != line)
      errors_.add(position,
                  "this would be '" + line + "', but other processes rely on the released one",
                  entry.position, "'" + entry.line + "'");
  }

  void reportMissing() {
    for (const auto& [name, entry] : released_)
      if (!entry.isInSchema)
        errors_.add(entry.position,
                    "'" + name + "' is in no schema, but other processes rely on it");
  }

 private:
  const std::string& file_;
  Released released_;
  Errors& errors_;
};

}  // namespace

void checkReleased(const Schema& schema, const std::string& file, std::string_view text,
                   Errors& errors) {
  Comparison comparison(file, text, errors);
  for (const Type& type : schema.types) {
    if (type.isImported) continue;
    comparison.compare(type.name, releasedLine(type), type.position);
    for (const Attribute& attribute : type.attributes)
      comparison.compare(type.name + ' ' + attribute.name, releasedLine(type, attribute),
                         attribute.position);
  }
  comparison.reportMissing();
}

}  // namespace schema
