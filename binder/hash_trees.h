// An intrusive hash table: its entries carry the links. It never allocates, so a lock that guards
// it isn't held while the host's memory procs run. Those may use the binder, for instance to purge
// the cache when memory is short.
//
// The low bits of a hash choose a tree. In the tree, each further bit chooses a branch, one per
// level, so that look-ups stay fast with millions of entries:
//
//     tree 5 ── ...0 0101 ──0── ...00 0101
//                          └─1── ...10 0101 ──0── ...010 0101
#pragma once

#include <cstddef>
#include <utility>

namespace binder {

// An Entry has `Entry* links[2]` and `size_t hash`. `kTrees` is a power of two.
template <typename Entry, size_t kTrees>
class HashTrees {
 public:
  template <typename Wanted>
  Entry* Find(size_t hash, const Wanted& isWanted) const {
    size_t bits = hash / kTrees;
    for (Entry* entry = trees_[hash % kTrees]; entry; entry = entry->links[bits & 1], bits >>= 1)
      if (entry->hash == hash && isWanted(*entry)) return entry;
    return nullptr;
  }
  void Insert(Entry* entry) {
    entry->links[0] = entry->links[1] = nullptr;
    *LinkTo(nullptr, entry->hash) = entry;
  }
  void Remove(Entry* entry) { Unlink(*LinkTo(entry, entry->hash)); }

  // Unlinks all entries that `wanted` accepts, and returns them as a list through links[0].
  template <typename Wanted>
  Entry* Take(const Wanted& isWanted) {
    Entry* taken = nullptr;
    for (Entry*& tree : trees_) {
      Entry* others = nullptr;
      while (Entry* entry = tree) {
        Unlink(tree);
        Entry*& list = isWanted(*entry) ? taken : others;
        entry->links[0] = std::exchange(list, entry);
      }
      while (Entry* entry = others) {
        others = entry->links[0];
        Insert(entry);
      }
    }
    return taken;
  }

 private:
  // The link that points to `entry`; for null, the link where an entry with this hash would be
  // added.
  Entry** LinkTo(const Entry* entry, size_t hash) {
    Entry** link = &trees_[hash % kTrees];
    for (size_t bits = hash / kTrees; *link != entry; bits >>= 1) link = &(*link)->links[bits & 1];
    return link;
  }

  // Any entry of the subtree may replace the removed one: a leaf is moved there.
  static void Unlink(Entry*& link) {
    Entry* entry = link;
    Entry** leaf = &link;
    while (Entry** below = Below(*leaf)) leaf = below;
    Entry* heir = std::exchange(*leaf, nullptr);
    if (heir == entry) return;
    heir->links[0] = entry->links[0];
    heir->links[1] = entry->links[1];
    link = heir;
  }
  static Entry** Below(Entry* entry) {
    for (Entry*& link : entry->links)
      if (link) return &link;
    return nullptr;
  }

  Entry* trees_[kTrees] = {};
};

}  // namespace binder
