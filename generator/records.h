#pragma once

#include <string>

#include "generator/model.h"

namespace schema {

/// What other processes rely on, as the released list has it: `Vxlan::VtepList 0x0082ffff` for a
/// type and `Vxlan::VtepList vlanId 258 0x580002ff` for one of its attributes.
std::string releasedLine(const Type& type);
std::string releasedLine(const Type& type, const Attribute& attribute);

/// A kind or flag word as it stands everywhere: `0x0082ffff`.
std::string hexadecimal(std::uint32_t word);

/// The type and attribute records of all units, for people to read: a line each, which starts like
/// the released one. A type's goes on with its base, the number of its attributes, and what its
/// constructor takes; an attribute's with its type, key, key field, and arguments.
std::string records(const Schema& schema);

}  // namespace schema
