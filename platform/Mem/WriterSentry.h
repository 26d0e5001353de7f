#pragma once

#include "Mem/WatchDescriptor.h"
#include "Mem/Watcher.h"
#include "Pelto/EventLoop.h"

namespace Pelto::Platform {
class DebugHandler;
}

namespace Mem {

/// Lets a writer check its table when a reader says that it found damage. It checks at most once a
/// second. What it finds is logged: the writer's next start formats the files anew.
class WriterSentry final : public InotifyMgr::Watcher {
 public:
  /// The writer's front.
  class Notifiee {
   public:
    virtual std::uint32_t fenixId() const = 0;
    virtual bool validate() = 0;
    virtual bool validateFiles() = 0;

   protected:
    ~Notifiee() = default;
  };

  /// A marker that lies there already counts too.
  WriterSentry(Pelto::Platform::DebugHandler& handler, Notifiee& notifiee, const RootPath& path);

 private:
  void handle(const std::string& reason, std::uint32_t events) override;
  void check();

  Pelto::Platform::DebugHandler& handler_;
  Notifiee& notifiee_;
  const RootPath path_;
  bool isDue_ = false;
  Pelto::Timer pause_;
  WatchDescriptor watch_;
};

}  // namespace Mem
