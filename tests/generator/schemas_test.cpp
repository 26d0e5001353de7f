/*
 * Checks what the generator makes of the project's real schemas, which the fixture holds in
 * schema_ with their errors in errors_. One test compares them with the released list, and another
 * goes through the types of three units in step with a table of expected properties. The rest pick
 * single types and attributes to check numbers, constructor arguments, C++ names and dirty bits. A
 * deliberate change to a schema usually needs a change to the table here as well.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "generator/records.h"
#include "tests/generator/schemas.h"

namespace schema {
namespace {

using testing::ElementsAre;

class SchemasTest : public LibraryTest {
 protected:
  // Searches the inherited attributes too. Both names must exist in the schema, as there is no
  // result for a missing one. The search ends at an element that is itself a pointer, hence the
  // two stars; the reference points into schema_.
  const Attribute& attribute(std::string_view type, std::string_view name) const {
    return **std::ranges::find(schema_.find(type)->allAttributes, name, &Attribute::name);
  }
};

// What one type must look like. The base is empty for a type that has none, and so are the hooks
// if no letter applies.
struct Registered {
  std::string_view unit, name;
  std::uint32_t kindWord;
  std::string_view base;
  // Attributes include the inherited ones: the 6 of Vxlan::VxlanInitializedForSsoConfig are five
  // of the framework's and its own genId.
  std::size_t attributes, constructorArguments;
  /// F: factory, D: placeable, C: has children, I: has collections.
  std::string_view hooks;
};

// Rows stand in the order in which schema_ lists the units and their types, since the test walks
// both side by side. A new type needs its row at the same place, not at the end. A new attribute
// raises the count of its type and of each type here that derives from it.
constexpr Registered registered[] = {
    {"VxlanHw", "Mlag::VxlanArpStatus", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"VxlanHw", "Mlag::VxlanStatus", 0x0082ffff, "Kiv::Entity", 13, 1, "FDCI"},
    {"VxlanHw", "Vxlan::VxlanConfig", 0x0082ffff, "Kiv::Entity", 12, 1, "FCI"},
    {"VxlanHw", "Vxlan::IpUplinkPortEntry", 0x0081ffff, "", 4, 2, "I"},
    {"VxlanHw", "Vxlan::VxlanStatusDir", 0x008205ff, "Kiv::Entity", 6, 1, "FDCI"},
    {"VxlanHw", "Vxlan::RemoteVtepListDir", 0x008205ff, "Kiv::Entity", 6, 1, "FDCI"},
    {"VxlanHw", "Vxlan::VtepList", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"VxlanHw", "Vxlan::VtiConfigDir", 0x008205ff, "Kiv::Entity", 6, 1, "FDCI"},
    {"VxlanHw", "Vxlan::RemoteVtepList", 0x0082ffff, "Kiv::Entity", 7, 1, "FCI"},
    {"VxlanHw", "Vxlan::BumVtepList", 0x0082ffff, "Kiv::Entity", 8, 1, "FI"},
    {"VxlanHw", "Vxlan::BumReplicationMode", 0x0011ffff, "", 4, 0, ""},
    {"VxlanHw", "Vxlan::VxlanHwStatus", 0x0082ffff, "Kiv::Entity", 10, 1, "FI"},
    {"VxlanHw", "Vxlan::VtepPrefix", 0x0081ffff, "", 2, 1, ""},
    {"VxlanHw", "Vxlan::IpPortEntry", 0x0081ffff, "", 4, 3, ""},
    {"VxlanHw", "Vxlan::MacVlanPair", 0x0081ffff, "", 3, 2, ""},
    {"VxlanHw", "Vxlan::LRVniToLocalIpMap", 0x0082ffff, "Kiv::Entity", 6, 1, "FDI"},
    {"VxlanHw", "Vxlan::EntryType", 0x0011ffff, "", 4, 0, ""},
    {"VxlanHw", "Vxlan::BumVtepIpListType", 0x0011ffff, "", 2, 0, ""},
    {"VxlanHw", "Vxlan::BumStatus", 0x0082ffff, "Kiv::Entity", 11, 1, "FCI"},
    {"VxlanHw", "Vxlan::VtiConfig", 0x0082ffff, "Interface::EthIntfConfig", 46, 1, "FI"},
    {"VxlanHw", "Vxlan::VxlanInitializedForSsoConfig", 0x0082ffff, "Kiv::Entity", 6, 1, "FD"},
    {"VxlanHw", "Vxlan::VxlanHwStatusDir", 0x0082ffff, "Kiv::Entity", 11, 1, "FDCI"},
    {"VxlanHw", "Vxlan::VtiStatusDir", 0x008209ff, "Interface::IntfStatusDirBase", 10, 1, "FDCI"},
    {"VxlanHw", "Vxlan::IpPortTable", 0x0082ffff, "Kiv::Entity", 9, 1, "FI"},
    {"VxlanHw", "Vxlan::LearnRestrictStatus", 0x0082ffff, "Kiv::Entity", 15, 1, "FI"},
    {"VxlanHw", "Vxlan::LearnStatus", 0x0082ffff, "Kiv::Entity", 6, 1, "FCI"},
    {"VxlanHw", "Vxlan::LearnedHost", 0x0081ffff, "", 4, 3, ""},
    {"VxlanHw", "Vxlan::VxlanInitializedForSsoStatus", 0x0082ffff, "Kiv::Entity", 6, 1, "FD"},
    {"VxlanHw", "Vxlan::VniSourcePair", 0x0081ffff, "", 2, 2, ""},
    {"VxlanHw", "Vxlan::VniToVrfTable", 0x0081ffff, "", 2, 2, ""},
    {"VxlanHw", "Vxlan::VxlanCounterConfigDir", 0x008205ff, "Kiv::Entity", 6, 1, "FDCI"},
    {"VxlanHw", "Vxlan::MultiVtepLearnedHost", 0x0082ffff, "Kiv::Entity", 8, 1, "FI"},
    {"VxlanHw", "Vxlan::VxlanStatus", 0x0082ffff, "Kiv::Entity", 10, 1, "FCI"},
    {"VxlanHw", "Vxlan::VxlanCounterConfig", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"VxlanHw", "Vxlan::VtiStatus", 0x0082ffff, "Interface::EthIntfStatus", 62, 2, "FI"},
    {"VxlanHw", "Vxlan::VxlanHwCounter", 0x0082ffff, "Kiv::Entity", 7, 1, "FDI"},
    {"VxlanHw", "Vxlan::FdbConfig", 0x0082ffff, "Kiv::Entity", 6, 1, "FI"},
    {"VxlanHw", "Vxlan::ConfiguredHost", 0x0081ffff, "", 3, 3, ""},
    {"VxlanHw", "Vxlan::FdbStatus", 0x0082ffff, "Kiv::Entity", 7, 1, "FCI"},
    {"VxlanHw", "Vxlan::LearnRestrict", 0x0082ffff, "Kiv::Entity", 8, 1, "FI"},
    {"VxlanHw", "Vxlan::VxlanConfigDir", 0x008206ff, "Kiv::Entity", 7, 1, "FDCI"},
    {"VxlanHw", "Vxlan::VniToLocalIp", 0x0081ffff, "", 2, 1, "I"},
    {"Vxlan", "Vxlan::VniToVlanMap", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"Vxlan", "Vxlan::VniSviConfig", 0x0082ffff, "Kiv::Entity", 6, 1, "FDI"},
    {"Vxlan", "Vxlan::DynVlanToVniMap", 0x0082ffff, "Kiv::Entity", 6, 0, "FI"},
    {"Vxlan", "Vxlan::VniSource", 0x0011ffff, "", 8, 0, ""},
    {"Vxlan", "Vxlan::ArpRewritePendingListKey", 0x0081ffff, "", 3, 2, ""},
    {"Vxlan", "Vxlan::VarpCounterId", 0x0081ff00, "", 3, 1, ""},
    {"Vxlan", "Vxlan::VarpCounterId::VarpCounterIdEnum", 0x0011ffff, "", 49, 0, ""},
    {"Vxlan", "Vxlan::VarpCounter", 0x0081ffff, "", 2, 1, ""},
    {"Vxlan", "Vxlan::VniSviInfo", 0x0081ffff, "", 16, 3, "I"},
    {"Vxlan", "Vxlan::VniSviInfo::VniPriority", 0x0011ffff, "", 5, 0, ""},
    {"Vxlan", "Vxlan::VniError", 0x0082ffff, "Kiv::Entity", 6, 1, "FDI"},
    {"Vxlan", "Vxlan::UplinkSviInfo", 0x0081ffff, "", 5, 4, "I"},
    {"Vxlan", "Vxlan::HostTableFlushReq", 0x0081ffff, "", 2, 0, ""},
    {"Vxlan", "Vxlan::LRTransitVniDir", 0x0082ffff, "Kiv::Entity", 6, 1, "FCI"},
    {"Vxlan", "Vxlan::VxlanCounter", 0x0081ffff, "", 2, 1, ""},
    {"Vxlan", "Vxlan::IpPortTableLookupType", 0x0011ffff, "", 3, 0, ""},
    {"Vxlan", "Vxlan::VarpIpMacEntry", 0x0081ffff, "", 3, 3, ""},
    {"Vxlan", "Vxlan::PendingVniMap", 0x0082ffff, "Kiv::Entity", 7, 0, "FI"},
    {"Vxlan", "Vxlan::VarpIpMacTableCol", 0x0082ffff, "Kiv::Entity", 6, 1, "FCI"},
    {"Vxlan", "Vxlan::VarpIpMacTable", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"Vxlan", "Vxlan::VxlanCounterId", 0x0081ff00, "", 3, 1, ""},
    {"Vxlan", "Vxlan::VxlanCounterId::VxlanCounterIdEnum", 0x0011ffff, "", 54, 0, ""},
    {"Vxlan", "Vxlan::VniSviConfigInput", 0x0082ffff, "Kiv::Entity", 6, 1, "I"},
    {"Vxlan", "Vxlan::VxlanAgentCounter", 0x0082ffff, "Kiv::Entity", 9, 1, "FDI"},
    {"Vxlan", "Vxlan::VniToVlanMaps", 0x0082ffff, "Kiv::Entity", 6, 1, "FCI"},
    {"Vxlan", "Vxlan::LRTransitVni", 0x0082ffff, "Kiv::Entity", 7, 1, "FI"},
    {"Vxlan", "Vxlan::HostTableFlushReqDir", 0x0082ffff, "Kiv::Entity", 6, 1, "FDI"},
    {"VxlanClient", "Vxlan::VxlanClientConfig", 0x0082ffff, "Kiv::Entity", 11, 1, "FD"},
};

// Builds the letters in the fixed order F, D, C, I, so that the result can be compared with a row
// as a string. It looks at type.attributes, not at the allAttributes that the table counts.
std::string hooks(const Type& type) {
  // Takes a lambda as well as a pointer to a member, since any_of calls either.
  const auto any = [&](auto is) { return std::ranges::any_of(type.attributes, is); };
  const bool isEntity = type.category == Type::Category::entity;
  std::string letters;
  // Asks for the category too, so a value or an enum gets no F whatever its hasFactory says.
  if (isEntity && type.hasFactory) letters += 'F';
  if (type.isPlaceable) letters += 'D';
  if (any(&Attribute::isChild)) letters += 'C';
  if (any([](const Attribute& a) { return a.isStored() && a.key; })) letters += 'I';
  return letters;
}

TEST_F(SchemasTest, haveNoErrors) {
  // Adds its findings to errors_, so the comparison below covers these as well as what was there
  // before. A new attribute fails here with the line that types/released lacks.
  checkReleased(schema_, "types/released", content("types/released"), errors_);
  EXPECT_EQ(errors_.text(), "");
}

TEST_F(SchemasTest, registerTheirTypesInOrder) {
  // Runs on across the units and is never reset, as the table is one list for all of them.
  std::size_t count = 0;
  for (const Unit& unit : schema_.units) {
    // A unit that no row names is passed over, so the types of a new unit are compared only once
    // the table has rows for it.
    if (!std::ranges::count(registered, unit.name, &Registered::unit)) continue;  // platform
    for (const Type* type : unit.types) {
      // Ends the test when there are more types than rows, before a row behind the end is read.
      ASSERT_LT(count, std::size(registered));
      const Registered& expected = registered[count++];
      // Names the row in each failure below. After a missing or additional type all later rows are
      // off by one, so the first failure is the one that tells.
      SCOPED_TRACE(expected.name);
      EXPECT_EQ(unit.name, expected.unit);
      EXPECT_EQ(type->name, expected.name);
      EXPECT_EQ(type->kindWord, expected.kindWord);
      EXPECT_EQ(type->base ? type->base->name : "", expected.base);
      EXPECT_EQ(type->allAttributes.size(), expected.attributes);
      EXPECT_EQ(type->constructorArguments.size(), expected.constructorArguments);
      EXPECT_EQ(hooks(*type), expected.hooks);
    }
  }
  // Catches rows left over at the end, which the loop can't notice.
  EXPECT_EQ(count, std::size(registered));
}

TEST_F(SchemasTest, listTheFrameworksAttributesFirst) {
  const Type& type = *schema_.find("Vxlan::VxlanInitializedForSsoConfig");
  std::vector<std::string> lines;
  // A released line begins with the type's name and a space; cutting off both leaves the
  // attribute's name, its number and its kind word.
  for (const Attribute* attribute : type.allAttributes)
    lines.push_back(releasedLine(type, *attribute).substr(type.name.size() + 1));
  // The order is that of declaration, not of the numbers: 141 stands before 138. The type's own
  // attributes follow the framework's and begin with 258.
  EXPECT_THAT(lines, ElementsAre("name 130 0x180002ff", "fullName 141 0x100000ff",
                                 "parent 138 0x382002ff", "parentAttrName 139 0x100000ff",
                                 "entity 143 0x102100ff", "genId 258 0xb80003ff"));
}

TEST_F(SchemasTest, passOnWhatABaseAndAChildAreCreatedWith) {
  const auto names = [](const std::vector<Argument>& arguments) {
    std::vector<std::string> result;
    for (const Argument& argument : arguments)
      result.push_back(argument.name + ' ' + argument.type->name);
    return result;
  };
  // The base takes a defaultConfig between the other two; Vxlan::VtiStatus, which derives from it,
  // no longer asks for one.
  EXPECT_THAT(
      names(schema_.find("Interface::EthIntfStatus")->constructorArguments),
      ElementsAre("intfId Corvel::IntfId", "defaultConfig Interface::IntfConfig", "genId U32"));
  EXPECT_THAT(names(schema_.find("Vxlan::VtiStatus")->constructorArguments),
              ElementsAre("intfId Corvel::IntfId", "genId U32"));
  // What creates a child takes the same arguments as the child's constructor, for a collection
  // like this one and for fdbConfig below.
  EXPECT_THAT(names(attribute("Vxlan::VtiStatusDir", "vtiStatus").arguments),
              ElementsAre("intfId Corvel::IntfId", "genId U32"));
  EXPECT_THAT(names(attribute("Vxlan::VxlanConfigDir", "fdbConfig").arguments),
              ElementsAre("name Kiv::Name"));
}

TEST_F(SchemasTest, sayWhatCppNeeds) {
  EXPECT_EQ(schema_.find("U16")->cppName, "std::uint16_t");
  const Type& priority = *schema_.find("Vxlan::VniSviInfo::VniPriority");
  // Compares addresses, so the scope must be the very type that find() gives and not an equal
  // copy.
  EXPECT_EQ(priority.scope, schema_.find("Vxlan::VniSviInfo"));
  // A nested type has no header of its own but stands in that of the type around it.
  EXPECT_EQ(priority.header, "Vxlan/VniSviInfo.h");
  EXPECT_EQ(attribute("Vxlan::VtiConfig", "vniInVlanCheck").comment,
            "Another VLAN that maps to this VNI, or 0.");
}

// The first bit of the first level belongs to nobody, and what doesn't travel has none.
TEST_F(SchemasTest, giveDirtyBitsToWhatTravels) {
  EXPECT_EQ(attribute("Vxlan::VxlanClientConfig", "enabled").dirtyBit, 1);
  // -1 stands for no bit. 0 is a real one, as srcIpIntf shows below, so a test for "has a bit"
  // can't be a test for zero.
  EXPECT_EQ(attribute("Vxlan::VxlanStatus", "intfId").dirtyBit, -1);
  EXPECT_EQ(attribute("Vxlan::VxlanStatus", "vccVniToVrfTable").dirtyBit, 4);
  EXPECT_EQ(attribute("Vxlan::VtiConfig", "srcIpIntf").dirtyBit, 0);
  EXPECT_EQ(attribute("Vxlan::VtiConfig", "vniInVlanCheck").dirtyBit, -1);
  EXPECT_EQ(attribute("Vxlan::VtiConfig", "vrfToVniMap").dirtyBit, 6);
  EXPECT_EQ(attribute("Vxlan::VtiStatus", "vtepAddrMask").dirtyBit, 24);
  EXPECT_EQ(attribute("Vxlan::VxlanAgentCounter", "vxlanCounter").dirtyBit, -1);
}

}  // namespace
}  // namespace schema
