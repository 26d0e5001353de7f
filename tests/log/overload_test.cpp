#include <deque>

#include "Test/Host.h"
#include "anyChanges.h"
#include "randomTree.h"

// A table changes without end, faster than the processes behind it read. Nothing else waits for
// that, and little piles up. How long something takes is counted in the bytes that arrive
// meanwhile.
namespace Test {
namespace {

using Kiv::dump;
using Kiv::Entity;
using Kiv::Ptr;
using Access = MountedRoots::Access;

constexpr std::size_t entries = 20;  // of the table at a time
constexpr unsigned keys = 2000;      // that come and go

/// A process that mounts both trees over a slow connection of its own.
struct Reader {
  Reader(Pelto::EventLoop& loop, OfferedRoots& offered, std::size_t bytesPerTurn,
         std::size_t bufferSize, Access access)
      : relay(loop, offered, bytesPerTurn),
        mounted(loop, relay.path(), bufferSize),
        table(mounted.mount("table", access)),
        host(mounted.mount("host", access)) {}

  bool isInStep() const { return table.state == State::inStep && host.state == State::inStep; }
  const Host& hosts() const { return dynamic_cast<const Host&>(*host.entity); }
  std::size_t carried() const { return relay.carried() - start; }

  Relay relay;
  MountedRoots mounted;
  const MountedRoots::Root& table;
  const MountedRoots::Root& host;
  std::size_t start = 0;
};

/// The owner of the trees. One has the table, the other a text and numbers that change as often.
class Overload {
 public:
  Overload(const KivType& type, std::size_t bufferSize, Access access, AnyChanges& any)
      : any_(any),
        bufferSize_(bufferSize),
        access_(access),
        table_(any.create(type)),
        busy_(any.of(attributesOf(type, KivAttr::collection)).attribute),
        reserved_(any.of({&busy_})),
        offered_(loop_, bufferSize) {
    while (present_.size() < entries) change();
    offered_.rootIs("table", Ptr<Entity>(&root()), access);
    offered_.rootIs("host", host_, access);
  }

  void run() {
    SCOPED_TRACE(busy_.name);
    Reader reader(loop_, offered_, bytesPerTurn_, bufferSize_, access_);
    ASSERT_TRUE(becomes(loop_, [&] { return reader.isInStep(); }));
    settle(loop_);
    treeSize_ = reader.carried();
    reader.start = treeSize_;
    ASSERT_TRUE(becomes(loop_, [&] { return change(), reader.carried() > buffers(); }));
    Reader late(loop_, offered_, bytesPerTurn_, bufferSize_, access_);
    expectNothingToWait(reader, late);
    expectLittleToPileUp(reader);
    for (const Reader* each : {&reader, &late}) {
      EXPECT_EQ(dump(*each->table.entity), dump(root()));
      EXPECT_EQ(dump(*each->host.entity), dump(*host_));
    }
    EXPECT_EQ(reports_.text, "");
  }

 private:
  Entity& root() const {
    return *static_cast<Entity*>(table_->voidPtrIs(&Kiv::kivTypeOf<Entity>()));
  }
  /// What may be on its way: in the owner, the kernel and the relay.
  std::size_t buffers() const { return bufferSize_ + 5000 + 2 * bytesPerTurn_; }

  /// More than a reader gets in a turn.
  void change() {
    const std::string padding(bufferSize_ / 4 + 64, 'x');  // so that it travels in pieces
    host_->titleIs(Kiv::String(std::to_string(host_->changes()) + padding));
    for (unsigned i = 0; i < changesPerTurn_; ++i) {
      host_->vniOfVlanIs(1 + i, unsigned(host_->changes()));
      const Change next = any_.of({&busy_});
      if (next.key.front()->equals(*reserved_.key.front())) continue;
      any_.make(table_, next);
      present_.push_back(next.key);
      if (present_.size() <= entries) continue;
      table_->del(busy_.name, present_.front());
      present_.pop_front();
    }
    host_->changesInc(1);
  }

  /// At the latest once the reader has got four times as much as the trees hold.
  template <class Condition>
  void expectSoon(const char* what, const Reader& reader, const Condition& has) {
    const std::size_t most = buffers() + 4 * treeSize_;
    becomes(loop_, [&] { return change(), has() || reader.carried() > most; });
    EXPECT_TRUE(has()) << what;
  }

  void expectNothingToWait(Reader& reader, const Reader& late) {
    const Value copy = Kiv::genericIf(reader.table.entity.get());
    const Change any = any_.of(attributesOf(table_->type()));
    const Change& lone = &any.attribute == &busy_ ? reserved_ : any;
    any_.make(table_, lone);
    const auto loneIn = [&](const Value& tree) {
      const Value value = tree->get(lone.attribute.name, lone.key);
      return value ? value->strRep() : Kiv::String();
    };
    host_->uptimeIs(1);
    const std::uint64_t changes = host_->changes();
    reader.start = reader.relay.carried();
    expectSoon("a lone change", reader, [&] { return loneIn(copy) == loneIn(table_); });
    expectSoon("one in the other tree", reader, [&] { return reader.hosts().uptime() == 1; });
    expectSoon("a number", reader, [&] { return reader.hosts().changes() >= changes; });
    expectSoon("all that is mounted late", late, [&] { return late.isInStep(); });
    EXPECT_TRUE(late.isInStep() && late.hosts().uptime() == 1);  // which was older
    expectSoon("a long text", reader,
               [&] { return std::stoul(reader.hosts().title().characters()) >= changes; });
    EXPECT_LT(copy->count(busy_.name), 5 * entries);
  }

  void expectLittleToPileUp(Reader& reader) {
    reader.relay.isStoppedIs(true);
    for (std::size_t made = 0; made < keys; made += changesPerTurn_) {
      change();
      loop_.dispatch();
    }
    reader.start = reader.relay.carried();
    reader.relay.isStoppedIs(false);
    for (unsigned turns = any_.below(100); turns > 0; --turns) loop_.dispatch();
    if (access_ == writable) takeOver(Kiv::genericIf(reader.table.entity.get()));
    settle(loop_);
    EXPECT_LT(reader.carried(), buffers() + 2 * treeSize_);
  }

  /// The reader goes on with the table, of which it has yet to get the rest.
  void takeOver(const Value& copy) {
    if (copy->contains(busy_.name, reserved_.key))
      copy->del(busy_.name, reserved_.key);
    else
      any_.make(copy, reserved_);
  }

  AnyChanges& any_;
  const std::size_t bufferSize_;
  const Access access_;
  const std::size_t bytesPerTurn_ = 100 + any_.below(500);
  const std::size_t changesPerTurn_ = 4 + std::min(bytesPerTurn_, bufferSize_) / 16;
  const Value table_;
  const KivAttr& busy_;
  const Change reserved_;  // an entry that doesn't come and go
  const Ptr<Host> host_ = hostFactory("host");
  std::deque<GenericArguments> present_;  // the keys of the other ones
  std::size_t treeSize_ = 0;
  const Reports reports_;
  Pelto::EventLoop loop_;
  OfferedRoots offered_;
};

struct Overloads : testing::TestWithParam<std::size_t> {};

TEST_P(Overloads, delayNothingElse) {
  Random random;
  AnyChanges any(random, keys);
  for (const KivType* type : Kiv::typeNodes()) {
    if (!type->isEntity() || !type->genericIfFromCtorArgs) continue;
    if (attributesOf(*type, KivAttr::collection).empty()) continue;
    SCOPED_TRACE(type->name);
    Overload(*type, GetParam(), any.below(2) ? readOnly : writable, any).run();
  }
}
INSTANTIATE_TEST_SUITE_P(BufferSizes, Overloads, testing::Values(1, 100, 5000, 1 << 16));

}  // namespace
}  // namespace Test
