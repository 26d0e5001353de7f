/*
 * Walks collections with GenericIf::Iterator and listens to changes through a raw notifiee, both
 * without the static type of the host. The rank tests fill the fixture's host with addresses
 * 10.0.0.n, then change the collection during a walk or start at a given key. Refusals are
 * compared as text, and notifications are counted by a strict mock.
 */
#include <gmock/gmock.h>

#include "Test/Host.h"
#include "commands.h"

// What tools walk and watch.
namespace {

using Kiv::genericIf;
using Kiv::GenericIf;
using Kiv::Ptr;

struct IteratorTest : testing::Test {
  const Ptr<GenericIf> host = genericIf(::Test::hostFactory("h").get());

  void setRank(int last) const { host->set("rank", {rank(last), genericIf(true)}); }
  void deleteRank(int last) const { host->del("rank", {rank(last)}); }
  static Ptr<GenericIf> rank(int last) {
    return genericIf(("10.0.0." + std::to_string(last)).c_str());
  }
};

TEST_F(IteratorTest, SurvivesEveryChange) {
  for (int last : {1, 2, 3, 5, 7}) setRank(last);
  std::string met;
  for (GenericIf::Iterator i(host, "rank"); i; ++i) {
    const std::string key = i.key()->strRep().characters();
    met += key;
    if (key == "'10.0.0.2'") {
      // The current key, the one before and the next one go, so the walk must find its place by
      // key order: it meets the new 4, but not the 2 put back behind it.
      for (int last : {1, 2, 3}) deleteRank(last);
      setRank(4);
      setRank(2);  // was met already
    }
    if (key == "'10.0.0.7'") deleteRank(7);
  }
  EXPECT_EQ(met, "'10.0.0.1''10.0.0.2''10.0.0.4''10.0.0.5''10.0.0.7'");
}

TEST_F(IteratorTest, StartsAtAKey) {
  for (int last : {1, 3, 5}) setRank(last);
  const GenericIf::Iterator present(host, "rank", rank(3));
  ASSERT_TRUE(present);
  EXPECT_STREQ(present.key()->strRep().characters(), "'10.0.0.3'");
  EXPECT_STREQ(present.value()->strRep().characters(), "True");
  // A key without an entry gives an ended iterator, not one at the next entry, 3.
  EXPECT_FALSE(GenericIf::Iterator(host, "rank", rank(2)));
  EXPECT_FALSE(GenericIf::Iterator(host, "vniOfVlan"));
}

TEST_F(IteratorTest, WalksWhatAValueHolds) {
  const Ptr<GenericIf> part = genericIf(::Test::Part());
  part->set("address", {genericIf("10.0.0.1"), genericIf(false)});
  const GenericIf::Iterator i(part, "address");
  ASSERT_TRUE(i);
  EXPECT_STREQ(i.value()->strRep().characters(), "False");
}

TEST_F(IteratorTest, RefusesOthers) {
  const auto walk = [&](const char* attribute) {
    return answerOf([&] { return GenericIf::Iterator(host, attribute).value(); });
  };
  EXPECT_EQ(walk("changes"), "Test::Host.changes is no collection");
  EXPECT_EQ(walk("log"), "Test::Host.log is no collection");
  EXPECT_EQ(walk("entity"), "Test::Host.entity can't be walked");
}

struct Target : GenericIf::NotifieeConst {
  virtual ~Target() = default;
  MOCK_METHOD(void, onRawAttribute, (Kiv::AttributeId id, const void* key), (override));
};

TEST_F(IteratorTest, HearsOfChanges) {
  testing::StrictMock<Target> target;
  const int vniOfVlan = 265;
  const auto isVlan10 = testing::Truly(
      [](const void* key) { return *static_cast<const Bridging::VlanId*>(key) == 10; });
  {
    // Notifications last as long as this handle. After the block it is gone, and the strict mock
    // would fail if the last set were heard.
    const Ptr<Kiv::PtrInterface> notifiee = host->notifiee(&target);
    EXPECT_CALL(target, onRawAttribute(259, nullptr));
    host->set("changes", {genericIf(1)});
    // The value is the same, so no second call is due. Likewise the second del below finds
    // nothing, which leaves two calls for vniOfVlan.
    host->set("changes", {genericIf(1)});
    EXPECT_CALL(target, onRawAttribute(vniOfVlan, isVlan10)).Times(2);
    host->set("vniOfVlan", {genericIf(10), genericIf(5000)});
    host->del("vniOfVlan", {genericIf(10)});
    host->del("vniOfVlan", {genericIf(10)});
  }
  host->set("changes", {genericIf(2)});
}

}  // namespace
