// Tables copied and rebuilt, whole.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "record_copy.h"
#include "table_structure.h"

namespace krv {

struct TKRVTableCopyOptions : TKRVCopyOptions {
  bool CopyIndexes = true;
  bool Overwrite = false;  // a table of that name; otherwise CopyTableExists
};

// Copies a table into another database, or under another name. With IgnoreErrors, what can't be
// copied is left out and named in `log`. False when something was left out, or the copy was ended.
// The new table appears when it is complete; until then the one that it replaces stays.
bool CopyTable(TKRVLocalSession& source, std::string_view name, TKRVLocalSession& dest,
               std::string_view newName, const TKRVTableCopyOptions& options, std::string& log);

// The same for records from any source. The caller keeps the source tables locked until the new one
// has its name: otherwise it would lack changes that others make meanwhile. If the records come
// from the very table that is replaced, `closeSources` releases this before; `replaced` is then a
// cursor that has it open exclusively, if the caller has one.
bool MakeTableOf(TRecordSource& records, const TKRVTableStructure& structure,
                 TKRVLocalSession& dest, std::string_view newName,
                 const TKRVTableCopyOptions& options, std::string& log,
                 const std::function<void()>& closeSources = {},
                 TKRVLocalCursor* replaced = nullptr);

// Gives a table another structure, and copies its data: a column keeps them if it keeps its
// ObjectID. False when the new table can't be created, or the copy is incomplete or was ended by
// Progress; `log` says why. After any failure the old table is as it was. RestructureInTransaction
// within a transaction. `wanted` is called when nobody else can change the table any more.
using TWantedStructure = std::function<TKRVTableStructure(const TKRVLocalCursor& table)>;
bool RestructureTable(TKRVLocalSession& session, std::string_view name,
                      const TWantedStructure& wanted, const TKRVCopyOptions& options,
                      std::string& log);

}  // namespace krv
