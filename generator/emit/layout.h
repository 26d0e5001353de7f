#pragma once

#include <string>
#include <string_view>

namespace schema {

/// Generated code as people like to read it: long lines are broken, empty bodies are closed on
/// their line, and blank lines stand only between others.
std::string laidOut(std::string_view code);

}  // namespace schema
