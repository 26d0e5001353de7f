// An owner whose records a test writes itself, right or wrong.
#pragma once

#include <functional>
#include <vector>

#include "Kiv/NboAttrLog/Record.h"
#include "Kiv/StreamAdapter.h"
#include "Test/Host.h"
#include "mounting.h"

namespace Test {

using Kiv::AttributeId;
using Kiv::Ptr;
using Kiv::NboAttrLog::EntityId;
using Kiv::NboAttrLog::Out;
using Write = std::function<void(const Ptr<Out>& out)>;

enum : AttributeId {  // of a Host
  changes = 259,
  title = 262,
  vniOfVlan = 265,
  journal = 270,
  card = 271,
  itsLog = 272,
};
inline constexpr AttributeId neighbour = 260, voltage = 386, load = 387;  // of a Card
inline constexpr EntityId top = 2;

inline void write(const Ptr<Out>& out, EntityId entity, AttributeId attribute,
                  const Write& payload) {
  Kiv::NboAttrLog::OutRecord record(*out, entity, attribute);
  payload(out);
  record.end();
}

inline std::string unsent(const Ptr<Out>& out) {
  const auto bytes = out->unsent();
  const std::string text(bytes.begin(), bytes.end());
  out->sentIs(bytes.size());
  return text;
}

/// The answer to a request: the names of the types, an empty one, and the arguments.
inline Write creation(std::uint32_t request, std::initializer_list<const char*> texts) {
  return [request, texts = std::vector(texts)](auto& to) {
    to << request << top;
    for (const char* text : texts) to << text;
  };
}
inline const Write createHost = creation(0, {"Test::Host", "", "a"});

/// A process that has mounted a Host from such an owner.
struct Mounting {
  explicit Mounting(const Write& answer = createHost, std::uint32_t version = 3,
                    MountedRoots::Access access = readOnly)
      : root(mounted.mount("a", access)) {
    record(0, 1, [&](auto& to) { to << version; });
    record(1, Kiv::NboAttrLog::creation, answer);
    host = dynamic_cast<Host*>(root.entity.get());
  }

  void record(EntityId entity, AttributeId attribute, const Write& payload) {
    write(out, entity, attribute, payload);
    sockets.send(unsent(out));
    settle(loop);
  }
  void record(AttributeId attribute, const Write& payload) { record(top, attribute, payload); }
  void transaction(AttributeId attribute, Kiv::NboAttrLog::Transaction type) {
    record(Kiv::NboAttrLog::transaction,
           [&](auto& to) { to << attribute << static_cast<std::uint8_t>(type); });
  }

  Reports reports;
  Pelto::EventLoop loop;
  SocketPair sockets;
  MountedRoots mounted{loop, sockets.ends[1]};
  const MountedRoots::Root& root;
  const Ptr<Out> out = Ptr<Out>::adopt(new Out);
  Ptr<Host> host;
};

}  // namespace Test
