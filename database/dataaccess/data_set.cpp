// The current record lies in the active buffer. A move reads the next one into the spare buffer and
// exchanges the two, so that a failed move leaves everything as it was.

#include "data_set.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <ranges>

#include "code_page.h"
#include "detail_place.h"
#include "observers.h"

namespace krv {

namespace {

uint64_t NewNumber() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

}  // namespace

TDataSet::TDataSet(TComponent* owner)
    : TComponent(owner), place_(std::make_shared<TDetailPlace>(*this)) {}

TDataSet::~TDataSet() {
  for (const auto& field : fields_)
    if (TDataSet* const lookup = field->Lookup.DataSet) std::erase(lookup->lookedUpBy_, this);
  for (const TDataSet* const other : lookedUpBy_)
    for (const auto& field : other->fields_)
      if (field->Lookup.DataSet == this) field->Lookup.DataSet = nullptr;
  while (!sources_.empty()) sources_.back()->LoseDataSet();
}

void TDataSet::Open() {
  if (Active()) {
    if (!IsAskedAnew()) return;
    CheckBrowseMode();  // closing would drop an edit
    ++steps_;
    return Reopen();
  }
  if (isEnding_) DatabaseError("Cannot open a dataset while it closes", this);
  Notify(BeforeOpen);
  std::vector<TDataSet*> lookups;
  for (const auto& field : fields_) {
    if (field->Lookup.DataSet) lookups.push_back(field->Lookup.DataSet);
  }
  for (TDataSet* lookup : lookups) lookup->Open();
  if (Active()) return;  // a handler has opened it
  std::optional<Operation> operation;
  try {
    Connect();
    operation.emplace(*this);
    OpenCursor();
    active_ = AllocRecordBuffer();
    spare_ = AllocRecordBuffer();
    state_ = dsBrowse;
    InternalFirst();
    hasRecord_ = Fetch(gmNext);
    bof_ = true;
    eof_ = !hasRecord_;
    if (const auto goBack = std::exchange(goBack_, {}))
      goBack();
    else if (Master())
      place_->NoteMaster();
    opening_ = NewNumber();
    if (!isReopening_)
      steps_ = opening_ << 32;  // no other data set of the same source has this count
    isReopening_ = false;       // handlers may close the data set for other reasons
  } catch (...) {
    CloseRecords();
    throw;
  }
  DataEvent(deUpdateState);
  Notify(AfterOpen);
}

void TDataSet::Close() {
  if (!Active()) return;
  if (IsInherited()) {
    SetInactive();
    return AbandonCursor();
  }
  const Operation operation(*this, false);
  if (!Active()) return;  // another thread has closed it with its database
  CheckCanClose();
  Notify(BeforeClose);
  // While this record is edited, handlers of the details would write their total into what is dropped below.
  if (state_ == dsBrowse && !isReopening_ && !isEnding_) {
    DataEvent(deClosing);
    if (state_ == dsEdit) CheckBrowseMode();  // stores what these handlers have changed
  }
  if (!Active()) return;
  if (state_ == dsEdit || state_ == dsInsert) InternalCancel();
  CloseRecords();
  if (!isReopening_) DataEvent(deUpdateState);  // last: a link may open the data set again
  Notify(AfterClose);
}

// Data links get one event for closing and opening together. After an event for each, details would begin with their
// first records.
void TDataSet::Reopen(std::function<bool()> goBack) {
  if (goBack)
    goBack_ = [this, goBack = std::move(goBack), bof = bof_, eof = eof_] {
      if (!hasRecord_ || !goBack()) {
        ++steps_;
        return;
      }
      if (!Fetch(gmCurrent) && !Fetch(gmNext)) Fetch(gmPrior);
      bof_ = bof;
      eof_ = eof;
    };
  isReopening_ = true;
  const auto end = [this] {
    isReopening_ = false;
    goBack_ = {};
  };
  try {
    Close();
    Open();
  } catch (...) {
    end();
    if (!Active()) DataEvent(deUpdateState);
    throw;
  }
  end();
}

void TDataSet::SetInactive() {
  state_ = dsInactive;
  wrongText_ = nullptr;
  opening_ = 0;
  bof_ = eof_ = true;
  hasRecord_ = false;
  change_ = Change::None;
}

void TDataSet::CloseRecords() {
  SetInactive();
  FreeRecordBuffer(active_);
  FreeRecordBuffer(spare_);
  CloseCursor();
}

void TDataSet::CloseAnyway() noexcept {
  // An operation that this interrupts would go on without its records: the program ends here instead.
  if (Active() && !IsInherited()) CheckCanClose();
  const auto attempt = [](auto operation) {
    try {
      operation();
    } catch (...) {
      // The data set closes in spite of the exception.
    }
  };
  isEnding_ = true;
  attempt([this] { Close(); });
  if (Active()) {  // a handler has refused that
    if (state_ == dsEdit || state_ == dsInsert) attempt([this] { InternalCancel(); });
    CloseRecords();
    attempt([this] { DataEvent(deUpdateState); });
  }
  isEnding_ = false;
}

void TDataSet::CheckActive() const {
  if (!Active()) DatabaseError("Cannot perform this operation on a closed dataset", this);
}

void TDataSet::CheckInactive() const {
  if (Active()) DatabaseError("Cannot perform this operation on an open dataset", this);
}

void TDataSet::CheckCanMove() const {
  if (inHand_)
    DatabaseError("Cannot perform this operation while the dataset reads a record", this);
  if (isWalked_ && !mayWalk_)
    DatabaseError("Cannot perform this operation while the dataset is being copied", this);
}

void TDataSet::CheckCanSearch() const {
  if (!inHand_ || !inHand_->IsScanning) return;
  DatabaseError("Cannot count or look up records while the dataset filters one", this);
}

void TDataSet::SetState(TDataSetState state) {
  if (state == state_) return;
  state_ = state;
  change_ = Change::None;
  wrongText_ = nullptr;
  DataEvent(deUpdateState);
}

// Returns the fields whose values have changed with those of others.
std::vector<TField*> TDataSet::Recalculate() {
  std::vector<std::pair<TField*, TKRVVariant>> calculated;
  for (const auto& field : fields_)
    if (field->FieldKind != TFieldKind::fkData)
      calculated.emplace_back(field.get(), field->GetValue());
  GetCalcFields(active_.get());
  std::vector<TField*> changed;
  for (const auto& [field, before] : calculated)
    if (!IsSameValue(field->GetValue(), before)) changed.push_back(field);
  return changed;
}

void TDataSet::DataEvent(TDataEvent event, TField* field) {
  std::vector<TField*> changed;
  if (event == deFieldChange) {
    change_ = Change::Typed;
    const bool isData = field && field->FieldKind == TFieldKind::fkData;
    if (calcFieldsSize_ > 0 && isData && state_ != dsSetKey &&
        (AutoCalcFields || IsLookupKey(*field))) {
      if (disabled_ > 0 || sources_.empty())
        GetCalcFields(active_.get());
      else
        changed = Recalculate();
    }
  }
  // Opening and closing are broadcast even while controls are disabled.
  if (disabled_ > 0 && event != deUpdateState && event != deUpdateRecord && event != deClosing)
    return;
  const auto tell = [&](TField* each) {
    TellAll(sources_, [=](TDataSource& source) { source.DataEvent(event, each); });
  };
  if (changed.empty()) return tell(field);
  changed.insert(changed.begin(), field);
  TellAll(changed, [&](TField& each) { tell(&each); });
}

// Asks the controls for what the user has typed: while they are disabled, they miss what the program changes. If a
// field refuses a text, Post raises that error.
void TDataSet::DisableControls() {
  if (disabled_++ > 0 || (State() != dsEdit && State() != dsInsert)) return;
  try {
    DataEvent(deUpdateRecord);
  } catch (...) {
    wrongText_ = std::current_exception();
  }
}

void TDataSet::EnableControls() {
  if (disabled_ == 0 || --disabled_ > 0) return;
  wrongText_ = nullptr;
  try {
    DataEvent(deDataSetChange);
  } catch (...) {
    // A scope guard calls this while the exception that matters is on its way: another one would end the program.
    if (std::uncaught_exceptions() == 0) throw;
  }
}

TDataSet* TDataSet::Master() const {
  const TDataSource* const source = GetDataSource();
  return source ? source->DataSet() : nullptr;
}

bool TDataSet::IsLinkedTo(const TDataSource* source) const {
  const TDataSet* each = source ? source->DataSet() : nullptr;
  while (each && each != this) each = each->Master();
  return each != nullptr;
}

bool TDataSet::Follows(const TDataSource& source) const {
  const TDataSet* each = this;
  while (each && each->GetDataSource() != &source) each = each->Master();
  return each != nullptr;
}

// `handler` may destroy the data set.
void TDataSet::CallHandler(const std::function<void()>& handler) {
  const std::shared_ptr<void> running = handlers_;
  place_->ReturnAfter(handler);
}

// Moving

bool TDataSet::Fetch(TGetMode mode) {
  if (!Active()) return false;  // a handler of the last change has closed it
  if (GetRecord(spare_.get(), mode) != grOK) return false;
  ShowSpare();
  return true;
}

void TDataSet::ShowSpare() {
  if (calcFieldsSize_ > 0) {
    GetCalcFields(spare_.get());
    InternalSetToRecord(spare_.get());  // the handler may have looked at others
  }
  active_.swap(spare_);
}

bool TDataSet::GoToFound(const std::function<bool(std::byte* buffer)>& find, bool isSearch) {
  if (!find(spare_.get())) {
    found_.clear();
    return false;
  }
  ShowSpare();
  hasRecord_ = true;
  bof_ = eof_ = false;
  place_->NoteMove();
  if (isSearch && GetCanModify()) found_ = GetBookmark();
  DataEvent(deDataSetChange);
  return true;
}

void TDataSet::UpdateCursorPos() {
  if (hasRecord_) InternalSetToRecord(active_.get());
}

void TDataSet::Resync() {
  hasRecord_ = Fetch(gmCurrent) || Fetch(gmNext) || Fetch(gmPrior);
  bof_ = eof_ = !hasRecord_;
  DataEvent(deDataSetChange);
}

void TDataSet::MoveToEnd(bool first) {
  const Operation operation(*this);
  CheckBrowseMode();
  NotifyWhileOpen(BeforeScroll);
  first ? InternalFirst() : InternalLast();
  hasRecord_ = Fetch(first ? gmNext : gmPrior);
  bof_ = first || !hasRecord_;
  eof_ = !first || !hasRecord_;
  if (!isWalked_) ++steps_;
  place_->NoteMove();
  DataEvent(deDataSetChange);
  Notify(AfterScroll);
}

void TDataSet::First() { MoveToEnd(true); }
void TDataSet::Last() { MoveToEnd(false); }

int TDataSet::MoveBy(int distance) {
  const Operation operation(*this);
  CheckBrowseMode();
  const bool forward = distance > 0;
  if (distance == 0 || (forward ? eof_ : bof_)) return 0;
  NotifyWhileOpen(BeforeScroll);
  UpdateCursorPos();
  bof_ = eof_ = false;
  int moved = 0;
  for (; moved != distance; moved += forward ? 1 : -1) {
    if (Fetch(forward ? gmNext : gmPrior)) continue;
    (forward ? eof_ : bof_) = true;
    break;
  }
  if (moved != 0 && !isWalked_) ++steps_;
  place_->NoteMove();
  DataEvent(deDataSetChange);
  Notify(AfterScroll);
  return moved;
}

TBookmark TDataSet::GetBookmark() {
  const std::byte* const record = Record();
  return record && RecordState() != dsInsert ? GetBookmarkData(record) : TBookmark();
}

void TDataSet::GotoBookmark(const TBookmark& bookmark) {
  if (bookmark.empty()) return;
  const Operation operation(*this);
  CheckBrowseMode();
  NotifyWhileOpen(BeforeScroll);
  InternalGotoBookmark(bookmark);
  const auto read = [this](std::byte* buffer) { return GetRecord(buffer, gmCurrent) == grOK; };
  if (!GoToFound(read, false)) {
    UpdateCursorPos();
    DatabaseError("Record not found", this);
  }
  Notify(AfterScroll);
}

void TDataSet::Refresh() {
  const Operation operation(*this);
  CheckBrowseMode();
  NotifyWhileOpen(BeforeRefresh);
  UpdateCursorPos();
  InternalRefresh();
  Resync();
  Notify(AfterRefresh);
}

// Editing

void TDataSet::CheckBrowseMode() {
  CheckActive();
  CheckCanMove();
  mayWalk_ = false;  // for the walk's own move only, not for the handlers that it calls
  DataEvent(deCheckBrowseMode);
  if (state_ == dsSetKey) {
    Post();
  } else if (state_ == dsEdit || state_ == dsInsert) {
    const std::weak_ptr isThere = place_;
    if (change_ == Change::Typed || wrongText_) Post();
    if (isThere.expired()) DatabaseError("Cannot perform this operation on a closed dataset");
    if (change_ == Change::ByAfterPost) {
      const Operation operation(*this);
      Store(&TDataSet::InternalPost, {});  // AfterPost would change it again
    }
    Cancel();  // nothing typed, or the new record that AfterPost has begun, for typing on
  }
  CheckActive();  // a handler may have closed it
}

void TDataSet::CheckCanModify() const {
  if (!GetCanModify()) DatabaseError("Cannot modify a read-only dataset", this);
}

// Called before each try to edit or delete the record that the user has chosen. Throws if a handler has led away from
// it, as Refresh does when another user has deleted it. But a handler may search for another record, which is chosen
// then.
void TDataSet::CheckStillAt(TBookmark& chosen) {
  if (!Active()) return;
  TBookmark identity = GetIdentity();
  if (identity != chosen && (identity.empty() || GetBookmark() != found_))
    DatabaseError("Record not found", this);
  chosen = std::move(identity);
  found_.clear();
}

// `chosen` is the identity of the record that is to be edited or deleted; empty: a record is stored.
void TDataSet::Attempt(void (TDataSet::*operation)(), ErrorEvent onError, TBookmark chosen) {
  for (;;) {
    if (!chosen.empty()) {
      CheckStillAt(chosen);
      UpdateCursorPos();
    }
    try {
      return (this->*operation)();
    } catch (const std::exception& error) {
      TDataAction action = daFail;
      if (onError) CallHandler([&] { onError(*this, error, action); });
      if (action == daFail) throw;
      if (action == daAbort) throw EAbort();
      CheckActive();
    }
  }
}

void TDataSet::Insert() { BeginInsert(false); }
void TDataSet::Append() { BeginInsert(true); }

void TDataSet::BeginInsert(bool append) {
  const Operation operation(*this);
  CheckBrowseMode();
  CheckCanModify();
  // Among the details of another record, the new one would be hidden once it is stored, and a neighbour take its place.
  if (const TDataSet* const master = Master(); master && master->disabled_ > 0) FollowMaster();
  NotifyWhileOpen(BeforeInsert);
  NotifyWhileOpen(BeforeScroll);
  if (append) {
    InternalLast();
    hasRecord_ = Fetch(gmPrior);
  } else {
    UpdateCursorPos();
  }
  active_.swap(spare_);
  hadRecord_ = std::exchange(hasRecord_, true);
  state_ = dsInsert;
  try {
    InternalInitRecord(active_.get());
    ClearCalcFields(active_.get());
    DoOnNewRecord();
  } catch (...) {
    if (state_ == dsInsert) EndEdit();
    throw;
  }
  if (state_ != dsInsert) return;  // the handler has ended it
  change_ = Change::None;
  bof_ = eof_ = false;
  place_->NoteMove();
  DataEvent(deUpdateState);
  DataEvent(deDataSetChange);
  Notify(AfterInsert);
  Notify(AfterScroll);
}

void TDataSet::DoOnNewRecord() { Notify(OnNewRecord); }

void TDataSet::Edit() {
  const Operation operation(*this);
  CheckCanMove();
  if (state_ == dsEdit || state_ == dsInsert) return;
  CheckActive();
  if (!hasRecord_) return Insert();
  const TBookmark shown = GetBookmark();
  CheckBrowseMode();
  CheckCanModify();
  // Details that were stored now may have written a total that hides the record by a filter.
  if (GetBookmark() != shown) DatabaseError("Record not found", this);
  TBookmark chosen = GetIdentity();
  found_.clear();
  NotifyWhileOpen(BeforeEdit);
  if (state_ != dsBrowse) return;  // the handler has begun it, or an insert
  Attempt(&TDataSet::InternalEdit, OnEditError, std::move(chosen));
  for (auto& field : fields_) field->Modified = false;
  SetState(dsEdit);
  Notify(AfterEdit);
}

void TDataSet::CheckRequiredFields() const {
  for (const auto& field : fields_) {
    // The engine gives an autoincrement field its value when the record is stored.
    if (field->Required && field->FieldKind == TFieldKind::fkData && field->DataType != ftAutoInc &&
        field->IsNull()) {
      DatabaseError("Field '" + field->DisplayName() + "' must have a value");
    }
  }
}

void TDataSet::Post() {
  const Operation operation(*this);
  CheckActive();
  CheckCanMove();
  if (state_ == dsEdit || state_ == dsInsert) Store(&TDataSet::InternalPost, AfterPost);
}

void TDataSet::AddRecord(const std::vector<TKRVVariant>& values, bool append) {
  const Operation operation(*this);
  if (values.size() > fields_.size()) DatabaseError("Field index out of range", this);
  BeginInsert(append);
  try {
    for (size_t i = 0; i < values.size(); ++i) {
      if (!values[i].IsNull()) fields_[i]->SetValue(values[i]);
    }
    Store(&TDataSet::InternalAddRecord, AfterPost);
  } catch (...) {
    Cancel();
    throw;
  }
}

bool TDataSet::EndEditForMaster() {
  if (state_ != dsBrowse && IsInHandler()) return false;
  CheckBrowseMode();
  return true;
}

void TDataSet::Store(void (TDataSet::*operation)(), const NotifyEvent& after) {
  // A handler that posts would otherwise call itself without end.
  const auto during = [](bool& flag, const auto& call) {
    const struct End {
      bool& flag;
      ~End() { flag = false; }
    } end{flag = true};
    call();
  };
  if (isStoring_)
    DatabaseError("Cannot perform this operation while the dataset posts a record", this);
  if (!isAsking_)
    during(isAsking_, [&] {
      // Controls before details, whose AfterPost may post this record, too.
      if (disabled_ == 0) DataEvent(deUpdateRecord);
      DataEvent(deCheckBrowseMode);
    });
  if (state_ == dsBrowse)
    return;  // controls and details are asked first: a handler of theirs has posted this record, too
  if (wrongText_) std::rethrow_exception(wrongText_);
  during(isStoring_, [&] { Notify(BeforePost); });
  if (state_ == dsEdit || state_ == dsInsert)
    CheckRequiredFields();  // the handler may have ended it
  Attempt(operation, OnPostError);
  SetState(dsBrowse);
  UpdateCursorPos();
  const TBookmark stored = GetBookmark();
  Resync();
  EditEnded();
  const std::weak_ptr isThere = place_;
  Notify(after);
  // The handler may be at another record, as the neighbour of one that a filter hides.
  if (!isThere.expired() && state_ == dsEdit && Modified() && GetBookmark() == stored)
    change_ = Change::ByAfterPost;
}

// Returns to the record before an insert, or to the stored one before an edit.
void TDataSet::EndEdit() {
  const bool inserting = state_ == dsInsert;
  SetState(dsBrowse);
  if (!Active()) return;  // a handler has closed the data set
  if (inserting) {
    active_.swap(spare_);
    hasRecord_ = hadRecord_;
  }
  UpdateCursorPos();
  Resync();
  EditEnded();
}

// Cancels an edit or insert. False when there is none, or the handler has ended it.
bool TDataSet::DropEdit() {
  if (state_ != dsEdit && state_ != dsInsert) return false;
  Notify(BeforeCancel);
  if (state_ != dsEdit && state_ != dsInsert) return false;
  InternalCancel();
  return true;
}

void TDataSet::Cancel() {
  const Operation operation(*this);
  CheckCanMove();
  if (!DropEdit()) return;
  EndEdit();
  Notify(AfterCancel);
}

// The values of the record that is being edited, but for unchanged large objects, which would have to be read.
std::vector<TDataSet::TypedValue> TDataSet::TypedValues() const {
  std::vector<TypedValue> typed;
  if (state_ != dsEdit || !Modified()) return typed;
  for (const auto& field : fields_)
    if (field->FieldKind == TFieldKind::fkData &&
        (!field->IsBlob() || field->Modified || field->IsNull()))
      typed.push_back({field.get(), field->GetValue(), {}});
  return typed;
}

// After a handler has refused to delete `record`. What it has stored there instead stays, such as a mark.
void TDataSet::TypeAgain(const std::vector<TypedValue>& typed, const TBookmark& record) {
  if (typed.empty()) return;
  if (state_ == dsBrowse) {  // else the handler has begun an edit, which goes on
    UpdateCursorPos();
    Resync();
  }
  if (GetIdentity() != record) return;
  Edit();
  for (const auto& [field, value, stored] : typed)
    if (!IsSameValue(value, stored) && IsSameValue(field->GetValue(), stored))
      SetFieldData(*field, value);
}

void TDataSet::Delete() {
  const Operation operation(*this);
  CheckActive();
  CheckCanMove();
  if (state_ == dsInsert || state_ == dsSetKey) return Cancel();
  if (!hasRecord_) DatabaseError("Cannot perform this operation on an empty dataset", this);
  CheckCanModify();
  const auto isCascade = [this] {
    TDataSet* const master = Master();
    return master && !master->deleted_.empty() && master->GetBookmark() == master->deleted_;
  };
  const bool wasCascade = isCascade();
  const TBookmark shown = GetBookmark();
  DataEvent(deCheckBrowseMode);
  CheckActive();
  if (GetBookmark() != shown) DatabaseError("Record not found", this);  // as in Edit
  TBookmark chosen = GetIdentity();
  found_.clear();
  const auto dropEdit = [this] {
    if (state_ != dsEdit || !DropEdit()) return;
    // Don't read the record anew: if another user has deleted it, its neighbour would be read, and
    // deleted below.
    GetCalcFields(active_.get());
    SetState(dsBrowse);
    DataEvent(deDataSetChange);
    NotifyWhileOpen(AfterCancel);
  };
  std::vector<TypedValue> typed = TypedValues();
  dropEdit();  // BeforeDelete sees what is stored
  for (TypedValue& each : typed) each.Stored = each.Field->GetValue();
  const std::weak_ptr isThere = place_;
  deleted_ = shown;
  try {
    Notify(BeforeDelete);
    Notify(BeforeScroll);
  } catch (...) {
    try {
      if (!isThere.expired()) {
        deleted_.clear();
        TypeAgain(typed, chosen);
      }
    } catch (...) {
      // The refusal is the exception that matters.
    }
    throw;
  }
  deleted_.clear();
  dropEdit();  // that a handler has begun
  Attempt(&TDataSet::InternalDelete, OnDeleteError, std::move(chosen));
  Resync();
  Notify(AfterDelete);
  Notify(AfterScroll);
  // The total that AfterDelete writes may hide the master by a filter. Its BeforeDelete, which deletes the details in a
  // loop, would go on with those of the neighbour.
  if (wasCascade && !isThere.expired() && !isCascade()) DatabaseError("Record not found", Master());
}

// Fields

TField* TDataSet::FindField(std::string_view name) const {
  const auto found = std::ranges::find_if(
      fields_, [name](const auto& field) { return EqualIgnoringCase(field->FieldName, name); });
  return found == fields_.end() ? nullptr : found->get();
}

void TDataSet::RaiseFieldNotFound(std::string_view name) const {
  DatabaseError("Field '" + std::string(name) + "' not found", this);
}

TField& TDataSet::FieldByName(std::string_view name) const {
  if (TField* field = FindField(name)) return *field;
  RaiseFieldNotFound(name);
}

bool TDataSet::IsFieldNull(const TField& field) {
  TKRVVariant value(field.ValueType());
  return !GetFieldData(field, value);
}

TField& TDataSet::AddDataField(const TFieldDef& def) {
  CheckInactive();
  hasPersistentDataFields_ = true;
  return *fields_.emplace_back(std::make_unique<TField>(*this, def, TFieldKind::fkData, 0));
}

void TDataSet::BindDataField(TField& field) const {
  const TFieldDef* const column = FieldDefs.Find(field.FieldName);
  if (!column) RaiseFieldNotFound(field.FieldName);
  // Queries show a counter as an integer when their rows are a copy: fields declared so fit the
  // table's own, too.
  if (AdvancedTypeToBaseType(FieldTypeToAdvancedType(column->DataType)) != field.ValueType()) {
    DatabaseError("Type mismatch for field '" + field.DisplayName() + "'", this);
  }
  field.FieldNo = static_cast<int32_t>(column - FieldDefs.data() + 1);
}

TField& TDataSet::AddCalculatedField(const TFieldDef& def) {
  return AddFieldBehindRecord(def, TFieldKind::fkCalculated);
}

TField& TDataSet::AddLookupField(const TFieldDef& def, TFieldLookup lookup) {
  if (!lookup.DataSet || lookup.KeyFields.empty() || lookup.LookupKeyFields.empty() ||
      lookup.ResultField.empty()) {
    DatabaseError("Lookup information for field '" + def.Name + "' is incomplete", this);
  }
  if (lookup.DataSet->LooksUpIn(*this)) DatabaseError("Circular datalinks are not allowed", this);
  TField& field = AddFieldBehindRecord(def, TFieldKind::fkLookup);
  lookup.DataSet->lookedUpBy_.push_back(this);
  field.Lookup = std::move(lookup);
  return field;
}

bool TDataSet::LooksUpIn(const TDataSet& other) const {
  return this == &other || std::ranges::any_of(fields_, [&](const auto& field) {
           return field->Lookup.DataSet && field->Lookup.DataSet->LooksUpIn(other);
         });
}

bool TDataSet::IsLookupKey(const TField& key) const {
  return std::ranges::any_of(fields_, [&](const auto& field) {
    return std::ranges::any_of(SplitNameList(field->Lookup.KeyFields), [&](const auto& name) {
      return EqualIgnoringCase(name, key.FieldName);
    });
  });
}

// The field stays NULL when there is no such record, or the other data set was closed or destroyed.
void TDataSet::LookUpValue(TField& field) {
  const TFieldLookup& lookup = field.Lookup;
  if (!lookup.DataSet || !lookup.DataSet->Active()) return;
  std::vector<TKRVVariant> keys;
  for (const std::string& name : SplitNameList(lookup.KeyFields)) {
    keys.push_back(FieldByName(name).GetValue());
  }
  const auto found = lookup.DataSet->Lookup(lookup.LookupKeyFields, keys, lookup.ResultField);
  if (!found.empty()) field.SetValue(found[0]);
}

TField& TDataSet::AddFieldBehindRecord(const TFieldDef& def, TFieldKind kind) {
  CheckInactive();
  auto field = std::make_unique<TField>(*this, def, kind, -1);
  if (field->IsBlob()) {
    DatabaseError("Field '" + def.Name + "' is a large object, which cannot be calculated", this);
  }
  field->Offset = calcFieldsSize_;
  // A byte that says whether there is a value, and the value.
  calcFieldsSize_ += 1 + GetDataTypeSize(field->ValueType(), static_cast<size_t>(def.Size));
  return *fields_.emplace_back(std::move(field));
}

void TDataSet::CreateFields() {
  if (hasPersistentDataFields_) {
    for (const auto& field : fields_) {
      if (field->FieldKind == TFieldKind::fkData) BindDataField(*field);
    }
    return;
  }
  CloseFields();
  std::vector<std::unique_ptr<TField>> columns;
  for (const TFieldDef& def : FieldDefs)
    columns.push_back(OpenField(def, static_cast<int32_t>(columns.size() + 1)));
  // A program may go on to open the data set with ever other columns.
  constexpr size_t kMostClosed = 200;
  if (!isReopening_ && closedFields_.size() > kMostClosed)
    closedFields_.erase(closedFields_.begin(), closedFields_.end() - kMostClosed);
  fields_.insert(fields_.begin(), std::make_move_iterator(columns.begin()),
                 std::make_move_iterator(columns.end()));
}

// The program may have kept the field that the column had before.
std::unique_ptr<TField> TDataSet::OpenField(const TFieldDef& column, int32_t number) {
  const auto found = std::find_if(
      closedFields_.rbegin(), closedFields_.rend(),
      [&](const auto& field) { return EqualIgnoringCase(field->FieldName, column.Name); });
  if (found == closedFields_.rend())
    return std::make_unique<TField>(*this, column, TFieldKind::fkData, number);
  std::unique_ptr<TField> field = std::move(*found);
  closedFields_.erase(std::next(found).base());
  field->StandFor(column, number, isReopening_);
  return field;
}

void TDataSet::CloseFields() {
  if (hasPersistentDataFields_) return;
  for (auto& field : std::views::reverse(fields_)) {
    if (field->FieldKind != TFieldKind::fkData) continue;
    field->FieldNo = 0;
    closedFields_.push_back(std::move(field));
  }
  std::erase(fields_, nullptr);
}

void TDataSet::GetCalcFields(std::byte* buffer) {
  if (calcFieldsSize_ == 0 || !buffer) return;
  constexpr int kDeepest = 100;
  if (inHand_ && inHand_->Depth > kDeepest)
    DatabaseError("The calculated fields of a record depend on themselves", this);
  const RecordInHand calculated(*this, dsCalcFields, buffer);
  ClearCalcFields(buffer);
  for (const auto& field : fields_) {
    if (field->FieldKind == TFieldKind::fkLookup) LookUpValue(*field);
  }
  Notify(OnCalcFields);
}

// Walks for others

TDataSetWalk::TDataSetWalk(TDataSet& dataSet)
    : dataSet_(dataSet),
      place_(dataSet.GetBookmark()),
      bof_(dataSet.bof_),
      eof_(dataSet.eof_),
      lead_(dataSet.place_->Lead()) {
  dataSet_.CheckBrowseMode();
  dataSet_.DisableControls();
  dataSet_.isWalked_ = true;
}

TDataSetWalk::~TDataSetWalk() {
  dataSet_.isWalked_ = false;
  // Handlers and linked data sets may raise.
  try {
    dataSet_.GotoBookmark(place_);
    dataSet_.bof_ = bof_;  // a program that is told of a record may be in the middle of a loop
    dataSet_.eof_ = eof_;
    dataSet_.place_->RestoreLead(lead_);
  } catch (const std::exception&) {
    // The data set stays where the walk ended.
  }
  try {
    dataSet_.EnableControls();
  } catch (const std::exception&) {
    // The links were notified before the exception was rethrown.
  }
}

bool TDataSetWalk::Next() {
  dataSet_.mayWalk_ = true;
  std::exchange(hasBegun_, true) ? void(dataSet_.Next()) : dataSet_.First();
  return !dataSet_.Eof();
}

}  // namespace krv
