#include "Kiv/OfferedRoots.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <system_error>
#include <vector>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/text.h"
#include "Pelto/socket.h"

namespace Kiv {

using NboAttrLog::EntityId;
using NboAttrLog::OutRecord;

/// A process that mounts trees of this one.
class OfferedRoots::Peer final : public NboAttrLog::Demuxer {
 public:
  Peer(OfferedRoots& offered, Mem::Descriptor socket)
      : Demuxer(offered.loop_, std::move(socket), offered.bufferSize_, Side::owner),
        offered_(offered) {
    sendHello();
  }

  /// The peer gets the tree of this name if it waits for it.
  void rootIs(const String& name, const Offered& root) {
    for (Request& request : requests_)
      if (request.name == name && !request.isAnswered) answer(request, root);
  }
  void rootDel(const String& name) {
    for (Request& request : requests_) {
      if (request.name != name) continue;
      request.isAnswered = false;
      if (!request.tree) continue;
      end(request);
      sendAbsent(request.number, "");
    }
  }

 private:
  /// Shared by all that is being listed of a tree. Once that is done the peer is told, if it has
  /// asked: what it had sent before the question has come by then.
  struct Listing {
    ~Listing() {
      if (!isAskedFor || !peer.adapterOf(tree)) return;  // or it was withdrawn
      OutRecord done(*peer.out(), noEntity, inStep);
      peer.out() << number;
      done.end();
    }

    Demuxer& peer;
    std::uint32_t number;
    EntityId tree;
    bool isAskedFor = false;
  };
  struct Request {
    std::uint32_t number;
    String name;
    Access access;
    bool isAnswered = false;  // since the tree is offered
    EntityId tree = 0;        // the identifier of its topmost entity, once the peer gets it
    std::weak_ptr<Listing> listing = {};
  };

  void onControl(const NboAttrLog::MsgHeader& header, NboAttrLog::In& in) override {
    if (header.attribute == hello) return requireVersion(in);
    const bool isRequest = header.attribute >= mount && header.attribute <= absent;
    if (header.entity != noEntity || !isRequest)
      throwRangeException("expected a request to mount a tree");
    const std::uint32_t number = in.nextU32();
    if (header.attribute == inStep) return tellAgain(number);
    const String text = in.nextString();
    if (header.attribute == absent) return refuse(number, text);
    request({number, text, in.nextbool() ? Access::writable : Access::readOnly});
  }

  void request(const Request& request);
  void tellAgain(std::uint32_t number);
  void refuse(std::uint32_t number, const String& reason);
  void answer(Request& request, const Offered& offered);
  void create(Request& request, Entity& root);
  std::shared_ptr<Listing> listingOf(Request& request);
  std::shared_ptr<void> untilInStep(EntityId tree) override {
    return listingOf(*std::ranges::find(requests_, tree, &Request::tree));
  }
  void end(Request& request) {
    references().treeLeaves(request.tree);
    adapterOf(std::exchange(request.tree, 0))->end(true);
  }
  void onLost() override {
    OfferedRoots& offered = offered_;
    offered.peers_.remove_if([&](const Peer& peer) { return &peer == this; });
    if (!offered.held_.empty() && offered.finishLost()) offered.answerHeld();
  }

  OfferedRoots& offered_;
  std::vector<Request> requests_;
  unsigned latestLook_ = 0;  // the read in which this last looked for processes that have ended
  bool isHeld_ = false;      // whether what that read asks for has to wait
};

// One look for processes that have ended is enough for all requests of a read: whoever's successor
// asks here had ended before it.
void OfferedRoots::Peer::request(const Request& request) {
  const String excess = excessOf(requests_, request.name);
  if (!excess.empty()) return cutOff("it asks for " + excess);
  const bool isOffered = offered_.roots_.contains(request.name);
  const unsigned read = connection().reads();
  if (isOffered && std::exchange(latestLook_, read) != read) isHeld_ = !offered_.finishLost();
  requests_.push_back(request);
  if (isOffered && isHeld_) return void(offered_.held_.insert(request.name));
  const auto root = offered_.roots_.find(request.name);
  if (root != offered_.roots_.end()) return answer(requests_.back(), root->second);
  if (!isTraced(1)) return;
  std::string names = "offered are";
  for (const auto& [name, each] : offered_.roots_)
    names.append(" ").append(valueToStrep(name).view());
  report(1, connection().peerName(),
         ("waits for the tree " + valueToStrep(request.name)).characters(), names.c_str());
}

/// The peer has made what this end had, too, and asks when it has that.
void OfferedRoots::Peer::tellAgain(std::uint32_t number) {
  const auto request = std::ranges::find(requests_, number, &Request::number);
  if (request != requests_.end() && request->tree) listingOf(*request)->isAskedFor = true;
}

/// The peer doesn't take a tree.
void OfferedRoots::Peer::refuse(std::uint32_t number, const String& reason) {
  const auto request = std::ranges::find(requests_, number, &Request::number);
  if (request == requests_.end() || !request->tree) return;
  end(*request);
  report(("it doesn't take the tree " + valueToStrep(request->name)).characters(),
         reason.characters());
}

void OfferedRoots::Peer::answer(Request& request, const Offered& offered) {
  request.isAnswered = true;
  const bool isReadOnly = offered.access == Access::readOnly || offered.root->isReadOnly();
  if (request.access == Access::readOnly || !isReadOnly) return create(request, *offered.root);
  const char* const reason = "it is offered to read only";
  sendAbsent(request.number, reason);
  report(("it can't write to the tree " + valueToStrep(request.name)).characters(), reason);
}

// The top of a tree comes with what it takes to construct it: the names of its types, the most
// derived one first, and the arguments. All else follows as for a child.
void OfferedRoots::Peer::create(Request& request, Entity& root) {
  StreamAdapter& adapter = newAdapter(root, {true, request.access == Access::writable});
  request.tree = adapter.id();
  const KivType& type = *root.fwkType();
  OutRecord record(*out(), createdEntity, NboAttrLog::creation);
  out() << request.number << adapter.id();
  for (const KivType* level = &type; level->base; level = level->base) out() << level->name;
  out() << String();
  NboAttrLog::writeArguments(out(), root);
  record.end();
  const auto listing = listingOf(request);
  listing->isAskedFor = true;
  adapter.streamWhole(listing);
}

std::shared_ptr<OfferedRoots::Peer::Listing> OfferedRoots::Peer::listingOf(Request& request) {
  std::shared_ptr<Listing> listing = request.listing.lock();
  if (!listing) listing.reset(new Listing{*this, request.number, request.tree});
  request.listing = listing;
  return listing;
}

/// The path at which processes connect.
class OfferedRoots::Listener {
 public:
  Listener(OfferedRoots& offered, const String& path)
      : offered_(offered),
        listening_(path),
        watch_(offered.loop_, listening_.socket(), [this](Pelto::Watch::Ready) { accept(); }),
        retry_(offered.loop_, [this] { accept(); }) {
    watch_.wantedIs({.toRead = true});
  }
  ~Listener() {
    if (watch_.isInherited()) listening_.leavePath();
  }

 private:
  void accept();

  OfferedRoots& offered_;
  Pelto::Listening listening_;
  bool isFailing_ = false;
  Pelto::Watch watch_;
  Pelto::Timer retry_;
};

// However many connect, those that are there don't wait long. While the system has no descriptor or
// no watch left, the path stays ready: so it rests, and one of many errors is told.
void OfferedRoots::Listener::accept() try {
  watch_.wantedIs({.toRead = true});
  for (int left = 16; left > 0; --left) {
    const int socket = listening_.accept();
    if (socket < 0 && errno == EAGAIN) break;
    if (socket < 0) throw std::system_error(errno, std::system_category(), "accept");
    offered_.connectionIs(socket);
  }
  isFailing_ = false;
} catch (const std::exception& error) {
  watch_.wantedIs({});
  retry_.start(std::chrono::milliseconds(100));
  if (!std::exchange(isFailing_, true))
    NboAttrLog::Demuxer::report(0, listening_.path(), "can't serve who connects", error.what());
}

OfferedRoots::OfferedRoots(Pelto::EventLoop& loop, std::size_t bufferSize)
    : loop_(loop), bufferSize_(bufferSize) {}

OfferedRoots::OfferedRoots(Pelto::EventLoop& loop, const String& path, std::size_t bufferSize)
    : OfferedRoots(loop, bufferSize) {
  listener_ = std::make_unique<Listener>(*this, path);
}

OfferedRoots::~OfferedRoots() = default;

void OfferedRoots::rootIs(const String& name, const Ptr<Entity>& root, Access access) {
  if (!root) throwRangeException("null ValidPtr");
  const bool isFinished = finishLost();
  const auto [offered, isNew] = roots_.emplace(name, Offered{root, access});
  if (!isNew)
    throwNameInUseException(format("a tree is offered as %s already", valueToStrep(name)));
  held_.insert(name);
  if (isFinished) answerHeld();
}

// The peers let go of the tree before this does: it may hold the last handle.
void OfferedRoots::rootDel(const String& name) {
  const auto withdrawn = roots_.extract(name);
  if (!withdrawn) return;
  for (Peer& peer : peers_) peer.rootDel(name);
}

// What a process had sent before it ended is older than what it or another one gets now. Observers
// hear of it, and may offer and withdraw trees. While one of them runs the event loop, the rest of
// that peer's records waits for it, and all trees for these.
/// Returns whether all is applied.
bool OfferedRoots::finishLost() {
  const auto isLostWhile = [](bool isReading) {
    return [=](const Peer& peer) {
      const NboAttrLog::PeerConnection& its = peer.connection();
      return its.isReading() == isReading && its.isLost();
    };
  };
  for (auto lost = peers_.begin();
       (lost = std::ranges::find_if(peers_, isLostWhile(false))) != peers_.end();)
    lost->connection().finish();
  return std::ranges::none_of(peers_, isLostWhile(true));
}

void OfferedRoots::answerHeld() {
  for (const String& name : std::exchange(held_, {}))
    if (const auto root = roots_.find(name); root != roots_.end())
      for (Peer& peer : peers_) peer.rootIs(name, root->second);
}

void OfferedRoots::connectionIs(int socket) { peers_.emplace_back(*this, Mem::Descriptor(socket)); }

bool OfferedRoots::isSent() const {
  return std::ranges::all_of(peers_, [](const Peer& peer) { return peer.isSent(); });
}

}  // namespace Kiv
