/*
 * Creates a type's counter at its first allocation and puts it at the front of a linked list,
 * which readers can walk without taking the lock.
 */
#include "Kiv/AllocTrackTypeInfo.h"

#include <mutex>

namespace Kiv {

namespace {
std::mutex creating;
AllocTrackTypeInfo::Record newestInfo;
}  // namespace

AllocTrackTypeInfo* AllocTrackTypeInfo::create(Record* record, const std::type_info& type,
                                               std::size_t size) {
  std::lock_guard lock(creating);
  // Another thread may have created it between the caller's look and the lock. The mutex gives the
  // ordering, so relaxed is enough.
  AllocTrackTypeInfo* info = record->load(std::memory_order_relaxed);
  if (info) return info;
  info = new AllocTrackTypeInfo(type, size);  // never freed: it outlives every object of the type
  info->next_ = newestInfo.load(std::memory_order_relaxed);
  // The release comes after next_ is set, so a reader that acquires this pointer sees a complete
  // entry.
  newestInfo.store(info, std::memory_order_release);
  record->store(info, std::memory_order_release);
  return info;
}

const AllocTrackTypeInfo* AllocTrackTypeInfo::newest() noexcept {
  return newestInfo.load(std::memory_order_acquire);
}

}  // namespace Kiv
