// A B+-tree in the pages of a page manager: entries of a key and a value, ordered by key, and those
// with equal keys by record ID. btree_page.h draws the pages.
//
// The root keeps its page number for as long as the tree exists. Pages change in the session that
// changes the tree; whoever does so holds a PageSavepoint, which undoes what a failure left half
// done.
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

  void Create(int32_t session);
  void Drop(int32_t session);
  void Empty(int32_t session);

  // Entries are unique: where keys may be equal, the probe has an ID.
  void Insert(int32_t session, const TKRVBTreeProbe& probe, const std::byte* value);
  bool Delete(int32_t session, const TKRVBTreeProbe& probe);  // false when there is no such entry

  // All of these answer whether there is such an entry; if not, the path is worth nothing.
  bool Find(int32_t session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  bool First(int32_t session, TKRVKeyPath& path) const;
  bool Last(int32_t session, TKRVKeyPath& path) const;
  bool Next(int32_t session, TKRVKeyPath& path) const;
  bool Prior(int32_t session, TKRVKeyPath& path) const;
  // The entries around a probe with an ID, which need not be in the tree: the first one behind it,
  // and the last one before it.
  bool FindBehind(int32_t session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  bool FindBefore(int32_t session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const;
  // The first entry, or the last one, whose key stands so to the probe.
  bool Seek(int32_t session, TKRVKeyRelation relation, bool first, const TKRVBTreeProbe& probe,
            TKRVKeyPath& path) const;

  // The page stays held and the pointers valid for as long as `page` lives.
  TKRVBTreePage LeafAt(int32_t session, const TKRVKeyPath& path) const {
    return Load(session, path.Leaf().PageNo);
  }
  TKRVBTreePage LastLeaf(int32_t session) const;
  TKRVBTreePage Root(int32_t session) const { return Load(session, RootPageNo); }
  // Fills in the page numbers of a path that knows only positions.
  bool Follow(int32_t session, TKRVKeyPath& path) const;

  // Entries before this one; and the entry with so many before it, of which the path then knows
  // only the leaf. Both read leaf after leaf.
  int64_t CountBefore(int32_t session, const TKRVKeyPath& path) const;
  bool SeekNumber(int32_t session, int64_t before, TKRVKeyPath& path) const;

  // No page has more entries.
  int64_t GetKeysPerPage() const {
    return static_cast<int64_t>(pages_.PageDataSize() /
                                (keys_.KeySize + TKRVBTreePage::kChildSize));
  }

  // Throws (IndexLeafOrder to IndexLeafLink) at the first inconsistency in the tree.
  void CheckIntegrity(int32_t session) const;

 private:
  friend class TKRVBTreeBuilder;

  TKRVBTreePage Load(int32_t session, int32_t pageNo) const {
    return TKRVBTreePage(pages_.GetPage(session, pageNo, PageType::Index), pages_.PageDataSize(),
                         keys_.KeySize, keys_.ValueSize);
  }
  TKRVBTreePage Add(int32_t session, bool isLeaf) {
    return TKRVBTreePage(TKRVBTreePage::New(), pages_.AddPage(session, PageType::Index),
                         pages_.PageDataSize(), keys_.KeySize, keys_.ValueSize, isLeaf);
  }

  int CompareEntry(int32_t session, const TKRVBTreePage& page, size_t i,
                   const TKRVBTreeProbe& probe) const;
  size_t Search(int32_t session, const TKRVBTreePage& page, const TKRVBTreeProbe& probe,
                bool behindEqual, size_t expected) const;
  void Descend(int32_t session, const TKRVBTreeProbe& probe, bool behindEqual,
               TKRVKeyPath& path) const;
  bool End(int32_t session, bool last, TKRVKeyPath& path) const;
  void WalkDown(int32_t session, int32_t pageNo, bool last, TKRVKeyPath& path) const;
  bool Step(int32_t session, bool forward, TKRVKeyPath& path) const;

  void InsertAt(int32_t session, TKRVKeyPath& path, int32_t level, size_t position,
                const std::byte* key, const std::byte* value);
  void DeepenRoot(int32_t session, TKRVKeyPath& path);
  void Shrink(int32_t session, const TKRVKeyPath& path);
  void Unlink(int32_t session, const TKRVBTreePage& page);
  void Merge(int32_t session, TKRVBTreePage& left, TKRVBTreePage& right, TKRVBTreePage& parent,
             size_t rightPosition);
  void CollapseRoot(int32_t session);
  void FreePagesBelow(int32_t session, int32_t pageNo, int32_t depth, int32_t& budget);
  void CheckOrder(int32_t code, int32_t pageNo, size_t entry, const std::byte* lower,
                  const std::byte* upper) const;
  using LastPages = std::array<int32_t, TKRVKeyPath::kMaxLevels>;
  void CheckPage(int32_t session, int32_t pageNo, const std::byte* lower, const std::byte* upper,
                 int32_t depth, LastPages& lastOfLevel) const;

  TKRVPageManager& pages_;
  const TKRVBTreeKeyRef& keys_;
  TKRVKeyPath lastDeleted_;  // the next one is often its neighbour
};

}  // namespace krv
