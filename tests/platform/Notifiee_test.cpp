/*
 * Checks in which order a NotifieeList calls its members, and that it bears what they do
 * meanwhile: leave, join, visit it again, throw, or end themselves and the list. Each call, and
 * each end of a notifiee, adds a character to one string, which the tests compare with the
 * expected course. Two more tests check how a notifiee's registration and flags change.
 */
#include "Kiv/Notifiee.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

#include "Kiv/allocate.h"

namespace {

using Kiv::allocate;
using Kiv::NotifieeList;
using Kiv::Ptr;

std::string calls;  // the names of the notifiees, in the order of their calls

struct Notifiee : Kiv::PtrInterface::NotifieeConst {
  explicit Notifiee(char itsName, bool isVisitedFirst = false)
      : NotifieeConst(isVisitedFirst), name(itsName) {}
  // Shows in calls when the last reference has gone, compared with the calls around it.
  ~Notifiee() override { calls += '~'; }
  void notifierIs(const Ptr<const PtrInterface>&) override {}

  char name;
  std::function<void()> onCall = [] {};
};

// Clears calls first, so a visit within a visit also wipes out what the outer one had noted.
void visit(const NotifieeList& list) {
  calls.clear();
  list.doVisit([](Kiv::PtrInterface::NotifieeConst* member, const void*) {
    auto* notifiee = static_cast<Notifiee*>(member);
    calls += notifiee->name;
    notifiee->onCall();
  });
}

class NotifieeListTest : public testing::Test {
 protected:
  NotifieeListTest() {
    for (auto* notifiee : {&a, &b, &c}) list->newMember(notifiee->get());
  }
  // A test may have ended the list itself.
  ~NotifieeListTest() override {
    if (list) list->deleteAll();
  }

  Ptr<Notifiee> a = allocate<Notifiee>('a'), b = allocate<Notifiee>('b'),
                c = allocate<Notifiee>('c');
  Ptr<Notifiee> ofLog = allocate<Notifiee>('1', true);
  // Optional, so that a notifiee can end it while it is being visited.
  std::optional<NotifieeList> list{std::in_place};
};

TEST_F(NotifieeListTest, VisitsTheAttributeLogFirst) {
  list->newMember(ofLog.get());
  visit(*list);
  EXPECT_EQ(calls, "1abc");
}

// What b does to the list while it is called, and whom this visit and the next one call.
TEST_F(NotifieeListTest, SurvivesChangesDuringAVisit) {
  // Whoever leaves before its turn isn't called, and nobody is skipped or called twice. Who joins
  // during a visit waits for the next one: b, having left and joined again, comes last there, so
  // "acb", while the one of the log comes first, so "1abc".
  struct {
    const char* what;
    std::function<void()> change;
    const char* thisVisit;
    const char* nextVisit;
  } const cases[] = {
      {"an earlier one leaves", [&] { list->deleteMember(a.get()); }, "abc", "bc"},
      {"a later one leaves", [&] { list->deleteMember(c.get()); }, "ab", "ab"},
      {"leaves itself", [&] { list->deleteMember(b.get()); }, "abc", "ac"},
      {"leaves and joins again",
       [&] {
         list->deleteMember(b.get());
         list->newMember(b.get());
       },
       "abc", "acb"},
      {"one of the log joins", [&] { list->newMember(ofLog.get()); }, "abc", "1abc"},
      {"visits the list itself",
       [&] {
         b->onCall = [&] { list->deleteMember(a.get()); };
         // The inner visit clears the "ab" of the outer one and notes "abc", with a leaving during
         // b's call. Then the outer one goes on with c: "abcc".
         visit(*list);
       },
       "abcc", "bc"},
      {"ends the list", [&] { list.reset(); }, "ab", ""},
  };
  for (const auto& [what, change, thisVisit, nextVisit] : cases) {
    list.emplace();
    for (auto* notifiee : {&a, &b, &c}) list->newMember(notifiee->get());
    b->onCall = change;
    visit(*list);
    EXPECT_EQ(calls, thisVisit) << what;
    b->onCall = [] {};
    // visit() would do this, but it isn't called if the list has ended.
    calls.clear();
    if (list) visit(*list);
    EXPECT_EQ(calls, nextVisit) << what;
  }
}

// Once b is reset, only the visit can still keep the notifiee alive. Its name is read after that,
// and its onCall is still running. So the second b comes before the "~", and the "~" before c.
TEST_F(NotifieeListTest, LetsACalledNotifieeEndOnlyAfterItsCall) {
  b->onCall = [this] {
    Notifiee* self = b.get();
    list->deleteMember(self);
    b = nullptr;
    calls += self->name;
  };
  visit(*list);
  EXPECT_EQ(calls, "abb~c");
}

// The same with a single member, whose list ends too. The visit must then neither touch the list
// again nor lose the exception, and must let go of the notifiee on the way out.
TEST_F(NotifieeListTest, ALoneMemberMayEndItselfAndTheList) {
  list->deleteMember(a.get());
  list->deleteMember(c.get());
  b->onCall = [this] {
    Notifiee* self = b.get();
    list.reset();
    b = nullptr;
    calls += self->name;
    throw std::runtime_error("and fail");
  };
  EXPECT_THROW(visit(*list), std::runtime_error);
  EXPECT_EQ(calls, "bb~");
}

// An exception from a must not keep b and c from their calls. That of b is dropped, as only one
// can be passed on.
TEST_F(NotifieeListTest, CallsAllAndPassesOnTheFirstException) {
  a->onCall = [] { throw std::runtime_error("first"); };
  b->onCall = [] { throw std::runtime_error("second"); };
  try {
    visit(*list);
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "first");
  }
  EXPECT_EQ(calls, "abc");
}

TEST_F(NotifieeListTest, TakesNoRoomWithoutMembers) {
  for (auto* notifiee : {&a, &b, &c}) list->deleteMember(notifiee->get());
  EXPECT_TRUE(list->empty());
  // The object itself stays at two pointers, however many members it has.
  EXPECT_EQ(sizeof(NotifieeList), 2 * sizeof(void*));
}

TEST(NotifieeTest, RejoinsOnlyIfItWasRegistered) {
  const auto notifiee = allocate<Notifiee>('n');
  for (const bool registered : {true, false}) {
    notifiee->isRegisteredNotifieeIs(registered);
    // The second time, the notifiee is no longer registered. That must not replace what was
    // remembered the first time, or it wouldn't rejoin.
    for (int i = 0; i < 2; ++i) notifiee->hasNotificationActiveIs(false);
    EXPECT_FALSE(notifiee->isRegisteredNotifiee());
    notifiee->hasNotificationActiveIs(true);
    EXPECT_EQ(notifiee->isRegisteredNotifiee(), registered);
  }
}

TEST(NotifieeTest, TakesOverOnlyTheFlagsOfTheMask) {
  const auto notifiee = allocate<Notifiee>('n');
  EXPECT_EQ(notifiee->notificationFlags(), 0x4000000u);
  notifiee->notificationFlagsIs(0xffffffff);
  // Of all 32 bits, 20 to 22 and 24 stay clear. Bit 26 was set from the start.
  EXPECT_EQ(notifiee->notificationFlags(), 0xfe8fffffu);
}

}  // namespace
