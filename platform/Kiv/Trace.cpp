/*
 * Registers the live trace handles, the levels set for each name and the output, all behind one
 * mutex. traceLevelsIs() writes a name's levels into its live handles and keeps them for later
 * ones, while TraceHandle::enabled() reads the handle's own copy without the lock.
 * TraceHelper::trace() emits under the lock, so threads take turns.
 */
#include "Kiv/Trace.h"

#include <algorithm>
#include <iostream>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace Kiv {

namespace {
struct Tracing {
  std::recursive_mutex mutex;  // an output may trace
  std::vector<TraceHandle*> handles;
  std::map<std::string, std::uint32_t, std::less<>> levels;
  std::function<void(const std::string&)> output;
};

// Never destroyed: handles and trace lines may come as late as at process exit.
Tracing& tracing() {
  static Tracing& instance = *new Tracing;
  return instance;
}
}  // namespace

TraceHandle::TraceHandle(String name, bool active) : name_(std::move(name)), levels_(active) {
  Tracing& all = tracing();
  std::lock_guard lock(all.mutex);
  // Levels set for this name earlier override `active`, even if they are 0.
  if (auto set = all.levels.find(name_.view()); set != all.levels.end()) levels_ = set->second;
  all.handles.push_back(this);
}

TraceHandle::~TraceHandle() {
  Tracing& all = tracing();
  // Waits for a running traceLevelsIs(), which could otherwise write into a dead handle.
  std::lock_guard lock(all.mutex);
  std::erase(all.handles, this);
}

void traceLevelsIs(const String& name, std::uint32_t levels) {
  Tracing& all = tracing();
  std::lock_guard lock(all.mutex);
  all.levels.insert_or_assign(std::string(name.view()), levels);
  for (TraceHandle* handle : all.handles)
    if (handle->name() == name) handle->levels_ = levels;
}

void traceOutputIs(std::function<void(const std::string&)> output) {
  std::lock_guard lock(tracing().mutex);
  tracing().output = std::move(output);
}

void TraceHelper::trace(const char* source, int line, const char* function) {
  // Put together before the lock is taken, so this work keeps no other thread waiting.
  std::ostringstream whole;
  whole << handle_.name() << " " << level_ << " " << source << ":" << line << " " << function << " "
        << text_.view();
  std::lock_guard lock(tracing().mutex);
  if (const auto output = tracing().output)  // a copy, since it may set another one
    output(whole.str());
  else
    std::cerr << whole.view() << std::endl;
}

}  // namespace Kiv
