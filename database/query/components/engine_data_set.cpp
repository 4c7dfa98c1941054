#include "engine_data_set.h"

#include <algorithm>
#include <utility>

#include "bits_array.h"
#include "cursor.h"
#include "cursor_record.h"
#include "data_set_context.h"
#include "database_session.h"
#include "definition_conversions.h"
#include "detail_place.h"
#include "engine_error.h"
#include "expression.h"
#include "field_stream.h"
#include "field_value.h"
#include "filter_host.h"
#include "forks.h"
#include "native_errors.h"
#include "retry.h"
#include "session.h"
#include "sql_tables.h"
#include "table_rows.h"
#include "thread_number.h"

namespace krv {

namespace {

constexpr std::string_view kMemoryDatabase = "MEMORY";

EKRVException NotEditing(int32_t code) {
  return EKRVException(code, "Dataset not in edit or insert mode");
}

EKRVException NilPointer(int32_t code) { return EKRVException(code, "Nil pointer occured"); }

// Cuts a text off behind its first `length` characters.
TKRVVariant WithinLength(const TKRVVariant& value, int32_t length) {
  if (value.GetStringLength() <= length) return value;
  const auto size = static_cast<size_t>(length);
  TKRVVariant text;
  if (value.IsWideString()) {
    std::u16string wide = value.GetAsWideString().substr(0, size);
    if (!wide.empty() && (wide.back() & 0xFC00) == 0xD800) wide.pop_back();  // half a character
    text.SetAsWideString(wide);
  } else {
    text.SetData(value.Data().first(size), value.DataType());
  }
  return text;
}

// Scope guard that puts the cursor back where it was: a handler that asks for another record must
// not disturb the operation that called it.
class KeptPlace {
 public:
  explicit KeptPlace(TKRVLocalCursor& cursor)
      : cursor_(cursor), place_(cursor.GetBookmark()), record_(cursor.RecordBuffer) {}
  ~KeptPlace() {
    cursor_.SetBookmark(place_);
    cursor_.RecordBuffer = record_;
  }
  KeptPlace(const KeptPlace&) = delete;

 private:
  TKRVLocalCursor& cursor_;
  TKRVBookmark place_;
  std::byte* record_;
};

}  // namespace

struct TKRVDataSet::FilterHost {
  explicit FilterHost(TKRVDataSet& dataSet) : context(dataSet) {}
  TKRVDataSetContext context;
  TKRVFilterHost host{context};
};

TKRVDataSet::TKRVDataSet(TComponent* owner)
    : TDataSet(owner), sessionName_(SessionNameFor(owner)) {}

TKRVDataSet::~TKRVDataSet() = default;

// Properties

void TKRVDataSet::SetDatabaseName(std::string_view name) {
  if (name == databaseName_) return;
  CheckInactive();
  if (database_) {
    DatabaseError("Cannot perform this operation on an open database", this);
  }
  inMemory_ = EqualIgnoringCase(name, kMemoryDatabase);
  databaseName_ = inMemory_ ? kMemoryDatabase : name;
  nameBefore_.reset();
}

void TKRVDataSet::SetProcessDatabase(std::string_view name, bool isUsed) {
  if (!isUsed) {
    if (databaseName_ == name && nameBefore_) SetDatabaseName(std::string(*nameBefore_));
  } else if (databaseName_ != name) {
    const std::string before = nameBefore_.value_or(databaseName_);
    SetDatabaseName(name);
    nameBefore_ = before;
  }
}

void TKRVDataSet::SetSessionName(std::string_view name) {
  CheckInactive();
  sessionName_ = name;
}

void TKRVDataSet::SetInMemory(bool inMemory) {
  CheckInactive();
  SetProcessDatabase(kMemoryDatabase, inMemory);
  inMemory_ = inMemory;
}

// The database

// A database component that named its session before that existed is still in the default session:
// moves it.
void TKRVDataSet::CheckSessionDatabase() const {
  const std::lock_guard lock(SessionListLock());
  const TKRVSession* const session = FindSession(sessionName_);
  if (!session || session->FindDatabase(databaseName_, Owner())) return;
  TKRVDatabase* const database = DefaultSession().FindDatabase(databaseName_, Owner());
  if (database) database->BindSession(true);
}

void TKRVDataSet::AcquireDatabase() {
  if (databaseUses_ > 0) {
    const Operation operation(*this);
    if (databaseUses_ > 0) {  // no other thread has closed it meanwhile
      ++databaseUses_;
      return;
    }
  }
  if (databaseName_.empty()) DatabaseError("DatabaseName property is blank", this);
  CheckSessionDatabase();
  GetSession(sessionName_).OpenDatabase(databaseName_, Owner(), [this](TKRVDatabase& database) {
    database_ = &database;
    database.dataSets_.push_back(this);
    connection_ = database.Handle()->Turn;
    user_ = ThisThread();
    databaseUses_ = 1;
  });
}

void TKRVDataSet::ReleaseDatabase() {
  if (IsInherited()) return;  // AbandonCursor does it
  for (int uses = databaseUses_; uses > 1;)
    if (databaseUses_.compare_exchange_weak(uses, uses - 1)) return;
  const std::lock_guard lock(SessionListLock());
  if (databaseUses_ == 0 || --databaseUses_ > 0) return;
  LeaveDatabase();
}

void TKRVDataSet::LeaveDatabase() {
  TKRVDatabase& database = *std::exchange(database_, nullptr);
  std::erase(database.dataSets_, this);
  database.Session().CloseDatabase(database);
}

void TKRVDataSet::HoldConnections(TKRVHeldConnections& held) const {
  if (databaseUses_ == 0) return;
  held.Add(connection_);
  user_ = ThisThread();
}

void TKRVDataSet::CheckCanCloseDatabase(TKRVHeldConnections& held) const {
  if (!held.TryToAdd(connection_) || !TryToHoldOthers(held) || databaseUses_ > RestingUses())
    DatabaseError("Cannot close a database while an operation uses it", this);
  CheckCanClose();
}

bool TKRVDataSet::IsUsedElsewhere() const { return user_ != ThisThread() && IsThreadAlive(user_); }

int TKRVDataSet::OtherUser() const { return Active() && IsUsedElsewhere() ? user_ : 0; }

void TKRVDataSet::ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other) {
  if (database_ == &old) database_ = &other;
  if (filterHost_) filterHost_->context.ReplaceDatabase(old, other);
}

bool TKRVDataSet::IsInherited() const { return databaseUses_ > 0 && connection_->IsInherited(); }

void TKRVDataSet::AbandonCursor() {
  cursor_ = nullptr;
  LeaveToOtherProcess(filterHost_);
  AbandonHandle();
  cursorUse_.reset();
  providerUse_.reset();
  const std::lock_guard lock(SessionListLock());
  databaseUses_ = 0;
  LeaveDatabase();
}

void TKRVDataSet::Disconnect() {
  Close();
  if (IsInherited()) AbandonCursor();
  providerUse_.reset();
}

TKRVLocalSession& TKRVDataSet::Handle() const { return *database_->Handle(); }

void TKRVDataSet::OpenCursor() {
  cursor_ = CreateHandle();
  if (!cursor_) throw EKRVException(errors::TableHandleMissing, "Error creating table handle");
  ReadOnly |= Handle().ReadOnly;
  ReadFieldDefs(*cursor_);
  CreateFields();
  cursor_->BufferSize = cursor_->RecordSize() + CalcFieldsSize();
  RequireIndex(cursor_->IndexName());
  if (Filtered()) ActivateFilters();
  CursorOpened();
}

void TKRVDataSet::ReadFieldDefs(const TKRVLocalCursor& cursor) {
  FieldDefs = EngineFieldDefsToFieldDefs(cursor.FieldDefs, cursor.ConstraintDefs);
  RestructureFieldDefs = AdvFieldDefs = EngineFieldDefsToAdvFieldDefs(cursor);
}

void TKRVDataSet::ClearAdvDefs() {
  AdvFieldDefs = {};
  AdvIndexDefs.clear();
}

void TKRVDataSet::CloseCursor() {
  editBuffer_.reset();
  filtered_.reset();
  CloseFields();
  if (cursor_) {
    ClearAdvDefs();
    DeactivateFilters();
    cursor_ = nullptr;
    DestroyHandle();
  }
  cursorUse_.reset();
}

// Tests all records anew: filters may depend on the time, on other records, or on the program's
// state.
void TKRVDataSet::InternalRefresh() { cursor_->Refresh(); }

void TKRVDataSet::RequireIndex(std::string_view name) const {
  if (!name.empty() && !cursor_->IndexDefs.FindByName(name))
    throw EKRVException::CreateFmt(errors::IndexUnknown, "Cannot find index %s", name);
}

std::vector<size_t> TKRVDataSet::IndexFields() const {
  std::vector<size_t> fields;
  const TKRVIndexDef* const index =
      cursor_ ? cursor_->IndexDefs.FindByObjectID(cursor_->IndexID()) : nullptr;
  if (!index) return fields;
  for (const TKRVIndexColumn& column : index->Columns) {
    const int field = cursor_->FieldDefs.IndexOfName(column.Name);
    if (field >= 0) fields.push_back(static_cast<size_t>(field));
  }
  return fields;
}

bool TKRVDataSet::IsIndexField(const TField& field) const {
  return field.FieldNo > 0 &&
         std::ranges::count(IndexFields(), static_cast<size_t>(field.FieldNo - 1)) > 0;
}

// Records

TRecordBuffer TKRVDataSet::AllocRecordBuffer() { return cursor_->AllocRecordBuffer(); }

void TKRVDataSet::FreeRecordBuffer(TRecordBuffer& buffer) {
  if (!buffer || !cursor_) return buffer.reset();
  if (cursor_->RecordBuffer == buffer.get()) cursor_->RecordBuffer = nullptr;
  cursor_->FreeRecordBuffer(buffer);
}

TGetResult TKRVDataSet::GetRecord(std::byte* buffer, TGetMode mode) {
  constexpr TKRVGetMode kModes[] = {TKRVGetMode::Current, TKRVGetMode::Next, TKRVGetMode::Prior};
  cursor_->RecordBuffer = buffer;
  // Often, the first record or the last one is all that is wanted.
  cursor_->WantedRecords = cursor_->Bof || cursor_->Eof;
  switch (cursor_->GetRecord(kModes[mode])) {
    case TKRVGetResult::Ok:
      MarkStored(buffer);
      return grOK;
    case TKRVGetResult::Bof:
      return grBOF;
    case TKRVGetResult::Eof:
      return grEOF;
    default:
      return grError;
  }
}

// Notes in the buffer which record it has.
void TKRVDataSet::MarkStored(std::byte* buffer) {
  readBefore_.clear();
  cursor_->CurrentRecordID.Write(buffer + cursor_->DataSize);
  buffer[cursor_->FullRecordSize()] = std::byte{0};
}

void TKRVDataSet::InternalFirst() { cursor_->SetToBegin(); }
void TKRVDataSet::InternalLast() { cursor_->SetToEnd(); }

// After ShowReadAnew, the current record may have values with which it lies elsewhere in the index. Steps go on from
// its former place: from the new one, a loop would meet some records twice, or not at all.
void TKRVDataSet::InternalSetToRecord(const std::byte* buffer) {
  const size_t idPlace = cursor_->DataSize;
  const bool isSame =
      !readBefore_.empty() && std::equal(readBefore_.begin() + static_cast<ptrdiff_t>(idPlace),
                                         readBefore_.end(), buffer + idPlace);
  cursor_->StandOn(isSame ? readBefore_.data() : buffer);
}

// Moves the cursor to a record for a short time; KeptPlace moves it back.
void TKRVDataSet::GoTo(const std::byte* record) {
  cursor_->SetBookmark({.RecordID = TKRVRecordID::Read(record + cursor_->DataSize)});
}

size_t TKRVDataSet::BookmarkSize() const { return TKRVRecordID::kSize; }

TBookmark TKRVDataSet::GetBookmarkData(const std::byte* buffer) {
  const std::byte* id = buffer + cursor_->DataSize;
  return {id, id + TKRVRecordID::kSize};
}

void TKRVDataSet::InternalGotoBookmark(const TBookmark& bookmark) {
  if (bookmark.size() != BookmarkSize()) throw NilPointer(errors::InvalidBookmark);
  cursor_->SetBookmark({.RecordID = TKRVRecordID::Read(bookmark.data())});
}

// The bookmark, with the stored values of the primary key, else of counters, else of unique columns: a new record in
// this one's place has others.
TBookmark TKRVDataSet::GetIdentity() {
  TBookmark identity = GetBookmark();
  if (identity.empty()) return identity;
  const std::byte* const record = editBuffer_ ? editBuffer_.get() : ActiveBuffer();
  const TKRVFieldDefs& fields = cursor_->TableFieldDefs;
  const auto add = [&](size_t column) {
    if (IsBitSet(column, record)) return;  // NULL may have any bytes
    const std::byte* const value = record + fields[column].MemoryOffset;
    identity.insert(identity.end(), value, value + fields[column].RecordSize);
  };
  const auto addKeys = [&](bool TKRVIndexDef::*isWanted) {
    for (const TKRVIndexDef& index : cursor_->IndexDefs)
      if (index.*isWanted)
        for (const TKRVIndexColumn& column : index.Columns)
          add(static_cast<size_t>(fields.IndexOfName(column.Name)));
  };
  addKeys(&TKRVIndexDef::Primary);
  for (size_t i = 0; identity.size() == BookmarkSize() && i < fields.GetCount(); ++i)
    if (IsAdvancedAutoincType(fields[i].Declared)) add(i);
  if (identity.size() == BookmarkSize()) addKeys(&TKRVIndexDef::Unique);
  return identity;
}

size_t TKRVDataSet::GetRecordSize() const {
  if (!cursor_) throw NilPointer(errors::RecordSizeNotOpen);
  return cursor_->RecordSize();
}

bool TKRVDataSet::GetCurrentRecord(std::byte* buffer) {
  const Operation operation(*this);
  CheckCanSearch();
  const std::byte* const record = Record();
  if (!record || RecordState() == dsInsert) return false;
  const KeptPlace place(*cursor_);
  GoTo(record);
  return GetRecord(buffer, gmCurrent) == grOK;
}

bool TKRVDataSet::BookmarkValid(const TBookmark& bookmark) {
  const Operation operation(*this);
  if (!Active() || bookmark.size() != BookmarkSize()) return false;
  CheckCanSearch();
  const KeptPlace place(*cursor_);
  const CursorRecord record(*cursor_);
  InternalGotoBookmark(bookmark);
  return cursor_->GetRecord(TKRVGetMode::Current) == TKRVGetResult::Ok;
}

int TKRVDataSet::CompareBookmarks(const TBookmark& left, const TBookmark& right) {
  const Operation operation(*this);
  if (left.empty() || right.empty()) return static_cast<int>(left.empty()) - right.empty();
  if (!cursor_) throw NilPointer(errors::CompareBookmarksNotOpen);
  CheckCanSearch();
  const KeptPlace place(*cursor_);
  const CursorRecord record(*cursor_);
  const auto numberOf = [this](const TBookmark& bookmark) -> int64_t {
    InternalGotoBookmark(bookmark);
    const bool exists = cursor_->GetRecord(TKRVGetMode::Current) == TKRVGetResult::Ok;
    return exists ? cursor_->GetRecNo() : -1;
  };
  const int64_t a = numberOf(left), b = numberOf(right);
  return (a > b) - (a < b);
}

int64_t TKRVDataSet::GetRecordCount() {
  const Operation operation(*this);
  CheckCanSearch();
  return cursor_ ? cursor_->GetRecordCount() : 0;
}

int64_t TKRVDataSet::GetRecNo() {
  const Operation operation(*this);
  CheckCanSearch();
  const std::byte* const record = Record();
  if (!record || RecordState() == dsInsert) return -1;
  const KeptPlace place(*cursor_);
  GoTo(record);
  return cursor_->GetRecNo();
}

void TKRVDataSet::SetRecNo(int64_t number) {
  const Operation operation(*this);
  CheckBrowseMode();
  NotifyWhileOpen(BeforeScroll);
  cursor_->SetRecNo(number);
  Place().NoteMove();
  Resync();
  Notify(AfterScroll);
}

// Editing

void TKRVDataSet::InternalInitRecord(std::byte* buffer) {
  blobFailures_.clear();
  cursor_->InitRecord(buffer);
  TKRVRecordID{-1, 0xFFFF}.Write(buffer + cursor_->DataSize);
}

// Whether this thread is editing another record of the table.
bool TKRVDataSet::HasOtherEdit() const {
  const std::lock_guard lock(SessionListLock());
  return std::ranges::any_of(database_->dataSets_, [this](const TKRVDataSet* other) {
    return other != this && other->State() == dsEdit && other->user_ == ThisThread() &&
           EqualIgnoringCase(other->cursor_->TableName, cursor_->TableName);
  });
}

// Runs `change`, which is Edit or Delete. A connection edits only one record of a table at a time.
// If another thread edits one, this thread leaves the connection to it and waits, as for another
// user.
void TKRVDataSet::LockRecord(const std::function<void()>& change) {
  bool hasLeft = false;
  const bool isDone = RetryWithSleep(kLongestWaitForEditor, [&] {
    if (std::exchange(hasLeft, false)) connection_->Return();
    change();
    if (cursor_->StatusCode != csEditsAnother || HasOtherEdit()) return true;
    hasLeft = connection_->Leave();
    return !hasLeft;
  });
  if (!isDone) connection_->Return();
}

void TKRVDataSet::InternalEdit() {
  blobFailures_.clear();
  editBuffer_ = AllocBytes(cursor_->BufferSize);
  std::copy_n(ActiveBuffer(), cursor_->RecordSize(), editBuffer_.get());
  cursor_->RecordBuffer = ActiveBuffer();
  LockRecord([this] { cursor_->Edit(); });
  if (cursor_->StatusCode != csOk) editBuffer_.reset();
  CheckEngineResult(cursor_->StatusCode, cursor_->StatusText);
}

// An event handler may have closed the data set or ended the edit since the operation began.
void TKRVDataSet::CheckCanPost(int32_t ofClosed, int32_t ofBrowsing, int32_t ofReadOnly) const {
  if (!Active()) throw EKRVException(ofClosed, "Dataset is not opened");
  if (State() != dsEdit && State() != dsInsert) {
    throw EKRVException(ofBrowsing, "Dataset is not in insert or edit mode");
  }
  if (ReadOnly) throw EKRVException(ofReadOnly, "Dataset is in read only mode");
  CheckTransaction();
}

// Refuses a change within a transaction if the rows are a table in another file, as those of a
// query may be.
void TKRVDataSet::CheckTransaction() const {
  const TKRVLocalSession& session = *cursor_->Session;
  const bool isInOtherFile = &session != &Handle() && !session.DatabaseFileName.empty();
  if (isInOtherFile && !session.InTransaction)
    RequireNoTransaction(Handle(), session.DatabaseFileName);
}

void TKRVDataSet::Post() {
  const Operation operation(*this);
  CheckCanMove();
  CheckCanPost(errors::InsertNotOpen, errors::InsertReadOnly, errors::InsertNotEditing);
  TDataSet::Post();
}

void TKRVDataSet::InternalAddRecord() {
  CheckCanPost(errors::PostNotOpen, errors::PostReadOnly, errors::PostNotEditing);
  InternalPost();
}

void TKRVDataSet::InternalPost() {
  CheckCanPost(errors::InsertNotOpen, errors::InsertReadOnly, errors::InsertNotEditing);
  for (TKRVBLOBStream* stream : writtenStreams_) stream->StoreText();
  if (!blobFailures_.empty()) std::rethrow_exception(blobFailures_.begin()->second);
  const bool isInsert = State() == dsInsert;
  cursor_->RecordBuffer = ActiveBuffer();
  cursor_->OldRecordBuffer = editBuffer_.get();
  cursor_->Post(isInsert);
  cursor_->OldRecordBuffer = nullptr;
  // After a failure the record is still being edited, and the user may try again.
  if (cursor_->StatusCode == csOk) editBuffer_.reset();
  CheckEngineResult(cursor_->StatusCode, cursor_->StatusText);
}

void TKRVDataSet::InternalCancel() {
  cursor_->RecordBuffer = ActiveBuffer();
  cursor_->Cancel();
  if (editBuffer_) std::copy_n(editBuffer_.get(), cursor_->RecordSize(), ActiveBuffer());
  editBuffer_.reset();
  CheckEngineResult(cursor_->StatusCode, cursor_->StatusText);
}

void TKRVDataSet::InternalDelete() {
  if (!Active()) throw EKRVException(errors::DeleteNotOpen, "Dataset is not opened");
  if (ReadOnly) throw EKRVException(errors::DeleteReadOnly, "Dataset is in read only mode");
  CheckTransaction();
  cursor_->RecordBuffer = ActiveBuffer();
  LockRecord([this] { cursor_->Delete(); });
  CheckEngineResult(cursor_->StatusCode, cursor_->StatusText);
}

// Fields. A calculated one has a byte that is 1 when it holds a value, and then the value, behind
// the record.

// Returns the record with calculated fields. For a record that a filter tests, they are only
// calculated when its handler asks for one.
std::byte* TKRVDataSet::GetCalculated(std::byte* record) {
  RecordInHand* const inHand = InHand();
  if (!inHand || inHand->HasCalcFields) return record;
  if (!filtered_) filtered_ = AllocBytes(cursor_->BufferSize);
  std::copy_n(record, cursor_->RecordSize(), filtered_.get());
  inHand->Record = filtered_.get();
  GetCalcFields(filtered_.get());
  inHand->HasCalcFields = true;
  return filtered_.get();
}

void TKRVDataSet::ClearCalcFields(std::byte* buffer) {
  std::fill_n(buffer + cursor_->RecordSize(), CalcFieldsSize(), std::byte{0});
}

size_t TKRVDataSet::ColumnOf(const TField& field) const {
  if (field.FieldNo < 1) RaiseFieldNotFound(field.FieldName);
  return static_cast<size_t>(field.FieldNo - 1);
}

bool TKRVDataSet::GetFieldData(const TField& field, TKRVVariant& value) {
  std::byte* record = GetActiveRecBuf();
  if (!record) return false;
  if (field.FieldKind != TFieldKind::fkData) {
    const std::byte* data = GetCalculated(record) + cursor_->RecordSize() + field.Offset;
    if (data[0] == std::byte{0}) return false;
    const size_t size = GetDataTypeSize(field.ValueType(), static_cast<size_t>(field.Size));
    value.SetData({data + 1, size}, field.ValueType());
    return true;
  }
  const size_t column = ColumnOf(field);
  if (!cursor_->GetFieldData(column, nullptr, record)) return false;
  if (IsBaseBlobType(cursor_->FieldDefs[column].Type)) {
    const Operation operation(*this);
    ReadBlob(column, record, value);
    ShowReadAnew();
  } else {
    TKRVVariant inRecord;
    std::byte* const current = std::exchange(cursor_->RecordBuffer, record);
    cursor_->GetFieldValue(inRecord, column);
    cursor_->RecordBuffer = current;
    value = inRecord;  // with bytes of its own
  }
  return !value.IsNull();
}

// Doesn't read large objects. Data written to an open stream count already, as Post stores them.
bool TKRVDataSet::IsFieldNull(const TField& field) {
  if (!field.IsBlob() || field.FieldKind != TFieldKind::fkData) return TDataSet::IsFieldNull(field);
  std::byte* const record = GetActiveRecBuf();
  if (record == ActiveBuffer())
    for (TKRVBLOBStream* const stream : writtenStreams_)
      if (stream->Modified && &stream->field_ == &field) return stream->GetSize() == 0;
  return !record || !cursor_->GetFieldData(ColumnOf(field), nullptr, record);
}

BaseType TKRVDataSet::StoredType(const TField& field) const {
  const bool isColumn = cursor_ && field.FieldKind == TFieldKind::fkData;
  return isColumn ? cursor_->FieldDefs[ColumnOf(field)].Type : field.ValueType();
}

void TKRVDataSet::SetFieldData(TField& field, const TKRVVariant& value) {
  std::byte* record = GetActiveRecBuf();
  const bool isData = field.FieldKind == TFieldKind::fkData;
  if (State() == dsBrowse || State() == dsFilter || (State() == dsCalcFields && isData) || !record)
    throw NotEditing(errors::FieldWriteNotEditing);
  if (State() == dsSetKey &&
      (field.FieldNo < 0 || (!IndexFields().empty() && !IsIndexField(field)))) {
    throw EKRVException::CreateFmt(errors::FieldNotInIndex, "Field %s is not in the current index",
                                   field.DisplayName());
  }
  if (!isData) {
    std::byte* data = record + cursor_->RecordSize() + field.Offset;
    const size_t size = GetDataTypeSize(field.ValueType(), static_cast<size_t>(field.Size));
    data[0] = static_cast<std::byte>(WithinLength(value, field.Size).GetData({data + 1, size}));
    return;
  }
  const size_t column = ColumnOf(field);
  if (IsBaseBlobType(cursor_->FieldDefs[column].Type) && !value.IsNull()) {
    WriteBlob(column, record, value);
    field.Modified = true;
  } else {
    if (State() != dsSetKey) CheckLength(value, cursor_->FieldDefs[column]);
    cursor_->SetFieldValue(value, column, record);
  }
  blobFailures_.erase(field.FieldNo);
  DataEvent(deFieldChange, &field);
}

// BLOBs

// Calls `use`(whether the value is new, whether its record is being edited) with the cursor on the
// record.
void TKRVDataSet::UseBlob(size_t column, std::byte* record, auto use) {
  const Operation operation(*this);
  const KeptPlace place(*cursor_);
  cursor_->RecordBuffer = record;
  GoTo(record);
  const bool isEdited = RecordState() == dsEdit;
  // If the edited record has no value, perhaps no longer, the stored one doesn't matter.
  const bool isNew =
      RecordState() == dsInsert || (isEdited && !cursor_->GetFieldData(column, nullptr, record));
  use(isNew, isEdited);
}

TKRVLocalBLOBStream* TKRVDataSet::OpenBlob(size_t column, std::byte* record,
                                           TKRVBlobOpenMode mode) {
  if (mode != TKRVBlobOpenMode::Read && State() != dsEdit && State() != dsInsert) {
    throw NotEditing(errors::BlobWriteNotEditing);
  }
  TKRVLocalBLOBStream* stream = nullptr;
  UseBlob(column, record, [&](bool isNew, bool isEdited) {
    stream = cursor_->OpenBlob(column, mode, isNew, isEdited);
  });
  return stream;
}

// The written data belong to the record that is being edited, even while another one is asked
// about.
void TKRVDataSet::CloseBlob(TKRVLocalBLOBStream* stream) {
  const Operation operation(*this);
  const KeptPlace place(*cursor_);
  cursor_->RecordBuffer = ActiveBuffer();
  cursor_->CloseBlob(stream);
}

void TKRVDataSet::ReadBlob(size_t column, std::byte* record, TKRVVariant& value) {
  UseBlob(column, record,
          [&](bool isNew, bool isEdited) { cursor_->ReadBlob(column, isNew, isEdited, value); });
}

// Another user may have stored the current record with the large object that was just read. Details stay as they are: the
// user may be typing there while the master is drawn.
void TKRVDataSet::ShowReadAnew() {
  std::vector<std::byte> before = std::exchange(cursor_->ReadBefore, {});
  if (before.empty() || InHand()) return;
  if (readBefore_.empty()) readBefore_ = std::move(before);
  GetCalcFields(ActiveBuffer());
  DataEvent(deRecordRead);
}

void TKRVDataSet::WriteBlob(size_t column, std::byte* record, const TKRVVariant& value) {
  TKRVVariant converted;
  const TKRVVariant& object = ToLargeObject(value, cursor_->FieldDefs[column], converted);
  TKRVLocalBLOBStream* stream = OpenBlob(column, record, TKRVBlobOpenMode::Write);
  SaveDataToStream(object.Data(), *stream, errors::SaveBlobField);
  CloseBlob(stream);
}

std::unique_ptr<TKRVStream> TKRVDataSet::CreateBlobStream(TField& field, TBlobStreamMode mode) {
  if (mode != bmRead && ReadOnly)
    throw EKRVException(errors::BlobWriteReadOnlyDataSet, "Dataset is in read only mode");
  auto stream = std::make_unique<TKRVBLOBStream>(*this, field, mode);
  if (cursor_) ShowReadAnew();
  return stream;
}

// Filters

// The condition in `Filter`, or null.
std::unique_ptr<TKRVExpression> TKRVDataSet::MakeFilter(FilterHost& host) {
  if (Filter().empty()) return nullptr;
  auto filter = std::make_unique<TKRVExpression>(TKRVExpression::ParseFilter(
      Filter(),
      TComparisonOptions{.CaseInsensitive = FilterOptions().CaseInsensitive,
                         .PartialCompare = !FilterOptions().NoPartialCompare},
      &host.host));
  filter->BindToScan(std::make_unique<TKRVTableRows>(*cursor_, "", true));
  return filter;
}

void TKRVDataSet::ActivateFilters() {
  auto host = std::make_unique<FilterHost>(*this);
  cursor_->SetFilter(MakeFilter(*host));
  filterHost_ = std::move(host);
  if (OnFilterRecord()) {
    cursor_->SetFilterCallback([this](const std::byte* record) { return AcceptRecord(record); });
  } else {
    cursor_->SetFilterCallback({});
  }
}

void TKRVDataSet::DeactivateFilters() {
  cursor_->SetFilter(nullptr);
  filterHost_.reset();
  cursor_->SetFilterCallback({});
}

bool TKRVDataSet::AcceptRecord(const std::byte* record) {
  // When a faulty Filter is refused, the old one stays active, while the handler may be gone
  // already.
  if (!OnFilterRecord()) return true;
  const KeptPlace place(*cursor_);
  RecordInHand tested(*this, dsFilter, const_cast<std::byte*>(record),
                      true);  // nothing writes to it
  tested.HasCalcFields = false;
  bool accept = true;
  OnFilterRecord()(*this, accept);  // a failure ends the scan: the record would seem to pass
  return accept;
}

// `change` sets one of the filter's properties. If the new filter fails, all of them are restored. Some
// conditions fail only when they meet a record.
void TKRVDataSet::ChangeFilter(const std::function<void()>& change) {
  const Operation operation(*this);
  if (!Active()) return change();
  CheckBrowseMode();
  const std::string text = Filter();
  const TFilterOptions options = FilterOptions();
  const auto accepts = OnFilterRecord();
  const bool wasFiltered = Filtered();
  change();
  if (!wasFiltered && !Filtered()) return;
  const auto apply = [this] { Filtered() ? ActivateFilters() : DeactivateFilters(); };
  bool isInForce = false;
  try {
    apply();
    isInForce = true;
    InternalFirst();
    First();
  } catch (...) {
    // When a record was found, something else has failed, as a data link.
    if (isInForce && (!Active() || !cursor_->Bof)) throw;
    TDataSet::SetFilter(text);
    TDataSet::SetFilterOptions(options);
    TDataSet::SetOnFilterRecord(accepts);
    TDataSet::SetFiltered(wasFiltered);
    if (isInForce) apply();
    UpdateCursorPos();
    throw;
  }
}

void TKRVDataSet::SetFiltered(bool filtered) {
  const bool wasFiltered = Filtered();
  ChangeFilter([&] { TDataSet::SetFiltered(filtered); });
  if (!wasFiltered && !filtered && Active()) First();
}

void TKRVDataSet::SetFilter(std::string_view text) {
  ChangeFilter([&] { TDataSet::SetFilter(text); });
}

void TKRVDataSet::SetFilterOptions(TFilterOptions options) {
  ChangeFilter([&] { TDataSet::SetFilterOptions(options); });
}

void TKRVDataSet::SetOnFilterRecord(std::function<void(TDataSet&, bool& accept)> accepts) {
  ChangeFilter([&] { TDataSet::SetOnFilterRecord(std::move(accepts)); });
}

// Searches

bool TKRVDataSet::FindNextRecord(TKRVGetMode mode, std::byte* buffer) {
  cursor_->RecordBuffer = buffer;
  const auto read = [&] { return cursor_->GetRecord(mode) == TKRVGetResult::Ok; };
  if (Filtered()) return read();
  if (cursor_->DistinctKeyCount() > 0) {
    // The filter mustn't decide which of equal records is shown.
    FilterHost host(*this);
    const auto filter = MakeFilter(host);
    while (read()) {
      if (filter) filter->AssignRecordBuffer(buffer);
      if ((!filter || filter->IsTrue()) && AcceptRecord(buffer)) return true;
    }
    return false;
  }
  ActivateFilters();
  try {
    const bool found = read();
    DeactivateFilters();
    return found;
  } catch (...) {
    DeactivateFilters();
    throw;
  }
}

bool TKRVDataSet::FindRecord(bool restart, bool forward) {
  const Operation operation(*this);
  CheckBrowseMode();
  NotifyWhileOpen(BeforeScroll);
  UpdateCursorPos();
  if (restart) forward ? InternalFirst() : InternalLast();
  const TKRVBookmark before = cursor_->GetBookmark();
  const bool isFound = GoToFound([&](std::byte* buffer) {
    if (!FindNextRecord(forward ? TKRVGetMode::Next : TKRVGetMode::Prior, buffer)) return false;
    MarkStored(buffer);
    return true;
  });
  isFound ? Notify(AfterScroll) : cursor_->SetBookmark(before);
  return isFound;
}

bool TKRVDataSet::LocateRecord(std::string_view keyFields, const std::vector<TKRVVariant>& values,
                               TLocateOptions options, std::byte* buffer) {
  cursor_->RecordBuffer = buffer;
  return cursor_->Locate(
      keyFields, values,
      {.CaseInsensitive = options.CaseInsensitive, .PartialKey = options.PartialKey});
}

bool TKRVDataSet::Locate(std::string_view keyFields, const std::vector<TKRVVariant>& values,
                         TLocateOptions options) {
  const Operation operation(*this);
  if (!Active())
    throw EKRVException(errors::LocateNotOpen, "Cannot perform LOCATE on a closed dataset");
  CheckBrowseMode();
  NotifyWhileOpen(BeforeScroll);
  const bool isFound = GoToFound([&](std::byte* buffer) {
    if (!LocateRecord(keyFields, values, options, buffer)) return false;
    MarkStored(buffer);
    return true;
  });
  if (isFound) Notify(AfterScroll);
  return isFound;
}

std::vector<TKRVVariant> TKRVDataSet::Lookup(std::string_view keyFields,
                                             const std::vector<TKRVVariant>& values,
                                             std::string_view resultFields) {
  const Operation operation(*this);
  if (!Active())
    throw EKRVException(errors::LocateNotOpen, "Cannot perform LOCATE on a closed dataset");
  CheckCanSearch();
  std::vector<const TField*> fields;
  for (const std::string& name : SplitNameList(resultFields)) fields.push_back(&FieldByName(name));
  const KeptPlace place(*cursor_);
  const CursorRecord record(*cursor_);
  std::vector<TKRVVariant> results;
  if (!LocateRecord(keyFields, values, {}, record.Bytes())) return results;
  // Calculating the others may look up this very record.
  const auto isCalculated = [](const TField* field) {
    return field->FieldKind != TFieldKind::fkData;
  };
  if (std::ranges::any_of(fields, isCalculated)) GetCalcFields(record.Bytes());
  const RecordInHand found(*this, dsFilter, record.Bytes());
  for (const TField* field : fields) results.push_back(field->GetValue());
  return results;
}

}  // namespace krv
