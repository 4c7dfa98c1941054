// What a program has changed in the definitions that it read from a table, carried over to the table as it is when it
// gets its new structure: others may have changed that since.
#pragma once

#include "table_structure.h"

namespace krv {

// Notes in `fields`, which come from the open table, what it has now. Copies of the list know that too.
void NoteReading(TKRVAdvFieldDefs& fields, const TKRVLocalCursor& table);

// Takes what was read out of the list. Returns the indexes that the table had then.
TKRVIndexDefs ForgetReading(TKRVAdvFieldDefs& fields);

// The structure that the open table gets. A column is the one that it was read as, else the one of its name. Those that
// the program hasn't seen in this very table stay, and so do its indexes; what the program has seen and not changed is
// as others have left it.
//
// `fields` and `indexes` may also come from another table, or be put together by the program. Then the program has seen
// what `lastReading` has, if that is one of this table; null: none.
TKRVTableStructure ApplyChanges(const TKRVAdvFieldDefs& fields, const TKRVIndexDefs& indexes,
                                const TKRVReadStructure* lastReading, const TKRVLocalCursor& table);

}  // namespace krv
