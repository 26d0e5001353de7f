/*
 * Makes random changes to a Host for tests that compare trees afterwards. make() draws an index
 * into `steps`, a table of small functions that change the tree through the helpers of the class.
 * The table is split at `ofSome`, so two objects can change a tree from both ends without touching
 * the same attribute. dropLost() removes the references that may point to entities no longer in
 * the tree. The random numbers come from the caller's generator, which several objects may share.
 */
#pragma once

#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "Test/Host.h"

namespace Test {

using Corvel::IntfId;
using Kiv::Ptr;

/// Changes any attribute of a tree to anything, or creates and deletes entities.
class RandomHost {
 public:
  enum Which { all, some, others };  // each attribute is either among some or among the others

  // The unnamed size is there because expectToBeFollowed() passes its buffer size to whatever it
  // constructs; nothing here depends on it.
  RandomHost(Host& host, std::mt19937& random, std::size_t, Which which = all)
      : host_(host), random_(random), which_(which) {}

  void make() {
    // With 27 steps, `some` draws from 0 to 11 and `others` from 12 to 26: first is 12, and
    // below(15) adds at most 14.
    const unsigned first = which_ == others ? ofSome : 0;
    const unsigned end = which_ == some ? ofSome : unsigned(steps.size());
    steps[first + below(end - first)](*this, host_);
  }
  void dropLost() {
    host_.journalDelAll();
    using Cards = std::decay_t<decltype(host_.card())>;
    for (Cards::IteratorConst card(&host_.card()); card; ++card) card->neighbourIs(nullptr);
  }

 private:
  using Step = void (*)(RandomHost& any, Host& host);
  static const std::vector<Step> steps;
  // Counts the steps up to the deletion of a member. A step put in before that point has to raise
  // it, and the setter and the deleter of an attribute belong on the same side.
  static constexpr unsigned ofSome = 12;

  unsigned below(unsigned limit) { return random_() % limit; }
  // Few distinct values, so that later changes and deletions often hit an entry that is there.
  Bridging::VlanId vlan() { return 1 + below(200); }
  Corvel::IpAddr address() { return Corvel::IpAddr(below(30)); }
  Place place() { return {std::uint16_t(below(3)), std::uint16_t(below(10))}; }
  IntfId slot() { return IntfId(Kiv::String("Ethernet" + std::to_string(below(6)))); }
  Kiv::String text() {
    // About one text in eight may have up to 2999 characters, the others up to 19; an empty one is
    // possible.
    return Kiv::String(std::string(below(below(8) ? 20 : 3000), char('a' + below(26))));
  }
  template <class Change>
  void card(const Change& change) {
    if (const Ptr<Card> card = host_.card(slot())) change(*card);
  }

  Host& host_;
  std::mt19937& random_;
  const Which which_;
};

inline const std::vector<RandomHost::Step> RandomHost::steps = {
    [](auto& any, Host& host) { host.enabledIs(any.below(2)); },
    [](auto&, Host& host) { host.changesInc(1); },
    [](auto& any, Host& host) { host.colourIs(Colour(any.below(3))); },
    [](auto& any, Host& host) { host.uptimeIs(any.below(1000) / 7.0); },
    [](auto& any, Host& host) { host.titleIs(any.text()); },
    [](auto& any, Host& host) { host.homeIs(any.place()); },
    [](auto& any, Host& host) { host.vniOfVlanIs(any.vlan(), any.below(1000)); },
    [](auto& any, Host& host) { host.vniOfVlanDel(any.vlan()); },
    [](auto& any, Host& host) { host.hitsInc(any.place(), 1 + any.below(3)); },
    [](auto& any, Host& host) { host.hitsDel(any.place()); },
    [](auto& any, Host& host) { host.memberIs(any.address(), any.below(2)); },
    [](auto& any, Host& host) { host.memberDel(any.address()); },
    [](auto& any, Host& host) {
      Part part(any.place(), Colour(any.below(3)));
      part.labelIs(any.text());
      host.partIs(part);
    },
    [](auto& any, Host& host) { host.partDel(any.place()); },
    [](auto& any, Host& host) { host.rankIs(any.address(), any.below(2)); },
    [](auto& any, Host& host) { host.rankDel(any.address()); },
    [](auto& any, Host& host) { host.journalIs(any.text(), Ptr<const Log>(host.log())); },
    [](auto& any, Host& host) { any.below(9) ? void() : host.journalDelAll(); },
    [](auto& any, Host& host) { host.logIs(Kiv::Name(any.below(2) ? "x" : "y")); },
    [](auto& any, Host& host) { any.below(4) ? nullptr : host.logDel(); },
    [](auto& any, Host& host) {
      if (host.log()) host.log()->lineIs(1 + any.below(9), any.text());
    },
    [](auto& any, Host& host) {
      const IntfId slot = any.slot();
      if (!host.card(slot)) host.cardIs(slot, any.below(2) ? "a" : "b");
    },
    [](auto& any, Host& host) { any.below(3) ? nullptr : host.cardDel(any.slot()); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.voltageIs(any.below(9)); }); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.loadIs(any.vlan(), any.below(9)); }); },
    [](auto& any, Host&) { any.card([&](Card& card) { card.loadDel(any.vlan()); }); },
    [](auto& any, Host& host) {
      const Ptr<Card> other = host.card(any.slot());
      any.card([&](Card& card) {  // in one direction only: a ring would keep itself alive
        // The neighbour's slot has to be the lesser one, which rules out the card itself too. An
        // empty slot clears the reference.
        if (!other || other->slot() < card.slot()) card.neighbourIs(Ptr<const Device>(other));
      });
    },
};

}  // namespace Test
