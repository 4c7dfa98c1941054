// The pages of one table that hold its records, or its BLOB values, and how much of each is used.
//
// The list is a B-tree of page numbers. A page is in it for as long as something is in the page.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "btree.h"
#include "btree_keys.h"

namespace krv {

class TKRVBTreePageIndex {
 public:
  explicit TKRVBTreePageIndex(TKRVPageManager& pages) : pages_(pages), tree_(pages, keys_) {}
  virtual ~TKRVBTreePageIndex() = default;
  TKRVBTreePageIndex(const TKRVBTreePageIndex&) = delete;
  TKRVBTreePageIndex& operator=(const TKRVBTreePageIndex&) = delete;

  int32_t GetRootPageNo() const { return tree_.RootPageNo; }  // -1: there is no tree
  void SetRootPageNo(int32_t pageNo) { tree_.RootPageNo = pageNo; }
  void CreateTree(TKRVSessionID session) { tree_.Create(session); }
  void DropTree(TKRVSessionID session) { tree_.Drop(session); }
  void EmptyTree(TKRVSessionID session) { tree_.Empty(session); }

  // Finds a page with room for `amount`, and counts that as used. Returns nothing when a short
  // search finds none.
  std::optional<int32_t> TakeRoom(TKRVSessionID session, size_t amount);

  // Throw PageListFull when the amount doesn't fit, and PageListPageInvalid for unknown pages.
  void AddUsage(TKRVSessionID session, size_t amount, int32_t pageNo);
  void RemoveUsage(TKRVSessionID session, size_t amount, int32_t pageNo);

  struct Entry {
    int32_t PageNo;
    size_t Used;
  };
  std::optional<Entry> GetFirstPage(TKRVSessionID session) const;
  std::optional<Entry> GetLastPage(TKRVSessionID session) const;
  // The neighbours of a page, which need not be in the list any more. Throw IndexPageDamaged when
  // the numbers don't rise.
  std::optional<Entry> GetNextPage(TKRVSessionID session, int32_t pageNo) const;
  std::optional<Entry> GetPriorPage(TKRVSessionID session, int32_t pageNo) const;

  // Calls `visit`(entry) for all pages, from leaf to leaf.
  template <class Visit>
  void ForEachPage(TKRVSessionID session, Visit visit) const {
    TKRVKeyPath path;
    for (bool found = tree_.First(session, path); found; found = tree_.Next(session, path)) {
      const TKRVBTreePage leaf = tree_.LeafAt(session, path);
      for (size_t i = 0; i < leaf.Count(); ++i) visit(Entry{PageNoAt(leaf, i), UsageAt(leaf, i)});
      path.Leaf().Position = path.Leaf().Count - 1;
    }
  }
  std::vector<int32_t> ListPages(TKRVSessionID session) const {
    std::vector<int32_t> pages;
    ForEachPage(session, [&](Entry entry) { pages.push_back(entry.PageNo); });
    return pages;
  }
  // The sum of all usage if one page holds the whole list; else 0.
  int64_t SumOfShortList(TKRVSessionID session) const;
  // Throws (IndexLeafOrder to IndexLeafLink) when searches may miss a page of a damaged tree.
  void CheckIntegrity(TKRVSessionID session) const { tree_.CheckIntegrity(session); }

 protected:
  // A page with less than this in use has room for `amount`.
  virtual size_t RoomLimit(size_t amount) const = 0;
  virtual PageType ListedType() const = 0;

  static int32_t PageNoAt(const TKRVBTreePage& leaf, size_t i);
  static size_t UsageAt(const TKRVBTreePage& leaf, size_t i);
  static size_t FindEmptiest(const TKRVBTreePage& leaf);
  std::optional<Entry> Neighbour(TKRVSessionID session, TKRVKeyRelation relation,
                                 int32_t pageNo) const;

  TKRVPageManager& pages_;
  TKRVBTreeKeyRef keys_;
  TKRVBTree tree_;
  TKRVKeyPath lastRemoved_;  // by RemoveUsage, which is mostly asked for the same page again
};

// The list of record pages: usage is the number of records.
class TKRVBTreeRecordPageIndex : public TKRVBTreePageIndex {
 public:
  using TKRVBTreePageIndex::TKRVBTreePageIndex;
  size_t RecordsPerPage = 0;

  // Records are counted from 0 in storage order. Throws (PageListPositionTooLarge) beyond the last
  // one.
  struct Place {
    int32_t PageNo;
    int64_t IndexInPage;
  };
  Place FindPageByRecordNo(TKRVSessionID session, int64_t recordNo) const;
  int64_t GetRecordsBefore(TKRVSessionID session, int32_t pageNo) const;

 protected:
  size_t RoomLimit(size_t) const override { return RecordsPerPage; }
  PageType ListedType() const override { return PageType::Records; }
};

// The list of pages that several BLOB values share: usage is the bytes that they take.
class TKRVBTreeBlobPageIndex : public TKRVBTreePageIndex {
 public:
  using TKRVBTreePageIndex::TKRVBTreePageIndex;

 protected:
  size_t RoomLimit(size_t amount) const override {
    const size_t all = pages_.PageDataSize() - 2;
    return all - std::min(all, amount);
  }
  PageType ListedType() const override { return PageType::Blobs; }
};

}  // namespace krv
