#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <optional>

#include "anyChanges.h"
#include "randomTree.h"
#include "tests/Mem/tables.h"

// Several processes write in one tree at random, while connections are cut: its owner, a peer, a
// process in the middle and one behind that. Each makes sure of the children on its way, and has
// values that nobody else sets.
namespace Test {
namespace {

using Kiv::Entity;

enum : unsigned { owner, peer, middle, behind, writers };

Entity* entityOf(const Value& object) {
  return static_cast<Entity*>(object->voidPtrIs(&Kiv::kivTypeOf<Entity>()));
}

/// What a writer was the latest to set or to delete, and where.
struct Latest {
  void repeat() {
    if (arguments.empty())
      object->del(attribute.name, key);
    else
      object->set(attribute.name, arguments);
    text = textNow();
  }
  Kiv::String textNow() const {
    const bool isThere = key.empty() || object->contains(attribute.name, key);
    const Value value = isThere ? object->get(attribute.name, key) : nullptr;
    return value ? value->strRep() : "nothing";
  }

  Value object;
  const KivAttr& attribute;
  GenericArguments key;
  GenericArguments arguments;  // none for a deletion
  Kiv::String text = {};
};

class Writer {
 public:
  /// Children are created from the same arguments by all: those that `children` has by path.
  Writer(unsigned number, AnyChanges& any, std::map<std::string, GenericArguments>& children)
      : number_(number), any_(any), children_(children) {}

  Entity* tree() const { return tree_ ? entityOf(tree_) : nullptr; }
  void treeIs(Entity* tree) { tree_ = Kiv::genericIf(tree); }

  /// Changes a value somewhere in the tree, or deletes a child.
  void write();
  /// What was on its way when the connection was lost.
  void writeAgain() {
    for (auto& [path, latest] : latest_)
      if (isInTree(latest.object)) latest.repeat();
  }
  void dropLost() { dropLost(tree_); }
  void expectWritten() const {
    for (const auto& [path, latest] : latest_) {
      const bool isReference = latest.attribute.flags & KivAttr::entity;
      if (!isInTree(latest.object) || (isReference && !isInTree(latest.arguments.back()))) continue;
      EXPECT_EQ(latest.textNow(), latest.text) << path;
    }
  }

 private:
  bool isOwn(const std::string& path) const {
    return std::hash<std::string>()(path) % writers == number_;
  }
  bool isInTree(const Value& object) const {
    const Entity* top = object ? entityOf(object) : nullptr;
    while (top && top->parent()) top = top->parent().get();
    return top == tree();
  }
  void set(const std::string& path, Latest latest) {
    latest.repeat();
    latest_.erase(path);
    latest_.emplace(path, latest);
  }
  void refer(const std::string& path, const Value& object);
  void dropLost(const Value& object);

  const unsigned number_;
  AnyChanges& any_;
  std::map<std::string, GenericArguments>& children_;
  Value tree_;
  std::array<Value, 4> seen_;  // some of the children on its way
  std::map<std::string, Latest> latest_;
};

void Writer::write() {
  std::string path;
  for (Value object = tree_; any_.below(8) > 0;) {
    refer(path, object);
    const auto attributes = attributesOf(object->type());
    if (attributes.empty()) return;
    const auto [attribute, arguments, key] = any_.of(attributes);
    path = path + '/' + attribute.name;
    if (!key.empty()) path += key.front()->strRep().characters();
    const bool isChild = attribute.flags & KivAttr::child;
    const bool isDeletion = (isChild || !key.empty()) && any_.below(8) == 0;
    if (isChild && !isDeletion) {
      const auto& its = children_.try_emplace(path, arguments).first->second;
      object = object->set(attribute.name, its);
      seen_[any_.below(seen_.size())] = object;
      continue;
    }
    if (!isOwn(path)) return;
    if (isChild) return void(object->del(attribute.name, key));
    return set(path, {object, attribute, key, isDeletion ? GenericArguments() : arguments});
  }
}

/// Lets the object refer to another one, in one direction: a ring would keep itself alive.
void Writer::refer(const std::string& path, const Value& object) {
  const Value& target = seen_[any_.below(seen_.size())];
  if (!target || !isInTree(target) || !(object->strRep() < target->strRep())) return;
  for (const KivAttr& each : object->type().allAttributes()) {
    const auto flags = each.flags & (KivAttr::streamed | KivAttr::entity | KivAttr::child);
    if (flags != (KivAttr::streamed | KivAttr::entity)) continue;
    const std::string its = path + '/' + each.name;
    if (!target->type().is(*each.type) || !isOwn(its)) continue;
    const GenericArguments key(each.keyType ? 1 : 0, Kiv::genericIf("key"));
    GenericArguments arguments = key;
    arguments.push_back(target);
    set(its, {object, each, key, arguments});
  }
}

/// References to what has left the tree can't arrive.
void Writer::dropLost(const Value& object) {
  for (const KivAttr& each : object->type().allAttributes()) {
    if (!(each.flags & KivAttr::entity) || !(each.flags & KivAttr::streamed)) continue;
    const bool isChild = each.flags & KivAttr::child;
    if (each.keyType) {
      for (Kiv::GenericIf::Iterator entry(object, each.name); entry; ++entry)
        if (isChild)
          dropLost(entry.value());
        else if (!isInTree(entry.value()))
          object->del(each.name, {entry.key()});
    } else if (const Value held = object->get(each.name)) {
      if (isChild)
        dropLost(held);
      else if (!isInTree(held))
        object->set(each.name, {nullptr});
    }
  }
}

/// Has the tree, and passes it on to those who mount it from here.
struct Process {
  Process(Pelto::EventLoop& loop, std::size_t bufferSize, const Writer& its)
      : writer(its), offered(loop, bufferSize) {}

  void mount(const Relay& over, Pelto::EventLoop& loop, std::size_t bufferSize) {
    mounted.emplace(loop, over.path(), bufferSize);
    root = &mounted->mount("tree", writable, [this](const MountedRoots::Root& its) {
      writer.treeIs(its.entity.get());
      if (its.state == State::absent) offered.rootDel("tree");
      if (its.state != State::inStep) return;
      writer.writeAgain();
      offered.rootIs("tree", its.entity, writable);
    });
  }

  bool isInStep() const { return !root || root->state == State::inStep; }

  Writer writer;
  OfferedRoots offered;
  std::optional<MountedRoots> mounted;
  const MountedRoots::Root* root = nullptr;  // none at the owner
};

void expectAllToBeKept(const KivType& type, std::mt19937& random, std::size_t bufferSize) {
  const TestClock clock;  // so that nobody waits to connect again
  AnyChanges any(random, 5);
  std::map<std::string, GenericArguments> children;
  const Value tree = any.create(type);
  Pelto::EventLoop loop;
  std::deque<Process> all;
  for (unsigned i = 0; i < writers; ++i)
    all.emplace_back(loop, bufferSize, Writer(i, any, children));
  Relay toOwner(loop, all[owner].offered, 1 + any.below(5000));
  Relay toMiddle(loop, all[middle].offered, 1 + any.below(5000));
  all[owner].writer.treeIs(entityOf(tree));
  all[owner].offered.rootIs("tree", entityOf(tree), writable);
  for (const unsigned each : {peer, middle, behind})
    all[each].mount(each == behind ? toMiddle : toOwner, loop, bufferSize);
  for (int round = 1; round <= 50; ++round) {
    for (Process& each : all)
      for (unsigned count = any.below(20); count > 0 && each.writer.tree(); --count)
        each.writer.write();
    for (unsigned turns = any.below(30); turns > 0; --turns) loop.dispatch();
    if (any.below(10) == 0) (any.below(2) ? toOwner : toMiddle).cut();
    if (round % 10 > 0) continue;
    settle(loop);
    ASSERT_TRUE(becomes(loop, [&] {
      clock.pass(std::chrono::seconds(1));
      return std::ranges::all_of(all, &Process::isInStep);
    }));
    settle(loop);
    for (Process& each : all) each.writer.dropLost();
    settle(loop);
    for (const Process& each : all) {
      ASSERT_EQ(dump(*each.writer.tree()), dump(*all[owner].writer.tree()));
      each.writer.expectWritten();
    }
  }
}

struct Writers : testing::TestWithParam<std::size_t> {};

TEST_P(Writers, keepWhatEachHasSet) {
  Random random;
  const Reports reports;  // of what is sent about entities that another process has just deleted
  for (const KivType* type : Kiv::typeNodes()) {
    if (!type->isEntity() || !type->genericIfFromCtorArgs || attributesOf(*type).empty()) continue;
    SCOPED_TRACE(std::string(type->name));
    expectAllToBeKept(*type, random, GetParam());
    if (HasFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(BufferSizes, Writers, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
