#include <gtest/gtest.h>

#include <set>

#include "generator/emit/emit.h"
#include "tests/generator/schemas.h"

// The code of the schema Pattern is kept beside it, so that a review shows what a change of the
// generator does to the types.
namespace {

TEST(Generated, IsWhatTheGeneratorMakes) {
  const std::filesystem::path folder = "tests/types/pattern/generated";
  const std::string command =
      "generator emit " + folder.string() + " types/imported tests/types/pattern/Pattern";
  schema::Schema schema;
  schema::Errors errors;
  schema::read({"types/imported", "tests/types/pattern/Pattern"}, schema, errors);
  ASSERT_TRUE(errors.empty()) << errors.text();

  std::set<std::string> files;
  for (const auto& [file, text] : schema::emit(schema)) {
    files.insert(file);
    EXPECT_EQ(schema::content(folder / file), text) << file << " is outdated: run " << command;
  }
  const std::filesystem::path kept = schema::sourceFolder / folder;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(kept)) {
    const std::string file = relative(entry, kept);
    EXPECT_TRUE(entry.is_directory() || files.contains(file)) << file << " isn't made any more";
  }
}

}  // namespace
