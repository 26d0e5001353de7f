/*
 * Collects errors in the order in which they are found and turns them into one text, sorted by
 * place, when text() is called.
 */
#include "generator/Errors.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace schema {

namespace {

std::string line(const Position& where, const char* severity, const std::string& what) {
  return where.file + ':' + std::to_string(where.line) + ':' + std::to_string(where.column) + ": " +
         severity + ": " + what + '\n';
}

}  // namespace

void Errors::add(const Position& where, std::string what) {
  errors_.push_back({where, std::move(what), {}, {}});
}

void Errors::add(const Position& where, std::string what, const Position& other,
                 std::string otherwise) {
  errors_.push_back({where, std::move(what), other, std::move(otherwise)});
}

std::string Errors::text() const {
  std::vector<Error> sorted = errors_;
  // Errors at the same place stay in the order in which they were added. Lines compare as numbers,
  // so 9 comes before 10.
  std::ranges::stable_sort(sorted, {}, [](const Error& error) {
    return std::tie(error.where.file, error.where.line, error.where.column);
  });
  std::string text;
  for (const Error& error : sorted) {
    text += line(error.where, "error", error.what);
    if (error.other.line) text += line(error.other, "note", error.otherwise);
  }
  return text;
}

}  // namespace schema
