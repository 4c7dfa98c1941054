// The fields, indexes and constraints of a table, as its definitions file has them. disk_table.cpp
// draws that file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "constraint_definitions.h"
#include "field_definitions.h"
#include "index_definitions.h"
#include "internal_file.h"

namespace krv {

struct TTableDefinitions {
  // DiskTableWithoutFields, LoadTableRoots and the codes of the lists for damaged files.
  explicit TTableDefinitions(std::vector<std::byte> content);

  TKRVFieldDefs Fields;
  TKRVIndexDefs Indexes;
  TKRVConstraintDefs Constraints;
  int32_t LargestID() const;  // of all that has one

  int32_t RecordsRoot;  // page of the index of record pages
  int32_t BlobsRoot;    // and of that of BLOB pages
};

// The indexes as the file has them. Older programs sort wide text in another order, and would look for it in the wrong
// places. To make them refuse an index with the present order, its column is stored under a name that no field has.
TKRVIndexDefs MakeStoredIndexes(TKRVIndexDefs indexes, const TKRVFieldDefs& fields);

// Programs open the same few tables for one statement after the other. Their files are still read
// each time, since anybody may have changed them, but the same bytes aren't unpacked and parsed
// again.
class TKnownTableDefinitions {
 public:
  // Valid until the next call.
  const TTableDefinitions& Parse(TStoredContent file);
  int32_t LargestID() const { return largestID_; }  // in all that were parsed

 private:
  struct TKnown {
    TStoredContent File;
    TTableDefinitions Definitions;
  };
  std::deque<TKnown> known_;  // the oldest first
  int32_t largestID_ = 0;
};

}  // namespace krv
