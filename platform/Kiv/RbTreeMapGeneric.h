#pragma once

#include <cstddef>
#include <cstdint>

#include "Kiv/BaseCollection.h"

namespace Kiv {

/// The place of a node in an ordered map. It is part of the node.
struct RbTreeLinks {
  static constexpr bool left = false;  // to the smaller keys
  static constexpr bool right = true;

  RbTreeLinks* parent = nullptr;  // null in the root
  Ptr<PtrInterface> children[2];
  bool isRed = false;
};

/// The untyped part of RbTreeMap: a balanced tree of counted nodes. It never sees a key: its
/// callers know where a node belongs, and at which offset the nodes have their RbTreeLinks.
class RbTreeMapGeneric : public BaseRefCollection<PtrInterface> {
 public:
  RbTreeMapGeneric(const RbTreeMapGeneric&) = delete;
  RbTreeMapGeneric& operator=(const RbTreeMapGeneric&) = delete;

  /// Changes with every insertion, replacement and removal.
  std::uint32_t generation() const noexcept { return generation_; }
  std::uint32_t count() const noexcept { return count_; }

  /// Inserts a node below `parent`, which has no child on that side; into an empty tree below null.
  void memberNewChild(std::size_t linkOffset, PtrInterface* parent, Ptr<PtrInterface> node,
                      bool asLeft) noexcept;
  /// Puts a node in the place of `old`.
  void memberReplace(std::size_t linkOffset, PtrInterface* old, Ptr<PtrInterface> node) noexcept;
  /// Takes a node out and returns it.
  Ptr<PtrInterface> _memberDelG(std::size_t linkOffset, PtrInterface* node) noexcept;

 protected:
  RbTreeMapGeneric() noexcept = default;
  void swap(RbTreeMapGeneric& other) noexcept;
  void deleteAllG(std::size_t linkOffset) noexcept;
  PtrInterface* rootG() const noexcept { return root_.get(); }

 private:
  std::uint32_t generation_ = 1;
  std::uint32_t count_ = 0;
  Ptr<PtrInterface> root_;
};

}  // namespace Kiv
