/*
 * Runs the tree map beside a std::map and checks the tree's own rules after each random step, then
 * looks at walks, node ends, replacement and copying. Map::check() follows the child links while
 * content() uses an iterator, so links and walks are tested apart. Nodes report their end to
 * `onEnd` and take their memory from `room`; both are globals that the fixture resets after each
 * test.
 */
#include "Kiv/RbTreeMap.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <new>
#include <vector>

#include "../Random.h"

namespace {

using Kiv::allocate;
using Kiv::Ptr;
using Kiv::RbTreeLinks;

using Key = std::uint32_t;

std::function<void(Key)> onEnd;  // called by each node
int room = -1;                   // the number of nodes that there is memory for, if not negative

struct Node : Kiv::RbTreeNode<Node, Key, int> {
  using RbTreeNode::RbTreeNode;
  ~Node() override {
    if (onEnd) onEnd(key);
  }
  static void* operator new(std::size_t size) {
    if (room == 0) throw std::bad_alloc();
    if (room > 0) --room;
    return RbTreeNode::operator new(size);
  }
};

class Map : public Kiv::RbTreeMap<Node, Key, int> {
 public:
  Map() = default;
  Map(std::initializer_list<Key> keys) {
    for (const Key key : keys) insert(key);
  }
  void insert(Key key, int value = 0) { newMember(allocate<Node>(key, value)); }

  std::map<Key, int> content() const {
    std::map<Key, int> result;
    // std::map sorts for itself, so the order of the tree is left to check().
    for (IteratorConst i(this); i; ++i) result.emplace_hint(result.end(), i->key, i->value);
    return result;
  }

  void check() const {
    std::uint32_t nodes = 0;
    const auto* root = static_cast<const Node*>(rootG());
    if (root) {
      EXPECT_EQ(root->mapLinks.parent, nullptr);
      EXPECT_FALSE(root->mapLinks.isRed);
    }
    // 64-bit limits leave room above the highest 32-bit key, whose successor would otherwise wrap
    // around to 0.
    blackHeight(root, 0, UINT64_MAX, nodes);
    EXPECT_EQ(nodes, count());
  }

 private:
  // Of a subtree whose keys are at least `from` and less than `to`.
  static int blackHeight(const Node* node, std::uint64_t from, std::uint64_t to,
                         std::uint32_t& nodes) {
    if (!node) return 0;
    ++nodes;
    // The link from above is the sole holder. So check() needs a moment when no iterator or handle
    // of a test holds a node.
    EXPECT_EQ(node->references(), 1u);
    EXPECT_TRUE(from <= node->key && node->key < to);
    const RbTreeLinks& links = node->mapLinks;
    int heights[2];
    for (const bool side : {RbTreeLinks::left, RbTreeLinks::right}) {
      const auto* child = static_cast<const Node*>(links.children[side].get());
      if (child) {
        EXPECT_EQ(child->mapLinks.parent, &links);
        EXPECT_FALSE(links.isRed && child->mapLinks.isRed);
      }
      heights[side] = side == RbTreeLinks::left
                          ? blackHeight(child, from, node->key, nodes)
                          : blackHeight(child, std::uint64_t{node->key} + 1, to, nodes);
    }
    EXPECT_EQ(heights[0], heights[1]);
    // Counts the black nodes on a path down, which must be the same on both sides: a black leaf
    // gives 1, a red one 0.
    return heights[0] + !links.isRed;
  }
};

class RbTreeMapTest : public testing::Test {
 protected:
  ~RbTreeMapTest() override {
    // Functions in `onEnd` may refer to variables of their test, which are gone when the next one
    // starts.
    onEnd = nullptr;
    room = -1;
  }
};

// Each value is the number of the step that stored it.
TEST_F(RbTreeMapTest, IsAnOrderedMap) {
  ::Test::Random random;
  // Few keys mean many replacements and hits, many keys a deeper tree.
  for (const Key keys : {8, 60, 1000}) {
    Map map;
    std::map<Key, int> model;
    const auto valueOf = [](const Node* node) { return node ? node->value : -1; };
    const auto valueAt = [&](auto place) { return place == model.end() ? -1 : place->second; };
    for (int step = 0; step < 4000 && !HasFailure(); ++step) {
      const Key key = random() % keys;
      const std::uint32_t generation = map.generation();
      const bool grows = step / 500 % 2 == 0;
      // About six of eight steps insert in a growing phase of 500 steps, two of eight in a
      // shrinking one.
      if (random() % 8 < (grows ? 6 : 2)) {
        map.insert(key, step);
        model[key] = step;
        EXPECT_NE(map.generation(), generation);
      } else {
        const Ptr<Node> removed = map.deleteMember(key);
        // Compared before the next line erases the key from the model.
        EXPECT_EQ(valueOf(removed.get()), valueAt(model.find(key)));
        EXPECT_EQ(map.generation() != generation, model.erase(key) == 1);
      }
      map.check();
      EXPECT_EQ(map.content(), model);
      const Key sought = random() % keys;
      EXPECT_EQ(valueOf(map[sought]), valueAt(model.find(sought)));
      EXPECT_EQ(valueOf(map.findNext(sought)), valueAt(model.upper_bound(sought)));
    }
  }
}

// What happens while a walk over 1, 3, 5, 7 stands on 3, and where it goes on.
TEST_F(RbTreeMapTest, WalkSurvivesChanges) {
  struct {
    const char* what;
    std::function<void(Map&)> change;
    std::vector<Key> rest;
  } const cases[] = {
      {"nothing", [](Map&) {}, {5, 7}},
      {"the node leaves", [](Map& map) { map.deleteMember(3); }, {5, 7}},
      {"the next one leaves", [](Map& map) { map.deleteMember(5); }, {7}},
      {"it and all behind it leave",
       [](Map& map) {
         for (const Key key : {3, 5, 7}) map.deleteMember(key);
       },
       {}},
      {"the node is replaced", [](Map& map) { map.insert(3); }, {5, 7}},
      {"others join",
       [](Map& map) {
         for (const Key key : {2, 4, 8}) map.insert(key);
       },
       {4, 5, 7, 8}},
      {"the map is assigned",
       [](Map& map) {
         map = Map{2, 3, 4};
       },
       {4}},
  };
  for (const auto& [what, change, rest] : cases) {
    SCOPED_TRACE(what);
    Map map{1, 3, 5, 7};
    Map::IteratorConst walk(&map, 3);
    change(map);
    EXPECT_EQ(walk->key, 3u);
    std::vector<Key> met;
    // It steps before it reads, so 3 itself isn't collected. A copy walks so that `walk` can be
    // checked once more below.
    for (Map::IteratorConst copy(walk); ++copy;) met.push_back(copy->key);
    EXPECT_EQ(met, rest);
    EXPECT_EQ(walk->key, 3u);
  }
}

TEST_F(RbTreeMapTest, DeletesWhileWalking) {
  Map map{4, 1, 3, 2, 5};
  std::vector<Key> ended;
  onEnd = [&](Key key) { ended.push_back(key); };
  // The iterator keeps the removed node until its step, so the nodes end in the order of the walk.
  for (Map::Iterator i(&map); i; ++i) map.deleteMember(i->key);
  EXPECT_EQ(ended, (std::vector<Key>{1, 2, 3, 4, 5}));
  EXPECT_EQ(map.count(), 0u);
}

// The step from 1 to 2 ends 1, which removes 2.
TEST_F(RbTreeMapTest, GoesOnWhenAStepRemovesItsNode) {
  Map map{1, 2, 3, 4};
  Map::IteratorConst walk(&map);
  map.deleteMember(1);
  onEnd = [&](Key key) {
    if (key == 1) map.deleteMember(2);
  };
  ++walk;
  // 2 is no longer in the map, but the walk had taken hold of it before 1 ended.
  EXPECT_EQ(walk->key, 2u);
  ++walk;
  EXPECT_EQ(walk->key, 3u);
}

TEST_F(RbTreeMapTest, StartsAtAKeyOrBehindIt) {
  const Map map{0, 3};
  const Map empty;
  struct {
    Map::IteratorConst iterator;
    int key;  // -1 at the end
    // True in these cases just where the walk stands on a key above 0; a start at key 0 is like
    // one at the beginning.
    bool hasBookmark;
  } const cases[] = {
      {Map::IteratorConst(&map), 0, false},       {Map::IteratorConst(&map, 0), 0, false},
      {Map::IteratorConst(&map, 1), 3, true},     {Map::IteratorConst(&map, 3), 3, true},
      {Map::IteratorConst(&map, 4), -1, false},   {Map::IteratorConst(&empty), -1, false},
      {Map::IteratorConst(&empty, 0), -1, false}, {Map::IteratorConst(nullptr), -1, false},
  };
  for (const auto& [iterator, key, hasBookmark] : cases) {
    EXPECT_EQ(iterator ? static_cast<int>(iterator->key) : -1, key);
    EXPECT_EQ(iterator.hasBookmark(), hasBookmark);
  }
}

TEST_F(RbTreeMapTest, KeepsReplacedNodeForItsHolder) {
  Map map{1, 2, 3};
  const Ptr<Node> old = map[2];
  map.insert(2, 9);
  EXPECT_EQ(map.count(), 3u);
  EXPECT_EQ(map[2]->value, 9);
  EXPECT_EQ(old->value, 0);
  // Puts the old node back in place of its successor. The second call replaces the node by itself,
  // which must neither end nor lose it.
  map.newMember(old);
  map.newMember(old);
  EXPECT_EQ(map[2], old.get());
}

// The end of each node looks at the map and, every second time, removes another one.
TEST_F(RbTreeMapTest, EndsAllNodesThatNobodyHolds) {
  // Outlives the map, and the end of its node isn't counted, hence 99,999 of 100,000.
  Ptr<Node> held;
  int ended = 0;
  {
    Map map;
    for (Key key = 0; key < 100'000; ++key) map.insert(key);
    held = map[50'000];
    // Nodes end within the destructor of the base class, when the Map part is already gone, so the
    // function must use the base.
    onEnd = [&ended, &base = static_cast<Map::RbTreeMap&>(map)](Key key) {
      ++ended;
      EXPECT_EQ(base[key], nullptr);
      if (key % 2 == 0) base.deleteMember(key + 1);
    };
  }
  // `ended` is destroyed before `held`, whose node would still report to it.
  onEnd = nullptr;
  EXPECT_EQ(ended, 99'999);
}

TEST_F(RbTreeMapTest, CopyIsIndependentAndAllOrNothing) {
  Map source;
  for (Key key = 0; key < 100; ++key) source.insert(key, static_cast<int>(key));
  Map copy(source);
  copy.check();
  EXPECT_EQ(copy.content(), source.content());

  const auto before = copy.content();
  // Makes the two maps differ, so a partial assignment would show. It allocates a node itself and
  // so comes before `room` is set.
  source.insert(7, 0);
  // Enough for half of the 100 nodes, so the copy fails midway.
  room = 50;
  EXPECT_THROW(copy = source, std::bad_alloc);
  copy.check();
  EXPECT_EQ(copy.content(), before);
}

}  // namespace
