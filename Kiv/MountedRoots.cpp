#include "Kiv/MountedRoots.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <utility>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/text.h"
#include "Pelto/socket.h"

namespace Kiv {

using NboAttrLog::OutRecord;

constexpr std::chrono::milliseconds shortestPause(10);
constexpr std::chrono::milliseconds longestPause(1000);

/// The process that offers the trees, as long as the connection holds.
class MountedRoots::Owner final : public NboAttrLog::Demuxer {
 public:
  Owner(MountedRoots& mounted, Mem::Descriptor socket)
      : Demuxer(mounted.loop_, std::move(socket), mounted.bufferSize_, Side::mounting),
        mounted_(mounted) {
    sendHello();
    std::uint32_t number = 0;
    for (const Mounted& root : mounted.roots_) ask(number++, root);
  }

  void ask(std::uint32_t number, const Mounted& root) {
    OutRecord record(*out(), noEntity, mount);
    out() << number << root.name << (root.access == Access::writable);
    record.end();
  }

 private:
  void onControl(const NboAttrLog::MsgHeader& header, NboAttrLog::In& in) override {
    if (header.attribute == hello) return requireVersion(in);
    const std::uint32_t number = in.nextU32();
    Mounted& root = rootAt(number);
    if (header.entity == createdEntity && header.attribute == NboAttrLog::creation)
      createOrRefuse(number, root, in);
    else if (header.attribute == inStep)
      finishOrAskAgain(number, root);
    else if (header.attribute == absent)
      leave(root, in.nextString());
    else
      throwRangeException("expected the answer to a request to mount a tree");
  }

  Mounted& rootAt(std::uint32_t number) {
    if (number >= mounted_.roots_.size())
      throwRangeException(format("no tree was asked for as number %s", valueToStrep(number)));
    return *std::next(mounted_.roots_.begin(), number);
  }

  // The owner has sent all of the tree. Children that both ends have made come a little later, and
  // it tells of that if it is asked again. More of them may have crossed by then.
  void finishOrAskAgain(std::uint32_t number, Mounted& root) {
    if (root.state != State::arriving) return;
    if (std::exchange(root.crossed, crossed()) == crossed()) return stateIs(root, State::inStep);
    OutRecord record(*out(), noEntity, inStep);
    out() << number;
    record.end();
  }

  void createOrRefuse(std::uint32_t number, Mounted& root, NboAttrLog::In& in);
  void create(Mounted& root, NboAttrLog::In& in);
  void leave(Mounted& root, const String& reason);
  void onLost() override { mounted_.onLost(); }

  MountedRoots& mounted_;
};

/// The type that the names stand for, the most derived one first.
static const KivType& nextType(NboAttrLog::In& in) {
  const String name = in.nextString();
  const KivType* type = typeNode(name.view());
  if (!type || !type->newEntityForAttrLog)
    throwRangeException(format("the type %s is unknown here", valueToStrep(name)));
  for (const KivType* level = type->base; level; level = level->base)
    if (!(in.nextString() == (level->base ? level->name : "")))
      throwRangeException(format("another version of %s", valueToStrep(name)));
  return *type;
}

// What the owner has sent of a tree that isn't taken is passed over.
void MountedRoots::Owner::createOrRefuse(std::uint32_t number, Mounted& root,
                                         NboAttrLog::In& in) try {
  create(root, in);
} catch (const std::exception& error) {
  passOverRecord();
  sendAbsent(number, error.what());
  throw;
}

/// The owner doesn't offer the tree, or not any more.
void MountedRoots::Owner::leave(Mounted& root, const String& reason) {
  if (!reason.empty())
    report(("can't mount the tree " + valueToStrep(root.name)).characters(), reason.characters());
  if (root.state == State::absent) return;
  if (StreamAdapter* adapter = adapterOf(root.entity.get())) {
    references().treeLeaves(adapter->id());
    adapter->end(true);
  }
  makeAbsent(root);
  tell(root);
}

// An entity that the owner would create in the same way is the same one.
void MountedRoots::Owner::create(Mounted& root, NboAttrLog::In& in) {
  const NboAttrLog::EntityId id = in.nextU64();
  const KivType& type = nextType(in);
  if (!type.is(*root.type))
    throwRangeException(format("%s is a %s, expected a %s", valueToStrep(root.name),
                               String(type.name), String(root.type->name)));
  std::string arguments(in.readableBytes(), '\0');
  const std::uint32_t start = in.position();
  in.read(arguments.data(), in.readableBytes());
  const bool isSame = root.entity && root.entity->fwkType() == &type && root.arguments == arguments;
  acceptId(id);
  if (!isSame) {
    in.positionIs(start);
    const ValidPtr<Entity> entity = type.newEntityForAttrLog(&in, 0, 0);
    if (in.readableBytes() > 0) throwRangeException("more arguments than the constructor takes");
    root.entity = entity;
    root.arguments = arguments;
  }
  entityIdIs(*root.entity, id, {root.access == Access::writable, true});
  root.readOnlyMark = nullptr;
  root.crossed = crossed();
  mounted_.pause_ = shortestPause;
  stateIs(root, State::arriving);
}

MountedRoots::MountedRoots(Pelto::EventLoop& loop, const String& path, std::size_t bufferSize)
    : loop_(loop),
      path_(path),
      bufferSize_(bufferSize),
      pause_(shortestPause),
      retry_(loop, [this] { connect(); }) {
  connect();
}

MountedRoots::MountedRoots(Pelto::EventLoop& loop, int socket, std::size_t bufferSize)
    : loop_(loop),
      bufferSize_(bufferSize),
      owner_(std::make_unique<Owner>(*this, Mem::Descriptor(socket))),
      pause_(shortestPause),
      retry_(loop, [] {}) {}

MountedRoots::~MountedRoots() = default;

void MountedRoots::connect() {
  const auto fail = [&](const char* error) {
    NboAttrLog::Demuxer::report(1, path_, "can't connect", error);
    connectLater();
  };
  Mem::Descriptor socket(Pelto::connectTo(path_));
  if (!socket) return fail(std::strerror(errno));
  try {
    owner_ = std::make_unique<Owner>(*this, std::move(socket));
  } catch (const std::exception& error) {
    fail(error.what());
  }
}

void MountedRoots::connectLater() {
  retry_.start(pause_);
  pause_ = std::min(pause_ * 2, longestPause);
}

// Called by the owner's connection, which is over. One that brings no tree, as when it is cut off,
// counts as another failure to connect.
void MountedRoots::onLost() {
  owner_.reset();
  if (!path_.empty()) connectLater();
  for (Mounted& root : roots_) makeAbsent(root);
  for (Mounted& root : roots_) tell(root);
}

// A tree has no adapters then. One that is mounted read-only stays so for those to whom this
// process offers it: a notifiee that is never called says it.
void MountedRoots::makeAbsent(Mounted& root) {
  root.state = State::absent;
  if (!root.entity || root.access == Access::writable) return;
  root.readOnlyMark = root.entity->fwkType()->genericIfNotifiee(nullptr);
  auto& mark = static_cast<Entity::NotifieeConst&>(*root.readOnlyMark);
  mark.isReadOnlyIs(true);
  mark.isWeakReferenceIs(true);
  mark.notifierIs(Ptr<const PtrInterface>(root.entity));
}

void MountedRoots::stateIs(Mounted& root, State state) {
  root.state = state;
  tell(root);
}

// One that runs the event loop may hear of a newer state meanwhile. A listener's error doesn't keep
// others from hearing of theirs.
void MountedRoots::tell(Mounted& root) try {
  if (std::exchange(root.told, root.state) != root.state && root.onState) root.onState(root);
} catch (...) {
  traceException("MountedRoots::tell");
}

const MountedRoots::Root& MountedRoots::mount(const String& name, const KivType& type,
                                              Access access,
                                              std::function<void(const Root&)> onState) {
  const String excess = Owner::excessOf(roots_, name);
  if (!excess.empty()) throwInternalException("this process can't mount " + excess);
  Mounted& root = roots_.emplace_back();
  root.name = name;
  root.type = &type;
  root.access = access;
  root.onState = std::move(onState);
  if (owner_) owner_->ask(static_cast<std::uint32_t>(roots_.size()) - 1, root);
  return root;
}

bool MountedRoots::isSent() const { return owner_ && owner_->isSent(); }

}  // namespace Kiv
