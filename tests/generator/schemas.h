#pragma once

#include <filesystem>
#include <fstream>
#include <initializer_list>
#include <iterator>
#include <string>

#include "generator/check.h"
#include "generator/parse.h"

namespace schema {

inline const auto sourceFolder =
    std::filesystem::path(__FILE__).parent_path().parent_path().parent_path();

/// Of a file in the source folder; empty if it isn't there.
inline std::string content(const std::filesystem::path& file) {
  std::ifstream in(sourceFolder / file, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

/// Parses and checks the files of a schema.
inline void read(std::initializer_list<const char*> files, Schema& schema, Errors& errors) {
  for (const char* file : files) parse(file, content(file), schema, errors);
  check(schema, errors);
}

}  // namespace schema
