/*
 * Compares the whole dump of one Host, with scalars, collections, values and children, against a
 * literal, so order, indentation and quoting of each line count.
 */
#include "Kiv/reflection/dump.h"

#include <gtest/gtest.h>

#include "Test/Host.h"

namespace {

using Test::Host;  // in a test, Test is its base class

TEST(DumpTest, PrintsATree) {
  const Kiv::ValidPtr<Host> host = ::Test::hostFactory("h");
  host->titleIs("it's");
  host->vniOfVlanIs(10, 5000);
  ::Test::Part part({1, 2}, ::Test::Colour::green);
  part.addressIs(Corvel::IpAddr(0x0a000001), false);
  host->partIs(part);
  const auto card = host->cardIs(Corvel::IntfId("Ethernet1"), "x");
  // This card has no parent here and is merely referred to, so it is printed on one line by name,
  // while Ethernet1, a child, is printed with its attributes.
  card->neighbourIs(::Test::cardFactory(Corvel::IntfId("Ethernet2"), "y").get());
  // The entry refers to the host's own log, so it shows the path h/log.
  host->journalIs("today", host->log());
  EXPECT_STREQ(Kiv::dump(*host).characters(), R"(Test::Host 'h'
  enabled: False
  changes: 0
  colour: 'blue'
  uptime: 0
  title: 'it\'s'
  gateway: '10.0.0.1'
  home: Value('Test::Place', ** {'row': 0, 'column': 0})
  vniOfVlan:
    10: 5000
  hits:
  member:
  part:
    Value('Test::Place', ** {'row': 1, 'column': 2}): Test::Part
      place: Value('Test::Place', ** {'row': 1, 'column': 2})
      colour: 'green'
      shape: 'round'
      label: ''
      weight: 0
      address:
        '10.0.0.1': False
      isSpare: False
  rank:
  journal:
    'today': Test::Log 'h/log'
  card:
    'Ethernet1': Test::Card
      slot: 'Ethernet1'
      model: 'x'
      neighbour: Test::Card 'Ethernet2'
      speed: 0
      port:
      voltage: 230
      load:
  log: Test::Log
    line:
)");
}

}  // namespace
