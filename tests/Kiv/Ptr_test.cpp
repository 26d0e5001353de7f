/*
 * Checks that counted handles end their object exactly once, in one thread and in several,
 * whatever its observers and its destructor do with handles meanwhile. An Object counts its end in
 * an int outside itself and runs functions that a test sets for two critical moments: when the
 * last handle is gone, and in the destructor. SharedPtrTest works with thread-safe counting, which
 * is a switch for the whole process.
 */
#include "Kiv/Ptr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "Kiv/String.h"
#include "Kiv/allocate.h"

namespace {

using Kiv::allocate;
using Kiv::Ptr;
using Kiv::VFPtrInterface;

// An object whose observers and whose destructor do what a test asks for.
struct Object : Kiv::Tracked<Object, Kiv::PtrInterface> {
  explicit Object(int& itsEnds) : ends(itsEnds) {}
  ~Object() override {
    inDestructor();
    ++ends;
  }
  void zeroReferencesIs(bool) override { atZeroReferences(); }

  int& ends;
  std::function<void()> atZeroReferences = [] {};
  std::function<void()> inDestructor = [] {};
  Ptr<Object> next;
  int uses[4] = {};
};

class PtrTest : public testing::Test {
 protected:
  // Declared before `handle`, whose object still counts its end here when the fixture is
  // destroyed.
  int ends = 0;
  Ptr<Object> handle = allocate<Object>(ends);
};

TEST_F(PtrTest, CountsBesideTheFlags) {
  handle->kivMarkedForDeletionIs(true);
  {
    const std::vector<Ptr<Object>> copies(1000, handle);
    // 1000 copies and `handle` itself; the flag set above must not show in the number.
    EXPECT_EQ(handle->references(), 1001u);
  }
  EXPECT_EQ(handle->references(), 1u);
  EXPECT_TRUE(handle->kivMarkedForDeletion());
  EXPECT_TRUE(handle->hasNotificationActive());
  handle = nullptr;
  EXPECT_EQ(ends, 1);
}

TEST_F(PtrTest, AssignsAnObjectThatOnlyTheOldOneKeepsAlive) {
  // The new object hangs on the old one, so it must be held before the old one is let go.
  const std::function<void()> steps[] = {
      [&] { handle.ptrAssign(handle->next.get()); },
      [&] { handle = handle->next; },
      [&] { handle = std::move(handle->next); },
  };
  for (const auto& step : steps) {
    ends = 0;
    handle->next = allocate<Object>(ends);
    step();
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(handle->references(), 1u);
  }
}

TEST_F(PtrTest, EndsOnceAlthoughItsEndTakesAndDropsHandles) {
  Object* const object = handle.get();
  int asked = 0;
  object->atZeroReferences = [&] {
    ++asked;
    // Dropping these handles brings the count to zero again, which must not ask or end a second
    // time.
    Ptr<Object>(Ptr<Object>(object)).ptrAssign(nullptr);
  };
  object->inDestructor = [=] { Ptr<Kiv::PtrInterface>{object}; };
  handle = nullptr;
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(ends, 1);
}

TEST_F(PtrTest, LivesOnWhenAnObserverKeepsIt) {
  Ptr<Object> kept;
  Object* const object = handle.get();
  object->atZeroReferences = [&] { kept = object; };
  handle = nullptr;
  EXPECT_EQ(ends, 0);
  EXPECT_EQ(kept->references(), 1u);
  // Otherwise the observer would keep the object again.
  object->atZeroReferences = [] {};
  kept = nullptr;
  EXPECT_EQ(ends, 1);
}

// What would make a ValidPtr null doesn't compile where the compiler can tell.
template <class Handle>
concept MayBecomeNull = requires(Handle handle, bool isWanted) {
  isWanted ? handle : nullptr;
}
|| std::is_assignable_v<Handle&, std::nullptr_t> || std::is_constructible_v<Handle, std::nullptr_t>;
// Ptr is the counter-check: it shows that the concept can find such a conversion.
static_assert(MayBecomeNull<Ptr<Object>> && !MayBecomeNull<Kiv::ValidPtr<Object>>);

TEST_F(PtrTest, ValidPtrRefusesNull) {
  Kiv::ValidPtr<Object> valid = handle.get();
  EXPECT_TRUE(valid);
  // The plus turns each lambda into a function pointer, so the list has one type.
  for (const auto& make : {
           +[] { Kiv::ValidPtr<Object>(static_cast<Object*>(nullptr)); },
           +[] { Kiv::ValidPtr<Object>(Ptr<Object>()); },
       })
    try {
      make();
      ADD_FAILURE();
    } catch (const Kiv::RangeException& error) {
      EXPECT_STREQ(error.what(), "null ValidPtr");
    }
}

// The thread sanitizer watches these.
class SharedPtrTest : public PtrTest {
 protected:
  // Set after the base class has made `handle` and before other threads start.
  SharedPtrTest() { VFPtrInterface::enableThreadSafePointers = true; }
  ~SharedPtrTest() override { VFPtrInterface::enableThreadSafePointers = false; }

  template <class Work>
  static void inThreads(Work work) {
    // Leaving the function joins the threads, so the caller can look at the results without a
    // lock.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread) threads.emplace_back(work, thread);
  }
};

TEST_F(SharedPtrTest, CountsExactlyWhileTheOwnerSetsFlags) {
  const Kiv::String text("shared"), character("s"), empty;
  inThreads([&](int thread) {
    for (int i = 0; i < 20'000; ++i) {
      const Ptr<Object> copy = handle;
      const Kiv::String copies[] = {text, character, empty, "another"};
      if (thread == 0) handle->kivMarkedForDeletionIs(i % 2);
    }
  });
  EXPECT_EQ(handle->references(), 1u);
  // The last `i` is 19999, which is odd, so the flag ends up set.
  EXPECT_TRUE(handle->kivMarkedForDeletion());
  EXPECT_EQ(text.data()->references(), 1u);
}

TEST_F(SharedPtrTest, EndsOnceWhicheverThreadDropsTheLastHandle) {
  std::vector<int> objectEnds(500);
  std::vector<Ptr<Object>> handles[4];
  for (int& itsEnds : objectEnds) {
    const auto object = allocate<Object>(itsEnds);
    for (auto& ofThread : handles) ofThread.push_back(object);
  }
  inThreads([&](int thread) {
    for (auto& object : handles[thread]) {
      // A plain write without a lock: it must be complete before another thread ends the object,
      // or the sanitizer reports a race.
      ++object->uses[thread];
      object = nullptr;
    }
  });
  EXPECT_THAT(objectEnds, testing::Each(1));
}

TEST_F(SharedPtrTest, EndsOnceWhenAnObserverHandsItToAnotherThread) {
  for (int round = 1; round <= 200; ++round) {
    std::jthread other;
    Object* const object = handle.get();
    object->atZeroReferences = [&, object, asked = 0]() mutable {
      if (++asked > 1) return;
      // The new handle revives the object, and it ends after both threads have let go. If asked
      // again, the observer does nothing, so that the object can end.
      other = std::jthread([last = Ptr<Object>(object)]() mutable {
        ++last->uses[0];
        last = nullptr;
      });
    };
    handle = allocate<Object>(ends);
    other.join();
    EXPECT_EQ(ends, round);
  }
}

}  // namespace
