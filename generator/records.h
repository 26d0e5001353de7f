#pragma once

#include <string>

#include "generator/model.h"

namespace schema {

/// What other processes rely on, as the released list has it. A type's line has its kind word, and
/// of an entity its base and what its constructor takes:
///
///     Vxlan::VtepList 0x0082ffff Kiv::Entity (vlanId Bridging::VlanId)
///
/// An attribute's has its identifier, its flag word, and its type; then, as far as there are any,
/// its key's type, the field that holds the key, its arguments, and a default that isn't the type's
/// own. An entity with arguments is a child, one without is referred to:
///
///     Vxlan::VtepList remoteVtepAddr 259 0xb80103ff bool Corvel::IpAddr
///     Vxlan::VtiConfig ttl 527 0xb80003ff U8 = 64
std::string releasedLine(const Type& type);
std::string releasedLine(const Type& type, const Attribute& attribute);

/// A kind or flag word as it stands everywhere: `0x0082ffff`.
std::string hexadecimal(std::uint32_t word);

/// The type and attribute records of all units, for people to read: the lines above without the
/// defaults, also of the attributes that a type inherits.
std::string records(const Schema& schema);

}  // namespace schema
