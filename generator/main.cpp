/*
 * Runs the two commands of the generator. Both parse all given schemas into one model, so that
 * files can mention each other's types, and then check it; the check command goes on to compare it
 * with the released list. Errors end the run before anything is written. The result is 2 for wrong
 * usage, 1 for errors and exceptions, else 0.
 */
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "generator/check.h"
#include "generator/emit/emit.h"
#include "generator/parse.h"
#include "generator/records.h"

namespace {

constexpr const char* usage = R"(usage:
  generator check RELEASED RECORDS SCHEMA...
    Checks the schemas, also against the list of what is released. If nothing is wrong, it writes
    their type records into a file.
  generator emit FOLDER SCHEMA...
    Writes the C++ code of the schemas' types into the folder. A file that wouldn't change isn't
    touched.
)";

std::string content(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  if (!in) throw std::runtime_error("can't read " + file.string());
  return {std::istreambuf_iterator<char>(in), {}};
}

void write(const std::filesystem::path& file, const std::string& text) {
  // absolute() gives a bare file name a parent, the current folder, where parent_path() alone
  // would be empty.
  create_directories(absolute(file).parent_path());
  std::ofstream out(file, std::ios::binary);
  // Without the flush, a failure on the last bytes would come only in the destructor, which
  // doesn't report it.
  if (!(out << text).flush()) throw std::runtime_error("can't write " + file.string());
}

// An untouched file keeps its time stamp, so a build needn't compile it again.
void writeChanged(const std::filesystem::path& file, const std::string& text) {
  if (!exists(file) || content(file) != text) write(file, text);
}

}  // namespace

int main(int argc, char** argv) try {
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  const bool isCheck = !arguments.empty() && arguments[0] == "check";
  // RELEASED and RECORDS take places 1 and 2, so the schemas start at 3; behind emit's FOLDER they
  // start at 2.
  const std::size_t firstSchema = isCheck ? 3 : 2;
  if (arguments.size() <= firstSchema || (!isCheck && arguments[0] != "emit")) {
    std::cerr << usage;
    return 2;
  }
  schema::Schema schema;
  schema::Errors errors;
  for (std::size_t i = firstSchema; i != arguments.size(); ++i)
    schema::parse(arguments[i], content(arguments[i]), schema, errors);
  schema::check(schema, errors);
  if (errors.empty() && isCheck)  // else the numbers mean nothing
    schema::checkReleased(schema, arguments[1], content(arguments[1]), errors);
  if (!errors.empty()) {
    std::cerr << errors.text();
    return 1;
  }
  if (isCheck)
    write(arguments[2], schema::records(schema));
  else
    for (const auto& [file, text] : schema::emit(schema))
      writeChanged(arguments[1] + '/' + file, text);
} catch (const std::exception& error) {
  std::cerr << "generator: " << error.what() << '\n';
  return 1;
}
