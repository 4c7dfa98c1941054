#include "query.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <numeric>
#include <optional>
#include <span>
#include <unordered_set>

#include "bits_array.h"
#include "cursor.h"
#include "cursor_record.h"
#include "data_set_context.h"
#include "database_session.h"
#include "detail_place.h"
#include "forks.h"
#include "integer_field.h"
#include "native_errors.h"
#include "sql_processor.h"

namespace krv {

namespace {

// A hash of the value in a column; of large objects, only whether there is one.
uint64_t HashValue(const TKRVFieldDefs& fields, size_t column, const std::byte* row) {
  const TKRVFieldDef& field = fields[column];
  const bool isNull = IsBitSet(column, row);
  if (isNull || IsBaseBlobType(field.Type)) return isNull;
  const auto* const bytes = reinterpret_cast<const char*>(row) + field.MemoryOffset;
  return std::hash<std::string_view>()({bytes, static_cast<size_t>(field.RecordSize)});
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
  if (const TDataSet* const master = masterLink_.DataSet(); master && master->Active()) {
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
  lag_ = Lag::None;
  keys_.clear();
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
  std::vector<uint64_t> hashes(Cursor()->TableFieldDefs.GetCount());
  for (size_t i = 0; i < hashes.size(); ++i)
    hashes[i] = HashValue(Cursor()->TableFieldDefs, i, buffer);
  const std::span<const std::byte> bytes = std::as_bytes(std::span(hashes));
  bookmark.insert(bookmark.end(), bytes.begin(), bytes.end());
  return bookmark;
}

void TKRVQuery::InternalGotoBookmark(const TBookmark& bookmark) {
  if (!context_->processor.ResultReadOnly()) return TKRVDataSet::InternalGotoBookmark(bookmark);
  TKRVLocalCursor& rows = *Cursor();
  if (bookmark.size() != BookmarkSize()) return rows.SetToEnd();  // a row with other columns
  TKRVDataSet::InternalGotoBookmark(bookmark);
  std::vector<uint64_t> wanted(rows.TableFieldDefs.GetCount());
  std::memcpy(wanted.data(), bookmark.data() + TKRVDataSet::BookmarkSize(),
              wanted.size() * sizeof(uint64_t));
  std::byte* const bufferBefore = rows.RecordBuffer;
  {
    const CursorRecord row(rows);
    const auto isWanted = [&](const Columns& columns) {
      return std::ranges::all_of(columns, [&](size_t column) {
        return HashValue(rows.TableFieldDefs, column, row.Bytes()) == wanted[column];
      });
    };
    const auto find = [&](const Columns& columns) {
      rows.SetToBegin();
      while (rows.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok)
        if (isWanted(columns)) return true;
      return false;
    };
    // Some of its values may have changed since the bookmark was taken. Its key hasn't. Without it, the row is gone.
    Columns all(wanted.size());
    std::iota(all.begin(), all.end(), 0);
    if (rows.GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok || !isWanted(all))
      if (!find(all)) std::ranges::any_of(Keys(), find);
  }
  rows.RecordBuffer = bufferBefore;
}

// Columns that tell the rows of a copy apart: the first one in which no value comes twice, or all such ones of whole
// numbers, behind a name. If there is none, as many of the first columns as do it together.
std::vector<TKRVQuery::Columns> TKRVQuery::FindKeys() {
  TKRVLocalCursor& rows = *Cursor();
  const TKRVFieldDefs& fields = rows.TableFieldDefs;
  const auto isKey = [&](const Columns& columns) {
    std::unordered_set<uint64_t> known;
    rows.SetToBegin();
    while (rows.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
      uint64_t values = 0;
      for (const size_t column : columns)
        values = 31 * values + HashValue(fields, column, rows.RecordBuffer);
      if (!known.insert(values).second) return false;
    }
    return true;
  };
  Columns first, numbers;
  for (size_t i = 0; i < fields.GetCount(); ++i) {
    const bool isNumber = IsIntegerType(fields[i].Type);
    if ((!first.empty() && !isNumber) || !isKey({i})) continue;
    if (first.empty()) first = {i};
    if (isNumber) numbers.push_back(i);
  }
  if (first.empty())
    for (size_t i = 0; i < fields.GetCount() && !isKey(first); ++i) first.push_back(i);
  if (numbers.empty()) return {first};
  return {first, numbers};
}

// Among all rows: those that a filter shows may have no repetitions where the others have.
const std::vector<TKRVQuery::Columns>& TKRVQuery::Keys() {
  if (!keys_.empty()) return keys_;
  if (!Filtered()) return keys_ = FindKeys();
  DeactivateFilters();
  try {
    keys_ = FindKeys();
  } catch (...) {
    ActivateFilters();
    throw;
  }
  ActivateFilters();
  return keys_;
}

// With those that the program has set: new ones ask for other rows, too.
std::vector<TKRVVariant> TKRVQuery::MasterValues() const {
  std::vector<TKRVVariant> values;
  for (const TParam& param : Params) {
    const TField* const field = param.Bound ? nullptr : Master()->FindField(param.Name);
    values.push_back(field ? field->GetValue() : param.Value);
  }
  return values;
}

// Returns a function that, when the query has run again for the same record of the master, moves to the current row or, if
// that is gone, to its place.
std::function<bool()> TKRVQuery::WayBack() {
  return [this, beginsAnew = Place().NoteMaster(), mark = GetBookmark(),
          record = std::vector(ActiveBuffer(), ActiveBuffer() + GetRecordSize())] {
    const bool hadRecord = mark.size() == BookmarkSize() && record.size() == GetRecordSize();
    if (beginsAnew || !hadRecord) return false;
    InternalGotoBookmark(mark);
    // Steps go on from the record's key if it is gone.
    if (!context_->processor.ResultReadOnly() || Cursor()->Eof) InternalSetToRecord(record.data());
    return true;
  };
}

// Where others have led the master, the rows begin with the first one.
void TKRVQuery::EditEnded() {
  if (lag_ == Lag::ByOthers) return RefreshParams();
  if (lag_ == Lag::ByOwnHandler) Place().ReturnAfter([this] { RefreshParams(); });
}

void TKRVQuery::RefreshParams() {
  if (!Active() || !masterLink_.Active() || masterLink_.DataSet()->State() == dsSetKey) return;
  // Reopening would drop a pending edit, so that is stored first. If it can't be, the query runs
  // again when the edit ends.
  lag_ = Lag::ByOthers;
  if (!EndEditForMaster()) {
    lag_ = Lag::ByOwnHandler;
    return;
  }
  if (lag_ == Lag::None) return;  // the end of the edit has run it
  DisableControls();
  try {
    Place().Follow([this] { Reopen(WayBack()); });
  } catch (...) {
    EnableControls();
    throw;
  }
  EnableControls();
}

}  // namespace krv
