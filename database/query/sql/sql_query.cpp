#include "sql_query.h"

#include <algorithm>
#include <utility>

#include "bits_array.h"
#include "code_page.h"
#include "made_records.h"
#include "table_maintenance.h"
#include "tree_builder.h"

namespace krv {

namespace {

// The rows of a query, to be copied into a table with the same columns.
class TQueryRecords final : public TRecordSource {
 public:
  explicit TQueryRecords(TKRVAO& rows) : rows_(rows) {}

  int64_t GetRecordCount() override {
    const int64_t count = rows_.CountRows();
    return count >= 0 ? count : static_cast<int64_t>(rows_.Estimate().Rows);
  }
  bool Next() override {
    if (!std::exchange(isStarted_, true)) rows_.First();
    const bool isThere = rows_.Next();
    count_ += isThere;
    return isThere;
  }
  void Restart() override {
    isStarted_ = false;
    count_ = 0;
  }
  int64_t Count() const { return count_; }  // of those that were read
  std::string_view FieldName(size_t field) const override { return rows_.Fields[field].FieldName; }
  void CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) override {
    const TKRVColumn& column = rows_.Fields[field].Column;
    const std::byte* const record = rows_.Row()[0];
    if (!IsBitSet(column.FieldNo, record))
      CopyColumnValue(column, record + column.Offset, dest, destField);
  }

 private:
  TKRVAO& rows_;
  bool isStarted_ = false;
  int64_t count_ = 0;
};

}  // namespace

std::optional<RecursiveLock::Purpose> TKRVSQLQuery::KeepsDatabaseFor() const {
  if (MakesTable() || !IsOfOneTable()) return {};
  return RecursiveLock::Purpose::Read;
}

void TKRVSQLQuery::Execute(TKRVSQLTables& tables) {
  if (RequestLive && IsResultWanted) {
    tables.KeepDatabase({});  // TLiveQuery::Open may sort a table of another database for long
    live_ = TLiveQuery::Open(tables, *query_);
    if (live_) {
      ResultReadOnly = false;
      return;
    }
    tables.KeepDatabase(KeepsDatabaseFor());
  }
  if (MakesTable()) return WriteInto(tables);
  const TKRVAO::Ptr rows = BuildRows(tables);
  if (!IsResultWanted) {
    for (rows->First(); rows->Next();) {
    }
    return;
  }
  result_ = std::make_unique<TResultTable>(tables, *rows);
  result_->TakeRows(*rows);
}

TKRVAO::Ptr TKRVSQLQuery::BuildRows(TKRVSQLTables& tables) {
  TKRVAO::Ptr rows = TKRVTreeBuilder(tables, {}).Build(*query_);
  rows->Bind({});
  rows->KeepNoObjects();
  return rows;
}

bool TKRVSQLQuery::IsOfOneTable() const {
  if (!query_->Select || query_->Select->TableRefs.size() != 1) return false;
  const TKRVSelect& select = *query_->Select;
  return !select.TableRefs[0].IsJoin() && !select.TableRefs[0].Subquery &&
         !select.WhereCondition.HasSubquery() && !select.HavingCondition.HasSubquery() &&
         std::ranges::none_of(select.SelectList, &TKRVExpression::HasSubquery,
                              &TKRVSelectListItem::Expression);
}

bool TKRVSQLQuery::OnlyCopiesRecordsTo(const TKRVTableName& target) const {
  if (!IsOfOneTable() || !query_->SortSpecs.empty()) return false;
  const TKRVSelect& select = *query_->Select;
  if (select.Distinct || select.TopCount >= 0 || !select.GroupByFields.empty() ||
      !select.HavingCondition.IsEmpty() || !select.SortSpecs.empty()) {
    return false;
  }
  // A file that is named explicitly may turn out to be the target's own.
  const TKRVTableName& source = select.TableRefs[0].Table;
  if (!source.DatabaseName.empty() || EqualIgnoringCase(source.TableName, target.TableName)) {
    return false;
  }
  const auto readsOnlyRecords = [](const TKRVExpression& expression) {
    bool result = true;
    expression.ForEachNode([&](TKRVExprNode& node) {
      result &= !node.AsAggregate() && node.Operator != TKRVExprOperator::LastAutoinc;
      return result;
    });
    return result;
  };
  return readsOnlyRecords(select.WhereCondition) &&
         std::ranges::all_of(select.SelectList, readsOnlyRecords, &TKRVSelectListItem::Expression);
}

// Copies the rows into a hidden table first: they may come from the very table that is replaced.
void TKRVSQLQuery::WriteInto(TKRVSQLTables& tables) {
  TKRVSQLContext& context = tables.Context();
  const TKRVIntoTable into = query_->Select->Into;
  TKRVTableName target;
  target.TableName = into.TableName;
  target.InMemory = into.InMemory;
  TKRVLocalSession& session = tables.GetSessionOf(into.DatabaseName, target);

  TKRVLocalCursor replaced(session, target.TableName);
  replaced.Exclusive = replaced.IsReplaced = true;
  tables.CloseIdle();
  const bool mayReadIt = into.DatabaseName.empty() || &session == &context.GetSession();
  const bool isKept = mayReadIt && !session.InTransaction;
  // If the table can't be opened exclusively, fail before the work is done.
  if (isKept && replaced.OpenIfThere()) replaced.Close();
  // If the rows come from the replaced table itself, it stays locked, so that others store nothing
  // more in it.
  TKRVAO::Ptr rows;
  {
    const TKRVSQLTables::OpensFirst first(tables, isKept ? &replaced : nullptr);
    rows = BuildRows(tables);
  }
  const bool readsIt = tables.IsRead(replaced);
  const TKRVTableStructure structure = ReadStructure(TResultTable(tables, *rows).Cursor());

  context.RunLongWork("Copy Table...", [&](const TKRVSQLContext::TProgress& progress) {
    TKRVTableCopyOptions options;
    options.Overwrite = true;
    options.Progress = progress;
    std::string log;
    TQueryRecords records(*rows);
    const auto closeSources = [&] {
      rows = nullptr;
      tables.CloseIdle();
    };
    tables.UnlockAll();
    const bool isMade = MakeTableOf(records, structure, session, target.TableName, options, log,
                                    readsIt ? closeSources : std::function<void()>(),
                                    replaced.IsOpen() ? &replaced : nullptr);
    closeSources();
    if (!isMade) throw std::runtime_error(log);
    RowsAffected = records.Count();
  });
  if (into.DatabaseName.empty()) tables.NoteLook(target, true);
  IsResultStored = true;
  ResultReadOnly = !RequestLive;
  try {
    into_ = std::make_unique<TOpenTable>(session, target, context.DisableTempFiles);
  } catch (const EKRVException&) {
    // Another user has dropped the table already, or has it open exclusively.
  }
}

TKRVLocalCursor* TKRVSQLQuery::GetResultCursor() {
  if (live_) return &live_->Cursor();
  if (into_) return &into_->Cursor;
  return result_ ? &result_->Cursor() : nullptr;
}

}  // namespace krv
