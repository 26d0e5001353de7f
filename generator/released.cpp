/*
 * Compares the schema with the list of released lines and reports what differs. The list becomes a
 * map when a Comparison is made; compare() then looks up each type and its own attributes there
 * and marks the entries it finds. reportMissing() goes by these marks, so it must come after all
 * types. What the list lacks is collected for each type and told in one message.
 */
#include <algorithm>
#include <cctype>
#include <map>
#include <sstream>
#include <utility>

#include "generator/check.h"
#include "generator/records.h"
#include "generator/steps.h"

namespace schema {

namespace {

/// A line of the list, by what it starts with: a type, or a type and an attribute.
struct Entry {
  // The whole line as it stands in the file, since the comparison is one of text.
  std::string line;
  Position position;
  bool isInSchema = false;
};
using Released = std::map<std::string, Entry>;

// The key is one word for a type and two for an attribute: `Vxlan::VtiConfig ttl 527 0xb80003ff U8
// = 64` is filed under `Vxlan::VtiConfig ttl`. Of two lines with the same key, the later one
// stays.
Released read(const std::string& file, std::string_view text) {
  Released released;
  std::istringstream lines{std::string(text)};
  std::string line;
  for (int number = 1; std::getline(lines, line); ++number) {
    std::istringstream words(line);
    std::string type, second;
    // This also skips empty lines and those with a single word.
    if (!(words >> type >> second) || type[0] == '#') continue;
    const bool isType = second.starts_with("0x");
    released[isType ? type : type + ' ' + second] = {line, {file, number, 1}};
  }
  return released;
}

/// An attribute's line without its number; a type's has none.
std::string withoutNumber(std::string line) {
  // In `Vxlan::VtiConfig ttl 527 0xb80003ff U8` the third word is 527. A type's line has a base
  // there or ends before it. If it ends, find() returns npos, adding 1 wraps to 0, and the test
  // below sees the first letter of the type's name.
  const std::size_t third = line.find(' ', line.find(' ') + 1) + 1;
  const bool isNumber = std::isdigit(static_cast<unsigned char>(line[third]));
  return isNumber ? line.erase(third, line.find(' ', third) - third) : line;
}

// Without a default, find() returns npos and substr() keeps the whole line.
std::string withoutDefault(const std::string& line) { return line.substr(0, line.find(" = ")); }

class Comparison {
 public:
  Comparison(const std::string& file, std::string_view text, Errors& errors)
      : file_(file), released_(read(file, text)), errors_(errors) {}

  void compare(const Type& type) {
    const auto nameOf = [&](const Attribute& attribute) {
      return type.name + ' ' + attribute.name;
    };
    const auto isReleased = [&](const Attribute& attribute) {
      return released_.contains(nameOf(attribute));
    };
    // One attribute in the list is enough to make a value a released one. A value with none there
    // is new, and its fields are collected like other new lines.
    const bool isReleasedValue =
        type.category == Type::Category::value && std::ranges::any_of(type.attributes, isReleased);
    Outcome outcome;
    compare(type.name, releasedLine(type), type.position, "another type", outcome);
    for (const Attribute& attribute : type.attributes) {
      // Such a field doesn't reach compare(), so its line is never offered for the list.
      if (isReleasedValue && attribute.isStored() && !isReleased(attribute)) {
        outcome.isKept = false;
        errors_.add(attribute.position,
                    quoted(type.name) +
                        " is released, and other processes read it field by field: "
                        "leave it as it is, and add another type");
      } else {
        compare(nameOf(attribute), releasedLine(type, attribute), attribute.position,
                isReleasedValue ? "another type" : "another attribute at the end", outcome);
      }
    }
    // The new lines carry the identifiers of now. These can shift when a changed attribute is put
    // back, so the lines are offered only when all else in the type is as released.
    if (outcome.isKept && !outcome.newLines.empty())
      errors_.add(outcome.firstNew, "this is new: add to " + file_ + outcome.newLines);
  }

  void reportMissing() {
    for (const auto& [name, entry] : released_)
      if (!entry.isInSchema)
        errors_.add(entry.position, quoted(name) +
                                        " is in no schema, but other processes rely on it: put it "
                                        "back, even if nobody here needs it");
  }

 private:
  struct Outcome {
    bool isKept = true;     // else what is new won't keep the number that it has now
    bool hasMoved = false;  // an attribute, and with it all below: only the first one is told
    std::string newLines;   // which the list lacks
    Position firstNew;
  };

  /// `name` is what `line` starts with, and `instead` what can be added where it was changed.
  void compare(const std::string& name, const std::string& line, const Position& position,
               const char* instead, Outcome& outcome) {
    const auto found = released_.find(name);
    if (found == released_.end()) {
      if (outcome.newLines.empty()) outcome.firstNew = position;
      outcome.newLines += '\n' + line;
      return;
    }
    Entry& entry = found->second;
    entry.isInSchema = true;
    if (entry.line == line) return;
    outcome.isKept = false;
    // Equal up to the default, but not equal as a whole: only the default differs.
    if (withoutDefault(entry.line) == withoutDefault(line))
      return errors_.add(position,
                         "other processes rely on the released default, since it isn't sent: leave "
                         "it as it is, and set another value where one is created",
                         entry.position, quoted(entry.line));
    // Only the number differs, as when `ttl` goes from 527 to 528. If the default has changed too,
    // the lines still differ here and the general message is used. Type lines have no number to
    // cut, so they never count as moved.
    const bool hasMoved = withoutNumber(entry.line) == withoutNumber(line);
    // exchange() sets the mark and returns the earlier one: the first attribute that moved gets
    // past this line, later ones of the same type don't.
    if (hasMoved && std::exchange(outcome.hasMoved, true)) return;
    const std::string what =
        hasMoved ? "this has moved, but other processes rely on its number: leave it in its place"
                 : "this would be '" + line +
                       "', but other processes rely on the released one: leave that as it is";
    errors_.add(position, what + ", and add " + instead, entry.position, quoted(entry.line));
  }

  const std::string& file_;
  Released released_;
  Errors& errors_;
};

}  // namespace

void checkReleased(const Schema& schema, const std::string& file, std::string_view text,
                   Errors& errors) {
  Comparison comparison(file, text, errors);
  // A type that is only imported isn't looked up, so a line for it in the list would count as
  // missing.
  for (const Type& type : schema.types)
    if (!type.isImported) comparison.compare(type);
  comparison.reportMissing();
}

}  // namespace schema
