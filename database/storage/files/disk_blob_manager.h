// The BLOB values of a table of a database file. disk_blob_manager.cpp draws their pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "blob_store.h"
#include "btree_page_index.h"
#include "disk_page_manager.h"

namespace krv {

// Small values share pages; a large one has pages of its own.
class TKRVDiskBlobManager : public TKRVBlobStore {
 public:
  explicit TKRVDiskBlobManager(TKRVDiskPageManager& pages) : pages_(pages), index_(pages) {}

  // The pages of small values are found through a tree, whose root page the table stores.
  void CreateBlobStorage(TKRVSessionID session) { index_.CreateTree(session); }
  void DropBlobStorage(TKRVSessionID session) { index_.DropTree(session); }
  int32_t GetRootPageNo() const { return index_.GetRootPageNo(); }
  void SetRootPageNo(int32_t pageNo) { index_.SetRootPageNo(pageNo); }

  // To delete all values of a table, call this for each value and then DeleteAllSmall. Returns whether it was a large
  // one.
  bool DeleteIfLarge(TKRVSessionID session, TKRVBlobReference reference);
  // `pages` are those to which the records refer. Others that the tree lists are left alone: in a damaged file
  // they may be another table's.
  void DeleteAllSmall(TKRVSessionID session, std::vector<int32_t> pages);

  TKRVBlobReference WriteBlob(TKRVSessionID session, const TKRVBlobImage& image) override;
  void ReadBlob(TKRVSessionID session, TKRVBlobReference reference, TKRVBlobImage& image) override;
  void DeleteBlob(TKRVSessionID session, TKRVBlobReference reference) override;
  std::optional<TKRVBlobView> ViewBlob(TKRVSessionID session, TKRVBlobReference reference) override;
  std::shared_ptr<TKRVLentBlob> LendBlob(TKRVSessionID session, TKRVBlobReference reference,
                                         const std::shared_ptr<TKRVValueFile>& file) override;

 private:
  struct LargeValue;

  TKRVBlobReference WriteSmall(TKRVSessionID session, const TKRVBlobImage& image, size_t size);
  TKRVBlobReference WriteLarge(TKRVSessionID session, const TKRVBlobImage& image, int64_t size);
  TKRVBlobView ViewSmall(TKRVSessionID session, TKRVBlobReference reference);
  void ReadLarge(TKRVSessionID session, TKRVBlobReference reference, TKRVBlobImage& image);
  void DeleteSmall(TKRVSessionID session, TKRVBlobReference reference);
  void DeleteLarge(TKRVSessionID session, TKRVBlobReference reference);

  void ForEachPage(TKRVSessionID session, std::span<const int32_t> pages, auto take);
  LargeValue FindLarge(TKRVSessionID session, TKRVBlobReference reference);
  template <class Small, class Large>
  void Dispatch(TKRVSessionID session, TKRVBlobReference reference, Small small, Large large);

  TKRVDiskPageManager& pages_;
  TKRVBTreeBlobPageIndex index_;
  std::vector<std::byte> images_;  // of some pages of a large value, as they are read
};

}  // namespace krv
