/*
 * Connects each type name written in the schema with the type it means, searching from the
 * mentioning type outwards. A name that isn't found is reported and its type stays null, which
 * later steps have to expect.
 */
#include "generator/steps.h"

namespace schema {

namespace {

/// The name without its last part: the namespace or class in which it stands.
std::string outside(const std::string& name) {
  // `Vxlan::VtepList` gives `Vxlan`, and that gives an empty name, which ends the search in
  // mention().
  const std::size_t colons = name.rfind("::");
  return colons == name.npos ? "" : name.substr(0, colons);
}

class Resolver {
 public:
  Resolver(const Schema& schema, Errors& errors) : schema_(schema), errors_(errors) {}

  void type(Type& type) {
    type.scope = schema_.find(outside(type.name));
    if (const Type* first = schema_.find(type.name); first != &type)
      errors_.add(type.position, "type '" + type.name + "' is declared twice", first->position,
                  "the first one is here");
    eachMention(type, [&](TypeName& name) { mention(name, type.name); });
  }

 private:
  void mention(TypeName& name, std::string scope) {
    if (name.written.empty()) return;
    // For `Vni` in `Vxlan::VtepList` this tries `Vxlan::VtepList::Vni`, then `Vxlan::Vni`; plain
    // `Vni` follows below the loop.
    for (; !name.type && !scope.empty(); scope = outside(scope))
      name.type = schema_.find(scope + "::" + name.written);
    if (!name.type) name.type = schema_.find(name.written);
    if (!name.type) errors_.add(name.position, "there is no type '" + name.written + "'");
  }

  const Schema& schema_;
  Errors& errors_;
};

}  // namespace

void resolve(Schema& schema, Errors& errors) {
  Resolver resolver(schema, errors);
  for (Type& type : schema.types) resolver.type(type);
}

}  // namespace schema
