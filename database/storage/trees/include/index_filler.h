// Fills new indexes of a table with the keys of all its records.
#pragma once

#include <span>

#include "btree_record_index.h"

namespace krv {

// Their trees are there, and empty. Returns a unique index that finds records with the same key, or null: such an
// index must not stay.
const TKRVBTreeRecordIndex* FillIndexes(std::span<TKRVBTreeRecordIndex* const> indexes,
                                        TKRVBaseRecordManager& records, TKRVSessionID session);

}  // namespace krv
