#include "record_copy.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "amount.h"
#include "cursor_record.h"
#include "date_time.h"
#include "engine_error.h"
#include "field_value.h"
#include "memory_manager.h"
#include "table_data.h"

namespace krv {

namespace {

// Changes that are kept in memory until they are committed together. A few pictures of a database with a password
// may be much, and so may an index be.
constexpr int64_t kRecordsPerCommit = 10000;
constexpr size_t kMemoryPerCommit = 16 << 20;

void CopyBlob(TKRVLocalCursor& source, size_t field, TKRVLocalCursor& dest, size_t destField) {
  const auto tableField = static_cast<size_t>(source.FieldDefs[field].TableFieldNo);
  const std::byte* const slot =
      source.RecordBuffer + source.TableFieldDefs[tableField].MemoryOffset;
  if (dest.CopyStoredBlob(destField, source, tableField, slot)) return;
  TKRVLocalBLOBStream* from = source.OpenBlob(field, TKRVBlobOpenMode::Read);
  try {
    TKRVLocalBLOBStream* to = dest.OpenBlob(destField, TKRVBlobOpenMode::Write, true);
    to->LoadFromStream(*from);
    dest.CloseBlob(to);
  } catch (...) {
    source.CloseBlob(from);
    throw;
  }
  source.CloseBlob(from);
}

TKRVVariant ReadBlob(TKRVLocalCursor& source, size_t field) {
  TKRVLocalBLOBStream* stream = source.OpenBlob(field, TKRVBlobOpenMode::Read);
  std::vector<std::byte> bytes(static_cast<size_t>(stream->GetSize()));
  try {
    bytes.resize(stream->Read(bytes));
  } catch (...) {
    source.CloseBlob(stream);
    throw;
  }
  source.CloseBlob(stream);
  TKRVVariant value;
  value.SetData(bytes, source.FieldDefs[field].Type);
  return value;
}

// Older versions have stored amounts with traces of rounding. A unique index may have two that differ by nothing else.
void KeepTraces(TKRVLocalCursor& source, size_t field, TKRVLocalCursor& dest, size_t destField) {
  double stored = 0;
  const auto bytes = reinterpret_cast<std::byte*>(&stored);
  if (source.GetFieldData(field, bytes, source.RecordBuffer) && SettleAmount(stored) != stored &&
      dest.IndexDefs.HasUniqueWith(dest.FieldDefs[destField].Name))
    dest.SetFieldData(destField, bytes, dest.RecordBuffer);
}

// The first builds have stored times of 30 hours, which are shown as 06:00 but not found by it. A unique index may have
// both.
void BringIntoDay(TKRVVariant& time, const TKRVLocalCursor& dest, size_t destField) {
  const auto stored = time.As<int32_t>();
  if (stored >= kMillisecondsPerDay &&
      !dest.IndexDefs.HasUniqueWith(dest.FieldDefs[destField].Name))
    time.Put(BaseType::Time, stored % kMillisecondsPerDay);
}

// Ends the copy's implicit transaction, with a rollback unless the last record went well.
class CopyTransaction {
 public:
  // `isAllOrNothing`: no record is left out.
  CopyTransaction(TKRVLocalCursor& cursor, bool isAllOrNothing)
      : cursor_(cursor), isAllOrNothing_(isAllOrNothing) {
    Begin();
  }
  ~CopyTransaction() {
    if (done_) return;
    try {
      cursor_.RollbackImplicitTransaction();
      if (isAllOrNothing_) cursor_.EndChanges();
    } catch (const std::exception&) {
      // The changes are lost anyway, and the first error says why.
    }
  }
  CopyTransaction(const CopyTransaction&) = delete;

  // Commits, and begins again under the database's lock. Otherwise another thread could begin with
  // changes in between, and wait for a table that is locked for the copy, while the copy waits for
  // its changes: a deadlock.
  void CommitSoFar() {
    const std::lock_guard lock(cursor_.TableData()->Database.Lock());
    End();
    Begin();
  }
  void CommitIfMuch() {
    if (MemoryManager.AllocatedSize() > memory_ + kMemoryPerCommit) CommitSoFar();
  }
  void Commit() {
    End();
    done_ = true;
  }

 private:
  void Begin() {
    cursor_.BeginImplicitTransaction();
    if (isAllOrNothing_) cursor_.BeginChanges();
    memory_ = MemoryManager.AllocatedSize();
  }
  void End() {
    if (isAllOrNothing_) cursor_.EndChanges();
    cursor_.CommitImplicitTransaction();
  }

  TKRVLocalCursor& cursor_;
  const bool isAllOrNothing_;
  size_t memory_ = 0;  // in use when the transaction began
  bool done_ = false;
};

}  // namespace

bool IsWriteFailure(const std::exception& error) {
  return dynamic_cast<const EKRVWriteFailure*>(&error) != nullptr;
}

TCursorRecords::TCursorRecords(TKRVLocalCursor& cursor)
    : cursor_(cursor), record_(std::make_unique<CursorRecord>(cursor)) {
  cursor_.SetToBegin();
}

TCursorRecords::~TCursorRecords() = default;

int64_t TCursorRecords::GetRecordCount() { return cursor_.GetRecordCount(); }

bool TCursorRecords::Next() {
  record_->Select();
  return cursor_.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;
}

void TCursorRecords::Restart() { cursor_.SetToBegin(); }

std::string_view TCursorRecords::FieldName(size_t field) const {
  return cursor_.FieldDefs[field].Name;
}

void TCursorRecords::CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) {
  record_->Select();
  const BaseType type = cursor_.FieldDefs[field].Type;
  const BaseType destType = dest.FieldDefs[destField].Type;
  TKRVVariant value;
  if (!IsBaseBlobType(type)) {
    cursor_.GetFieldValue(value, field);
    if (type == BaseType::Time && !value.IsNull()) BringIntoDay(value, dest, destField);
  } else if (cursor_.GetFieldData(field, nullptr, record_->Bytes())) {
    if (KeepsBytes(type, destType)) return CopyBlob(cursor_, field, dest, destField);
    value = ReadBlob(cursor_, field);
  }
  if (value.IsNull() && IsAdvancedAutoincType(cursor_.FieldDefs[field].Declared)) {
    std::vector<size_t>& kept = dest.TableData()->Fields.KeptNulls;
    if (std::ranges::find(kept, destField) == kept.end()) kept.push_back(destField);
  }
  AssignValueToField(dest, destField, value);
  if (type == BaseType::Currency && destType == type) KeepTraces(cursor_, field, dest, destField);
}

void TCursorRecords::ContinueCounters(TKRVLocalCursor& dest, const std::vector<int>& destFields) {
  dest.TableData()->Fields.KeptNulls.clear();
  dest.ContinueCounters(cursor_, destFields);
}

namespace {

// With `postponesKeys`, all index keys are made at the end. `hasKeys` is false when a unique index
// refuses some of them: the caller then copies again and makes keys record by record, which finds
// the records to leave out.
bool CopyRecords(TRecordSource& source, TKRVLocalCursor& dest, const std::vector<int>& destFields,
                 const TKRVCopyOptions& options, std::string& log, bool postponesKeys,
                 bool& hasKeys) {
  CursorRecord record(dest);
  bool complete = true;
  // A table that is open exclusively needs no record locks.
  const bool isAlone = dest.Exclusive && !dest.Session->InTransaction;
  CopyTransaction transaction(dest, isAlone && !options.IgnoreErrors);
  // From here on, the source is locked.
  const int span = options.ProgressTo - options.ProgressFrom;
  const int64_t count = source.GetRecordCount();
  const int64_t step = span == 0 ? 1 : count / span + 1;
  if (postponesKeys) dest.PostponeKeys();
  // Skips records that can't be read. The same error twice means that the source can't go on.
  const auto next = [&] {
    for (std::string last;;) {
      try {
        return source.Next();
      } catch (const std::exception& error) {
        if (!options.IgnoreErrors || IsWriteFailure(error) || error.what() == last) throw;
        last = error.what();
        log += FormatText("Error copying table. Some records were not copied due to error: %s\r\n",
                          {std::string_view(last)});
        complete = false;
      }
    }
  };
  int64_t number = 1;
  bool isEnded = false;
  for (; next(); ++number) {
    record.Select();
    dest.InitRecord(record.Bytes());
    for (size_t field = 0; field < destFields.size(); ++field) {
      if (destFields[field] < 0) continue;
      const auto destField = static_cast<size_t>(destFields[field]);
      try {
        source.CopyField(field, dest, destField);
      } catch (const std::exception& error) {
        log += FormatText(
            "Error copying table. Record #%d, field '%s' was copied with Null value due to error: "
            "%s\r\n",
            {number, source.FieldName(field), std::string_view(error.what())});
        if (!options.IgnoreErrors || IsWriteFailure(error)) throw;
        dest.SetFieldData(destField, nullptr, record.Bytes());
        complete = false;
      }
    }
    try {
      isAlone ? dest.Add() : dest.Post(true);
      CheckEngineResult(dest.StatusCode, dest.StatusText);
    } catch (const std::exception& error) {
      log += FormatText("Error copying table. Record #%d was not imported due to error: %s\r\n\r\n",
                        {number, std::string_view(error.what())});
      if (!options.IgnoreErrors || IsWriteFailure(error)) throw;
      dest.Cancel();
      complete = false;
    }
    number % kRecordsPerCommit == 0 ? transaction.CommitSoFar() : transaction.CommitIfMuch();
    if ((number - 1) % step == 0 && options.Progress) {
      const double part = count > 0 ? static_cast<double>(number) / static_cast<double>(count) : 1;
      const int percent =
          static_cast<int>(std::nearbyint(std::min(part, 1.0) * span)) + options.ProgressFrom;
      if (!options.Progress(percent)) {
        log += "Terminated by User.\r\n";
        complete = false;
        isEnded = true;
        break;
      }
    }
  }
  if (!isEnded && source.KnowsItsCount() && number - 1 < count) {
    log += FormatText(
        "Error copying table. It is damaged: it should have %d records, but %d were found\r\n",
        {count, number - 1});
    complete = false;
  }
  if (!isEnded) source.ContinueCounters(dest, destFields);
  if (postponesKeys && !isEnded) {
    transaction.CommitSoFar();
    dest.MakeKeys([&] { transaction.CommitIfMuch(); });
    hasKeys = dest.StatusCode == csOk;
    if (!hasKeys && options.IgnoreErrors) return false;
    if (!hasKeys)
      log += FormatText("Error copying table. %s\r\n", {std::string_view(dest.StatusText)});
    CheckEngineResult(dest.StatusCode, dest.StatusText);
  }
  transaction.Commit();
  return complete;
}

}  // namespace

// Makes the keys at the end if it can. Each commit writes the pages that it changed: with the keys
// of an index that isn't in the order of the records, these are nearly all.
bool CopyRecords(TRecordSource& source, TKRVLocalCursor& dest, const std::vector<int>& destFields,
                 const TKRVCopyOptions& options, std::string& log) {
  const bool isAlone = dest.Exclusive && !dest.Session->InTransaction;
  const size_t logged = log.size();
  bool hasKeys = true;
  const bool isComplete = CopyRecords(source, dest, destFields, options, log, isAlone, hasKeys);
  if (hasKeys) return isComplete;
  log.resize(logged);
  dest.RemoveAll();
  source.Restart();
  return CopyRecords(source, dest, destFields, options, log, false, hasKeys);
}

}  // namespace krv
