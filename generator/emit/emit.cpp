#include "generator/emit/emit.h"

#include <set>

#include "generator/emit/attribute.h"
#include "generator/emit/layout.h"
#include "generator/emit/type.h"

namespace schema {

namespace {

using Files = std::map<std::string, std::string>;

TypeCode emit(const Schema& schema, const Type& type) {
  TypeCode nested;
  for (const Type& other : schema.types) {
    if (other.scope != &type) continue;
    const TypeCode code = emit(schema, other);
    nested.declaration += code.declaration + '\n';
    if (nested.functions.find(code.functions) == std::string::npos)
      nested.functions += code.functions;
    nested.source += code.source + '\n';
  }
  TypeCode code = type.category == Type::Category::entity  ? emitEntity(type, nested.declaration)
                  : type.category == Type::Category::value ? emitValue(type, nested.declaration)
                                                           : emitEnumeration(type);
  code.functions = nested.functions + code.functions;
  code.source = nested.source + code.source;
  return code;
}

std::string includes(const std::set<std::string>& headers) {
  std::string lines;
  for (const std::string& header : headers) lines += "#include \"" + header + "\"\n";
  return lines;
}

/// The types that stand in the code of this one and of those nested in it.
void collectTypes(const Schema& schema, const Type& type, std::set<const Type*>& types) {
  eachMention(type, [&](const TypeName& name) {
    if (name) types.insert(&*name);
  });
  for (const Type& other : schema.types)
    if (other.scope == &type) collectTypes(schema, other, types);
}

std::string includes(const Schema& schema, const Type& type) {
  std::set<const Type*> types;
  collectTypes(schema, type, types);
  std::set<std::string> headers;
  for (const Type* other : types)
    if (!other->header.empty()) headers.insert(other->header);
  for (const Type& part : schema.types) {
    if (&part != &type && part.scope != &type) continue;
    headers.merge(runtimeHeaders(part));
    for (const Attribute& attribute : part.attributes) headers.merge(runtimeHeaders(attribute));
  }
  headers.erase(type.header);
  return includes(headers);
}

constexpr std::string_view typeHeader = R"(
// Made from the schema {unit}. Changes belong there.
#pragma once

{includes}

namespace {space} {

{declaration}

{functions}

}  // namespace {space}
)";

constexpr std::string_view typeSource = R"(
// Made from the schema {unit}. Changes belong there.
#include "{header}"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace {space} {

{source}

}  // namespace {space}
)";

void addType(const Schema& schema, const Type& type, const std::string& unit, Files& files) {
  const TypeCode code = emit(schema, type);
  const Holes holes = {
      {"unit", unit},
      {"header", type.header},
      {"includes", includes(schema, type)},
      {"space", space(type)},
      {"declaration", code.declaration},
      {"functions", code.functions},
      {"source", code.source},
  };
  const std::string path = type.header.substr(0, type.header.rfind('.'));
  files[path + ".h"] = filled(typeHeader, holes);
  files[path + ".cpp"] = filled(typeSource, holes);
}

constexpr std::string_view unitHeader = R"(
// Made from the schema {unit}. Changes belong there.
#pragma once

#include "Kiv/KivType.h"

namespace types {

/// The records of the schema's types, in its order.
extern const Kiv::KivType* const {unit}[{count}];

}  // namespace types
)";

constexpr std::string_view unitSource = R"(
// Made from the schema {unit}. Changes belong there.
#include "types/{unit}.h"

#include "Kiv/Builtin.h"
{includes}

namespace types {

constinit const Kiv::KivType* const {unit}[{count}] = {
    {records}
};

}  // namespace types
)";

void addUnit(const Unit& unit, Files& files) {
  std::set<std::string> headers;
  std::string records;
  for (const Type* type : unit.types) {
    headers.insert(type->header);
    records += filled("&Kiv::kivTypeOf<{T}>(),", {{"T", type->cppName}});
  }
  const Holes holes = {
      {"unit", unit.name},
      {"count", std::to_string(unit.types.size())},
      {"includes", includes(headers)},
      {"records", records},
  };
  files["types/" + unit.name + ".h"] = filled(unitHeader, holes);
  files["types/" + unit.name + ".cpp"] = filled(unitSource, holes);
}

constexpr std::string_view allHeader = R"(
// Made from the schemas. Changes belong there.
#pragma once

#include <span>

{includes}

namespace types {

/// The records of all schemas' types, schema by schema.
inline constexpr std::span<const Kiv::KivType* const> all[] = {
    {units}
};

}  // namespace types
)";

void addAll(const Schema& schema, Files& files) {
  std::set<std::string> headers;
  std::string units;
  for (const Unit& unit : schema.units) {
    headers.insert("types/" + unit.name + ".h");
    units += unit.name + ",\n";
  }
  files["types/all.h"] = filled(allHeader, {{"includes", includes(headers)}, {"units", units}});
}

constexpr std::string_view importedHeader = R"(
// Made from the schemas. Changes belong there.
#pragma once

#include "Kiv/Builtin.h"
{includes}

// The records of other libraries' types are compiled in one place only, imported.cpp.
{declarations}
)";

constexpr std::string_view importedSource = R"(
// Made from the schemas. Changes belong there.
#include "types/imported.h"

{definitions}
)";

void addImported(const Schema& schema, Files& files) {
  std::set<const Type*> types = {schema.find("Kiv::Name"), schema.find("Kiv::String")};
  for (const Type& type : schema.types)
    if (!type.isImported) collectTypes(schema, type, types);
  std::set<std::string> headers, records;
  for (const Type* type : types) {
    const bool isValue =
        type->category == Type::Category::builtin || type->category == Type::Category::value;
    if (!type->isImported || !isValue) continue;
    records.insert(filled("template struct Kiv::Builtin<{T}>;", {{"T", type->cppName}}));
    if (!type->header.empty()) headers.insert(type->header);
  }
  std::string declarations, definitions;
  for (const std::string& record : records) {
    declarations += "extern " + record;
    definitions += record;
  }
  const Holes holes = {{"includes", includes(headers)},
                       {"declarations", declarations},
                       {"definitions", definitions}};
  files["types/imported.h"] = filled(importedHeader, holes);
  files["types/imported.cpp"] = filled(importedSource, holes);
}

}  // namespace

std::map<std::string, std::string> emit(const Schema& schema) {
  Files files;
  for (const Unit& unit : schema.units) {
    for (const Type* type : unit.types)
      if (!type->scope) addType(schema, *type, unit.name, files);
    addUnit(unit, files);
  }
  addAll(schema, files);
  addImported(schema, files);
  for (auto& [file, text] : files) text = laidOut(text);
  return files;
}

}  // namespace schema
