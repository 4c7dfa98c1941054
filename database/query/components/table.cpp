#include "table.h"

#include <algorithm>

#include "cursor.h"
#include "database.h"
#include "definition_conversions.h"
#include "detail_place.h"
#include "field_value.h"
#include "native_errors.h"
#include "session.h"
#include "structure_changes.h"

namespace krv {

namespace {

// A key for masters whose text the details' column can't hold: no detail has the control character
// SUBSTITUTE.
constexpr std::string_view kTextOfNobody = "\x1A";

bool CanHold(const TKRVFieldDef& field, const TKRVVariant& value) {
  if (value.IsNull() || !value.IsString() || !IsBaseStringType(field.Type)) return true;
  try {
    CheckLength(value, field);
    CheckCharacters(value, field.Declared);
    return true;
  } catch (const EKRVException&) {
    return false;
  }
}

}  // namespace

TKRVTable::TKRVTable(TComponent* owner) : TKRVDataSet(owner) {
  masterLink_.OnMasterLeave = [this] {
    if (Active()) EndEditForMaster();
  };
  masterLink_.OnMasterChange = [this] { MasterChanged(); };
  masterLink_.OnMasterDisable = [this] { MasterDisabled(); };
}

TKRVTable::~TKRVTable() {
  masterLink_.OnMasterLeave = masterLink_.OnMasterChange = masterLink_.OnMasterDisable = {};
  CloseAnyway();
}

void TKRVTable::SetTableName(std::string_view name) {
  if (name == tableName_) return;
  CheckInactive();
  tableName_ = name;
  isThere_.reset();
  ForgetReading();
}

void TKRVTable::SetTemporary(bool temporary) {
  CheckInactive();
  SetProcessDatabase("TEMP", temporary);
  temporary_ = temporary;
}

void TKRVTable::CheckTableName() const {
  if (tableName_.find_first_not_of(' ') == std::string::npos) {
    DatabaseError("Missing TableName property", this);
  }
}

bool TKRVTable::Exists() {
  isThere_ = false;
  if (DatabaseName().empty()) return false;
  try {
    const DatabaseWork work(*this);
    NoteLook(Handle().TableExists(tableName_));
  } catch (const EDatabaseMissing&) {
    // Without a database there is no table.
  }
  return *isThere_;
}

void TKRVTable::NoteLook(bool isThere) {
  isThere_ = isThere;
  Database().looks_.Note(tableName_, isThere);
}

bool TKRVTable::MayReplace() const {
  return isThere_.value_or(true) && !Database().looks_.IsMissed(tableName_);
}

void TKRVTable::OpenToLook(TKRVLocalCursor& cursor) {
  NoteLook(false);  // in case opening fails
  cursor.Open();
  NoteLook(true);
}

// Opening

void TKRVTable::Connect() {
  isThere_ = false;
  TKRVDataSet::Connect();
}

TKRVLocalCursor* TKRVTable::CreateHandle() {
  CheckTableName();
  auto cursor = std::make_unique<TKRVLocalCursor>(Handle(), tableName_);
  cursor->Exclusive = Exclusive;
  cursor->IsTemporary = temporary_;
  cursor->InMemory = InMemory() || Database().DisableTempFiles;
  cursor->FollowsIndexes = true;
  OpenToLook(*cursor);
  ReadIndexDefs(*cursor);
  cursor->SetIndexName(FindIndexName());
  ownCursor_ = std::move(cursor);
  return ownCursor_.get();
}

void TKRVTable::DestroyHandle() {
  if (std::exchange(isOrderTemporary_, false)) {
    indexName_.clear();
    indexFieldNames_.clear();
  }
  ForgetRange();
  appliedStart_ = {};
  appliedEnd_ = {};
  temporaryIndexes_.clear();
  ownCursor_.reset();
}

void TKRVTable::NoteReading(const TKRVLocalCursor& cursor) {
  krv::NoteReading(RestructureFieldDefs, cursor);
  read_ = RestructureFieldDefs.ReadAs;
  // A program may rename fields in a copy of AdvFieldDefs, but also clear that list to define others, which then say
  // nothing about the columns that are there.
  AdvFieldDefs = RestructureFieldDefs;
  AdvFieldDefs.ReadAs = nullptr;
}

// Removes the definitions that were read from the last table: the next one has its own structure.
void TKRVTable::ForgetReading() {
  const auto read = std::exchange(read_, nullptr);
  if (!read || RestructureFieldDefs.ReadAs != read) return;
  const TKRVIndexDefs indexes = krv::ForgetReading(RestructureFieldDefs);
  std::erase_if(RestructureIndexDefs,
                [&](const TKRVAdvIndexDef& index) { return indexes.FindByName(index.Name); });
}

void TKRVTable::CursorOpened() {
  NoteReading(*Cursor());
  CheckMasterRange();
}

std::string TKRVTable::FindIndexName() const {
  return indexFieldNames_.empty() ? indexName_
                                  : FindIndexForFields(IndexDefs, indexFieldNames_).Name;
}

// Selects the index for the order among those that there are now. A range, and the hiding of
// repeated records, belonged to the old index.
void TKRVTable::SelectIndex() {
  const std::string name = FindIndexName();
  RequireIndex(name);
  Cursor()->SetIndexName(name);
  const TKRVIndexDef* const index = Cursor()->IndexDefs.FindByName(name);
  isOrderTemporary_ = index && index->Temporary;
  Cursor()->SetDistinctKeyCount(0);
  ShowRange({}, {});
  CheckMasterRange();
}

// If the order was given by fields, the index is chosen anew, as when the table opens. But if the
// program has set a range, this belongs to the index in use, which stays.
void TKRVTable::InternalRefresh() {
  TKRVDataSet::InternalRefresh();
  UpdateIndexDefs();
  const bool hasOwnRange = masterLink_.Fields().empty() && (appliedStart_.Data || appliedEnd_.Data);
  if (!indexFieldNames_.empty() && !hasOwnRange && !IsOrderInForce()) SelectIndex();
}

// Whether the records are in the chosen order. They aren't while repeated records are hidden, or
// while the records are sorted for a provider's parameters.
bool TKRVTable::IsOrderInForce() const {
  return !Active() || (!Cursor()->IsIndexGone() && Cursor()->DistinctKeyCount() == 0 &&
                       Cursor()->IndexName() == FindIndexName());
}

void TKRVTable::SetIndex(std::string_view name, std::string_view fields) {
  const Operation operation(*this);
  if (Active()) UpdateIndexDefs();
  if (name == indexName_ && fields == indexFieldNames_ && IsOrderInForce()) return;
  if (Active()) CheckBrowseMode();
  const std::string nameBefore = std::exchange(indexName_, name);
  const std::string fieldsBefore = std::exchange(indexFieldNames_, fields);
  if (!Active()) return;
  const std::string selectedBefore = Cursor()->IndexName();
  const int32_t distinctBefore = Cursor()->DistinctKeyCount();
  const bool wasTemporary = isOrderTemporary_;
  AppliedKey startBefore = std::move(appliedStart_), endBefore = std::move(appliedEnd_);
  try {
    SelectIndex();
  } catch (...) {
    indexName_ = nameBefore;
    indexFieldNames_ = fieldsBefore;
    isOrderTemporary_ = wasTemporary;
    Cursor()->SetIndexName(selectedBefore);
    Cursor()->SetDistinctKeyCount(distinctBefore);
    ShowRange(std::move(startBefore), std::move(endBefore));
    throw;
  }
  // Keys that were filled in without an index wait for this one.
  if (!selectedBefore.empty() && masterLink_.Fields().empty()) ForgetRange();
  UpdateCursorPos();
  Resync();
}

// Reads the index definitions without the temporary indexes that others have made, as queries do to
// sort: these are no orders of this table.
void TKRVTable::ReadIndexDefs(const TKRVLocalCursor& cursor) {
  AdvIndexDefs = EngineIndexDefsToAdvIndexDefs(cursor.IndexDefs);
  std::erase_if(AdvIndexDefs, [this](const TKRVAdvIndexDef& index) {
    return index.Temporary && std::ranges::count(temporaryIndexes_, index.Name) == 0;
  });
  RestructureIndexDefs = AdvIndexDefs;
  IndexDefs = AdvIndexDefsToIndexDefs(AdvIndexDefs);
  indexDefsVersion_ = cursor.IndexDefsVersion();
}

void TKRVTable::UpdateIndexDefs() {
  Cursor()->UpdateIndexDefs();
  if (indexDefsVersion_ != Cursor()->IndexDefsVersion()) ReadIndexDefs(*Cursor());
}

void TKRVTable::UpdateDefs() {
  if (Active()) return;
  CheckTableName();
  isThere_ = false;
  const DatabaseWork work(*this);
  TKRVLocalCursor cursor = MakeCursor();
  OpenToLook(cursor);
  ReadFieldDefs(cursor);
  ReadIndexDefs(cursor);
  NoteReading(cursor);
}

TField& TKRVTable::GetIndexField(size_t index) const {
  const std::vector<size_t> fields = IndexFields();
  if (index >= fields.size()) DatabaseError("Field index out of range", this);
  const std::string& name = Cursor()->FieldDefs[fields[index]].Name;
  if (TField* field = FindField(name)) return *field;
  DatabaseError("Cannot access index field '" + name + "'", this);
}

std::string TKRVTable::CreateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  const Operation operation(*this);
  if (!Cursor()) throw EKRVException(errors::AddTemporaryIndexNotOpen, "Nil pointer occured");
  CheckCanMove();
  const std::string name = Cursor()->CreateTemporaryIndex(columns);
  temporaryIndexes_.push_back(name);
  ReadIndexDefs(*Cursor());
  return name;
}

void TKRVTable::ActivateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  const Operation operation(*this);
  if (!Cursor()) throw EKRVException(errors::ActivateIndexNotOpen, "Nil pointer occured");
  SetIndexName(CreateTemporaryIndex(columns));
  Cursor()->ActivateTemporaryIndex(columns);
  First();
}

// Ranges

std::byte* TKRVTable::GetActiveRecBuf() const {
  return State() == dsSetKey ? editedKey_->Data.get() : TKRVDataSet::GetActiveRecBuf();
}

void TKRVTable::ForgetRange() {
  rangeStart_ = {};
  rangeEnd_ = {};
  isRangeMissing_ = isRangeCancelled_ = false;
}

void TKRVTable::EditKey(KeyBuffer& key) {
  LeaveKey();
  if (isRangeCancelled_) ForgetRange();
  UpdateIndexDefs();
  key.Data = AllocBytes(Cursor()->BufferSize);
  Cursor()->InitRecord(key.Data.get(), false);
  key.Fields.clear();
  key.IsExclusive = false;
  editedKey_ = &key;
  SetState(dsSetKey);
  DataEvent(deDataSetChange);
}

// Ends the editing of a range's key; data links aren't notified yet. False when the fields showed
// no key: then a pending edit of a record ends, as by CheckBrowseMode.
bool TKRVTable::LeaveKey() {
  if (State() != dsSetKey) return CheckBrowseMode(), false;
  if (editedKey_->Fields.empty()) editedKey_->Data.reset();
  SetState(dsBrowse);
  return true;
}

void TKRVTable::Post() {
  if (State() != dsSetKey) return TKRVDataSet::Post();
  LeaveKey();
  DataEvent(deDataSetChange);
}

void TKRVTable::SetFieldData(TField& field, const TKRVVariant& value) {
  TKRVDataSet::SetFieldData(field, value);
  if (State() == dsSetKey) editedKey_->Fields.push_back(static_cast<size_t>(field.FieldNo - 1));
}

// The key as the current index has it, in a copy that stays while new keys are filled in.
TKRVTable::AppliedKey TKRVTable::KeyForIndex(const KeyBuffer& key) const {
  AppliedKey applied;
  applied.IsExclusive = key.IsExclusive;
  const std::vector<size_t> fields = IndexFields();
  for (size_t i = 0; i < fields.size(); ++i)
    if (std::ranges::count(key.Fields, fields[i]) > 0)
      applied.FieldCount = static_cast<int32_t>(i) + 1;
  if (!key.Data || applied.FieldCount == 0) return {};
  const size_t size = Cursor()->FullRecordSize();
  applied.Data = AllocBytes(size);
  std::copy_n(key.Data.get(), size, applied.Data.get());
  return applied;
}

void TKRVTable::ShowRange(AppliedKey start, AppliedKey end) {
  const auto bound = [](const AppliedKey& key) {
    return TKRVRangeBound{key.Data.get(), key.IsExclusive, key.FieldCount};
  };
  Cursor()->SetRange(bound(start), bound(end));
  appliedStart_ = std::move(start);
  appliedEnd_ = std::move(end);
}

// Shows the range between the keys. False when the cursor has it already.
bool TKRVTable::SetCursorRange() {
  const size_t size = Cursor()->FullRecordSize();
  const auto isSame = [size](const AppliedKey& a, const AppliedKey& b) {
    if (!a.Data || !b.Data) return !a.Data && !b.Data;
    return a.FieldCount == b.FieldCount && a.IsExclusive == b.IsExclusive &&
           std::equal(a.Data.get(), a.Data.get() + size, b.Data.get());
  };
  AppliedKey start = KeyForIndex(rangeStart_), end = KeyForIndex(rangeEnd_);
  if (isSame(appliedStart_, start) && isSame(appliedEnd_, end)) return false;
  ShowRange(std::move(start), std::move(end));
  return true;
}

void TKRVTable::ApplyRange() {
  const Operation operation(*this);
  const bool showedKey = LeaveKey();
  isRangeCancelled_ = false;
  const std::vector<size_t> fields = IndexFields();
  const auto isMissing = [&](size_t field) { return std::ranges::count(fields, field) == 0; };
  isRangeMissing_ = std::ranges::any_of(rangeStart_.Fields, isMissing) ||
                    std::ranges::any_of(rangeEnd_.Fields, isMissing);
  if (SetCursorRange())
    First();
  else if (showedKey)
    DataEvent(deDataSetChange);
}

void TKRVTable::CancelRange() {
  const Operation operation(*this);
  CheckBrowseMode();
  isRangeMissing_ = false;
  isRangeCancelled_ = true;
  if (!appliedStart_.Data && !appliedEnd_.Data) return;
  UpdateCursorPos();
  ShowRange({}, {});
  Resync();
}

// The program would change records that it has asked to leave out.
void TKRVTable::RequireRange() const {
  if (isRangeMissing_)
    DatabaseError(
        "Cannot change records while more are shown than the range that was asked for: it needs an "
        "index on its fields. Call SetIndexFieldNames before ApplyRange, or CancelRange",
        this);
}

void TKRVTable::InternalEdit() {
  RequireRange();
  TKRVDataSet::InternalEdit();
}

void TKRVTable::InternalDelete() {
  RequireRange();
  TKRVDataSet::InternalDelete();
}

// Master and detail

void TKRVTable::SetMasterSource(TDataSource* source) {
  if (IsLinkedTo(source)) DatabaseError("Circular datalinks are not allowed", this);
  masterLink_.SetDataSource(source);
}

// Whether the master stands on a record that may have details. An empty one's fields are NULL, as in the records that
// belong to nobody. A new one may have no key yet.
bool TKRVTable::HasMasterRecord() const {
  const TDataSet& master = *masterLink_.DataSet();
  return !master.IsEmpty() &&
         (master.State() != dsInsert ||
          !std::ranges::all_of(masterLink_.Fields(), [](const TField* f) { return f->IsNull(); }));
}

std::vector<TKRVVariant> TKRVTable::MasterValues() const {
  std::vector<TKRVVariant> values;
  for (const TField* const field : masterLink_.Fields()) values.push_back(field->GetValue());
  return values;
}

// Sets the range that belongs to the master's record. False when the details stay where they are.
bool TKRVTable::CheckMasterRange() {
  const std::vector<TField*>& masterFields = masterLink_.Fields();
  if (masterFields.empty()) return false;
  const size_t count = masterFields.size();
  const std::vector<size_t> fields = IndexFields();
  Cursor()->RequireIndex();
  if (count > fields.size()) DatabaseError("Field index out of range", this);
  ForgetRange();
  rangeStart_.Data = AllocBytes(Cursor()->BufferSize);
  Cursor()->InitRecord(rangeStart_.Data.get(), false);
  for (size_t i = 0; i < count; ++i) {
    const size_t column = fields[i];
    TKRVVariant value = masterFields[i]->GetValue();
    if (!CanHold(Cursor()->FieldDefs[column], value)) value = kTextOfNobody;
    Cursor()->SetFieldValue(value, column, rangeStart_.Data.get());
  }
  rangeStart_.Fields =
      rangeEnd_.Fields = {fields.begin(), fields.begin() + std::ssize(masterFields)};
  rangeEnd_.Data = AllocBytes(Cursor()->BufferSize);
  std::copy_n(rangeStart_.Data.get(), Cursor()->BufferSize, rangeEnd_.Data.get());
  rangeStart_.IsExclusive = rangeEnd_.IsExclusive =
      !HasMasterRecord();  // between a key and itself lies nothing
  const bool beginsAnew = Place().NoteMaster();
  // An AfterScroll that leads the master to its first record would be called without end.
  return SetCursorRange() || (beginsAnew && !IsInHandler());
}

// The range changes first: if an edit can't be stored now, the records of the new master are shown
// when it ends.
void TKRVTable::MasterChanged() {
  if (!Active()) return;
  const bool isOther = CheckMasterRange();
  if (!EndEditForMaster()) return TakeMasterKey();
  if (!isOther) return;
  try {
    Place().Follow([this] { First(); });
  } catch (...) {
    if (!Active()) throw;
    InternalFirst();  // a handler can't keep a record of the old one
    Resync();
    throw;
  }
}

// A pending edit is stored before the range changes: its AfterPost may add up the details of the old master.
void TKRVTable::MasterDisabled() {
  const auto showAll = [this] {
    // A handler may have closed the details, or opened the master again.
    if (!Active() || !masterLink_.Fields().empty()) return false;
    ForgetRange();
    return SetCursorRange();
  };
  if (!Active()) return;
  try {
    EndEditForMaster();
  } catch (...) {
    showAll();
    throw;
  }
  if (!showAll() || State() != dsBrowse) return;
  UpdateCursorPos();
  Resync();
}

// A handler of the new record may have stored its new master, which has no key before.
void TKRVTable::TakeMasterKey() {
  if (State() != dsInsert) return;
  const bool wasModified = Modified();
  const std::vector<TField*>& masterFields = masterLink_.Fields();
  for (size_t i = 0; i < masterFields.size(); ++i)
    if (GetIndexField(i).IsNull()) SetIndexField(i, *masterFields[i]);
  SetModified(wasModified);
}

void TKRVTable::DoOnNewRecord() {
  const std::vector<TField*>& masterFields = masterLink_.Fields();
  for (size_t i = 0; i < masterFields.size(); ++i) SetIndexField(i, *masterFields[i]);
  TKRVDataSet::DoOnNewRecord();
}

int64_t TKRVTable::GetLastAutoincValue(std::string_view field) {
  CheckActive();
  return GetLastAutoincValue(static_cast<size_t>(FieldByName(field).FieldNo - 1));
}

int64_t TKRVTable::GetLastAutoincValue(size_t fieldIndex) {
  const Operation operation(*this);
  CheckActive();
  if (fieldIndex >= FieldDefs.size()) DatabaseError("Field index out of range", this);
  return Cursor()->GetLastAutoincValue(fieldIndex);
}

}  // namespace krv
