#pragma once

#include <utility>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"

namespace Kiv {

/// Base of a collection that alone knows what its iterators store.
class BaseCollection {
 public:
  /// The part of an iterator that the collection works on.
  struct StrepIterator {
    const BaseCollection* collection;  // null for an iterator over nothing
    void* space;
  };

  virtual ~BaseCollection() = default;
  /// Releases the iterator's space.
  virtual void iteratorDelete(StrepIterator& iterator) const = 0;
  /// The space of a copy of the iterator.
  virtual void* iteratorSpaceCopy(const StrepIterator& iterator) const = 0;
};

/// A collection whose iterators store a counted pointer to the T that they stand on, null at the
/// end.
template <class T>
class BaseRefCollection : public BaseCollection {
 public:
  void iteratorDelete(StrepIterator& iterator) const override {
    if (iterator.space) static_cast<T*>(iterator.space)->referencesDec();
  }
  void* iteratorSpaceCopy(const StrepIterator& iterator) const override {
    return Ptr<T>(static_cast<T*>(iterator.space)).detach();
  }
};

/// Base of the iterators over a BaseRefCollection<PtrInterface> of Entry objects. The collection
/// must outlive them.
template <class Entry>
class BaseIteratorConst : public BaseCollection::StrepIterator {
 public:
  BaseIteratorConst(const BaseIteratorConst& other) : StrepIterator(other) {
    if (collection) space = collection->iteratorSpaceCopy(other);
  }
  BaseIteratorConst& operator=(BaseIteratorConst other) noexcept {
    std::swap<StrepIterator>(*this, other);
    return *this;
  }
  virtual ~BaseIteratorConst() {
    if (collection) collection->iteratorDelete(*this);
  }

  explicit operator bool() const noexcept { return space; }
  const Entry* get() const noexcept { return static_cast<const Entry*>(object()); }
  const Entry* operator->() const noexcept { return get(); }
  const Entry& operator*() const noexcept { return *get(); }

 protected:
  explicit BaseIteratorConst(const BaseRefCollection<PtrInterface>* itsCollection) noexcept
      : StrepIterator{itsCollection, nullptr} {}

  void hold(PtrInterface* entry) noexcept {
    const auto old = Ptr<PtrInterface>::adopt(object());
    space = Ptr<PtrInterface>(entry).detach();
  }

 private:
  PtrInterface* object() const noexcept { return static_cast<PtrInterface*>(space); }
};

}  // namespace Kiv
