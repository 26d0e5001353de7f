#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "generator/check.h"
#include "generator/emit/emit.h"
#include "generator/parse.h"

// The code of the schema Pattern is kept beside it, so that a review shows what a change of the
// generator does to the types.
namespace {

const auto root = std::filesystem::path(__FILE__).parent_path().parent_path().parent_path();

std::string content(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

TEST(Generated, IsWhatTheGeneratorMakes) {
  const std::filesystem::path folder = "tests/types/pattern/generated";
  const std::string command =
      "generator emit " + folder.string() + " types/imported tests/types/pattern/Pattern";
  schema::Schema schema;
  schema::Errors errors;
  for (const char* file : {"types/imported", "tests/types/pattern/Pattern"})
    schema::parse(file, content(root / file), schema, errors);
  schema::check(schema, errors);
  ASSERT_TRUE(errors.empty()) << errors.text();

  std::set<std::string> files;
  for (const auto& [file, text] : schema::emit(schema)) {
    files.insert(file);
    EXPECT_EQ(content(root / folder / file), text) << file << " is outdated: run " << command;
  }
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root / folder)) {
    const std::string file = relative(entry, root / folder);
    EXPECT_TRUE(entry.is_directory() || files.contains(file)) << file << " isn't made any more";
  }
}

}  // namespace
