#include "query.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <span>
#include <unordered_set>

#include "bits_array.h"
#include "cursor.h"
#include "cursor_record.h"
#include "data_set_context.h"
#include "database_session.h"
#include "forks.h"
#include "integer_field.h"
#include "sql_processor.h"

namespace krv {

namespace {

// A hash of each value, but for large objects.
std::vector<uint64_t> HashRow(const TKRVFieldDefs& fields, const std::byte* row) {
  std::vector<uint64_t> hashes(fields.GetCount());
  for (size_t i = 0; i < hashes.size(); ++i) {
    const TKRVFieldDef& field = fields[i];
    const bool isNull = IsBitSet(i, row);
    if (isNull || IsBaseBlobType(field.Type)) {
      hashes[i] = isNull;
    } else {
      const auto* const bytes = reinterpret_cast<const char*>(row) + field.MemoryOffset;
      hashes[i] = std::hash<std::string_view>()({bytes, static_cast<size_t>(field.RecordSize)});
    }
  }
  return hashes;
}

}  // namespace

struct TKRVQuery::Context {
  explicit Context(TKRVQuery& query) : context(query) {}
  std::optional<DatabaseUse> use;  // while tables stay open
  TKRVDataSetContext context;
  TKRVSQLProcessor processor{context};
};

TKRVQuery::TKRVQuery(TComponent* owner) : TKRVDataSet(owner) {}

TKRVQuery::~TKRVQuery() {
  CloseAnyway();
  Disconnect();
}

void TKRVQuery::SetSQL(std::string_view text) {
  isTextNew_ = true;
  if (text == sql_) return;
  const bool isEdited = State() == dsEdit || State() == dsInsert;
  if (isEdited && !IsInherited()) CheckBrowseMode();  // closing would drop that
  Disconnect();
  sql_ = text;
  if (!ParamCheck) return;
  TParams params = TParams::ParseSQL(text);
  params.AssignValues(Params);
  Params = std::move(params);
}

void TKRVQuery::SetDataSource(TDataSource* source) {
  if (IsLinkedTo(source)) DatabaseError("Circular datalinks are not allowed", this);
  masterLink_.SetDataSource(source);
}

void TKRVQuery::GetDetailLinkFields(std::vector<TField*>& masterFields,
                                    std::vector<TField*>& detailFields) const {
  masterFields.clear();
  detailFields.clear();
  const TDataSet* const master = masterLink_.DataSet();
  if (!master) return;
  for (const TParam& param : Params) {
    TField* const field = master->FindField(param.Name);
    if (!field) continue;
    masterFields.push_back(field);
    if (TField* own = FindField(param.Name)) detailFields.push_back(own);
  }
}

void TKRVQuery::CheckCanClose() const {
  TKRVDataSet::CheckCanClose();
  if (isRunning_) DatabaseError("Cannot perform this operation while the statements run", this);
}

void TKRVQuery::Disconnect() {
  UnPrepare();
  TKRVDataSet::Disconnect();
}

void TKRVQuery::SetPrepared(bool prepared) {
  if (!prepared) {
    if (IsInherited()) return TKRVDataSet::Disconnect();
    const Operation operation(*this, false);
    CheckCanClose();
    Close();
    if (Active()) return;  // a handler has opened it again
    rows_ = nullptr;
    EndContext();
    return;
  }
  if (Cursor())
    throw EKRVException(errors::PrepareWhileOpen,
                        "Cannot perform this operation on an open dataset");
  if (!Prepared()) Prepare();
  context_->processor.KeepsTables = true;
}

void TKRVQuery::Prepare() {
  rowsAffected_ = -1;
  if (sql_.size() < 2)
    throw EKRVException(errors::PrepareWithoutStatement, "No SQL statement available");
  context_ = std::make_unique<Context>(*this);
  context_->processor.SQLText = sql_;
  context_->processor.RequestLive = RequestLive;
}

TKRVLocalCursor* TKRVQuery::Execute(bool isSilent) {
  failedLine_ = 0;
  if (sql_.empty())
    throw EKRVException(errors::QueryWithoutStatement, "No SQL statement available");
  if (const TDataSet* master = masterLink_.DataSet(); master && master->Active()) {
    for (TParam& param : Params) {
      if (!param.Bound) param.Value = master->FieldByName(param.Name).GetValue();
    }
  }
  isTextNew_ = false;
  for (TParam& param : Params) param.IsNew = false;
  if (!Prepared()) Prepare();
  context_->context.Start(isSilent);
  TKRVSQLProcessor& processor = context_->processor;
  if (processor.KeepsTables && !context_->use) context_->use.emplace(*this);
  processor.Params.Clear();
  for (const TParam& param : Params) {
    TKRVSQLParam& given = processor.Params.Add();
    given.Name = param.Name;
    static_cast<TKRVVariant&>(given) = param.Value;
  }
  TKRVLocalCursor* rows = nullptr;
  isRunning_ = true;
  try {
    rows = processor.ExecQuery();
    isRunning_ = false;
    context_->context.End();
  } catch (...) {
    isRunning_ = false;
    context_->context.End();
    failedLine_ = processor.LastLine();
    notes_ = processor.Notes();
    if (failedLine_ > 0) rowsAffected_ = processor.RowsAffected();
    EndRun();
    throw;
  }
  rowsAffected_ = processor.RowsAffected();
  notes_ = processor.Notes();
  if (!rows) EndRun();
  if (rows) ranWith_ = Params;
  return rows;
}

void TKRVQuery::EndRun() {
  if (!context_) return;
  context_->processor.KeepsTables ? context_->processor.CloseRows() : EndContext();
}

// Until the context has left its databases, another thread that closes one of them replaces it there,
// and has to find it. Handlers that run when a database closes may use the query again.
void TKRVQuery::EndContext() {
  if (!context_) return;
  context_->processor.KeepsTables = false;
  context_->processor.CloseRows();
  const std::lock_guard lock(SessionListLock());
  context_.reset();
}

int TKRVQuery::RestingUses() const {
  return TKRVDataSet::RestingUses() + (context_ && context_->use);
}

void TKRVQuery::HoldConnections(TKRVHeldConnections& held) const {
  TKRVDataSet::HoldConnections(held);
  if (context_) context_->context.HoldConnections(held);
}

bool TKRVQuery::TryToHoldOthers(TKRVHeldConnections& held) const {
  return !context_ || context_->context.TryToHoldConnections(held);
}

void TKRVQuery::ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other) {
  TKRVDataSet::ReplaceDatabase(old, other);
  if (context_) context_->context.ReplaceDatabase(old, other);
}

void TKRVQuery::AbandonHandle() {
  rows_ = nullptr;
  LeaveToOtherProcess(context_);
}

void TKRVQuery::ExecSQL() {
  CheckInactive();
  const DatabaseWork work(*this);
  if (Execute(false)) EndRun();
}

bool TKRVQuery::Run() {
  CheckInactive();
  const DatabaseWork work(*this);
  rows_ = Execute(false);
  if (rows_) Open();
  return Active();
}

bool TKRVQuery::IsResultStored() const { return context_ && context_->processor.IsResultStored(); }

// Parameters that the program has removed, or left to the master, don't count.
bool TKRVQuery::IsAskedAnew() const {
  const TDataSet* const master = masterLink_.DataSet();
  const bool hasMaster = master && master->Active();
  const auto isSame = [&](const TParam& param, const TParam& before) {
    return !param.IsNew && ((hasMaster && !param.Bound) || IsSameValue(param.Value, before.Value));
  };
  return isTextNew_ ||
         (Params.size() == ranWith_.size() && !std::ranges::equal(Params, ranWith_, isSame));
}

TKRVLocalCursor* TKRVQuery::CreateHandle() {
  TKRVLocalCursor* const rows = rows_ ? std::exchange(rows_, nullptr) : Execute(true);
  if (rows) ReadOnly = context_->processor.ResultReadOnly();
  return rows;
}

void TKRVQuery::DestroyHandle() {
  isBehindMaster_ = false;
  EndRun();
}

bool TKRVQuery::GetCanModify() const {
  return TKRVDataSet::GetCanModify() && context_ && !context_->processor.ResultReadOnly();
}

void TKRVQuery::InternalRefresh() {
  if (!context_->processor.ResultReadOnly()) {
    context_->processor.RefreshRows();
    return TKRVDataSet::InternalRefresh();
  }
  Reopen();  // the rows are a copy: the text has to run again
}

// A copied row has another place after each run, so its bookmark also has the hashes of its values.
size_t TKRVQuery::BookmarkSize() const {
  const size_t values =
      context_->processor.ResultReadOnly() ? Cursor()->TableFieldDefs.GetCount() : 0;
  return TKRVDataSet::BookmarkSize() + values * sizeof(uint64_t);
}

TBookmark TKRVQuery::GetBookmarkData(const std::byte* buffer) {
  TBookmark bookmark = TKRVDataSet::GetBookmarkData(buffer);
  if (!context_->processor.ResultReadOnly()) return bookmark;
  const std::vector<uint64_t> hashes = HashRow(Cursor()->TableFieldDefs, buffer);
  const std::span<const std::byte> bytes = std::as_bytes(std::span(hashes));
  bookmark.insert(bookmark.end(), bytes.begin(), bytes.end());
  return bookmark;
}

void TKRVQuery::InternalGotoBookmark(const TBookmark& bookmark) {
  TKRVDataSet::InternalGotoBookmark(bookmark);
  if (!context_->processor.ResultReadOnly()) return;
  std::vector<uint64_t> wanted(Cursor()->TableFieldDefs.GetCount());
  std::memcpy(wanted.data(), bookmark.data() + TKRVDataSet::BookmarkSize(),
              wanted.size() * sizeof(uint64_t));
  TKRVLocalCursor& rows = *Cursor();
  std::byte* const bufferBefore = rows.RecordBuffer;
  {
    const CursorRecord row(rows);
    const auto isRow = [&] { return HashRow(rows.TableFieldDefs, row.Bytes()) == wanted; };
    if (rows.GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok || !isRow()) {
      rows.SetToBegin();
      while (rows.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok && !isRow()) {
      }
      if (rows.Eof) GoToChangedRow(wanted, row.Bytes());
    }
  }
  rows.RecordBuffer = bufferBefore;
}

// Some of the row's values have changed since the bookmark was taken. Its key hasn't: that is the first column in which
// no value comes twice, or the first such column of whole numbers, behind a name. Without it, the row is gone.
void TKRVQuery::GoToChangedRow(const std::vector<uint64_t>& wanted, const std::byte* row) {
  struct Column {
    bool IsNumber;
    bool HasRepetitions = false;
    std::unordered_set<uint64_t> Values = {};
    std::optional<TKRVRecordID> Row = {};  // with the wanted value
  };
  TKRVLocalCursor& rows = *Cursor();
  std::vector<Column> columns;
  for (size_t i = 0; i < wanted.size(); ++i)
    columns.push_back({.IsNumber = IsIntegerType(rows.TableFieldDefs[i].Type)});
  rows.SetToBegin();
  while (rows.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
    const std::vector<uint64_t> hashes = HashRow(rows.TableFieldDefs, row);
    for (size_t i = 0; i < columns.size(); ++i) {
      Column& column = columns[i];
      if (column.HasRepetitions) continue;
      column.HasRepetitions = !column.Values.insert(hashes[i]).second;
      if (hashes[i] == wanted[i]) column.Row = rows.CurrentRecordID;
    }
  }
  std::erase_if(columns, [](const Column& column) { return column.HasRepetitions; });
  for (const auto& key : {columns.begin(), std::ranges::find_if(columns, &Column::IsNumber)})
    if (key != columns.end() && key->Row) return rows.SetBookmark({.RecordID = *key->Row});
}

// Returns a function that, when the query has run again with the same values, moves to the current row or, if that is
// gone, to its place.
std::function<bool()> TKRVQuery::WayBack() {
  return [this, values = ranWith_, mark = GetBookmark(),
          record = std::vector(ActiveBuffer(), ActiveBuffer() + GetRecordSize())] {
    const bool isSame =
        std::ranges::equal(values, ranWith_, IsSameValue, &TParam::Value, &TParam::Value);
    const bool hadRecord = mark.size() == BookmarkSize() && record.size() == GetRecordSize();
    if (!isSame || !hadRecord) return false;
    InternalGotoBookmark(mark);
    // Steps go on from the record's key if it is gone.
    if (!context_->processor.ResultReadOnly() || Cursor()->Eof) InternalSetToRecord(record.data());
    return true;
  };
}

void TKRVQuery::EditEnded() {
  if (isBehindMaster_) RefreshParams();
}

void TKRVQuery::RefreshParams() {
  if (!Active() || !masterLink_.Active() || masterLink_.DataSet()->State() == dsSetKey) return;
  // Reopening would drop a pending edit, so that is stored first. If it can't be, the query runs
  // again when the edit ends.
  isBehindMaster_ = true;
  if (!EndEditForMaster() || !isBehindMaster_) return;
  DisableControls();
  try {
    Reopen(WayBack());
  } catch (...) {
    EnableControls();
    throw;
  }
  EnableControls();
}

}  // namespace krv
