#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "Kiv/Exception.h"

namespace Kiv {

/// A counted handle, null or not. T is a class derived from PtrInterface, or String::Data. The
/// object ends when its last handle is dropped. See VFPtrInterface for use by several threads.
template <class T>
class Ptr {
 public:
  constexpr Ptr() noexcept = default;
  constexpr Ptr(std::nullptr_t) noexcept {}
  Ptr(T* object) noexcept : object_(object) { retain(object_); }
  Ptr(const Ptr& other) noexcept : Ptr(other.object_) {}
  Ptr(Ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ptr(const Ptr<U>& other)
  noexcept : Ptr(other.get()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ptr(Ptr<U>&& other)
  noexcept : object_(other.detach()) {}
  ~Ptr() { release(object_); }

  Ptr& operator=(const Ptr& other) noexcept {
    ptrAssign(other.object_);
    return *this;
  }
  Ptr& operator=(Ptr&& other) noexcept {
    if (this != &other) release(std::exchange(object_, std::exchange(other.object_, nullptr)));
    return *this;
  }

  /// Retains the new object before it releases the old one, which may be all that keeps the new
  /// one.
  void ptrAssign(T* object) noexcept {
    if (object == object_) return;
    retain(object);
    release(std::exchange(object_, object));
  }

  /// A handle that takes over a count which the caller holds.
  static Ptr adopt(T* object) noexcept {
    Ptr handle;
    handle.object_ = object;
    return handle;
  }
  /// Gives the handle's count to the caller.
  [[nodiscard]] T* detach() noexcept { return std::exchange(object_, nullptr); }

  T* get() const noexcept { return object_; }
  T* operator->() const noexcept { return object_; }
  T& operator*() const noexcept { return *object_; }
  explicit operator bool() const noexcept { return object_ != nullptr; }

  friend bool operator==(const Ptr& a, const Ptr& b) noexcept { return a.object_ == b.object_; }
  friend bool operator==(const Ptr& a, std::nullptr_t) noexcept { return !a.object_; }

 private:
  static void retain(T* object) noexcept {
    if (object) object->referencesInc();
  }
  static void release(T* object) noexcept {
    if (object) object->referencesDec();
  }

  T* object_ = nullptr;
};

/// A counted handle that is never null, except after it was moved from.
template <class T>
class ValidPtr {
 public:
  ValidPtr(T* object) : object_(valid(object)) {}
  ValidPtr(std::nullptr_t) = delete;
  ValidPtr(Ptr<T>&& object) : object_(std::move(object)) { valid(object_.get()); }

  T* get() const noexcept { return object_.get(); }
  T* operator->() const noexcept { return object_.get(); }
  T& operator*() const noexcept { return *object_; }
  explicit operator bool() const noexcept { return static_cast<bool>(object_); }
  operator Ptr<T>() const& noexcept { return object_; }
  operator Ptr<T>() && noexcept { return std::move(object_); }
  template <class U>
  requires(std::is_convertible_v<T*, U*> && !std::is_same_v<T, U>) operator Ptr<U>()
      const noexcept {
    return object_;
  }

 private:
  static T* valid(T* object) {
    if (!object) throwRangeException("null ValidPtr");
    return object;
  }

  Ptr<T> object_;
};

}  // namespace Kiv
