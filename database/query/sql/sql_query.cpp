#include "sql_query.h"

#include <algorithm>

#include "code_page.h"
#include "table_maintenance.h"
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
  TKRVAO::Ptr rows = BuildRows(tables);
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

TKRVAO::Ptr TKRVSQLQuery::BuildRows(TKRVSQLTables& tables) {
  TKRVAO::Ptr rows = TKRVTreeBuilder(tables, {}).Build(*query_);
  rows->Bind({});
  return rows;
}

bool TKRVSQLQuery::OnlyCopiesRecordsTo(const TKRVTableName& target) const {
  if (!query_->Select || !query_->SortSpecs.empty()) return false;
  const TKRVSelect& select = *query_->Select;
  if (select.TableRefs.size() != 1 || select.TableRefs[0].IsJoin() ||
      select.TableRefs[0].Subquery || select.Distinct || select.TopCount >= 0 ||
      !select.Into.TableName.empty() || !select.GroupByFields.empty() ||
      !select.HavingCondition.IsEmpty() || !select.SortSpecs.empty()) {
    return false;
  }
  // Another file may turn out to be the target's own.
  const TKRVTableName& source = select.TableRefs[0].Table;
  if (!source.DatabaseName.empty() || EqualIgnoringCase(source.TableName, target.TableName)) {
    return false;
  }
  const auto readsOnlyRecords = [](const TKRVExpression& expression) {
    bool result = true;
    expression.ForEachNode([&](TKRVExprNode& node) {
      result &= !node.IsSubquery() && !node.AsAggregate() &&
                node.Operator != TKRVExprOperator::LastAutoinc;
      return result;
    });
    return result;
  };
  return readsOnlyRecords(select.WhereCondition) &&
         std::ranges::all_of(select.SelectList, readsOnlyRecords, &TKRVSelectListItem::Expression);
}

TKRVAO::Ptr TKRVSQLQuery::ExecuteFor(const TKRVTableName& target, TKRVSQLTables& tables) {
  if (!OnlyCopiesRecordsTo(target)) {
    Execute(tables);
    return nullptr;
  }
  return BuildRows(tables);
}

void TKRVSQLQuery::WriteInto(TKRVSQLTables& tables, const TKRVIntoTable& into) {
  TKRVSQLContext& context = tables.Context();
  TKRVTableName target;
  target.TableName = into.TableName;
  target.InMemory = into.InMemory;
  const bool isElsewhere = !into.DatabaseName.empty() && !into.InMemory && !context.InMemory;
  TKRVLocalSession& session =
      isElsewhere ? context.GetSessionOf(into.DatabaseName) : tables.GetSession(target);
  context.RunLongWork("Copy Table...", [&](const TKRVSQLContext::TProgress& progress) {
    CopyResult(tables.GetTempSession(), session, target.TableName, progress);
  });
  result_ = nullptr;
  into_ = std::make_unique<TOpenTable>(session, target);
  ResultReadOnly = !RequestLive;
}

// The rows are all there before the table is made, which may replace one that they come from.
void TKRVSQLQuery::CopyResult(TKRVLocalSession& from, TKRVLocalSession& session,
                              const std::string& target,
                              const TKRVSQLContext::TProgress& progress) const {
  TKRVTableCopyOptions options;
  options.Overwrite = true;
  options.Progress = progress;
  std::string log;
  if (!CopyTable(from, result_->Name(), session, target, options, log))
    throw std::runtime_error(log);
}

TKRVLocalCursor* TKRVSQLQuery::GetResultCursor() {
  if (live_) return &live_->Cursor();
  if (into_) return &into_->Cursor;
  return result_ ? &result_->Cursor() : nullptr;
}

}  // namespace krv
