#include "Kiv/KivType.h"

#include <string>
#include <vector>

#include "Kiv/Exception.h"
#include "Kiv/GenericIf.h"

namespace Kiv {

// Types become known while libraries load, in no certain order, so the registry is made by its
// first use. It is never destroyed, since objects may end as late as at process exit. It is short,
// and asked rarely: a search through it will do.
static std::vector<const KivType*>& registry() {
  static auto& types = *new std::vector<const KivType*>;
  return types;
}

void typeNodeIs(const KivType* type) {
  const KivType* known = typeNode(type->name);
  if (known == type) return;
  if (known) throwInternalException("typeNodeIs: two types are called " + String(type->name));
  registry().push_back(type);
}

const KivType* typeNode(std::string_view name) {
  for (const KivType* type : registry())
    if (type->name == name) return type;
  return nullptr;
}

std::span<const KivType* const> typeNodes() { return registry(); }

const KivAttr* KivType::attribute(std::string_view attributeName) const noexcept {
  for (const KivAttr& each : allAttributes())
    if (each.name == attributeName) return &each;
  return nullptr;
}

Ptr<GenericIf> KivType::genericIf(const void* value, bool isConst) const {
  return FromPtrInterface(this, value, isConst);
}

}  // namespace Kiv
