#include <algorithm>

#include "generator/emit/attribute.h"
#include "generator/emit/type.h"
#include "generator/records.h"

namespace schema {

namespace {

using Category = Type::Category;

std::string recordOf(const TypeName& type) {
  return type ? phrase("&kivTypeOf<{T}>()", {{"T", type->cppName}}) : "nullptr";
}

// Lists of arguments.

std::string nameOfList(const Attribute& attribute) {
  return attribute.arguments.empty() ? "nullptr" : "argumentsOf" + raised(attribute.name);
}

std::string argumentList(const std::string& name, const std::vector<Argument>& arguments) {
  if (arguments.empty()) return "";
  std::string entries;
  for (const Argument& argument : arguments)
    entries +=
        phrase("{\"{x}\", \"{Type}\"}, ", {{"x", argument.name}, {"Type", argument.type->name}});
  return filled("constexpr Kiv::KivArgument {name}[] = {{entries}{}};",
                {{"name", name}, {"entries", entries}});
}

std::string argumentLists(const Type& type) {
  std::string lists = argumentList("constructorArguments", type.constructorArguments);
  for (const Attribute* attribute : type.allAttributes)
    lists += argumentList(nameOfList(*attribute), attribute->arguments);
  return lists;
}

std::string attributes(const Type& type) {
  std::string lines;
  for (const Attribute* attribute : type.allAttributes)
    lines += filled(
        "{\"{x}\", {id}, type, {Type}, {Key}, {keyField}, {arguments}, {flags}},",
        {{"x", attribute->name},
         {"id", std::to_string(attribute->id)},
         {"Type", recordOf(attribute->type)},
         {"Key", recordOf(attribute->key)},
         {"keyField", attribute->keyField.empty() ? "nullptr" : '"' + attribute->keyField + '"'},
         {"arguments", nameOfList(*attribute)},
         {"flags", hexadecimal(attribute->flags)}});
  return lines;
}

/// The functions that reach the type's objects for those who don't know it.
std::string functions(const Type& type) {
  const bool isEntity = type.category == Category::entity;
  const bool isCreated = isEntity && !type.isBase;
  const bool hasCollection = std::ranges::any_of(type.attributes, [](const Attribute& attribute) {
    return attribute.key && attribute.isStored();
  });
  const struct {
    bool isThere;
    const char* line;
  } all[] = {
      {type.isPlaceable, "newEntityForDir = Kiv::reflection::newEntityForDir<{T}>"},
      {isCreated, "newEntityForAttrLog = Kiv::newEntityForAttrLog<{T}{types}>"},
      {isEntity, "FromPtrInterface = Kiv::GenericIfImpl::GenericIfPtrInterface::FromPtrInterface"},
      {!isEntity, "FromPtrInterface = Kiv::GenericIfImpl::GenericIfValue<{T}>::FromVoidPointer"},
      {!isEntity || (isCreated && type.hasFactory),
       "genericIfFromCtorArgs = Kiv::reflection::construct<{T}{types}>"},
      {isEntity, "FromStrRep = Kiv::GenericIfImpl::GenericIfPtrInterface::FromStrRep"},
      {!isEntity, "FromStrRep = Kiv::GenericIfImpl::GenericIfValue<{T}>::FromStrRep"},
      {true, "genericIfAttributeOp = Kiv::reflection::attributeOp<{T}>"},
      {hasCollection, "genericIfIterator = Kiv::reflection::iterator<{T}>"},
      {hasCollection, "genericIfIteratorKey = Kiv::reflection::iteratorKey<{T}>"},
      {isEntity, "genericIfNotifiee = Kiv::reflection::notifiee<{T}>"},
  };
  const Holes holes = {{"T", cppName(type, type)}, {"types", argumentTypes(type)}};
  std::string lines;
  for (const auto& [isThere, line] : all)
    if (isThere) lines += '.' + phrase(line, holes) + ",\n";
  return lines;
}

constexpr std::string_view record = R"(
namespace recordOf{T} {
namespace {

using Kiv::kivTypeOf;

[[gnu::section(".kiv.type")]] constexpr char name[] = "{name}";
constexpr const Kiv::KivType* type = &{Class}::_kivType;
{argumentLists}

// Name, identifier, owner, type, type and name of the key, arguments, flags.
constexpr Kiv::KivAttr attributes[] = {
    {attributes}
};

}  // namespace
}  // namespace recordOf{T}

constinit const Kiv::KivClass {Class}::_kivType = {
    {
        .name = recordOf{T}::name,
        .size = sizeof({Class}),
        .base = {base},
        .attributes = recordOf{T}::attributes,
        .attributeCount = std::size(recordOf{T}::attributes),
        .constructorArguments = {constructorArguments},
        .kind = {kind},
        {functions}
    },
    kivAccess,
};

constinit const Kiv::AttributeAccess {Class}::kivAccess[] = {
    {access}
};
)";

}  // namespace

std::string emitRecord(const Type& type, const std::string& access) {
  const std::string name = ownName(type);
  const bool hasArguments = !type.constructorArguments.empty();
  return filled(
      record, {
                  {"T", name},
                  {"Class", cppName(type, type)},
                  {"name", type.name},
                  {"argumentLists", argumentLists(type)},
                  {"attributes", attributes(type)},
                  {"base", type.base ? "&Kiv::kivTypeOf<" + type.base->cppName + ">()" : "nullptr"},
                  {"constructorArguments",
                   hasArguments ? "recordOf" + name + "::constructorArguments" : "nullptr"},
                  {"kind", hexadecimal(type.kindWord)},
                  {"functions", functions(type)},
                  {"access", access},
              });
}

}  // namespace schema
