#pragma once

#include <atomic>
#include <cstddef>
#include <typeinfo>

#include "Kiv/ReferenceWord.h"

namespace Kiv {

/// How many objects of a type the process holds.
class AllocTrackTypeInfo {
 public:
  /// A tracked class has a static Record, null until its first allocation.
  using Record = std::atomic<AllocTrackTypeInfo*>;

  static void trackAllocation(Record* record, const std::type_info& type, std::size_t size) {
    AllocTrackTypeInfo* info = record->load(std::memory_order_acquire);
    (info ? info : create(record, type, size))->add(1);
  }
  static void trackDeallocation(AllocTrackTypeInfo* info) noexcept { info->add(-1); }

  const std::type_info& type() const noexcept { return type_; }
  std::size_t size() const noexcept { return size_; }
  std::ptrdiff_t objects() const noexcept { return objects_; }

  /// The types allocated so far, the latest first.
  static const AllocTrackTypeInfo* newest() noexcept;
  const AllocTrackTypeInfo* next() const noexcept { return next_; }

 private:
  AllocTrackTypeInfo(const std::type_info& type, std::size_t size) : type_(type), size_(size) {}
  static AllocTrackTypeInfo* create(Record* record, const std::type_info& type, std::size_t size);
  void add(std::ptrdiff_t change) noexcept {
    if (VFPtrInterface::enableThreadSafePointers.load(std::memory_order_relaxed))
      std::atomic_ref(objects_).fetch_add(change, std::memory_order_relaxed);
    else
      objects_ += change;
  }

  const std::type_info& type_;
  const std::size_t size_;
  std::ptrdiff_t objects_ = 0;
  const AllocTrackTypeInfo* next_ = nullptr;
};

}  // namespace Kiv
