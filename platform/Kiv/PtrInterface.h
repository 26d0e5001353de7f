#pragma once

#include <cstddef>
#include <new>
#include <typeinfo>

#include "Kiv/AllocTrackTypeInfo.h"
#include "Kiv/ReferenceWord.h"

namespace Kiv {

struct KivType;
class NotifieeList;

/// Base of every counted object. An object is created by allocate() and lives as long as a Ptr
/// points to it.
class PtrInterface {
 public:
  class NotifieeConst;

  /// Called once when the last handle is gone and no observer has taken a new one.
  virtual void maybeDelete() const;
  /// Null for an object that can't be observed.
  virtual NotifieeList* notifieeList() const { return nullptr; }
  virtual void hasNotificationActiveIs(bool active) {
    references_.flagIs(ReferenceWord::notificationActive, active);
  }
  /// Tells the observers that the last handle is gone.
  virtual void zeroReferencesIs(bool);
  /// Null for an object without a type record.
  virtual const KivType* fwkType() const { return nullptr; }

  std::uint32_t references() const noexcept { return references_.count(); }
  void referencesInc() const noexcept { references_.increment(); }
  std::uint32_t referencesDec() const {
    const std::uint32_t left = references_.decrement();
    if (left == 0) handleZeroRef();
    return left;
  }

  /// Whether it can't be kept any more: whoever takes a handle now is left with a dead one.
  bool isEnding() const noexcept { return references_.has(ReferenceWord::ending); }
  bool hasNotificationActive() const noexcept {
    return references_.has(ReferenceWord::notificationActive);
  }
  bool kivMarkedForDeletion() const noexcept {
    return references_.has(ReferenceWord::markedForDeletion);
  }
  void kivMarkedForDeletionIs(bool marked) noexcept {
    references_.flagIs(ReferenceWord::markedForDeletion, marked);
  }

  static void* operator new(std::size_t size) {
    return kivMemAlloc(size, &kivAllocTrackTypeInfo_, typeid(PtrInterface), sizeof(PtrInterface));
  }
  static void operator delete(void* memory) noexcept { kivMemFree(memory, kivAllocTrackTypeInfo_); }
  static AllocTrackTypeInfo::Record kivAllocTrackTypeInfo_;

 protected:
  PtrInterface() noexcept = default;
  PtrInterface(const PtrInterface&) noexcept {}  // a copy has handles and flags of its own
  PtrInterface& operator=(const PtrInterface&) noexcept { return *this; }
  virtual ~PtrInterface() = default;

  /// Memory that is tracked as `type`, of `typeSize` bytes, whatever the object that it is for.
  static void* kivMemAlloc(std::size_t size, AllocTrackTypeInfo::Record* record,
                           const std::type_info& type, std::size_t typeSize);
  static void kivMemFree(void* memory, AllocTrackTypeInfo* info) noexcept {
    AllocTrackTypeInfo::trackDeallocation(info);
    ::operator delete(memory);
  }

 private:
  void handleZeroRef() const;

  mutable ReferenceWord references_;
};

/// Gives a class its own line in the allocation tracker:
///     class Interface : public Tracked<Interface, PtrInterface> { … };
/// Without it an object counts as one of its nearest tracked base.
template <class Self, class Base>
class Tracked : public Base {
 public:
  using Base::Base;

  static void* operator new(std::size_t size) {
    return Base::kivMemAlloc(size, &kivAllocTrackTypeInfo_, typeid(Self), sizeof(Self));
  }
  static void operator delete(void* memory) noexcept {
    Base::kivMemFree(memory, kivAllocTrackTypeInfo_);
  }
  static inline AllocTrackTypeInfo::Record kivAllocTrackTypeInfo_ = nullptr;
};

}  // namespace Kiv
