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
// copied is left out and named in `log`. False when anything was, or when the copy was ended. The new
// table is there once it is complete; until then the one that it replaces stays.
bool CopyTable(TKRVLocalSession& source, std::string_view name, TKRVLocalSession& dest,
               std::string_view newName, const TKRVTableCopyOptions& options, std::string& log);

// The same for records from anywhere. The caller keeps others from changing their tables until the new one has its
// name: otherwise somebody could change them first, and then miss it or see it replaced. Only where the records come
// from the very table that is replaced, `closeSources` gives that back before; then `replaced` is a cursor that has it
// exclusively, if the caller has one.
bool MakeTableOf(TRecordSource& records, const TKRVTableStructure& structure,
                 TKRVLocalSession& dest, std::string_view newName,
                 const TKRVTableCopyOptions& options, std::string& log,
                 const std::function<void()>& closeSources = {},
                 TKRVLocalCursor* replaced = nullptr);

// Gives a table another structure. Its data go along: a column that it has keeps its ObjectID there. The old
// table stays until the new one is complete; when that fails, or Progress ends it, nothing has changed.
// False in the latter case, and when the old table can't be deleted; `log` says why.
// RestructureInTransaction within a transaction. `wanted` is asked when nobody else can change the table
// any more.
using TWantedStructure = std::function<TKRVTableStructure(const TKRVLocalCursor& table)>;
bool RestructureTable(TKRVLocalSession& session, std::string_view name,
                      const TWantedStructure& wanted, const TKRVCopyOptions& options,
                      std::string& log);

}  // namespace krv
