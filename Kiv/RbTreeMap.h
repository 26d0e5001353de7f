#pragma once

#include <bit>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "Kiv/RbTreeMapGeneric.h"
#include "Kiv/allocate.h"

namespace Kiv {

/// An entry of an ordered map, to be derived from by the class that names the collection:
///     struct KivRemoteVtepList : RbTreeNode<KivRemoteVtepList, IpAddr, bool> {
///       using RbTreeNode::RbTreeNode;
///     };
template <class Self, class Key, class Value>
struct RbTreeNode : Tracked<Self, PtrInterface> {
  RbTreeNode(Key itsKey, Value itsValue) : key(std::move(itsKey)), value(std::move(itsValue)) {}
  RbTreeNode(const RbTreeNode& other)
      : Tracked<Self, PtrInterface>(other), key(other.key), value(other.value) {}

  const Key& mapKey() const noexcept { return key; }

  const Key key;
  Value value;
  RbTreeLinks mapLinks;
};

/// The counterpart of HashMap for a collection that is walked in ascending order of its keys. What
/// is said there of entries, handles and threads holds here too.
template <class Node, class Key, class Value>
class RbTreeMap : public RbTreeMapGeneric {
 public:
  using EntryType = Node;
  using KeyType = Key;
  using ValueType = Value;
  class IteratorConst;
  class Iterator;

  RbTreeMap() noexcept = default;
  RbTreeMap(const RbTreeMap& other) : RbTreeMap() {
    Node* last = nullptr;  // the greatest so far: there is room on its right
    for (const Node* node = other.first(other.root()); node; node = next(node)) {
      const Ptr<Node> copy = allocate<Node>(*node);
      memberNewChild(linkOffset(), last, copy, false);
      last = copy.get();
    }
  }
  RbTreeMap(RbTreeMap&& other) noexcept : RbTreeMap() { swap(other); }
  /// A copy that fails leaves the map as it was.
  RbTreeMap& operator=(const RbTreeMap& other) {
    if (this != &other) RbTreeMap(other).swap(*this);
    return *this;
  }
  RbTreeMap& operator=(RbTreeMap&& other) noexcept {
    swap(other);
    return *this;
  }
  ~RbTreeMap() override { deleteAllG(linkOffset()); }

  /// The node with this key, or null. Valid while the node stays in the map.
  const Node* operator[](const Key& key) const noexcept { return find(key); }
  Node* operator[](const Key& key) noexcept { return find(key); }
  /// The node with the smallest key that is greater than this one, or null.
  const Node* findNext(Key key) const noexcept { return findBehind(key); }

  /// Inserts a node, in place of the one with the same key if there is one.
  void newMember(const Ptr<Node>& node) {
    Node* parent = nullptr;
    bool asLeft = true;
    for (Node* at = root(); at; at = child(at, !asLeft)) {
      if (node->mapKey() == at->mapKey()) return memberReplace(linkOffset(), at, node);
      parent = at;
      asLeft = node->mapKey() < at->mapKey();
    }
    memberNewChild(linkOffset(), parent, node, asLeft);
  }

  /// Takes the node with this key out of the map and returns it, or null.
  Ptr<Node> deleteMember(const Key& key) {
    Node* node = (*this)[key];
    if (!node) return nullptr;
    return Ptr<Node>::adopt(static_cast<Node*>(_memberDelG(linkOffset(), node).detach()));
  }

 private:
  // A pointer to a data member is the member's offset.
  static std::size_t linkOffset() noexcept {
    return std::bit_cast<std::size_t>(static_cast<RbTreeLinks Node::*>(&Node::mapLinks));
  }
  Node* find(const Key& key) const noexcept {
    Node* node = root();
    while (node && !(key == node->mapKey())) node = child(node, !(key < node->mapKey()));
    return node;
  }
  Node* findBehind(Key key) const noexcept {
    Node* found = nullptr;
    for (Node* node = root(); node;) {
      const bool isGreater = key < node->mapKey();
      if (isGreater) found = node;
      node = child(node, !isGreater);
    }
    return found;
  }
  Node* root() const noexcept { return static_cast<Node*>(rootG()); }
  static Node* child(const Node* node, bool side) noexcept {
    return static_cast<Node*>(node->mapLinks.children[side].get());
  }
  static Node* parent(const Node* node) noexcept {
    RbTreeLinks* links = node->mapLinks.parent;
    if (!links) return nullptr;
    return reinterpret_cast<Node*>(reinterpret_cast<std::uintptr_t>(links) - linkOffset());
  }
  static Node* first(Node* top) noexcept {
    while (top && child(top, RbTreeLinks::left)) top = child(top, RbTreeLinks::left);
    return top;
  }
  static Node* next(const Node* node) noexcept {
    if (Node* greater = child(node, RbTreeLinks::right)) return first(greater);
    Node* above = parent(node);
    for (; above && child(above, RbTreeLinks::right) == node; above = parent(above)) node = above;
    return above;
  }
};

// The counterparts of those for a HashMap.

template <class Node, class Key, class Value>
PtrInterface* fromKey(const RbTreeMap<Node, Key, Value>& map, const Key* key) {
  using Iterator = typename RbTreeMap<Node, Key, Value>::IteratorConst;
  const Iterator at = key ? Iterator(&map, *key) : Iterator(&map);
  return static_cast<PtrInterface*>(at.space);
}
template <class Node, class Key, class Value>
PtrInterface* behindKey(const RbTreeMap<Node, Key, Value>& map, const Key& key) {
  typename RbTreeMap<Node, Key, Value>::IteratorConst at(&map, key);
  if (at && at->mapKey() == key) ++at;
  return static_cast<PtrInterface*>(at.space);
}

/// Walks a map in ascending order and survives every change of it: a node that leaves the map while
/// the iterator stands on it stays valid until the next step, which goes on behind its key. The map
/// must outlive the iterator.
///     for (RbTreeMap<…>::IteratorConst i(&map); i; ++i) use(i->key, i->value);
template <class Node, class Key, class Value>
class RbTreeMap<Node, Key, Value>::IteratorConst : public BaseIteratorConst<Node> {
 public:
  /// At the first node; for a null map at the end.
  explicit IteratorConst(const RbTreeMap* map) : BaseIteratorConst<Node>(map) {
    if (map) hold(first(map->root()));
  }
  /// At the node with this key or, without one, at that with the next greater key.
  IteratorConst(const RbTreeMap* map, const Key& key) : BaseIteratorConst<Node>(map) {
    Node* node = map->find(key);
    hold(node ? node : map->findBehind(key));
  }

  /// Whether the iterator stands on a key at which a later walk can go on: on any but the default
  /// key, which stands for none.
  virtual bool hasBookmark() const { return *this && !((*this)->mapKey() == Key()); }

  /// The iterator must stand on a node.
  void advance() {
    assert(*this);
    if (!*this) return;
    const Node* node = this->get();
    hold(generation_ == map()->generation() ? next(node) : map()->findBehind(node->mapKey()));
  }
  IteratorConst& operator++() {
    advance();
    return *this;
  }

 private:
  const RbTreeMap* map() const noexcept { return static_cast<const RbTreeMap*>(this->collection); }
  // Reads the generation first: leaving a removed node may end it, and its end change the map.
  void hold(Node* node) noexcept {
    generation_ = map()->generation();
    BaseIteratorConst<Node>::hold(node);
  }

  std::uint32_t generation_ = 0;
};

/// The iterator with which an owner deletes nodes while it walks.
template <class Node, class Key, class Value>
class RbTreeMap<Node, Key, Value>::Iterator : public IteratorConst {
 public:
  explicit Iterator(const RbTreeMap* map) : IteratorConst(map) {}
};

}  // namespace Kiv
