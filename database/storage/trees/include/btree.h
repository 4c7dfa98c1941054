// A B+-tree in the pages of a page manager: entries of a key and a value, ordered by key, and those
// with equal keys by record ID. btree_page.h draws the pages.
//
// The root keeps its page number for as long as the tree exists. A change of the tree belongs to
// the session that makes it. Callers that change a tree hold a PageSavepoint, which undoes a change
// that fails halfway.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base_expression.h"
#include "btree_keys.h"
#include "btree_page.h"
#include "key_path.h"
#include "page_manager.h"

namespace krv {

class TKRVBTree {
 public:
  // `keys` belongs to the caller.
  TKRVBTree(TKRVPageManager& pages, const TKRVBTreeKeyRef& keys, int32_t rootPageNo = -1)
      : RootPageNo(rootPageNo), pages_(pages), keys_(keys) {}

  int32_t RootPageNo;  // -1: there is no tree yet

  void Create(TKRVSessionID session);
  void Drop(TKRVSessionID session);
  void Empty(TKRVSessionID session);

  // Entries are unique: where keys may be equal, the probe has an ID.
  void Insert(TKRVSessionID session, const TKRVBTreeProbe& probe, const std::byte* value);
  // False when there is no such entry.
  bool Delete(TKRVSessionID session, const TKRVBTreeProbe& probe);

  // The searches below return whether there is such an entry. If not, the path is undefined.
  bool Find(TKRVSessionID session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  bool First(TKRVSessionID session, TKRVKeyPath& path) const;
  bool Last(TKRVSessionID session, TKRVKeyPath& path) const;
  bool Next(TKRVSessionID session, TKRVKeyPath& path) const;
  bool Prior(TKRVSessionID session, TKRVKeyPath& path) const;
  // The entries around a probe with an ID, which need not be in the tree: the first one behind it,
  // and the last one before it.
  bool FindBehind(TKRVSessionID session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  bool FindBefore(TKRVSessionID session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  // The first entry, or the last one, whose key has this relation to the probe.
  bool Seek(TKRVSessionID session, TKRVKeyRelation relation, bool first,
            const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;

  // The page stays held and the pointers valid for as long as `page` lives.
  TKRVBTreePage LeafAt(TKRVSessionID session, const TKRVKeyPath& path) const {
    return Load(session, path.Leaf().PageNo);
  }
  TKRVBTreePage LastLeaf(TKRVSessionID session) const;
  TKRVBTreePage Root(TKRVSessionID session) const { return Load(session, RootPageNo); }
  // Fills in the page numbers of a path that knows only positions.
  bool Follow(TKRVSessionID session, TKRVKeyPath& path) const;

  // CountBefore returns the number of entries before this one. SeekNumber finds the entry that has
  // so many before it; its path then has only the leaf. Both read leaf after leaf.
  int64_t CountBefore(TKRVSessionID session, const TKRVKeyPath& path) const;
  bool SeekNumber(TKRVSessionID session, int64_t before, TKRVKeyPath& path) const;

  // An upper limit for the entries of a page.
  int64_t GetKeysPerPage() const {
    return static_cast<int64_t>(pages_.PageDataSize() /
                                (keys_.KeySize + TKRVBTreePage::kChildSize));
  }

  // Throws (IndexLeafOrder to IndexLeafLink) at the first inconsistency in the tree.
  void CheckIntegrity(TKRVSessionID session) const;

 private:
  friend class TKRVBTreeBuilder;

  TKRVBTreePage Load(TKRVSessionID session, int32_t pageNo) const {
    return TKRVBTreePage(pages_.GetPage(session, pageNo, PageType::Index), pages_.PageDataSize(),
                         keys_.KeySize, keys_.ValueSize);
  }
  TKRVBTreePage Add(TKRVSessionID session, bool isLeaf) {
    return TKRVBTreePage(TKRVBTreePage::New(), pages_.AddPage(session, PageType::Index),
                         pages_.PageDataSize(), keys_.KeySize, keys_.ValueSize, isLeaf);
  }

  int CompareEntry(TKRVSessionID session, const TKRVBTreePage& page, size_t i,
                   const TKRVBTreeProbe& probe) const;
  size_t Search(TKRVSessionID session, const TKRVBTreePage& page, const TKRVBTreeProbe& probe,
                bool behindEqual, size_t expected) const;
  void Descend(TKRVSessionID session, const TKRVBTreeProbe& probe, bool behindEqual,
               TKRVKeyPath& path) const;
  bool End(TKRVSessionID session, bool last, TKRVKeyPath& path) const;
  void WalkDown(TKRVSessionID session, int32_t pageNo, bool last, TKRVKeyPath& path) const;
  bool Step(TKRVSessionID session, bool forward, TKRVKeyPath& path) const;

  void InsertAt(TKRVSessionID session, TKRVKeyPath& path, int32_t level, size_t position,
                const std::byte* key, const std::byte* value);
  void DeepenRoot(TKRVSessionID session, TKRVKeyPath& path);
  void Shrink(TKRVSessionID session, const TKRVKeyPath& path);
  void Unlink(TKRVSessionID session, const TKRVBTreePage& page);
  void Merge(TKRVSessionID session, TKRVBTreePage& left, TKRVBTreePage& right,
             TKRVBTreePage& parent, size_t rightPosition);
  void CollapseRoot(TKRVSessionID session);
  void FreePagesBelow(TKRVSessionID session, int32_t pageNo, int32_t depth, int32_t& budget);
  void CheckOrder(int32_t code, int32_t pageNo, size_t entry, const std::byte* lower,
                  const std::byte* upper) const;
  using LastPages = std::array<int32_t, TKRVKeyPath::kMaxLevels>;
  void CheckPage(TKRVSessionID session, int32_t pageNo, const std::byte* lower,
                 const std::byte* upper, int32_t depth, LastPages& lastOfLevel) const;

  TKRVPageManager& pages_;
  const TKRVBTreeKeyRef& keys_;
  TKRVKeyPath lastDeleted_;  // the next one is often its neighbour
};

}  // namespace krv
