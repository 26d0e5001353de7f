/*
 * Tests reflection against the whole list of known types. sampleOf() makes up a value for a type,
 * recursing through the arguments of its constructor; filled() builds an object that way and
 * passes each settable attribute to exercise(), which sets it and reads it back. Samples depend on
 * nothing but the type, so two objects filled separately must have equal dumps.
 */
#include <algorithm>

#include "Kiv/reflection/dump.h"
#include "commands.h"
#include "types/Pattern.h"

// Creates an object of every type that this process knows, sets all that can be set, and reads it
// back, by reflection alone.
namespace {

using Kiv::GenericArguments;
using Kiv::GenericIf;
using Kiv::KivAttr;
using Kiv::KivType;
using Kiv::Ptr;
using Object = Ptr<const GenericIf>;

Object sampleOf(const KivType& type);

/// What a constructor takes: each argument is an attribute, too.
GenericArguments samplesOf(const KivType& type, const Kiv::KivArgument* arguments) {
  GenericArguments samples;
  // The list ends at an entry without a name. A null list, of a type that takes nothing, gives no
  // samples.
  for (; arguments && arguments->name; ++arguments)
    samples.push_back(sampleOf(*type.attribute(arguments->name)->type));
  return samples;
}

/// A value that can be parsed, and isn't the default if there is another.
Object parsedSampleOf(const KivType& type) {
  for (const char* text :
       {"7", "True", "'10.0.0.7'", "'10.0.0.7/8'", "'02:00:00:00:00:07'", "'Ethernet7'", "'x'"}) {
    try {
      return Kiv::genericIfFromStrRep(type, text);
    } catch (const Kiv::RangeException&) {
    }
  }
  return type.genericIf(nullptr, false);
}

Object sampleOf(const KivType& type) {
  if (type.isEntity()) {
    // The type asked for may be a base that can't be created itself, so the first creatable type
    // derived from it serves. Without one the sample is null.
    for (const KivType* known : Kiv::typeNodes())
      if (known->is(type) && known->genericIfFromCtorArgs)
        return Kiv::createGenericIf(known->name, samplesOf(*known, known->constructorArguments));
    return nullptr;
  }
  if (type.genericIfFromCtorArgs)
    return type.genericIfFromCtorArgs(&type, samplesOf(type, type.constructorArguments), false);
  if (type.attributeCount > 0) {  // an enumeration
    const auto last = static_cast<unsigned int>(type.allAttributes().back().id);
    return type.genericIf(&last, false);
  }
  return parsedSampleOf(type);
}

const Kiv::Entity& entityOf(const Object& object) { return Kiv::valueOf<Kiv::Entity>(*object); }

/// Sets an attribute, and expects to find there what was set.
void exercise(const Object& object, const KivAttr& attribute) {
  SCOPED_TRACE(attribute.name);
  GenericArguments key, value;
  if (attribute.flags & KivAttr::child) {
    value = samplesOf(*attribute.type, attribute.arguments);
    if (attribute.keyType) key = {value.front()};
    const Object created = object->set(attribute.name, value);
    const Object found = object->get(attribute.name, key);
    EXPECT_EQ(&entityOf(created), &entityOf(found));
    return;
  }
  value = {sampleOf(*attribute.type)};
  // With a keyField the value holds its own key, so set gets the value alone, and the key is read
  // from the iterator afterwards.
  if (attribute.keyType && !attribute.keyField) {
    key = {sampleOf(*attribute.keyType)};
    value.insert(value.begin(), key.front());
  }
  object->set(attribute.name, value);
  if (attribute.keyField) {
    const GenericIf::Iterator first(object, attribute.name);
    ASSERT_TRUE(first);
    key = {first.key()};
  }
  const Object found = object->get(attribute.name, key);
  ASSERT_TRUE(found);
  EXPECT_STREQ(found->strRep().characters(), value.back()->strRep().characters());
}

bool isSettable(const KivAttr& attribute) {
  constexpr std::uintptr_t settable = 0x20000000;
  const bool isTable = attribute.owner->isEntity() && attribute.flags & KivAttr::collection &&
                       !(attribute.flags & KivAttr::streamed);  // in shared memory
  return attribute.flags & settable && !isTable;
}

/// An object with all that can be set.
Object filled(const KivType& type) {
  const Object object = sampleOf(type);
  // The attributes inherited from Kiv::Entity come first and are skipped.
  const std::size_t common = type.isEntity() ? Kiv::kivTypeOf<Kiv::Entity>().attributeCount : 0;
  for (const KivAttr& attribute : type.allAttributes().subspan(common))
    if (isSettable(attribute)) exercise(object, attribute);
  return object;
}

TEST(AllTypesTest, AreReachedByReflectionAlone) {
  // Makes the types known first, since the loop below visits only what typeNodes() lists.
  for (const KivType* type : types::Pattern) Kiv::typeNodeIs(type);
  ASSERT_GE(Kiv::typeNodes().size(), std::size(types::Pattern));
  for (const KivType* type : Kiv::typeNodes()) {
    SCOPED_TRACE(type->name);
    if (!type->genericIfFromCtorArgs) continue;
    const Object object = filled(*type);
    if (!type->isEntity()) continue;
    const auto dumpOf = [](const Object& entity) {
      return std::string(Kiv::dump(entityOf(entity)).characters());
    };
    EXPECT_EQ(dumpOf(object), dumpOf(filled(*type)));
    for (const KivAttr& attribute : type->allAttributes())
      EXPECT_TRUE(!(attribute.flags & KivAttr::streamed) ||
                  dumpOf(object).find(std::string("\n  ") + attribute.name + ':') !=
                      std::string::npos)
          << attribute.name;
  }
}

}  // namespace
