#include "Kiv/RbTreeMapGeneric.h"

#include <utility>

namespace Kiv {

// Invariants:
// 1. Each node is held once, by the root link or by its parent, and its parent link leads back to
//    the links of that parent.
// 2. The root is black, and a red node has no red child.
// 3. All paths from the root to a missing child pass the same number of black nodes.

namespace {

using Link = Ptr<PtrInterface>;
using Links = RbTreeLinks;
constexpr bool left = Links::left;
constexpr bool right = Links::right;

// A tree, seen through the links of its nodes.
struct Tree {
  Link& root;
  const std::size_t linkOffset;

  Links* linksOf(PtrInterface* node) const noexcept {
    if (!node) return nullptr;
    return reinterpret_cast<Links*>(reinterpret_cast<std::uintptr_t>(node) + linkOffset);
  }
  Links* child(const Links* at, bool side) const noexcept {
    return linksOf(at->children[side].get());
  }
  bool hasRedChild(const Links* at, bool side) const noexcept {
    return at->children[side] && child(at, side)->isRed;
  }
  bool sideOf(const Links* at) const noexcept { return child(at->parent, right) == at; }
  Link& linkTo(const Links* at) const noexcept {
    return at->parent ? at->parent->children[sideOf(at)] : root;
  }

  void raise(Links* at) const noexcept;
  void mendRed(Links* at) const noexcept;
  void mendBlack(Links* at) const noexcept;
  Link replace(Links* old, Link node) const noexcept;
  Link remove(Links* at) const noexcept;
};

// Rotates a node into the place of its parent, which becomes its child.
void Tree::raise(Links* at) const noexcept {
  Links* parent = at->parent;
  const bool side = sideOf(at);
  std::swap(linkTo(parent), parent->children[side]);
  std::swap(parent->children[side], at->children[!side]);
  if (Links* moved = child(parent, side)) moved->parent = parent;
  at->parent = std::exchange(parent->parent, at);
}

// Restores invariant 2 where this red node is the root or has a red parent. Each turn mends that,
// or moves it two levels up.
void Tree::mendRed(Links* at) const noexcept {
  while (at->parent && at->parent->isRed) {
    Links* parent = at->parent;
    Links* grandparent = parent->parent;
    const bool side = sideOf(parent);
    grandparent->isRed = true;
    if (hasRedChild(grandparent, !side)) {
      parent->isRed = child(grandparent, !side)->isRed = false;
      at = grandparent;
    } else {
      if (sideOf(at) == side)
        at = parent;
      else
        raise(at);
      raise(at);
      at->isRed = false;
      return;
    }
  }
  if (!at->parent) at->isRed = false;
}

// Restores invariant 3 where the paths through this node have one black node less than the others.
// Each turn mends that, or makes it so for the parent.
void Tree::mendBlack(Links* at) const noexcept {
  while (at->parent && !at->isRed) {
    Links* parent = at->parent;
    const bool side = sideOf(at);
    Links* sibling = child(parent, !side);
    if (sibling->isRed) {
      raise(sibling);
      sibling->isRed = false;
      parent->isRed = true;
      sibling = child(parent, !side);
    }
    // A red child of the sibling can become the black node that is missing.
    const bool outerIsRed = hasRedChild(sibling, !side);
    if (outerIsRed || hasRedChild(sibling, side)) {
      if (outerIsRed)
        child(sibling, !side)->isRed = false;
      else
        raise(sibling = child(sibling, side));
      raise(sibling);
      sibling->isRed = std::exchange(parent->isRed, false);
      return;
    }
    sibling->isRed = true;
    at = parent;
  }
  at->isRed = false;
}

Link Tree::replace(Links* old, Link node) const noexcept {
  Links* links = linksOf(node.get());
  std::swap(linkTo(old), node);
  *links = std::exchange(*old, {});
  for (const bool side : {left, right})
    if (Links* below = child(links, side)) below->parent = links;
  return node;
}

// A node with two children leaves its place to its successor, which has no left one.
Link Tree::remove(Links* at) const noexcept {
  if (at->children[left] && at->children[right]) {
    Links* next = child(at, right);
    while (Links* smaller = child(next, left)) next = smaller;
    return replace(at, remove(next));
  }
  Link& below = at->children[at->children[left] ? left : right];
  if (Links* links = linksOf(below.get())) {
    links->parent = at->parent;
    links->isRed = false;  // it was, by invariant 3
  } else if (!at->isRed) {
    mendBlack(at);
  }
  std::swap(linkTo(at), below);
  return std::move(below);
}

}  // namespace

void RbTreeMapGeneric::memberNewChild(std::size_t linkOffset, PtrInterface* parent,
                                      Ptr<PtrInterface> node, bool asLeft) noexcept {
  const Tree tree{root_, linkOffset};
  Links* links = tree.linksOf(node.get());
  *links = {tree.linksOf(parent), {}, true};
  (parent ? links->parent->children[asLeft ? left : right] : root_) = std::move(node);
  tree.mendRed(links);
  ++generation_;
  ++count_;
}

void RbTreeMapGeneric::memberReplace(std::size_t linkOffset, PtrInterface* old,
                                     Ptr<PtrInterface> node) noexcept {
  const Tree tree{root_, linkOffset};
  const Link replaced = tree.replace(tree.linksOf(old), std::move(node));
  ++generation_;
}

Ptr<PtrInterface> RbTreeMapGeneric::_memberDelG(std::size_t linkOffset,
                                                PtrInterface* node) noexcept {
  const Tree tree{root_, linkOffset};
  ++generation_;
  --count_;
  return tree.remove(tree.linksOf(node));
}

void RbTreeMapGeneric::swap(RbTreeMapGeneric& other) noexcept {
  std::swap(root_, other.root_);
  std::swap(count_, other.count_);
  ++generation_;
  ++other.generation_;
}

// One node at a time, so there is no recursion, a node that someone holds keeps no other one alive,
// and the end of a node may run code that uses this tree.
void RbTreeMapGeneric::deleteAllG(std::size_t linkOffset) noexcept {
  while (root_) _memberDelG(linkOffset, root_.get());
}

}  // namespace Kiv
