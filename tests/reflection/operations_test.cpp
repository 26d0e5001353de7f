/*
 * Checks operations on attributes that are given by name. Many tests hand commands to
 * expectAnswers(), which runs them in order on one object, so a line may depend on what earlier
 * lines have set, and errors are compared by their full text. newHost() gives a test its own Host,
 * and named() supplies the objects that commands mention by a word. The other tests call GenericIf
 * directly, for generations, whole values and creation by type name.
 */
#include "Test/Host.h"
#include "commands.h"
#include "types/Pattern.h"

// What tools do with the attributes of an entity that they know only by name.
namespace {

using Kiv::genericIf;
using Kiv::GenericIf;
using Kiv::Ptr;
using Test::Colour, Test::Host, Test::Part, Test::Place;  // in a test, Test is its base class

Ptr<GenericIf> newHost() { return genericIf(Test::hostFactory("h").get()); }
// A word that isn't listed here is read as a truth value, a number or a text, so none needs an
// entry to become a null object. Each call builds new objects, so this host is never the one under
// test.
Named named() {
  return {{"none", nullptr},
          {"place", genericIf(Place(1, 2))},
          {"part", genericIf(Part({1, 2}, Colour::green))},
          {"journal", genericIf(Test::logFactory("j").get())},
          {"host", newHost()}};
}

TEST(ReflectionTest, Scalars) {
  // Digits become a number, while five becomes a text that is then parsed for the attribute's
  // type. A refused set changes nothing: the colour is still green after grey, and the gateway
  // keeps its first value after 10.1.2.
  expectAnswers(
      newHost(),
      {
          {"get changes", "U64 0"},
          {"set changes 5", "None"},
          {"get changes", "U64 5"},
          {"set changes five",
           "set of Test::Host.changes, value: expected a number, found \"'five'\""},
          {"set changes none", "set of Test::Host.changes, value: expected U64, found None"},
          {"set changes", "set of Test::Host.changes: expected the arguments (value U64), found 0"},
          {"delete changes", "delete of Test::Host.changes is not supported"},
          {"count changes", "count of Test::Host.changes is not supported"},
          {"contains changes", "contains of Test::Host.changes is not supported"},
          {"call changes", "call of Test::Host.changes is not supported"},
          {"get colour", "Test::Colour 'blue'"},
          {"set colour green", "None"},
          {"set colour grey",
           "set of Test::Host.colour, value: Test::Colour: no enumerator is called \"grey\""},
          {"get colour", "Test::Colour 'green'"},
          {"set home place", "None"},
          {"get home", "Test::Place Value('Test::Place', ** {'row': 1, 'column': 2})"},
          {"set gateway 10.1.2",
           "set of Test::Host.gateway, value: expected an IPv4 address, found \"10.1.2\""},
          {"get gateway", "Corvel::IpAddr '10.0.0.1'"},
          {"get missing", "Test::Host has no attribute \"missing\""},
      },
      named());
}

TEST(ReflectionTest, Collections) {
  // A key without an entry answers the default, here 16777216, from get as well as from the second
  // delete; the first delete answers the 5000 that it removed. The key of part is the place inside
  // it, (1, 2), so set needs the value alone and ignores one argument in front of it, but refuses
  // three. Setting a journal entry to none removes it.
  expectAnswers(
      newHost(),
      {
          {"set vniOfVlan 10 5000", "None"},
          {"get vniOfVlan 10", "Vxlan::VniOrNone 5000"},
          {"get vniOfVlan 11", "Vxlan::VniOrNone 16777216"},
          {"get vniOfVlan",
           "get of Test::Host.vniOfVlan: expected the arguments (key Bridging::VlanId), found 0"},
          {"set vniOfVlan 4095 1",
           "set of Test::Host.vniOfVlan, key: VlanId::value < 1 or > 4094 not allowed"},
          {"set vniOfVlan 5000",
           "set of Test::Host.vniOfVlan: expected the arguments (key Bridging::VlanId, value "
           "Vxlan::VniOrNone), found 1"},
          {"contains vniOfVlan 10", "bool True"},
          {"contains vniOfVlan 11", "bool False"},
          {"count vniOfVlan", "U32 1"},
          {"delete vniOfVlan 10", "Vxlan::VniOrNone 5000"},
          {"delete vniOfVlan 10", "Vxlan::VniOrNone 16777216"},
          {"count vniOfVlan", "U32 0"},
          {"call vniOfVlan", "call of Test::Host.vniOfVlan is not supported"},
          // A false member is one.
          {"set member 10.0.0.1 False", "None"},
          {"contains member 10.0.0.1", "bool True"},
          {"get member 10.0.0.1", "bool False"},
          // An element holds its key.
          {"set part part", "None"},
          {"get part place",
           "Test::Part Value('Test::Part', ** {'place': Value('Test::Place', ** {'row': 1, "
           "'column': 2}), 'colour': 'green', 'shape': 'round', 'label': '', 'weight': 0, "
           "'address': None, 'isSpare': False})"},
          {"set part none part", "None"},  // whatever else is given
          {"set part part part part",
           "set of Test::Host.part: expected the arguments (value Test::Part), found 3"},
          // There is no entry without an entity.
          {"set journal a journal", "None"},
          {"get journal a", "Test::Log 'j'"},
          {"get journal b", "None"},
          {"set journal a none", "None"},
          {"contains journal a", "bool False"},
          {"set journal a host",
           "set of Test::Host.journal, value: expected Test::Log, found Test::Host 'h'"},
      },
      named());
}

TEST(ReflectionTest, TellsThatACollectionChanged) {
  const Ptr<GenericIf> host = newHost();
  // The command words of expectAnswers() don't include generation, so it is asked for directly.
  const auto generation = [&] {
    return Kiv::valueOf<std::uint32_t>(
        *host->attributeOp(Kiv::GenericAttributeOp::generation, "card", {}));
  };
  const std::uint32_t atFirst = generation();
  host->set("card", {genericIf("Ethernet1"), genericIf("x")});
  const std::uint32_t withOne = generation();
  EXPECT_NE(withOne, atFirst);
  // The same slot and model find the card that is there, so nothing changes and the generation
  // stays.
  host->set("card", {genericIf("Ethernet1"), genericIf("x")});
  EXPECT_EQ(generation(), withOne);
  host->del("card", {genericIf("Ethernet1")});
  EXPECT_NE(generation(), withOne);
}

TEST(ReflectionTest, Children) {
  // Setting a child creates it, or finds it if the constructor arguments agree; another model for
  // the same slot is an error, not a replacement. A deleted card lives on as the answer but has
  // lost its parent, so h/card/Ethernet1 becomes Ethernet1. The log is a single child without a
  // key, there from the start, and get answers None once it is deleted.
  expectAnswers(
      newHost(),
      {
          {"set card Ethernet1 x", "Test::Card 'h/card/Ethernet1'"},
          {"set card Ethernet1 x", "Test::Card 'h/card/Ethernet1'"},
          {"set card Ethernet1 y",
           "Reinstantiating the entity with name '' where constructor parameter attribute _model "
           "has a different value of 'y' than the current value of 'x' not allowed"},
          {"set card Ethernet1",
           "set of Test::Host.card: expected the arguments (slot Corvel::IntfId, model "
           "Kiv::String), found 1"},
          {"get card Ethernet1", "Test::Card 'h/card/Ethernet1'"},
          {"get card Ethernet2", "None"},
          {"count card", "U32 1"},
          {"delete card Ethernet1", "Test::Card 'Ethernet1'"},
          {"delete card Ethernet1", "None"},
          {"get log", "Test::Log 'h/log'"},
          {"set log l", "Test::Log 'h/log/l'"},
          {"delete log", "Test::Log 'l'"},
          {"get log", "None"},
          {"contains log", "contains of Test::Host.log is not supported"},
      });
}

// Its observer deletes it, and lets go of all that was asked.
TEST(ReflectionTest, AnswersAChildThatIsDeletedAtOnce) {
  // onCard() runs inside the set that creates the card. It deletes the card and drops the handle
  // through which set was called, so the running operation itself must keep alive what it still
  // needs.
  struct Remover : Host::Notifiee {
    void onCard(Corvel::IntfId slot) override {
      notifier()->cardDel(slot);
      asked = nullptr;
    }
    Ptr<GenericIf> asked;
  };
  const auto remover = Kiv::allocate<Remover>();
  Ptr<Host> host = ::Test::hostFactory("h");
  remover->notifierIs(host);
  remover->isRegisteredNotifieeIs(true);
  // With a strong reference the observer would keep the host alive, and the last check would fail.
  remover->isWeakReferenceIs(true);
  remover->asked = genericIf(host.get());
  host = nullptr;
  // There is room for one command only: expectAnswers() refers to asked itself, which is null once
  // the card has been reported.
  expectAnswers(remover->asked, {{"set card Ethernet1 x", "Test::Card 'Ethernet1'"}});
  EXPECT_EQ(remover->notifier(), nullptr);
}

TEST(ReflectionTest, WhatIsComputed) {
  // 65535 + 2 gives 65537, so the result is wider than the U16 arguments, while an argument of
  // 65536 is refused and not wrapped to 0. cardCount answers to get and sum to call, and neither
  // takes the other's operation.
  expectAnswers(
      newHost(),
      {
          {"set card Ethernet1 x", "Test::Card 'h/card/Ethernet1'"},
          {"get maxCards", "U16 8"},
          {"set maxCards 9", "set of Test::Host.maxCards is not supported"},
          {"get cardCount", "U32 1"},
          {"call cardCount", "call of Test::Host.cardCount is not supported"},
          {"call sum 65535 2", "U32 65537"},
          {"call sum 65536 2",
           "call of Test::Host.sum, a: expected a number from 0 to 65535, found 65536"},
          {"call sum 1", "call of Test::Host.sum: expected the arguments (a U16, b U16), found 1"},
          {"get sum", "get of Test::Host.sum is not supported"},
          {"call reset", "None"},
          {"set reset 1", "set of Test::Host.reset is not supported"},
      });
}

TEST(ReflectionTest, InheritedAttributes) {
  const Ptr<GenericIf> host = newHost();
  const Ptr<GenericIf> card = host->set("card", {genericIf("Ethernet1"), genericIf("x")});
  // The card's own name is empty; its full name consists of the parent's name, the attribute and
  // the key. neighbour is declared for Test::Device, so it takes a card, even this one, but no
  // host.
  expectAnswers(
      card,
      {
          {"get name", "Kiv::Name ''"},
          {"get fullName", "Kiv::Name 'h/card/Ethernet1'"},
          {"get parent", "Test::Host 'h'"},
          {"set parent none", "set of Test::Card.parent is not supported"},
          {"get parentAttrName", "Kiv::String 'card'"},
          {"get slot", "Corvel::IntfId 'Ethernet1'"},
          {"set slot Ethernet2", "set of Test::Card.slot is not supported"},
          {"set isFast True", "None"},
          {"get speed", "U32 1000"},
          {"get fastSpeed", "U32 1000"},
          {"set neighbour card", "None"},
          {"get neighbour", "Test::Card 'h/card/Ethernet1'"},
          {"set neighbour host",
           "set of Test::Card.neighbour, value: expected Test::Device, found Test::Host 'h'"},
          {"set neighbour none", "None"},
          {"get neighbour", "None"},
          {"get controller", "None"},
          {"set port 7 True", "None"},
          {"count port", "U32 1"},
          {"get voltage", "U16 230"},
      },
      {{"none", nullptr}, {"card", card}, {"host", host}});
}

TEST(ReflectionTest, ValuesAsObjects) {
  // This handle holds a Part that can be changed, except for the place, which is its key. get
  // answers False for an address without an entry too, so contains is what tells the two apart.
  expectAnswers(genericIf(Part({1, 2}, Colour::green)),
                {
                    {"get place", "Test::Place Value('Test::Place', ** {'row': 1, 'column': 2})"},
                    {"set place place", "set of Test::Part.place is not supported"},
                    {"set shape square", "None"},
                    {"get shape", "Test::Part::Shape 'square'"},
                    {"set weight 2", "None"},
                    {"get weight", "double 2"},
                    {"get address 10.0.0.1", "bool False"},
                    {"contains address 10.0.0.1", "bool False"},
                    {"set address 10.0.0.1 True", "None"},
                    {"get address 10.0.0.1", "bool True"},
                    {"count address", "U32 1"},
                    {"delete address 10.0.0.1", "bool True"},
                    {"call isBeside part", "bool True"},
                    {"call isBeside place",
                     "call of Test::Part.isBeside, other: expected Test::Part, found Test::Place "
                     "Value('Test::Place', ** {'row': 1, 'column': 2})"},
                },
                named());
}

// An enumeration's attributes are its enumerators.
TEST(ReflectionTest, Enumerations) {
  expectAnswers(genericIf(Colour::green),
                {{"get red", "get of Test::Colour.red is not supported"},
                 {"set red 1", "set of Test::Colour.red is not supported"},
                 {"count red", "count of Test::Colour.red is not supported"}});
}

// The operations that ask for a value as a whole.
TEST(ReflectionTest, ComparesValues) {
  // They differ in the second member only, so the order has to look beyond the first.
  const Ptr<GenericIf> small = genericIf(Place(1, 2)), great = genericIf(Place(1, 3));
  EXPECT_TRUE(small->equals(*genericIf(Place(1, 2))));
  EXPECT_FALSE(small->equals(*great));
  EXPECT_TRUE(small->lessThan(*great));
  EXPECT_FALSE(great->lessThan(*small));
  EXPECT_FALSE(small->isDefault());
  EXPECT_TRUE(genericIf(Place())->isDefault());
  // red is the default of the type, although a new Host has the colour blue.
  EXPECT_TRUE(genericIf(Colour::red)->isDefault());
  EXPECT_EQ(small->hash(), Place(1, 2).hash());

  const Ptr<GenericIf> part = genericIf(Part()), host = newHost();
  const auto errorOf = [](auto operation) {
    // The comma drops any result and answers null, so an operation that isn't refused shows up as
    // None.
    return answerOf([&] { return operation(), nullptr; });
  };
  // The host supports none of these three. A Part has equality, since the last error is about the
  // other's type, but neither order nor hash.
  EXPECT_EQ(errorOf([&] { host->isDefault(); }), "default test of Test::Host is not supported");
  EXPECT_EQ(errorOf([&] { host->equals(*host); }), "equality of Test::Host is not supported");
  EXPECT_EQ(errorOf([&] { host->lessThan(*host); }), "order of Test::Host is not supported");
  EXPECT_EQ(errorOf([&] { part->lessThan(*part); }), "order of Test::Part is not supported");
  EXPECT_EQ(errorOf([&] { part->hash(); }), "Test::Part has no hash");
  EXPECT_EQ(
      errorOf([&] { part->equals(*small); }),
      "expected Test::Part, found Test::Place Value('Test::Place', ** {'row': 1, 'column': 2})");
}

// Through a const handle nothing can be changed, nor through what it leads to.
TEST(ReflectionTest, KeepsConst) {
  const Kiv::ValidPtr<Host> host = ::Test::hostFactory("h");
  // The cast decides: the same host through a pointer to non-const would accept changes.
  const Ptr<GenericIf> handle = genericIf(static_cast<const Host*>(host.get()));
  expectAnswers(handle, {{"get changes", "U64 0"},
                         {"set changes 1", "set of Test::Host.changes: the object is const"},
                         {"delete log", "delete of Test::Host.log: the object is const"},
                         {"call reset", "call of Test::Host.reset: the object is const"},
                         {"call sum 1 2", "U32 3"}});
  expectAnswers(handle->get("log"),
                {{"set line 1 x", "set of Test::Log.line: the object is const"}});
}

// What it answers is a copy.
TEST(ReflectionTest, LetsNobodyChangeAValueInVain) {
  const Ptr<GenericIf> host = newHost();
  host->set("part", {genericIf(Part({1, 2}, Colour::green))});
  // Both ways to an element are tried, get with its key and the iterator. A weight set on a copy
  // would be lost, so it is refused; isBeside is allowed.
  for (const Ptr<GenericIf>& part :
       {host->get("part", {genericIf(Place(1, 2))}), GenericIf::Iterator(host, "part").value()})
    expectAnswers(part,
                  {{"set weight 2", "set of Test::Part.weight: the object is const"},
                   {"call isBeside part", "bool True"}},
                  named());
}

TEST(ReflectionTest, ReadsWhatItHasWritten) {
  // Among the samples are the quote in it's, which needs an escape, and 0.1, which has no exact
  // binary form and must still come back equal.
  for (const Ptr<GenericIf>& value :
       {genericIf(true), genericIf("it's"), genericIf(0.1), genericIf(Colour::green),
        genericIf(Place(1, 2)), genericIf(Corvel::IpAddr("10.0.0.1"))})
    EXPECT_TRUE(value->equals(*genericIfFromStrRep(value->type(), value->strRep())))
        << value->strRep();
  // True is read and ish remains, which is an error because the text must be one whole value.
  EXPECT_EQ(answerOf([] { return genericIfFromStrRep(Kiv::kivTypeOf<bool>(), "Trueish"); }),
            "expected the end of the text, found \"ish\"");
}

TEST(ReflectionTest, CreatesByName) {
  // A type is found by name only once the process knows it, so this comes before the first
  // creation.
  for (const Kiv::KivType* type : types::Pattern) Kiv::typeNodeIs(type);
  const auto create = [](const char* type, const Kiv::GenericArguments& arguments) {
    return answerOf([&] { return Kiv::createGenericIf(type, arguments); });
  };
  EXPECT_EQ(create("Test::Card", {genericIf("Ethernet1"), genericIf("x")}),
            "Test::Card 'Ethernet1'");
  EXPECT_EQ(create("Test::Bag", {}), "Test::Bag ''");
  EXPECT_EQ(create("Test::Place", {genericIf(1), genericIf(2)}),
            "Test::Place Value('Test::Place', ** {'row': 1, 'column': 2})");
  EXPECT_EQ(create("Test::Place", {genericIf(1), genericIf(65536)}),
            "constructor of Test::Place, column: expected a number from 0 to 65535, found 65536");
  EXPECT_EQ(create("Test::Place", {}),
            "constructor of Test::Place: expected the arguments (row U16, column U16), found 0");
  // Colour is known but has no constructor to call, which gives another error than a name that no
  // type has.
  EXPECT_EQ(create("Test::Colour", {}), "Test::Colour can't be created from arguments");
  EXPECT_EQ(create("Test::None", {}), "no type is called Test::None");
}

}  // namespace
