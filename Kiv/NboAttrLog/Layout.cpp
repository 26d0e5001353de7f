/*
 * Works out which attributes of an entity type travel, and gives each a row whose index is its
 * place. Layout::of() builds this once per type and keeps it until the process ends. The functions
 * at the end look attributes up by name instead, to write what an entity's constructor takes.
 */
#include "Kiv/NboAttrLog/Layout.h"

#include <mutex>
#include <string_view>
#include <unordered_map>

#include "Kiv/Entity.h"
#include "Kiv/Exception.h"

namespace Kiv::NboAttrLog {

const Layout& Layout::of(const KivType& type) {
  static std::mutex mutex;
  static auto& layouts = *new std::unordered_map<const KivType*, Layout>;  // static objects use it
  const std::lock_guard lock(mutex);
  const auto known = layouts.find(&type);
  // Later insertions don't move the layouts, so callers may keep the reference.
  return known != layouts.end() ? known->second
                                : layouts.emplace(&type, Layout(type)).first->second;
}

Layout::Layout(const KivType& type) { addLevel(type); }

void Layout::addLevel(const KivType& type) {
  // Base levels come first, so an inherited attribute has the same place in every derived type.
  if (type.base) addLevel(*type.base);
  for (const KivAttr& attribute : type.ownAttributes()) {
    const auto has = [&](std::uintptr_t flag) { return (attribute.flags & flag) != 0; };
    if (!has(KivAttr::streamed)) continue;
    // The flows keep one bit for each place in a 64-bit word.
    if (rows_.size() == mostRows)
      throwInternalException(String(type.name) + ": more than 64 attributes travel");
    // Identifiers must rise from row to row, or this would cut off earlier ones. Gaps become none:
    // firstId, then firstId + 2, gives 0, none, 1.
    rowOfId_.resize(static_cast<std::size_t>(attribute.id) - firstId + 1, none);
    rowOfId_.back() = static_cast<std::uint8_t>(rows_.size());
    const AttributeAccess* access = static_cast<const KivClass&>(type).accessOf(attribute);
    const bool isChild = has(KivAttr::child);
    const bool isEntity = has(KivAttr::entity);
    rows_.push_back(
        {.attribute = &attribute,
         .access = access,
         .isCollection = has(KivAttr::collection),
         .isOrdered = access->collection && access->collection->isBefore,
         .isElement = access->keyIn != nullptr,
         .isChild = isChild,
         .isReference = isEntity && !isChild,
         .isText = !isEntity && attribute.type->name == std::string_view("Kiv::String")});
  }
}

void writeArguments(OutHandle out, const Entity& entity) {
  const KivType& type = *entity.fwkType();
  for (const KivArgument* argument = type.constructorArguments; argument && argument->name;
       ++argument) {
    // An argument without a matching attribute gets the entity's name.
    if (const AttributeAccess* access = accessOf(type, argument->name))
      access->value->write(out, access->get(&entity, nullptr));
    else
      out << entity.name();
  }
}

const AttributeAccess* accessOf(const KivType& type, std::string_view attribute) {
  // The most derived match wins. The root level, which has no base, isn't searched.
  for (const KivType* level = &type; level->base; level = level->base)
    for (const KivAttr& each : level->ownAttributes())
      if (each.name == attribute) return static_cast<const KivClass&>(*level).accessOf(each);
  return nullptr;
}

}  // namespace Kiv::NboAttrLog
