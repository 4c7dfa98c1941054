// Fills an empty B-tree from entries that come in order: each page is written once.
#pragma once

#include <cstddef>
#include <vector>

#include "btree.h"

namespace krv {

class TKRVBTreeBuilder {
 public:
  TKRVBTreeBuilder(TKRVBTree& tree, TKRVSessionID session) : tree_(tree), session_(session) {}

  void Add(const std::byte* key, const std::byte* value) { Add(0, key, value); }
  void Finish();

 private:
  void Add(size_t level, const std::byte* key, const std::byte* value);

  TKRVBTree& tree_;
  TKRVSessionID session_;
  std::vector<TKRVBTreePage> lastPages_;  // of each level, the leaves' first
};

}  // namespace krv
