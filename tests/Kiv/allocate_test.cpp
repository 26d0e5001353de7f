/*
 * Checks what allocate does around a constructor: it hands over one reference, turns notification
 * on, and keeps the count of live objects right even when either step throws. Named can fail in
 * both places, depending on its name. Labelled has no tracking of its own and takes its text by
 * constant reference, which shows what happens to an argument that the constructor merely copies.
 */
#include "Kiv/allocate.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using Kiv::allocate;
using Kiv::Name;
using Kiv::Ptr;
using Kiv::String;

struct Named : Kiv::Tracked<Named, Kiv::PtrInterface> {
  explicit Named(Name itsName) : name(std::move(itsName)) {
    // Throws while the object is half made: the tracked base exists already and has to be
    // uncounted again.
    if (name.empty()) throw std::invalid_argument("no name");
  }
  void hasNotificationActiveIs(bool active) override {
    // Runs after the constructor has succeeded, so here allocate has a whole object to give up.
    if (name == "silent") throw std::runtime_error("can't notify");
    PtrInterface::hasNotificationActiveIs(active);
  }

  const Name name;
};

struct Labelled : Kiv::PtrInterface {
  Labelled(const String& itsLabel, int) : label(itsLabel) {}

  const String label;
};

// The record may not exist before the first tracked object, and null then counts as 0.
std::ptrdiff_t objects(const Kiv::AllocTrackTypeInfo* tracked) {
  return tracked ? tracked->objects() : 0;
}

TEST(AllocateTest, CreatesAnObjectThatNotifies) {
  const auto object = allocate<Named>(Name("a name"));
  EXPECT_EQ(object->references(), 1u);
  EXPECT_TRUE(object->hasNotificationActive());
}

TEST(AllocateTest, TracksWhatLives) {
  const auto first = allocate<Named>(Name("the first"));
  const std::ptrdiff_t before = objects(Named::kivAllocTrackTypeInfo_);
  {
    const auto object = allocate<Named>(Name("a name"));
    EXPECT_EQ(objects(Named::kivAllocTrackTypeInfo_), before + 1);
    EXPECT_THROW(allocate<Named>(Name()), std::invalid_argument);
    EXPECT_THROW(allocate<Named>(Name("silent")), std::runtime_error);
    // Neither failure leaves an object behind: the count is still that of the first and of this
    // one.
    EXPECT_EQ(objects(Named::kivAllocTrackTypeInfo_), before + 1);
  }
  EXPECT_EQ(objects(Named::kivAllocTrackTypeInfo_), before);
}

TEST(AllocateTest, TracksAsTheBaseWithoutARecordOfItsOwn) {
  const std::ptrdiff_t before = objects(Kiv::PtrInterface::kivAllocTrackTypeInfo_);
  const auto object = allocate<Labelled>("a label", 0);
  // Labelled derives from PtrInterface without Tracked, so its object counts there.
  EXPECT_EQ(objects(Kiv::PtrInterface::kivAllocTrackTypeInfo_), before + 1);
  EXPECT_EQ(Kiv::PtrInterface::kivAllocTrackTypeInfo_.load()->type(), typeid(Kiv::PtrInterface));
}

// Whatever the constructor does with it, and whether or not it succeeds.
TEST(AllocateTest, TakesTextsFromTheirVariables) {
  Name name("a name"), silent("silent");
  String label("a label");
  const String constant("a constant");
  EXPECT_EQ(allocate<Named>(name)->name, Name("a name"));
  EXPECT_THROW(allocate<Named>(silent), std::runtime_error);
  EXPECT_EQ(allocate<Labelled>(label, 0)->label, String("a label"));
  EXPECT_EQ(allocate<Labelled>(constant, 0)->label, constant);
  // All three variables are left without data, also the one whose allocation threw and the label
  // that was copied. The constant can't be emptied and still equals its copy.
  for (const String* taken : {static_cast<String*>(&name), static_cast<String*>(&silent), &label})
    EXPECT_EQ(taken->data(), nullptr);
}

}  // namespace
