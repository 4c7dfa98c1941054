/*
 * Builds the tree from the leaves up, holding just the newest page of each level in lastPages_. A
 * page that has filled up is linked to its successor, and the successor's first key goes to the
 * level above. Finish must come last, as it moves the top level into the fixed root page.
 */
#include "btree_builder.h"

namespace krv {

void TKRVBTreeBuilder::Add(size_t level, const std::byte* key, const std::byte* value) {
  if (level == lastPages_.size()) lastPages_.push_back(tree_.Add(session_, level == 0));
  TKRVBTreePage& page = lastPages_[level];
  // Some room is left, so that the first new entries don't split every page.
  if (page.Count() < page.Capacity() - page.Capacity() / 16) {
    // With a capacity of 160, a page takes 150 entries before the next one is started.
    page.InsertAt(page.Count(), key, value);
    return;
  }
  TKRVBTreePage next = tree_.Add(session_, level == 0);
  next.InsertAt(0, key, value);
  next.SetPrevPageNo(page.PageNo());
  page.SetNextPageNo(next.PageNo());
  // The numbers are copied because adding to the level above can grow lastPages_, which would
  // leave the page reference dangling.
  const int32_t pageNo = page.PageNo(), nextNo = next.PageNo();
  page = std::move(next);
  // A level that splits for the first time has no parent yet, so its old page is entered first,
  // without a key.
  if (level + 1 == lastPages_.size())
    Add(level + 1, nullptr, reinterpret_cast<const std::byte*>(&pageNo));
  Add(level + 1, key, reinterpret_cast<const std::byte*>(&nextNo));
}

void TKRVBTreeBuilder::Finish() {
  if (lastPages_.empty()) return;
  const TKRVBTreePage& top = lastPages_.back();
  // The root keeps its page number, so the top page's entries are copied into it and the top page
  // is given up. Without any entries the root stays untouched.
  TKRVBTreePage root = tree_.Load(session_, tree_.RootPageNo);
  root.Init(true, top.IsLeaf(), tree_.keys_.ValueSize);
  root.AppendEntriesFrom(top, 0);
  tree_.pages_.RemovePage(session_, top.PageNo());
  lastPages_.clear();
}

}  // namespace krv
