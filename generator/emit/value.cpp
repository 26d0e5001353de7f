/*
 * Builds the code of a value type: its class, what follows the class in the namespace, and its
 * source. emitValue() collects the small pieces in holes, lets addAttributes() add those of the
 * attributes, and only then fills the class pattern. The source comes from emitRecord(), which
 * gets the access entries gathered on the way.
 */
#include "generator/emit/attribute.h"
#include "generator/emit/type.h"

namespace schema {

namespace {

std::string constructor(const Type& type) {
  // The class pattern has a default constructor anyway, so one without parameters would declare it
  // twice.
  if (type.constructorArguments.empty()) return "";
  const std::string fields = list(type.constructorArguments, [](const Argument& argument) {
    return argument.name + "_(" + argument.name + ")";
  });
  // This line starts with a hole but isn't a lone one, so it stays a single line. The {} at its
  // end is no hole and is kept.
  return filled("{explicit}{T}({parameters}) : {fields} {}",
                {{"T", ownName(type)},
                 {"explicit", type.constructorArguments.size() == 1 ? "explicit " : ""},
                 {"parameters", parameters(type.constructorArguments, type)},
                 {"fields", fields}});
}

/// What is compared, written and sent, in this order.
std::string fields(const Type& type) {
  std::vector<const Attribute*> stored;
  for (const Attribute& attribute : type.attributes)
    if (attribute.isStored()) stored.push_back(&attribute);
  return list(stored, [&](const Attribute* attribute) {
    return phrase("&{T}::{x}_", {{"T", ownName(type)}, {"x", attribute->name}});
  });
}

std::string order(const Type& type) {
  if (!type.isOrdered) return "";
  // By hand, only the declaration is generated, and the definition has to come from elsewhere.
  return filled(type.isOrderedByHand
                    ? "bool operator<(const {T}& other) const;"
                    : "bool operator<(const {T}& other) const { return this->isLess(other); }",
                {{"T", ownName(type)}});
}

constexpr std::string_view declaration = R"(
{comment}
class {T} : public Kiv::Value<{T}> {
 public:
  {nested}

  {T}() = default;
  {constructor}
  {T}(Kiv::NboAttrLog::In* in, Kiv::StreamBogon) { this->read(*in); }
  {T}(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end) { this->parse(cursor, end); }

  {members}

  {order}

  static const Kiv::KivClass _kivType;

 private:
  friend Kiv::Value<{T}>;

  {fields}

  static constexpr auto kivFields() { return std::tuple({pointers}); }
  static constexpr bool kivIsBare = {isBare};
  struct Attribute {
    {accessors}
  };
  static const Kiv::AttributeAccess kivAccess[];
};
)";

}  // namespace

TypeCode emitValue(const Type& type, const std::string& nested) {
  Holes holes = {
      {"T", ownName(type)},
      {"Class", cppName(type, type)},
      {"nested", nested},
      {"comment", comment(type.comment)},
      {"constructor", constructor(type)},
      {"order", order(type)},
      {"pointers", fields(type)},
      {"isBare", type.isBare ? "true" : "false"},
  };
  // Must come before the pattern is filled, because that names members, fields and accessors.
  addAttributes(type, holes);
  TypeCode code;
  code.declaration = filled(declaration, holes);
  code.functions = "using Kiv::operator<<, Kiv::sequenceToValue, Kiv::valueToStrep;\n";
  code.source = emitRecord(type, holes["access"]);
  // sizeof needs the complete class, so the assertion stands among the functions behind it.
  if (type.packedSize)
    code.functions +=
        filled("static_assert(sizeof({Class}) == {size});",
               {{"Class", holes["Class"]}, {"size", std::to_string(type.packedSize)}});
  return code;
}

}  // namespace schema
