#include <fstream>
#include <iostream>
#include <iterator>

#include "generator/check.h"
#include "generator/parse.h"
#include "generator/records.h"

namespace {

constexpr const char* usage =
    "usage: generator records RELEASED SCHEMA...\n"
    "Checks the schemas against the list of released numbers, and prints their type records.\n";

std::string content(const std::string& file) {
  std::ifstream in(file, std::ios::binary);
  if (!in) throw std::runtime_error("can't read " + file);
  return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace

int main(int argc, char** argv) try {
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  if (arguments.size() < 3 || arguments[0] != "records") {
    std::cerr << usage;
    return 2;
  }
  schema::Schema schema;
  schema::Errors errors;
  for (std::size_t i = 2; i != arguments.size(); ++i)
    schema::parse(arguments[i], content(arguments[i]), schema, errors);
  schema::check(schema, errors);
  if (errors.empty())  // else the numbers mean nothing
    schema::checkReleased(schema, arguments[1], content(arguments[1]), errors);
  if (!errors.empty()) {
    std::cerr << errors.text();
    return 1;
  }
  std::cout << schema::records(schema);
} catch (const std::exception& error) {
  std::cerr << "generator: " << error.what() << '\n';
  return 1;
}
