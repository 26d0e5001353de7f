#pragma once

#include <set>
#include <string>

#include "generator/emit/names.h"

namespace schema {

/// The code of one type.
struct TypeCode {
  std::string declaration;  // in its namespace, or in the class in which it is nested
  std::string functions;    // of its namespace, behind the class
  std::string source;
};

// `nested` are the declarations of the types that are nested in this one.
TypeCode emitEntity(const Type& type, const std::string& nested);
TypeCode emitValue(const Type& type, const std::string& nested);
TypeCode emitEnumeration(const Type& type);

/// Adds what the attributes of a class give it, in the holes members, fields, accessors, access and
/// handlers.
void addAttributes(const Type& type, Holes& holes);

/// The headers of the runtime that a type and its attributes need.
std::set<std::string> runtimeHeaders(const Type& type);
std::set<std::string> runtimeHeaders(const Attribute& attribute);

/// The definition of a type's record, with the tables that belong to it. `access` are the entries
/// of the one that addAttributes() makes.
std::string emitRecord(const Type& type, const std::string& access);

}  // namespace schema
