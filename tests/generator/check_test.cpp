/*
 * Holds the schema parser and checker to the exact text of their errors. Each row of a table has a
 * small schema and the messages it must cause; errorsOf() parses and checks the schema together
 * with two imported types, compares it with a released list if the row has one, and returns all
 * messages as one string. Two further tests use the same function: one for the limits on the
 * number of attributes, one for names that the framework's headers already use.
 */
#include "generator/check.h"

#include <gmock/gmock.h>

#include <cctype>
#include <sstream>

#include "generator/parse.h"
#include "tests/generator/schemas.h"

namespace schema {
namespace {

/// What is wrong with a schema file called "a" that knows two types of other libraries. It is
/// compared with what is released, if anything.
std::string errorsOf(const std::string& text, std::string_view released = {}) {
  // Both are new for each call, so no row sees the types or errors of another.
  Schema schema;
  Errors errors;
  // Net::Address can be a key and Net::Port can't, which the row "keys" relies on; the range 1..99
  // is what makes "= 0" an error in the row "defaults". Both go into the same schema as "a", which
  // therefore knows them.
  parse("imported",
        "import value Net::Address small key ipAddress\n"
        "import value Net::Port small 1..99\n",
        schema, errors);
  parse("a", text, schema, errors);
  // Comes after all parsing, since a type may be used above its declaration: in the row "defaults"
  // the constant of type E stands before the enum N::E, and still "z" is found to be no "N::E".
  check(schema, errors);
  // Messages carry the name given here, as in "released:4:1", where 4 is a line of the released
  // text. Without such a text the step is left out; otherwise new types and attributes would be
  // reported as well, as the row "unreleased" shows.
  if (!released.empty()) checkReleased(schema, "released", released, errors);
  return errors.text();
}

// A schema and the complete text that errorsOf() must return for it.
struct Mistake {
  // Becomes the last part of the test's name, so it must be unique and have only letters, digits
  // and underscores, as googletest demands.
  const char* name;
  std::string schema;
  std::string errors;
  // One line for each type and each attribute, with its number, as in types/released. The value of
  // a constant isn't part of its line, and a derived field needs none: see "never" in the row
  // "releasedDefaults" and "hash" in "releasedFields".
  std::string_view released = {};
};

// Googletest finds this through the namespace of Mistake. Without it, a row would be printed as
// its raw bytes.
void PrintTo(const Mistake& mistake, std::ostream* out) { *out << mistake.name; }

class MistakeTest : public testing::TestWithParam<Mistake> {};

TEST_P(MistakeTest, isReported) {
  // The whole text is compared, so a message too many, too few or in another place fails just as a
  // wrong word does.
  EXPECT_EQ(errorsOf(GetParam().schema, GetParam().released), GetParam().errors);
}

// Replaces the index that googletest would use, so a row's test keeps its name when other rows are
// added above it.
std::string mistakeName(const testing::TestParamInfo<Mistake>& info) { return info.param.name; }

// In the rows with a released list, an entity's own attributes count from 258 and a value's fields
// from 2, in the order of declaration. In "releasedAttributes" the list has gone 258, stays 259,
// wider 260 and moved 261. The schema drops "gone" and puts "moved" first, where it would get 258
// instead of 261: an error. "stays" and "wider" keep their numbers, but "wider" is now a U32
// instead of a U16, which is an error too.
const Mistake mistakes[] = {
    {"wordsOfAType",
     "  early U8\n"
     "entty N::A\n"
     "  x U8\n"
     "entity N::B placable\n"
     "value N::C packed big\n"
     "  x U8\n"
     "enum N::D\n"
     "  x, y\n",
     "a:1:3: error: a type comes first, at the margin\n"
     "a:2:1: error: expected 'entity', 'base', 'value', 'enum' or 'import'\n"
     "a:4:13: error: 'placable' has no meaning behind 'N::B'\n"
     "a:5:19: error: 'big' is no number\n"
     "a:8:4: error: expected an enumerator\n"},

    {"wordsOfAnAttribute",
     "entity N::A\n"
     "  a\n"
     "  b childrn A by k\n"
     "  c map Net::Address\n"
     "  d function(x U8\n"
     "  e constant U8\n",
     "a:2:4: error: expected a type\n"
     "a:3:13: error: 'A' has no meaning behind 'childrn'\n"
     "a:4:21: error: expected '->' or 'by'\n"
     "a:5:18: error: expected ','\n"
     "a:6:16: error: expected '='\n"},

    {"unknownTypes",
     "entity N::A : N::Gone\n"
     "  a Gone\n"
     "  b map Gone -> U8\n"
     "  c function(x Gone) -> U8\n",
     "a:1:15: error: there is no type 'N::Gone'\n"
     "a:2:5: error: there is no type 'Gone'\n"
     "a:3:9: error: there is no type 'Gone'\n"
     "a:4:16: error: there is no type 'Gone'\n"},

    {"duplicates",
     "entity N::A\n"
     "  a U8\n"
     "  a bool\n"
     "  fullName U8\n"
     "value N::A\n"
     "  a U8\n"
     "enum N::E\n"
     "  x y x\n",
     "a:3:3: error: there is already a 'a'\n"
     "a:2:3: note: 'a' is here\n"
     "a:4:3: error: there is already a 'fullName'\n"
     "a:5:7: error: type 'N::A' is declared twice\n"
     "a:1:8: note: the first one is here\n"
     "a:8:7: error: there is already a 'x'\n"
     "a:8:3: note: 'x' is here\n"},

    {"names",
     "entity N::A\n"
     "  vni U8\n"
     "  vniIs U8\n"
     "  kivWord U8\n"
     "  default U8\n"
     "  notifieeList U8\n"
     "  Big U8\n"
     "  f function(int U8)\n"
     "value N::small\n"
     "  x U8\n"
     "value Alone\n"
     "  x U8\n"
     "value N::V\n"
     "  read U8\n"
     "value N::With_Underscore\n"
     "  x U8\n"
     "value N::Inner::V\n"
     "  x U8\n"
     "value Net::Port::V\n"
     "  x U8\n"
     "entity N::A::E\n",
     "a:3:3: error: 'vniIs' and 'vni' would both have a member 'vniIs'\n"
     "a:2:3: note: 'vni' is here\n"
     "a:4:3: error: the name 'kivWord' is reserved\n"
     "a:5:3: error: the name 'default' is reserved\n"
     "a:6:3: error: the name 'notifieeList' is reserved\n"
     "a:7:3: error: an attribute's name is a small letter, then letters and digits\n"
     "a:8:3: error: 'int' can't be the name of an argument\n"
     "a:9:7: error: a type's name is a capital letter, then letters and digits\n"
     "a:11:7: error: 'Alone' needs a namespace\n"
     "a:14:3: error: the name 'read' is reserved\n"
     "a:15:7: error: a type's name is a capital letter, then letters and digits\n"
     "a:17:7: error: 'N::Inner' is no entity or value of a schema, and no namespace of letters and "
     "digits\n"
     "a:19:7: error: 'Net::Port' is no entity or value of a schema, and no namespace of letters "
     "and digits\n"
     "a:21:8: error: an entity can't stand in another type\n"},

    {"keys",
     "entity N::A\n"
     "  k key Net::Address\n"
     "value N::V\n"
     "  x double\n"
     "entity N::B placeable\n"
     "  a children A by x\n"
     "  b map V by k\n"
     "  c map V by x\n"
     "  d set Net::Port\n"
     "  e child A\n"
     "  k key U8\n"
     "  l key U8\n"
     "entity N::C\n"
     "  i argument U8\n"
     "  k key Net::Address\n"
     "entity N::D\n"
     "  c children C by k\n"
     "entity N::E placeable\n"
     "  i argument U8\n"
     "base N::F\n"
     "entity N::G : N::F without key\n",
     "a:5:8: error: only an entity that is created from a name alone can be 'placeable'\n"
     "a:6:14: error: 'x' isn't the key of 'N::A'\n"
     "a:7:9: error: 'N::V' has no field 'k'\n"
     "a:8:9: error: 'double' can't be a key: it needs a hash and an order. Write a value of its "
     "own, 'ordered bare', with one number and 'hash function() -> U32', like "
     "'Vxlan::VxlanCounterId'\n"
     "a:9:9: error: 'Net::Port' can't be a key: it needs a hash and an order\n"
     "a:10:11: error: 'N::A' isn't created from a name alone\n"
     "a:12:3: error: 'l' is a second key\n"
     "a:11:3: note: the first one is here\n"
     "a:17:14: error: 'N::C' isn't created from its key and one argument at most\n"
     "a:18:8: error: only an entity that is created from a name alone can be 'placeable'\n"
     "a:21:8: error: an entity with the key 'name' isn't 'without key'\n"},

    {"entitiesAndValues",
     "base N::B\n"
     "value N::V\n"
     "  x U8\n"
     "entity N::A\n"
     "  a children V by x\n"
     "  b reference V\n"
     "  c A\n"
     "  d child B\n"
     "value N::W\n"
     "  a reference A\n"
     "  b map Net::Address -> U8\n",
     "a:5:14: error: 'V' is no entity\n"
     "a:6:15: error: 'V' is no entity\n"
     "a:7:5: error: 'A' is an entity: attributes hold it as a 'child', a 'reference' or a "
     "'pointer'\n"
     "a:8:11: error: 'B' is a base and can't be created\n"
     "a:10:3: error: a value holds only plain values and sets of them\n"
     "a:11:3: error: a value holds only plain values and sets of them\n"},

    {"defaults",
     "entity N::A\n"
     "  a U8 = 256\n"
     "  b bool = 1\n"
     "  c Net::Address = 1.2.3.256\n"
     "  d Net::Port = 0\n"
     "  e constant E = z\n"
     "  f Kiv::String = text\n"
     "  g U8 = 010\n"
     "enum N::E\n"
     "  x y\n",
     "a:2:3: error: '256' is no 'U8'\n"
     "a:3:3: error: '1' is no 'bool'\n"
     "a:4:3: error: '1.2.3.256' is no 'Net::Address'\n"
     "a:5:3: error: '0' is no 'Net::Port'\n"
     "a:6:3: error: 'z' is no 'N::E'\n"
     "a:7:3: error: a schema can't write values of 'Kiv::String'\n"
     "a:8:3: error: '010' is no 'U8'\n"},

    {"wordsThatDontFit",
     "entity N::A\n"
     "  a counter bool\n"
     "  c virtual U8\n"
     "  d argument set Net::Address\n"
     "  e settable argument U8\n"
     "  f table V by k\n"
     "value N::V\n"
     "  k Net::Address\n",
     "a:2:13: error: only integers can be a 'counter'\n"
     "a:3:3: error: only functions and pointers can be 'virtual'\n"
     "a:4:3: error: the constructor takes only values and references\n"
     "a:5:3: error: what an entity is created with can't be 'settable'\n"
     "a:6:11: error: a value in shared memory must be 'packed'\n"},

    {"values",
     "value N::V ordered bare\n"
     "  a W\n"
     "  b set Net::Address\n"
     "value N::W\n"
     "  v V\n"
     "value N::P packed 8\n"
     "  a Kiv::String\n"
     "value N::Empty\n"
     "value N::OnlyFunctions\n"
     "  f function() -> U8\n",
     "a:1:7: error: 'N::V' holds itself\n"
     "a:1:7: error: only a value with one field can be 'bare'\n"
     "a:2:3: error: 'a' has no order: write 'ordered by hand'\n"
     "a:3:3: error: 'b' has no order: write 'ordered by hand'\n"
     "a:4:7: error: 'N::W' holds itself\n"
     "a:7:3: error: a 'packed' value holds only numbers. Its key is a value of its own, 'ordered "
     "bare', with one number and 'hash function() -> U32', like 'Vxlan::VxlanCounterId'\n"
     "a:8:7: error: 'N::Empty' holds nothing\n"
     "a:9:7: error: 'N::OnlyFunctions' holds nothing\n"},

    {"circles",
     "entity N::A\n"
     "  b children B by k\n"
     "entity N::B\n"
     "  k key Net::Address\n"
     "  a map Kiv::String -> reference A\n"
     "entity N::C\n"
     "  itself map Kiv::String -> reference C\n"
     "  child child C\n"
     "  children children C by name\n",
     "a:2:14: error: 'B' mentions 'N::A' in turn, directly or through others: C++ can't declare "
     "both\n"
     "a:5:34: error: 'A' mentions 'N::B' in turn, directly or through others: C++ can't declare "
     "both\n"
     "a:8:15: error: an entity can't have children of its own type\n"
     "a:9:21: error: an entity can't have children of its own type\n"},

    {"bases",
     "entity N::A : N::B(r = null)\n"
     "base N::B\n"
     "  r argument reference B\n"
     "entity N::C : N::A\n"
     "entity N::D : N::B(x = null)\n"
     "base N::K\n"
     "  k key Net::Address\n"
     "entity N::E : N::K(k = null)\n"
     "entity N::F\n"
     "  e children E by k\n",
     "a:1:15: error: 'N::B' must stand before what derives from it\n"
     "a:4:15: error: 'N::A' is no 'base'\n"
     "a:5:8: error: an entity that is created can't take 'r': say '(r = null)' behind its base\n"
     "a:5:15: error: 'N::B' has no argument 'x'\n"
     "a:10:14: error: 'N::E' isn't created from its key and one argument at most\n"},

    {"releasedAttributes",
     "entity N::A\n"
     "  moved U8\n"
     "  stays map Net::Address -> U8\n"
     "  wider U32\n"
     "  unnamed U8\n"  // its number will be another one
     "  movedToo U8\n"
     "entity N::B\n"
     "  further argument U8\n",
     "a:2:3: error: this has moved, but other processes rely on its number: leave it in its place, "
     "and add another attribute at the end\n"
     "released:5:1: note: 'N::A moved 261 0xb80003ff U8'\n"
     "a:4:3: error: this would be 'N::A wider 260 0xb80003ff U32', but other processes rely on the "
     "released one: leave that as it is, and add another attribute at the end\n"
     "released:4:1: note: 'N::A wider 260 0xb80003ff U16'\n"
     "a:7:8: error: this would be 'N::B 0x0082ffff Kiv::Entity (name Kiv::Name, further U8)', but "
     "other processes rely on the released one: leave that as it is, and add another type\n"
     "released:7:1: note: 'N::B 0x0082ffff Kiv::Entity (name Kiv::Name)'\n"
     "released:2:1: error: 'N::A gone' is in no schema, but other processes rely on it: put it "
     "back, even if nobody here needs it\n",
     "N::A 0x0082ffff Kiv::Entity (name Kiv::Name)\n"
     "N::A gone 258 0xb80003ff U8\n"
     "N::A stays 259 0xb80103ff U8 Net::Address\n"
     "N::A wider 260 0xb80003ff U16\n"
     "N::A moved 261 0xb80003ff U8\n"
     "N::A movedToo 263 0xb80003ff U8\n"
     "N::B 0x0082ffff Kiv::Entity (name Kiv::Name)\n"},

    {"releasedDefaults",
     "entity N::A\n"
     "  changed U8 = 2\n"
     "  fresh U8 = 3\n"
     "  gone U8\n"
     "  stays U8 = 4\n"
     "  never constant U8 = 5\n"
     "value N::V\n"
     "  x bool = true\n",
     "a:2:3: error: other processes rely on the released default, since it isn't sent: leave it "
     "as it is, and set another value where one is created\n"
     "released:2:1: note: 'N::A changed 258 0xb80003ff U8 = 1'\n"
     "a:3:3: error: other processes rely on the released default, since it isn't sent: leave it "
     "as it is, and set another value where one is created\n"
     "released:3:1: note: 'N::A fresh 259 0xb80003ff U8'\n"
     "a:4:3: error: other processes rely on the released default, since it isn't sent: leave it "
     "as it is, and set another value where one is created\n"
     "released:4:1: note: 'N::A gone 260 0xb80003ff U8 = 1'\n"
     "a:8:3: error: other processes rely on the released default, since it isn't sent: leave it "
     "as it is, and set another value where one is created\n"
     "released:8:1: note: 'N::V x 2 0x580002ff bool'\n",
     "N::A 0x0082ffff Kiv::Entity (name Kiv::Name)\n"
     "N::A changed 258 0xb80003ff U8 = 1\n"
     "N::A fresh 259 0xb80003ff U8\n"
     "N::A gone 260 0xb80003ff U8 = 1\n"
     "N::A stays 261 0xb80003ff U8 = 4\n"
     "N::A never 262 0x500800ff U8\n"
     "N::V 0x0081ffff\n"
     "N::V x 2 0x580002ff bool\n"},

    {"releasedFields",
     "value N::V\n"
     "  x U8\n"
     "  y U8\n"
     "  hash derived U32\n"
     "value N::W\n"
     "  x U16\n",
     "a:3:3: error: 'N::V' is released, and other processes read it field by field: leave it as it "
     "is, and add another type\n"
     "a:6:3: error: this would be 'N::W x 2 0x580002ff U16', but other processes rely on the "
     "released one: leave that as it is, and add another type\n"
     "released:4:1: note: 'N::W x 2 0x580002ff U8'\n",
     "N::V 0x0081ffff\n"
     "N::V x 2 0x580002ff U8\n"
     "N::W 0x0081ffff\n"
     "N::W x 2 0x580002ff U8\n"},

    {"unreleased",
     "entity N::A\n"
     "  stays U8\n"
     "  fresh U8 = 3\n"
     "value N::V\n"
     "  x U8\n",
     "a:3:3: error: this is new: add to released\n"
     "N::A fresh 259 0xb80003ff U8 = 3\n"
     "a:4:7: error: this is new: add to released\n"
     "N::V 0x0081ffff\n"
     "N::V x 2 0x580002ff U8\n",
     "N::A 0x0082ffff Kiv::Entity (name Kiv::Name)\n"
     "N::A stays 258 0xb80003ff U8\n"},
};

// With an empty prefix the tests have names like MistakeTest.isReported/duplicates, which is also
// the filter that runs a single row.
INSTANTIATE_TEST_SUITE_P(, MistakeTest, testing::ValuesIn(mistakes), mistakeName);

TEST(RoomTest, endsWithTheNumbersAndTheAttributeLog) {
  std::ostringstream schema;
  schema << "base N::A\n";
  for (int i = 1; i <= 60; ++i) schema << "  streamed" << i << " U8\n";
  // Constants take room in the type but not in the attribute log. N::A has 60 + 67 = 127
  // attributes, one more than the 126 allowed, but only 60 that are logged.
  for (int i = 61; i <= 127; ++i) schema << "  constant" << i << " constant U8 = 0\n";
  schema << "entity N::Full : N::A\n  a U8\n  b U8\n  c U8\n  d U8\n  silent constant U8 = 0\n"
            "entity N::TooFull : N::A\n  a U8\n  b U8\n  c U8\n  d U8\n  e U8\n";
  EXPECT_EQ(errorsOf(schema.str()),
            "a:128:3: error: a type has room for 126 attributes\n"
            "a:135:8: error: the attribute log has room for 64 attributes of a type, those of its "
            "bases included\n");
}

// An attribute of such a name would hide the framework's member.
TEST(NamesTest, areNoneOfTheFrameworks) {
  // The headers are searched as plain text, not as C++, so the steps below depend on how they are
  // laid out.
  for (const char* file : {"platform/Kiv/PtrInterface.h", "platform/Kiv/Entity.h"}) {
    std::istringstream header(content(file));
    // Counted anew for each header, so that one with many members can't make up for one in which
    // none were found.
    int members = 0;
    // Stops at the first "};" at the margin. The indented end of a nested class doesn't match and
    // the search goes on behind it.
    for (std::string line; std::getline(header, line) && line != "};";) {
      // The name lies between the first "(" and the last space, "*" or "&" before it. In a line
      // like "  int size() const;" end is 10 and start is 6, which gives "size". A line without
      // "(" leaves end at npos, and isMember is then false.
      const std::size_t end = line.find('('), start = line.find_last_of(" *&", end) + 1;
      // Wants a letter right behind two spaces, which leaves out deeper lines, comments and
      // braces. Since a "(" was found and isn't one of the two spaces, line[2] exists.
      const bool isMember = end != line.npos && line.starts_with("  ") && std::isalpha(line[2]);
      // A start of 2 means that nothing stands before the name, as with a constructor. Names
      // without a small letter in front are skipped, because no attribute can be called so anyway.
      if (!isMember || start == 2 || !std::islower(line[start])) continue;
      const std::string name = line.substr(start, end - start);
      // Any error will do: the name may be reserved, or taken by an attribute that every entity
      // has, like "fullName" in the row "duplicates". The name is added to the failure, since the
      // comparison alone wouldn't show it.
      EXPECT_NE(errorsOf("entity N::A\n  " + name + " U8\n"), "") << name;
      ++members;
    }
    // content() gives an empty text for a file that isn't there, and the loop above would then
    // check nothing and pass. The minimum also fails when the layout of a header changes so much
    // that the search finds hardly a name.
    EXPECT_GE(members, 10) << file;
  }
}

}  // namespace
}  // namespace schema
