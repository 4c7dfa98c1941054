// A hash table whose entries carry its links. It never allocates, so that no lock which guards one
// is held while the host's memory procs run: these may use the binder, and throw cached data away
// when memory is short.
#pragma once

#include <cstddef>

namespace binder {

// An Entry has `Entry* next` and `size_t hash`. Looking up stays quick while there are no more than
// some ten entries a chain.
template <typename Entry, size_t kChains>
class HashChains {
 public:
  template <typename Wanted>
  Entry* Find(size_t hash, const Wanted& isWanted) const {
    for (Entry* entry = chains_[hash % kChains]; entry; entry = entry->next)
      if (entry->hash == hash && isWanted(*entry)) return entry;
    return nullptr;
  }
  void Insert(Entry* entry) {
    Entry*& first = chains_[entry->hash % kChains];
    entry->next = first;
    first = entry;
  }
  void Remove(Entry* entry) {
    Entry** link = &chains_[entry->hash % kChains];
    while (*link != entry) link = &(*link)->next;
    *link = entry->next;
  }
  // Unlinks all entries that `wanted` accepts, and returns them as a list.
  template <typename Wanted>
  Entry* Take(const Wanted& isWanted) {
    Entry* taken = nullptr;
    for (Entry*& first : chains_)
      for (Entry** link = &first; Entry* entry = *link;) {
        if (isWanted(*entry)) {
          *link = entry->next;
          entry->next = taken;
          taken = entry;
        } else {
          link = &entry->next;
        }
      }
    return taken;
  }

 private:
  Entry* chains_[kChains] = {};
};

}  // namespace binder
