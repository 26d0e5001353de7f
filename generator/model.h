#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "generator/Errors.h"

// What the schemas say, and what follows from it. `parse` fills in what is written, `check` the
// rest. After a check without errors every mention of a type leads to it, and every fact below
// holds.
namespace schema {

struct Type;

/// A type's name as the schema has it. Without a type it says that there is none: a function
/// without a result, an attribute without a key.
struct TypeName {
  std::string written;
  Position position;
  const Type* type = nullptr;

  explicit operator bool() const noexcept { return type; }
  const Type* operator->() const noexcept { return type; }
  const Type& operator*() const noexcept { return *type; }
};

struct Argument {
  std::string name;
  TypeName type;
};

/// What an attribute stores, and with it all that its accessors do.
enum class Kind {
  scalar,
  valueMap,      // a bool for each key if it is a set
  elementMap,    // the value holds its key
  orderedMap,    // a value map in ascending order
  referenceMap,  // to entities that others own
  childMap,      // entities that this one owns, each with its key
  singleChild,   // made by its owner's constructor, with the empty name
  reference,     // to an entity that others own
  pointer,       // the same, but neither watched nor streamed
  table,         // in shared memory
  constant,      // this one and the next three store nothing
  derived,       // computed by a function written by hand
  function,      // written by hand, too
  enumerator,
};

struct Attribute {
  Kind kind = Kind::scalar;
  std::string name;
  Position position;
  std::string comment;

  TypeName type;                    // of the value; the child or the entity that is referred to
  TypeName key;                     // of a collection
  std::string keyField;             // where a collection's members hold their own key
  std::vector<Argument> arguments;  // of a function, or of a child's constructor
  std::string value;                // a constant's, or the default if it isn't the type's own

  bool isKey = false;        // what its entity is found by
  bool isArgument = false;   // of the constructor
  bool isSettable = false;   // after construction
  bool isCounter = false;    // has an increment
  bool isVirtual = false;    // a function, or a pointer's reader
  bool isDirectory = false;  // the child map that the framework opens as a directory

  int id = 0;  // an enumerator's number
  std::uint32_t flags = 0;
  bool isStreamed = false;  // travels on the attribute log

  bool isStored() const noexcept { return kind < Kind::constant; }
  bool isChild() const noexcept { return kind == Kind::childMap || kind == Kind::singleChild; }
};

/// How the schema writes a default or a constant of a type.
enum class Literal { none, boolean, number, ipAddress, ethAddress, enumerator };

struct Type {
  enum class Category { builtin, value, enumeration, entity };

  Category category = Category::value;
  std::string name;  // with namespace and enclosing class; argument lists have it like this
  std::string cppName;
  std::string header;  // empty if C++ itself has the type
  Position position;
  std::string comment;
  std::vector<Attribute> attributes;  // its own, in the order that gives them their numbers

  bool isImported = false;  // another library's: nothing is generated
  bool isPassedByValue = false;
  bool canBeKey = false;  // has a hash and an order
  Literal literal = Literal::none;
  std::uint64_t least = 0;  // of a number
  std::uint64_t greatest = 0;

  // Values.
  bool isOrdered = false;
  bool isOrderedByHand = false;
  bool isBare = false;  // written and read as its one field alone
  int packedSize = 0;   // bytes, the same in every process; 0 if it isn't packed

  // Entities.
  TypeName base;
  std::vector<std::string> nullArguments;  // of the base's constructor
  bool isBase = false;                     // made only as a part of others
  bool hasVirtualMutators = false;
  bool hasFactory = true;
  bool isPlaceable = false;  // a directory can make it by name
  bool isKeyless = false;

  // What follows.
  const Type* scope = nullptr;  // the class in which it is nested
  bool isInMap = false;         // some entity has a map of these
  int level = 0;                // 0 for values, 1 for Kiv::Entity, 2 for what derives from it
  std::uint32_t kindWord = 0;
  const Attribute* key = nullptr;  // of an entity
  std::vector<Argument> constructorArguments;
  std::vector<const Attribute*> allAttributes;  // as the type's record has them: inherited first
};

/// Visits every mention of a type in this one.
template <class AnyType, class Visit>
void eachMention(AnyType& type, const Visit& visit) {
  visit(type.base);
  for (auto& attribute : type.attributes) {
    visit(attribute.type);
    visit(attribute.key);
    for (auto& argument : attribute.arguments) visit(argument.type);
  }
}

/// A schema file that declares types. They are registered together, in this order.
struct Unit {
  std::string name;
  std::vector<const Type*> types;
};

struct Schema {
  Schema();                        // with the types of the language
  Schema(const Schema&) = delete;  // the types point to each other

  const Type* find(std::string_view name) const;

  std::deque<Type> types;  // never moves one
  std::vector<Unit> units;
};

}  // namespace schema
