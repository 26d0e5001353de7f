#pragma once

#include <string>
#include <string_view>

#include "generator/Errors.h"
#include "generator/model.h"

namespace schema {

/// Fills in what follows from the schemas (see model.h) and finds all that is wrong with them. Call
/// it once, when every file has been parsed. What generates code from a schema without errors needs
/// no errors of its own.
void check(Schema& schema, Errors& errors);

/// Compares schemas without errors with the list of numbers that other processes rely on. It has a
/// line for each type and each attribute:
///
///     Vxlan::VtepList 0x0082ffff
///     Vxlan::VtepList vlanId 258 0x580002ff
void checkReleased(const Schema& schema, const std::string& file, std::string_view text,
                   Errors& errors);

}  // namespace schema
