#pragma once

#include <string>
#include <string_view>

#include "generator/Errors.h"
#include "generator/model.h"

namespace schema {

/// Adds the types of one schema file to `schema`: what is written there, and nothing yet of what
/// follows from it. A line that can't be read is an error; the lines after it are read all the
/// same.
///
/// A type starts at the margin; its attributes are indented, a line each: a name, then what it is.
/// An `enum` has names alone, any number of them on a line. A comment above a type or an attribute,
/// or behind an attribute, is also that of the C++ declaration.
///
///     U16 = 4789                      a value and its default; without one, its type's own default
///     counter U32                     a number that can be added to
///     key Corvel::IntfId              the entity is created with it and found by it; an entity
///                                     without one has its name as the key
///     argument U32                    a further argument of the constructor
///     map VlanId -> Vni               a value for each key
///     map LearnedHost by macVlanPair  the same, where the value holds its key
///     set Corvel::IpAddr              a bool for each key: an entry may also say false
///     ordered set, ordered map        the same, in ascending order
///     child FdbConfig                 an entity that this one makes and owns
///     children VtepList by vlanId     one for each key
///     directory VtiConfig by intfId   the same, and the framework opens it as a directory
///     reference IntfConfig            an entity that others own; also as the value of a map. It is
///                                     counted: two that refer to each other never end
///     pointer IntfCounter             the same, but neither watched nor streamed
///     table VxlanCounter by key       values in shared memory
///     constant U16 = 4789
///     derived Kiv::String             computed by a function written by hand
///     function(vni Vni) -> bool       written by hand
///
/// A value's fields are the arguments of its constructor and never change. A `settable` field does,
/// and starts with its default unless it is an `argument`, too. What is `derived` and a `pointer`
/// can be `settable` through reflection. A `virtual` function or pointer can be overridden. A
/// function `handleIntfConfig` is called by the setter of `intfConfig`, with what that has
/// replaced. The key of a `table` is a value of its own, `ordered bare`, with one number and `hash
/// function() -> U32`, like `VxlanCounterId`.
///
/// Words behind a type's name:
///
///     placeable        a directory of the mount tree can create the entity by name
///     virtual          its mutators are
///     without key, without factory
///     ordered          a value is less than another by its fields in turn, or `by hand`
///     bare             a value is written as its one field, without a frame
///     packed 12        a value has the same 12 bytes in every process
///
/// A `base` is an entity that others derive from: `entity VtiConfig : Interface::EthIntfConfig`. An
/// argument that all entities of a kind leave empty is `(defaultConfig = null)` behind the base.
///
/// An `import` says what there is to know of another library's type: `small` if it is passed by
/// value, `key` if it has a hash and an order, and how its values are written.
///
/// Names are looked up as in C++: in the type itself, then outwards.
void parse(const std::string& file, std::string_view text, Schema& schema, Errors& errors);

}  // namespace schema
