/*
 * Checks the type records from two sides. The first test writes each registered record as lines of
 * text and compares the whole with the text made from the schemas, so a wrong order fails as much
 * as a wrong value. The second looks up each schema type by name and checks which function
 * pointers its record has, since the text does not show them. Both use a fixture that reads the
 * schemas.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <iomanip>
#include <span>
#include <sstream>

#include "Kiv/KivType.h"
#include "generator/records.h"
#include "tests/generator/schemas.h"

// What the library registers when it is loaded, against the schemas. They are compared with
// what is released when the library is built.
namespace {

using Kiv::KivArgument;
using Kiv::KivAttr;
using Kiv::KivType;

// A new fixture is built for each test, so each one reads the schemas afresh.
class RecordsTest : public testing::Test {
 protected:
  RecordsTest() { schema::read({SCHEMAS}, schema_, errors_); }  // those of CMakeLists.txt

  schema::Schema schema_;
  schema::Errors errors_;
};

// The same lines as schema::records() writes.

std::string list(const KivArgument* arguments) {
  std::string text;
  // The list ends at the entry with a null name, and a null list gives an empty text. The
  // arguments of card give " (slot Corvel::IntfId, model Kiv::String)".
  for (; arguments && arguments->name; ++arguments)
    text += (text.empty() ? " (" : ", ") + std::string(arguments->name) + ' ' + arguments->type;
  return text.empty() ? text : text + ')';
}

// The width holds for the next output only, so it is set last: 0x81ffff comes out as 0x0081ffff.
// Base and fill stay set, which is why callers add std::dec.
std::ostream& hexadecimal(std::ostream& out) {
  return out << " 0x" << std::hex << std::setfill('0') << std::setw(8);
}

void write(std::ostream& out, const KivType& type) {
  hexadecimal(out << type.name) << type.kind << std::dec;
  const bool isEnumeration = type.kind == 0x0011ffff;
  // Constructor arguments are written only for types with a base, so Place gets none on its first
  // line.
  if (type.base) out << ' ' << type.base->name << list(type.constructorArguments);
  out << '\n';
  for (const KivAttr& attribute : std::span(type.attributes, type.attributeCount)) {
    // Rows for attributes from a base must also name this type as owner, not the base.
    EXPECT_EQ(attribute.owner, &type);
    // Null parts are left out: reset in Sample gives "Test::Sample reset 4 0x101000ff" and nothing
    // more.
    out << type.name << ' ' << attribute.name << ' ' << attribute.id;
    hexadecimal(out) << attribute.flags << std::dec;
    for (const KivType* other : {attribute.type, attribute.keyType})
      if (other && !isEnumeration) out << ' ' << other->name;
    if (attribute.keyField) out << ' ' << attribute.keyField;
    out << list(attribute.arguments) << '\n';
  }
}

TEST_F(RecordsTest, AreRegisteredInOrder) {
  std::ostringstream registered;
  for (const KivType* type : Kiv::typeNodes()) write(registered, *type);
  // records is found through its argument, whose type is in namespace schema.
  EXPECT_EQ(registered.str(), records(schema_));
}

TEST_F(RecordsTest, HaveTheFunctionsThatTheirTypeNeeds) {
  for (const schema::Unit& unit : schema_.units)
    for (const schema::Type* type : unit.types) {
      // Adds the type's name to each failure in this round of the loop.
      SCOPED_TRACE(type->name);
      const KivType* record = Kiv::typeNode(type->name);
      // Ends the test at the first type without a record, as the checks below would dereference
      // null.
      ASSERT_TRUE(record);
      const bool isEntity = type->category == schema::Type::Category::entity;
      const bool isEnumeration = type->category == schema::Type::Category::enumeration;
      // True for a type with at least one keyed attribute that is stored; a computed one does not
      // need iterators.
      const bool hasCollection = std::ranges::any_of(
          type->attributes,
          [](const schema::Attribute& attribute) { return attribute.key && attribute.isStored(); });
      EXPECT_EQ(record->newEntityForDir != nullptr, type->isPlaceable);
      EXPECT_EQ(record->newEntityForAttrLog != nullptr, isEntity && !type->isBase);
      // These two are required of every type, enumerations included.
      EXPECT_TRUE(record->FromPtrInterface && record->FromStrRep);
      EXPECT_EQ(record->genericIfFromCtorArgs != nullptr,
                !isEnumeration && type->hasFactory && !type->isBase);
      EXPECT_EQ(record->genericIfAttributeOp != nullptr, !isEnumeration);
      EXPECT_EQ(record->genericIfIterator != nullptr, hasCollection);
      EXPECT_EQ(record->genericIfIteratorKey != nullptr, hasCollection);
      EXPECT_EQ(record->genericIfNotifiee != nullptr, isEntity);
    }
}

}  // namespace
