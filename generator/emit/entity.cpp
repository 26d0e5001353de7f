#include <algorithm>
#include <functional>

#include "generator/emit/attribute.h"
#include "generator/emit/type.h"

namespace schema {

namespace {

bool isRoot(const Type& type) { return type.name == "Kiv::Entity"; }
bool isNamed(const Type& type) { return type.key && type.key->name == "name"; }

/// The C++ class from which an entity derives.
std::string baseClass(const Type& type) {
  if (!isRoot(*type.base)) return cppName(*type.base, type);
  return isNamed(type) ? "Kiv::NamedEntity" : "Kiv::Entity";
}

/// What the constructor passes on and stores.
std::string initialisers(const Type& type) {
  std::vector<std::string> values;
  const std::string passed =
      isRoot(*type.base) ? std::string(isNamed(type) ? "name" : "")
                         : list(type.base->constructorArguments, [&](const Argument& argument) {
                             return std::ranges::count(type.nullArguments, argument.name)
                                        ? "nullptr"
                                        : argument.name;
                           });
  if (!passed.empty()) values.push_back("Tracked(" + passed + ")");
  for (const Attribute& attribute : type.attributes)
    if (attribute.isArgument) values.push_back(attribute.name + "_(" + attribute.name + ")");
  if (values.empty()) return "";
  return " : " + list(values, [](const std::string& value) { return value; });
}

/// The calls that create the single children and start the tables, each on a line.
std::string creation(const Type& type) {
  std::string children, tables;
  for (const Attribute& attribute : type.attributes) {
    const Holes holes = {{"x", attribute.name}, {"T", ownName(type)}};
    if (attribute.kind == Kind::singleChild) children += filled("{x}Is(\"\");", holes);
    if (attribute.kind == Kind::table)  // the last one first
      tables.insert(
          0,
          filled("{x}_.entity(\"{x}\", this, &{T}::{x}Notify, &{T}::{x}NotifyCollection);", holes));
  }
  return children + tables;
}

/// Passes on to the tables that the entity has a new parent, or none any more.
std::string parentage(const Type& type) {
  std::string calls;
  for (const Attribute& attribute : type.attributes)
    if (attribute.kind == Kind::table) calls += attribute.name + "_.handleParent();\n";
  if (calls.empty()) return "";
  return filled("void handleParent(const Kiv::Ptr<Kiv::Entity>&) override {\n  {calls}\n}",
                {{"calls", calls}});
}

constexpr std::string_view endOfParent = R"(
{T}::~{T}() { kivChildrenDel(); }
void {T}::kivChildrenDel() noexcept {
  Kiv::attribute::deleteChildren<{children}>(*this);
  {inherited}
}
)";

/// What lets the children go.
void addEnd(const Type& type, Holes& holes) {
  std::string& children = holes["children"];
  for (const Attribute& attribute : type.attributes)
    if (attribute.isChild())
      children += (children.empty() ? "Attribute::" : ", Attribute::") + attribute.name;
  holes["inherited"] = isRoot(*type.base) ? "" : phrase("{Base}::kivChildrenDel();", holes);
  holes["childrenDel"] = children.empty() ? "" : "void kivChildrenDel() noexcept override;";
  holes["end"] = filled(children.empty() ? "{T}::~{T}() = default;" : endOfParent, holes);
}

std::string forwards(const Type& type) {
  std::string forwards;
  for (const Type* level = &type; !isRoot(*level); level = &*level->base) {
    std::string own;
    for (const Attribute& attribute : level->attributes) own += emit(attribute, type).forwards;
    forwards.insert(0, own);
  }
  return forwards;
}

constexpr std::string_view declaration = R"(
{comment}
class {T} : public Kiv::Tracked<{T}, {Base}> {
 public:
  {nested}

  class NotifieeConst : public Kiv::NotifieeOf<{T}, {Base}::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    ~NotifieeConst() override = 0;

    {handlers}
  };
  class Notifiee : public NotifieeConst {
   public:
    using NotifieeConst::NotifieeConst;
    ~Notifiee() override = default;

    {T}* notifier() const noexcept { return const_cast<{T}*>(NotifieeConst::notifier()); }
  };
  class GenericNotifiee_;

  {created}
  ~{T}() override;

  {members}

  {parentage}
  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;
  {link}

{protected}
  {made}
  {childrenDel}

 private:
  {fields}

  struct Attribute {
    {accessors}
  };
  static const Kiv::AttributeAccess kivAccess[];
};
)";

constexpr std::string_view source = R"(
{record}

{T}::{T}({parameters}){initialisers} {
  {creation}
}
{end}
{T}::NotifieeConst::~NotifieeConst() = default;

class {T}::GenericNotifiee_ final : public Kiv::ForwardingNotifiee<{T}::Notifiee> {
 public:
  using ForwardingNotifiee::ForwardingNotifiee;

  {forwards}
};
)";

}  // namespace

TypeCode emitEntity(const Type& type, const std::string& nested) {
  const std::string T = ownName(type);
  Holes holes = {
      {"T", T},
      {"factory", lowered(T) + "Factory"},
      {"nested", nested},
      {"comment", comment(type.comment)},
      {"Base", baseClass(type)},
      {"parameters", parameters(type.constructorArguments, type)},
      {"arguments", list(type.constructorArguments, std::mem_fn(&Argument::name))},
      {"initialisers", initialisers(type)},
      {"creation", creation(type)},
      {"parentage", parentage(type)},
      {"forwards", forwards(type)},
      {"link",
       type.isInMap ? "Kiv::Ptr<Kiv::PtrInterface> mapNext;  // in the map that holds it" : ""},
  };
  addAttributes(type, holes);
  addEnd(type, holes);
  holes["record"] = emitRecord(type, holes["access"]);
  const std::string constructor = filled(
      type.constructorArguments.size() == 1 ? "explicit {T}({parameters});" : "{T}({parameters});",
      holes);
  holes["created"] = type.isBase ? "" : constructor;
  holes["made"] = type.isBase ? constructor : "";
  holes["protected"] = holes["made"].empty() && holes["childrenDel"].empty() ? "" : " protected:";
  TypeCode code;
  code.declaration = filled(declaration, holes);
  code.source = filled(source, holes);
  if (type.hasFactory && !type.isBase) {
    code.functions = filled("Kiv::ValidPtr<{T}> {factory}({parameters});", holes);
    code.source += filled(
        "Kiv::ValidPtr<{T}> {factory}({parameters}) { return Kiv::allocate<{T}>({arguments}); }",
        holes);
  }
  return code;
}

}  // namespace schema
