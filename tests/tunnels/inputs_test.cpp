#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <tuple>

#include "../log/randomTree.h"
#include "Vxlan/VniSviConfigInput.h"

namespace Test {
namespace {

using Kiv::Ptr;
using Kiv::String;
using Input = Vxlan::VniSviConfigInput;
using Table = Vxlan::VniSviConfig;

enum End { owner, peer };

/// Changes entries of an input that only its end may change. Nothing else does, but the peer's may
/// be null for a while: the owner can't list those whose table has left the trees.
struct Writer : Input::Notifiee {
  using Notifiee::onVniInput;
  void onVniInput(String key) override {
    const Table* const table = notifier()->vniInput(key).get();
    if (isWriting) written[key] = table;
    const bool isForAWhile = !table && owners && owners->vniInput(key);
    EXPECT_TRUE(isForAWhile || !written.contains(key) || table == written[key])
        << key << " was changed from the other end";
  }
  void write(const String& key, const Ptr<const Table>& table) {
    isWriting = true;
    notifier()->vniInputIs(key, table);
    isWriting = false;
  }

  Ptr<const Input> owners;  // at the peer
  std::map<String, const Table*> written;
  bool isWriting = false;
};

/// A table or an input.
struct Tree {
  const Table* tableAt(End end) const {
    const Kiv::Entity* const peers = mounted ? mounted->entity.get() : nullptr;
    return dynamic_cast<const Table*>(end == owner ? owners.get() : peers);
  }

  String name;
  Ptr<Kiv::Entity> owners;
  bool isOffered = false;
  const MountedRoots::Root* mounted = nullptr;
  std::array<Ptr<Writer>, 2> writers;  // of an input
};

/// Tables, and inputs that refer to them: each of these trees comes and goes.
class Trees {
 public:
  Trees(std::mt19937& random, std::size_t bufferSize, MountedRoots::Access access)
      : random_(random),
        access_(access),
        offered_(loop_, bufferSize),
        relay_(loop_, offered_, 1 + below(5000)),
        mounted_(loop_, relay_.path(), bufferSize) {
    for (Tree& input : inputs_) {
      input.owners = Kiv::allocate<Input>(Kiv::Name("input"));
      input.writers[owner] = observe<Writer>(input.owners);
    }
    for (Tree& table : tables_) replace(table);
    for (Tree& tree : all_) {
      tree.name = "tree" + Kiv::valueToStrep(unsigned(&tree - all_.data()));
      if (below(2)) mount(tree);
    }
  }

  /// Changes anything at both ends, and lets some of it travel.
  void change() {
    for (unsigned count = below(4); count > 0; --count) changeTrees();
    for (unsigned count = below(100); count > 0; --count)
      write(any(inputs_), access_ == writable && below(2) ? peer : owner);
    for (unsigned turns = below(30); turns > 0; --turns) loop_.dispatch();
    if (below(30) == 0) relay_.cut();
    if (below(8) == 0) relay_.isStoppedIs(below(2));
  }

  void expectTheSame() {
    relay_.isStoppedIs(false);
    for (Tree& tree : all_) {
      offer(tree);
      mount(tree);
    }
    settle(loop_);  // the peer may yet hear that it was cut off
    ASSERT_TRUE(becomes(loop_, [&] {
      return std::ranges::all_of(all_, [](auto& e) { return e.mounted->state == State::inStep; });
    }));
    settle(loop_);
    for (const Tree& table : tables_)
      EXPECT_EQ(dump(*table.tableAt(peer)), dump(*table.tableAt(owner)));
    for (const Tree& input : inputs_) {
      EXPECT_EQ(entriesAt(peer, input), entriesAt(owner, input));
      for (const End end : {owner, peer})
        for (const auto& [key, table] : input.writers[end]->written)
          EXPECT_TRUE(!isAmongTables(end, table) || leadToNone(input, key) ||
                      input.writers[end]->notifier()->vniInput(key) == table)
              << key << " has lost its table";
    }
  }

 private:
  unsigned below(unsigned limit) { return random_() % limit; }
  Tree& any(std::span<Tree> trees) { return trees[below(unsigned(trees.size()))]; }

  void changeTrees() {
    switch (below(8)) {
      case 0:
        return mount(any(all_));
      case 1:
        return withdraw(any(all_));
      case 2:
        return replace(any(tables_));
      case 3:
        return fill(any(tables_));
      default:
        return offer(any(all_));
    }
  }
  // What the peer has written gives way to the owner's state when an input comes anew. So it then
  // has a new writer, which expects nothing of that.
  void mount(Tree& tree) {
    if (tree.mounted) return;
    tree.mounted = &mounted_.mount(tree.name, access_, [&](const MountedRoots::Root& root) {
      if (!tree.writers[owner] || root.state == State::inStep) return;
      tree.writers[peer] = observe<Writer>(root.entity);
      tree.writers[peer]->owners = dynamic_cast<const Input*>(tree.owners.get());
    });
  }
  void offer(Tree& tree) {
    if (!std::exchange(tree.isOffered, true)) offered_.rootIs(tree.name, tree.owners, access_);
  }
  void withdraw(Tree& tree) {
    if (std::exchange(tree.isOffered, false)) offered_.rootDel(tree.name);
  }
  // One of the same name is the same to the peer, who then lets the owner refer to that, too.
  void replace(Tree& table) {
    if (table.isOffered || (table.owners && below(8))) return;
    for (Tree& input : inputs_)
      std::erase_if(input.writers[owner]->written,
                    [&](const auto& each) { return each.second == table.owners.get(); });
    const unsigned name = below(2) ? 0 : ++replaced_;
    table.owners = Vxlan::vniSviConfigFactory(Kiv::Name(Kiv::valueToStrep(name)));
  }
  // Keeps the connection busy.
  void fill(const Tree& table) {
    const String text(std::string(below(3000), 'x'));
    dynamic_cast<Table&>(*table.owners).vniSviInfoIs({text, {}, 1 + below(3)});
  }

  void write(const Tree& input, End end) {
    if (!input.writers[end]) return;
    const String key = (end == owner ? "o" : "p") + Kiv::valueToStrep(below(1 + below(100)));
    Ptr<const Table> table;
    if (below(2)) table = any(tables_).tableAt(end);
    if (below(10) == 0) table = Vxlan::vniSviConfigFactory(Kiv::Name("not offered"));
    input.writers[end]->write(key, table);
  }

  bool isAmongTables(End end, const Table* table) const {
    const auto isIts = [&](const Tree& tree) { return table && tree.tableAt(end) == table; };
    return std::ranges::any_of(tables_, isIts);
  }

  /// Whether the owner listed the entry for the peer when its table had just gone for good.
  bool leadToNone(const Tree& input, const String& key) const {
    const Table* const owners = input.writers[owner]->notifier()->vniInput(key).get();
    return owners && !isAmongTables(owner, owners) &&
           !input.writers[peer]->notifier()->vniInput(key);
  }

  /// A line for each entry that refers to one of the tables. A peer that only reads has no others.
  std::string entriesAt(End end, const Tree& input) const {
    std::string lines;
    const Input::EntriesOfVniInput& entries = input.writers[end]->notifier()->vniInput();
    for (Input::EntriesOfVniInput::IteratorConst each(&entries); each; ++each) {
      const auto isIts = [&](const Tree& table) { return table.tableAt(end) == each->value; };
      const auto table = std::ranges::find_if(tables_, isIts);
      const bool isOther = table == tables_.end();
      if (isOther && (end == owner || access_ == writable)) continue;
      lines += ("\n" + each->mapKey() + " " + (isOther ? "another" : table->name)).characters();
    }
    return lines;
  }

  std::mt19937& random_;
  const MountedRoots::Access access_;
  unsigned replaced_ = 0;
  std::array<Tree, 6> all_;
  const std::span<Tree> tables_ = std::span(all_).first(4);
  const std::span<Tree> inputs_ = std::span(all_).last(2);
  Pelto::EventLoop loop_;
  OfferedRoots offered_;
  Relay relay_;
  MountedRoots mounted_;
};

struct Inputs : testing::TestWithParam<std::tuple<std::size_t, MountedRoots::Access>> {};

TEST_P(Inputs, referToTheSameTablesAtBothEnds) {
  const auto [bufferSize, access] = GetParam();
  Random random;
  const Reports reports;
  for (int run = 0; run < 10 && !HasFailure(); ++run) {
    Trees trees(random, bufferSize, access);
    for (unsigned rounds = random() % 40; rounds > 0; --rounds) trees.change();
    trees.expectTheSame();
  }
  EXPECT_EQ(reports.text, "");
}

INSTANTIATE_TEST_SUITE_P(BufferSizes, Inputs,
                         testing::Combine(testing::Values(1, 100, 5000, 1 << 16),
                                          testing::Values(readOnly, writable)));

}  // namespace
}  // namespace Test
