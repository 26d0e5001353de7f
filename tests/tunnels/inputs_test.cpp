#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <tuple>

#include "../log/randomTree.h"
#include "Vxlan/VniSviConfigInput.h"

namespace Test {
namespace {

using Kiv::Ptr;
using Kiv::String;
using Input = Vxlan::VniSviConfigInput;
using Entries = Input::EntriesOfVniInput;
using Table = Vxlan::VniSviConfig;

enum End { owner, peer };

/// Changes an input at one end, and expects that its entries there change in no other way.
struct Writer : Input::Notifiee {
  using Notifiee::onVniInput;
  void onVniInput(String key) override {
    if (isWriting)
      written.insert(key);
    else
      EXPECT_FALSE(written.contains(key)) << key << " was changed from elsewhere";
  }
  void write(const String& key, const Ptr<const Table>& table) {
    isWriting = true;
    notifier()->vniInputIs(key, table);
    isWriting = false;
  }

  std::set<String> written;
  bool isWriting = false;
};

/// A table, or an input with its writers.
struct Tree {
  const Kiv::Entity* at(End end) const {
    return end == owner ? owners.get() : mounted ? mounted->entity.get() : nullptr;
  }
  const Table* tableAt(End end) const { return dynamic_cast<const Table*>(at(end)); }

  String name;
  Ptr<Kiv::Entity> owners;
  bool isOffered = false;
  const MountedRoots::Root* mounted = nullptr;
  std::array<Ptr<Writer>, 2> writers;
};

/// Inputs refer to tables, and any of these trees may come and go.
class Trees {
 public:
  Trees(std::mt19937& random, std::size_t bufferSize, MountedRoots::Access access)
      : random_(random),
        access_(access),
        offered_(loop_, bufferSize),
        relay_(loop_, offered_, 1 + below(5000)),
        mounted_(loop_, relay_.path(), bufferSize) {
    for (Tree& tree : all_) tree.name = "tree" + Kiv::valueToStrep(unsigned(&tree - all_.data()));
    for (unsigned each = 0; each < tables; ++each) replace(all_[each]);
    for (unsigned each = tables; each < all_.size(); ++each) {
      all_[each].owners = Kiv::allocate<Input>(Kiv::Name("input"));
      all_[each].writers[owner] = observe<Writer>(all_[each].owners);
    }
  }

  void change() {
    Tree& table = all_[below(tables)];
    Tree& input = all_[tables + below(unsigned(all_.size()) - tables)];
    Tree& any = below(2) ? table : input;
    const unsigned step = below(100);
    if (step < 40)
      write(input, owner);
    else if (step < 80)
      write(input, peer);
    else if (step < 82)
      mount(any);
    else if (step < 90)
      offer(any);
    else if (step < 95)
      withdraw(any);
    else if (step < 97)
      replace(table);
    else
      fill(table);
  }
  void pass() {
    for (unsigned turns = below(30); turns > 0; --turns) loop_.dispatch();
    if (below(30) == 0) relay_.cut();
    if (below(5) == 0) relay_.isStoppedIs(below(2));
  }

  void expectTheSame() {
    relay_.isStoppedIs(false);
    for (Tree& tree : all_) {
      offer(tree);
      mount(tree);
    }
    ASSERT_TRUE(becomes(loop_, [&] {
      return std::ranges::all_of(all_, [](auto& e) { return e.mounted->state == State::inStep; });
    }));
    settle(loop_);
    for (const Tree& tree : all_) {
      if (tree.tableAt(owner))
        EXPECT_EQ(dump(*tree.at(peer)), dump(*tree.at(owner)));
      else
        EXPECT_EQ(referred(tree, peer), referred(tree, owner));
    }
  }

 private:
  static constexpr unsigned tables = 4;

  unsigned below(unsigned limit) { return random_() % limit; }

  void write(Tree& input, End end) {
    if (!input.writers[end] || (end == peer && access_ == readOnly)) return;
    const String key = String(end == owner ? "o" : "p") + Kiv::valueToStrep(below(1 + below(30)));
    const unsigned number = below(tables + 2);
    Ptr<const Table> table;  // or null
    if (number < tables) table = all_[number].tableAt(end);
    if (number == tables) table = Vxlan::vniSviConfigFactory(Kiv::Name("not offered"));
    input.writers[end]->write(key, table);
    if (end == peer && input.mounted->state == State::absent) input.writers[peer]->written.clear();
  }

  void offer(Tree& tree) {
    if (!std::exchange(tree.isOffered, true)) offered_.rootIs(tree.name, tree.owners, access_);
  }
  void withdraw(Tree& tree) {
    if (std::exchange(tree.isOffered, false)) offered_.rootDel(tree.name);
  }
  void mount(Tree& tree) {
    if (tree.mounted) return;
    tree.mounted = &mounted_.mount(tree.name, access_, [&](const MountedRoots::Root& root) {
      Ptr<Writer>& writer = tree.writers[peer];
      if (!tree.writers[owner]) return;
      if (!writer) writer = observe<Writer>(root.entity);
      if (root.state == State::absent) writer->written.clear();
    });
  }

  // A writable input may go on to refer to what has left the trees.
  void replace(Tree& table) {
    if (table.isOffered) return;
    for (const Tree& input : all_)
      if (const auto& writer = input.writers[owner]; writer && access_ == writable)
        for (Entries::IteratorConst each(&writer->notifier()->vniInput()); each; ++each)
          if (each->value.get() == table.tableAt(owner)) return;
    table.owners = Vxlan::vniSviConfigFactory(Kiv::Name(below(2) ? "x" : "y"));
  }
  void fill(Tree& table) {
    const String text(std::string(below(3000), 'x'));
    dynamic_cast<Table&>(*table.owners).vniSviInfoIs({text, {}, 1 + below(3)});
  }

  /// The trees that an end of an input refers to.
  std::map<String, String> referred(const Tree& input, End end) const {
    std::map<String, String> names;
    const Entries& entries = input.writers[end]->notifier()->vniInput();
    for (Entries::IteratorConst each(&entries); each; ++each) {
      const auto tree = std::ranges::find(all_, each->value.get(),
                                          [&](const Tree& it) { return it.tableAt(end); });
      if (tree != all_.end())
        names[each->mapKey()] = tree->name;
      else if (end == peer && access_ == readOnly)
        names[each->mapKey()] = "none of the trees";
    }
    return names;
  }

  std::mt19937& random_;
  const MountedRoots::Access access_;
  Pelto::EventLoop loop_;
  OfferedRoots offered_;
  Relay relay_;
  std::array<Tree, tables + 2> all_;
  MountedRoots mounted_;
};

struct Inputs : testing::TestWithParam<std::tuple<std::size_t, MountedRoots::Access>> {};

TEST_P(Inputs, referToTheSameTablesAtBothEnds) {
  const auto [bufferSize, access] = GetParam();
  const unsigned seed = seedOfTest();
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
  const Reports reports;
  for (int run = 0; run < 10 && !HasFailure(); ++run) {
    Trees trees(random, bufferSize, access);
    for (int round = 0; round < 30; ++round) {
      for (unsigned count = random() % 20; count > 0; --count) trees.change();
      trees.pass();
    }
    trees.expectTheSame();
  }
  EXPECT_EQ(reports.text, "");
}

INSTANTIATE_TEST_SUITE_P(Sizes, Inputs,
                         testing::Combine(testing::Values(1, 100, 5000, 1 << 16),
                                          testing::Values(readOnly, writable)));

}  // namespace
}  // namespace Test
