#include "generator/emit/type.h"

namespace schema {

namespace {

// One that is nested in a class has all this there. What it finds by number or name is static,
// then.
constexpr std::string_view declaration = R"(
{comment}
enum class {E} : unsigned int {
  {enumerators}
};
{record} const Kiv::KivType _kivType_{E};
{function}constexpr const Kiv::KivType& kivTypeOf({E}) noexcept { return _kivType_{E}; }
/// The enumerator with this number or name. A range error if there is none.
{instance} {E} {E}Instance(unsigned int number) { return Corvel::instance<{E}>(number); }
{instance} {E} {E}Instance(const Kiv::String& name) { return Corvel::instance<{E}>(name); }
)";

constexpr std::string_view source = R"(
namespace {
[[gnu::section(".kiv.type")]] constexpr char nameOf{E}[] = "{name}";
constexpr Kiv::KivAttr enumeratorsOf{E}[] = {
    {records}
};
}  // namespace

constinit const Kiv::KivType {Scope}_kivType_{E} = Corvel::enumerationType(nameOf{E}, enumeratorsOf{E});
)";

}  // namespace

TypeCode emitEnumeration(const Type& type) {
  std::string enumerators, records;
  for (const Attribute& enumerator : type.attributes) {
    enumerators += enumerator.name + ",\n";
    records += filled("Corvel::enumerator(\"{x}\", {E}::{x}),",
                      {{"x", enumerator.name}, {"E", cppName(type, type)}});
  }
  const bool isNested = type.scope;
  const Holes holes = {
      {"E", ownName(type)},
      {"Scope", isNested ? cppName(*type.scope, type) + "::" : ""},
      {"comment", comment(type.comment)},
      {"name", type.name},
      {"enumerators", enumerators},
      {"records", records},
      {"record", isNested ? "static" : "extern"},
      {"function", isNested ? "friend " : ""},
      {"instance", isNested ? "static" : "inline"},
  };
  return {filled(declaration, holes),
          "using Corvel::operator<<, Corvel::sequenceToValue, Corvel::stringValue, "
          "Corvel::valueToStrep;\n",
          filled(source, holes)};
}

}  // namespace schema
