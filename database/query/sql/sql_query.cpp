#include "sql_query.h"

#include <numeric>

#include "record_copy.h"
#include "record_selection.h"
#include "table_structure.h"
#include "tree_builder.h"

namespace krv {

void TKRVSQLQuery::Execute(TKRVSQLTables& tables) {
  if (RequestLive && IsResultWanted) {
    live_ = TLiveQuery::Open(tables, *query_);
    if (live_) {
      ResultReadOnly = false;
      return;
    }
  }
  const TKRVIntoTable into = query_->Select ? query_->Select->Into : TKRVIntoTable();
  TKRVAO::Ptr rows = TKRVTreeBuilder(tables, {}).Build(*query_);
  rows->Bind({});
  if (!IsResultWanted && into.TableName.empty()) {
    for (rows->First(); rows->Next();) {
    }
    return;
  }
  result_ = std::make_unique<TResultTable>(tables.GetTempSession(), *rows);
  result_->TakeRows(*rows);
  if (into.TableName.empty()) return;
  rows = nullptr;
  WriteInto(tables, into);
}

// The rows are all copied before the table is made: it may replace one that they come from.
void TKRVSQLQuery::WriteInto(TKRVSQLTables& tables, const TKRVIntoTable& into) {
  TKRVSQLContext& context = tables.Context();
  TKRVTableName target;
  target.TableName = into.TableName;
  target.InMemory = into.InMemory;
  const bool isElsewhere = !into.DatabaseName.empty() && !into.InMemory && !context.InMemory;
  TKRVLocalSession& session =
      isElsewhere ? context.GetSessionOf(into.DatabaseName) : tables.GetSession(target);

  TKRVLocalCursor& source = result_->Cursor();
  TKRVTableStructure structure;
  for (const TKRVFieldDef& field : source.TableFieldDefs) {
    static_cast<TKRVFieldDef&>(structure.Fields.Add()) = field;
  }
  CreateTable(session, target.TableName, structure);
  auto table = std::make_unique<TOpenTable>(session, target);
  AsOneChange(table->Cursor, [&] {
    TCursorRecords records(source);
    std::vector<int> fields(source.FieldDefs.GetCount());
    std::iota(fields.begin(), fields.end(), 0);
    std::string log;
    CopyRecords(records, table->Cursor, fields, {}, log);
  });
  table->Record.Select();
  result_ = nullptr;
  into_ = std::move(table);
  ResultReadOnly = !RequestLive;
}

TKRVLocalCursor* TKRVSQLQuery::GetResultCursor() {
  if (live_) return &live_->Cursor();
  if (into_) return &into_->Cursor;
  return result_ ? &result_->Cursor() : nullptr;
}

}  // namespace krv
