// An ordered dictionary: a top-down red-black tree whose nodes come from a pool.
//
// Insertion splits full nodes on its way down, so nodes need no parent link. Removal keeps the
// order and the color rule but doesn't rebalance. Entries never move.
#pragma once

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

#include "fixed_size_pool.h"

namespace kerjet {

template <typename Key, typename Value, typename Less = std::less<>>
class RedBlackTree {
 public:
  struct Entry {
    const Key key;
    Value value{};
  };

  RedBlackTree() = default;
  RedBlackTree(const RedBlackTree&) = delete;
  RedBlackTree& operator=(const RedBlackTree&) = delete;
  ~RedBlackTree() { RemoveAll(); }

  // Null when there is no such entry.
  Entry* Find(const Key& key) const {
    Node* node = root_;
    while (node && !Equal(key, node->key)) node = node->child[Less()(node->key, key)];
    return node;
  }
  Entry* FindAtOrAbove(const Key& key) const {
    return Boundary(kLeft, [&](const Key& at) { return !Less()(at, key); });
  }
  Entry* FindAtOrBelow(const Key& key) const {
    return Boundary(kRight, [&](const Key& at) { return !Less()(key, at); });
  }
  Entry* FindAbove(const Key& key) const {
    return Boundary(kLeft, [&](const Key& at) { return Less()(key, at); });
  }
  Entry* First() const {
    return Boundary(kLeft, [](const Key&) { return true; });
  }

  // The entry of the key, made with an empty value if it is new. Throws std::bad_alloc.
  Entry& Insert(const Key& key) {
    Node** grandparent = nullptr;
    Node** parent = nullptr;
    for (Node** link = &root_;;) {
      const bool isNew = !*link;
      if (isNew) *link = NewNode(key);
      Node* node = *link;
      if (isNew || (IsRed(node->child[kLeft]) && IsRed(node->child[kRight]))) {
        if (Split(link, parent, grandparent)) link = std::exchange(grandparent, parent = nullptr);
        root_->red = false;
      }
      if (isNew || Equal(key, node->key)) return *node;
      grandparent = std::exchange(parent, link);
      link = &(*link)->child[Less()((*link)->key, key)];
    }
  }

  bool Remove(const Key& key) {
    Node** link = &root_;
    while (*link && !Equal(key, (*link)->key)) link = &(*link)->child[Less()((*link)->key, key)];
    if (!*link) return false;
    FreeNode(Unlink(link));
    return true;
  }

  void RemoveAll() {
    while (Node* node = root_) {
      if (node->child[kLeft]) {
        Rotate(&root_, kLeft);
      } else {
        root_ = node->child[kRight];
        FreeNode(node);
      }
    }
  }

  // The height, or -1 when the order or the color rule is broken.
  int Validate() const { return Height(root_); }

  // Walks in ascending order from key to key, so the tree may change under it.
  class BalancedTreeIterator {
   public:
    explicit BalancedTreeIterator(const RedBlackTree& tree) : tree_(tree) {}
    Entry* Next() {  // null at the end
      Entry* entry = started_ ? tree_.FindAbove(last_) : tree_.First();
      if (!entry) return nullptr;
      started_ = true;
      last_ = entry->key;
      return entry;
    }

   private:
    const RedBlackTree& tree_;
    Key last_{};
    bool started_ = false;
  };

  // Visits the entries in ascending order; `visit` may insert and remove some.
  template <typename Visit>
  void ForEach(Visit visit) const {
    BalancedTreeIterator iterator(*this);
    while (Entry* entry = iterator.Next()) visit(*entry);
  }

 private:
  static constexpr bool kLeft = false, kRight = true;

  struct Node : Entry {
    Node* child[2] = {};
    bool red = false;
  };

  static KJFixedSizePool& Pool() {
    static_assert(alignof(Node) <= alignof(void*));
    static constinit KJFixedSizePool pool(sizeof(Node));
    return pool;
  }
  static Node* NewNode(Key key) { return ::new (Pool().Alloc()) Node{{std::move(key)}}; }
  static void FreeNode(Node* node) {
    node->~Node();
    Pool().Free(node);
  }

  static bool Equal(const Key& a, const Key& b) { return !Less()(a, b) && !Less()(b, a); }
  static bool IsRed(const Node* node) { return node && node->red; }

  // The outermost node towards `side` among those that `accepts`.
  template <typename Accepts>
  Node* Boundary(bool side, Accepts accepts) const {
    Node* best = nullptr;
    for (Node* node = root_; node;) {
      const bool accepted = accepts(node->key);
      if (accepted) best = node;
      node = node->child[accepted ? side : !side];
    }
    return best;
  }

  // Lifts the child on `side` over the node at `link`.
  static void Rotate(Node** link, bool side) {
    Node* top = *link;
    *link = top->child[side];
    top->child[side] = std::exchange((*link)->child[!side], top);
  }

  // Makes the node red and its children black. True when that took a rotation at the grandparent.
  static bool Split(Node** link, Node** parent, Node** grandparent) {
    (*link)->red = true;
    for (Node* child : (*link)->child) {
      if (child) child->red = false;
    }
    if (!grandparent || !(*parent)->red) return false;
    (*grandparent)->red = true;
    const bool side = link == &(*parent)->child[kRight];
    const bool parentSide = parent == &(*grandparent)->child[kRight];
    if (side != parentSide) Rotate(parent, side);
    Rotate(grandparent, parentSide);
    (*grandparent)->red = false;
    return true;
  }

  static Node* Unlink(Node** link) {
    Node* node = *link;
    if (node->child[kLeft] && node->child[kRight]) {
      Node** leftmost = &node->child[kRight];
      while ((*leftmost)->child[kLeft]) leftmost = &(*leftmost)->child[kLeft];
      *link = Unlink(leftmost);
      std::ranges::copy(node->child, (*link)->child);
    } else {
      *link = node->child[node->child[kLeft] ? kLeft : kRight];
    }
    if (*link) (*link)->red = false;
    return node;
  }

  static int Height(const Node* node) {
    if (!node) return 0;
    const auto [left, right] = node->child;
    if ((left && !Less()(left->key, node->key)) || (right && !Less()(node->key, right->key)) ||
        (node->red && (IsRed(left) || IsRed(right)))) {
      return -1;
    }
    const auto [lower, higher] = std::minmax({Height(left), Height(right)});
    return lower < 0 ? -1 : higher + 1;
  }

  Node* root_ = nullptr;
};

}  // namespace kerjet
