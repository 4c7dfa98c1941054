// Fills new indexes of a table with the keys of all its records.
#pragma once

#include <functional>
#include <span>

#include "btree_record_index.h"

namespace krv {

// The trees of the indexes must exist, and be empty. Returns a unique index that finds records with the same key, or
// null: such an index must not stay. `onFilled` is called after each index.
const TKRVBTreeRecordIndex* FillIndexes(std::span<TKRVBTreeRecordIndex* const> indexes,
                                        TKRVBaseRecordManager& records, TKRVSessionID session,
                                        const std::function<void()>& onFilled);

}  // namespace krv
