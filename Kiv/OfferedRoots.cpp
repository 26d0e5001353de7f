#include "Kiv/OfferedRoots.h"

#include <unistd.h>

#include <algorithm>
#include <vector>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"
#include "Kiv/NboAttrLog/socket.h"
#include "Kiv/text.h"

namespace Kiv {

using NboAttrLog::OutRecord;

/// A process that mounts trees of this one.
class OfferedRoots::Peer final : public NboAttrLog::Demuxer {
 public:
  Peer(OfferedRoots& offered, int socket)
      : Demuxer(offered.loop_, socket, offered.bufferSize_, Side::owner), offered_(offered) {
    sendHello();
  }

  void rootIs(const String& name, Entity& root) {
    std::erase_if(requests_, [&](const Request& request) {
      if (!(request.name == name)) return false;
      create(request, root);
      return true;
    });
  }

 private:
  struct Request {
    std::uint32_t number;
    String name;
    bool isWritable;
  };

  void onControl(const NboAttrLog::MsgHeader& header, NboAttrLog::In& in) override {
    if (header.attribute == hello) return requireVersion(in);
    if (header.entity != noEntity || header.attribute != mount)
      throwRangeException("expected a request to mount a tree");
    const std::uint32_t number = in.nextU32();
    const Request request{number, in.nextString(), in.nextbool()};
    const auto root = offered_.roots_.find(request.name);
    if (root == offered_.roots_.end())
      requests_.push_back(request);  // it may be offered later
    else
      create(request, *root->second);
  }

  void create(const Request& request, Entity& root);
  void onLost() override {
    offered_.peers_.remove_if([&](const Peer& peer) { return &peer == this; });
  }

  OfferedRoots& offered_;
  std::vector<Request> requests_;
};

// The top of a tree comes with what it takes to construct it: the names of its types, the most
// derived one first, and the arguments. All else follows as for a child.
void OfferedRoots::Peer::create(const Request& request, Entity& root) {
  StreamAdapter& adapter = newAdapter(root, {true, request.isWritable});
  const KivType& type = *root.fwkType();
  OutRecord record(*out(), createdEntity, NboAttrLog::creation);
  out() << request.number << adapter.id();
  for (const KivType* level = &type; level->base; level = level->base) out() << level->name;
  out() << String();
  for (const KivArgument* argument = type.constructorArguments; argument && argument->name;
       ++argument) {
    const AttributeAccess* access = NboAttrLog::accessOf(type, argument->name);
    if (access)
      access->value->write(out(), access->get(&root, nullptr));
    else
      out() << root.name();
  }
  record.end();
  Demuxer* const demuxer = this;
  adapter.streamWhole({demuxer, [number = request.number](Demuxer* each) {
                         OutRecord done(*each->out(), noEntity, inStep);
                         each->out() << number;
                         done.end();
                       }});
}

/// The path at which processes connect.
class OfferedRoots::Listener {
 public:
  Listener(OfferedRoots& offered, const String& path)
      : path_(path),
        socket_(NboAttrLog::listenAt(path)),
        watch_(offered.loop_, socket_,
               [this, &offered](Pelto::Watch::Ready) {
                 if (const int socket = NboAttrLog::acceptFrom(socket_); socket >= 0)
                   return offered.connectionIs(socket);
                 watch_.wantedIs({});  // without a free descriptor it stays ready
                 retry_.start(std::chrono::milliseconds(100));
               }),
        retry_(offered.loop_, [this] { watch_.wantedIs({.toRead = true}); }) {
    watch_.wantedIs({.toRead = true});
  }
  ~Listener() {
    watch_.wantedIs({});
    ::unlink(path_.characters());  // first: behind close() it might be a successor's
    ::close(socket_);
  }

 private:
  const String path_;
  const int socket_;
  Pelto::Watch watch_;
  Pelto::Timer retry_;
};

OfferedRoots::OfferedRoots(Pelto::EventLoop& loop, std::size_t bufferSize)
    : loop_(loop), bufferSize_(bufferSize) {}

OfferedRoots::OfferedRoots(Pelto::EventLoop& loop, const String& path, std::size_t bufferSize)
    : OfferedRoots(loop, bufferSize) {
  listener_ = std::make_unique<Listener>(*this, path);
}

OfferedRoots::~OfferedRoots() = default;

void OfferedRoots::rootIs(const String& name, const Ptr<Entity>& root) {
  if (!root) throwRangeException("null ValidPtr");
  if (!roots_.emplace(name, root).second)
    throwNameInUseException(format("a tree is offered as %s already", valueToStrep(name)));
  for (Peer& peer : peers_) peer.rootIs(name, *root);
}

void OfferedRoots::connectionIs(int socket) { peers_.emplace_back(*this, socket); }

bool OfferedRoots::isSent() const {
  return std::ranges::all_of(peers_, [](const Peer& peer) { return peer.isSent(); });
}

}  // namespace Kiv
