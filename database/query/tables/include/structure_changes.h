// Merges a program's changes to a table's definitions into the table's current structure: others
// may have changed that since the program read it.
#pragma once

#include "table_structure.h"

namespace krv {

// Stores the open table's current structure in `fields`, which were read from it. Copies of the
// list share it.
void NoteReading(TKRVAdvFieldDefs& fields, const TKRVLocalCursor& table);

// Removes the stored structure from the list. Returns the indexes that the table had then.
TKRVIndexDefs ForgetReading(TKRVAdvFieldDefs& fields);

// Returns the merged structure for the open table. A definition belongs to the column that it was
// read from, else to the column of its name. Columns that the program hasn't seen in this very
// table stay, and so do its indexes. What the program has seen and not changed stays as others have
// left it.
//
// `fields` and `indexes` may also come from another table, or be put together by the program. The
// program then counts as having seen `lastReading`, if that was read from this table; null: none.
TKRVTableStructure ApplyChanges(const TKRVAdvFieldDefs& fields, const TKRVIndexDefs& indexes,
                                const TKRVReadStructure* lastReading, const TKRVLocalCursor& table);

}  // namespace krv
