// Records that an application walks through, one at a time, and edits.
//
//   for (table.First(); !table.Eof(); table.Next()) total += table.FieldByName("Price").AsFloat();
//
//   table.Insert();
//   table.FieldByName("Name").SetAsString("Anna");
//   table.Post();
//
// TDataSet knows the states and their order, and keeps the current record in a buffer. Where
// records come from and go to is the business of its descendants (the Internal... operations and
// their like).
//
// Event handlers may ask the data set that calls them for everything. Fields, GetRecNo and
// GetBookmark then tell of the record that the event is about:
//
//   OnCalcFields     the one being read, or edited. Nothing can be moved, edited or closed, and only
//                    calculated fields can be set. Details still show those of the current record:
//                    for their sum, ask a query with this record's number.
//   OnFilterRecord   the one being tested. Besides, nothing that looks for other records can be
//                    asked, since the search for the next one is under way: GetRecNo, GetRecordCount,
//                    Lookup, and comparing bookmarks.
//   all others       the current one
//
// A forbidden call raises EDatabaseError at once. An exception from OnFilterRecord ends the
// operation that looked for a record.
//
// A loop must not edit what the filter or the order asks for: Next goes on from where the record stands after
// Post. With the filter "paid = FALSE", one that sets each to paid reaches only every second record. The
// statement UPDATE changes all of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "component.h"
#include "data_definitions.h"
#include "data_link.h"
#include "database_error.h"
#include "field.h"
#include "held_connections.h"
#include "memory_manager.h"
#include "stream.h"

namespace krv {

class TDetailPlace;

enum TDataSetState : uint8_t {
  dsInactive,
  dsBrowse,
  dsEdit,
  dsInsert,
  dsSetKey,      // the fields show a key that is being filled in
  dsCalcFields,  // within OnCalcFields
  dsFilter,      // within OnFilterRecord
};

enum TGetMode : uint8_t { gmCurrent, gmNext, gmPrior };
enum TGetResult : uint8_t { grOK, grBOF, grEOF, grError };
enum TBlobStreamMode : uint8_t { bmRead, bmWrite, bmReadWrite };

// The answer of an error event: give up with the message, give up silently (EAbort), or try again.
enum TDataAction : uint8_t { daFail, daAbort, daRetry };

class EAbort : public std::runtime_error {
 public:
  EAbort() : std::runtime_error("Operation aborted") {}
};

struct TLocateOptions {
  bool CaseInsensitive = false;
  bool PartialKey = false;  // text may go on
};

struct TFilterOptions {
  bool CaseInsensitive = false;
  bool NoPartialCompare = false;
};

using TRecordBuffer = EngineBytes;
using TBookmark = std::vector<std::byte>;  // empty: no record

class TDataSet : public TComponent {
 public:
  using NotifyEvent = std::function<void(TDataSet&)>;
  using ErrorEvent = std::function<void(TDataSet&, const std::exception&, TDataAction&)>;

  NotifyEvent BeforeOpen, AfterOpen, BeforeClose, AfterClose;
  // BeforePost may still fill in fields that need a value. AfterPost reads a neighbour's fields when a filter or a range
  // hides the stored record: what it needs of that, BeforePost keeps. What AfterPost changes in the stored record by Edit
  // is stored by its own Post, or the next move, which doesn't call AfterPost again; Close drops it.
  // A loop over details goes on with those of a neighbour if their AfterPost or AfterDelete writes what hides the master:
  // clear its Filtered before. As that leads to the first record, a bookmark leads back.
  NotifyEvent BeforeInsert, AfterInsert, BeforeEdit, AfterEdit, BeforePost, AfterPost;
  // BeforeDelete sees the record as it is stored: an edit is cancelled before, and goes on if the handler refuses.
  // Details that it deletes are gone even if the record itself is refused then, as another user has changed it: a
  // transaction around Delete brings them back. After its Rollback, call Cancel and Refresh, also of the details.
  NotifyEvent BeforeCancel, AfterCancel, BeforeDelete, AfterDelete;
  // An AfterScroll that refreshes, posts or moves makes loops over the records endless, as they lose their Eof. One that
  // adds up details begins with their First, and leads them back by a bookmark: a list of the masters calls it, too,
  // whenever it is drawn. Open and Refresh don't call it: a label that it fills is empty at first.
  NotifyEvent BeforeScroll, AfterScroll, BeforeRefresh, AfterRefresh;
  NotifyEvent OnNewRecord, OnCalcFields;
  ErrorEvent OnEditError, OnPostError, OnDeleteError;

  explicit TDataSet(TComponent* owner = nullptr);
  // Descendants must close the data set in their own destructors; the base class can no longer call
  // them.
  ~TDataSet() override;

  TDataSetState State() const { return inHand_ ? inHand_->State : state_; }
  bool Active() const { return state_ != dsInactive; }
  void SetActive(bool active) { active ? Open() : Close(); }
  void Open();
  // An unfinished edit is dropped. If there is none, that of a detail is stored before: if it can't be, this data set stays
  // open. If there is one, a detail table stores its own afterwards, when handlers find the master closed, and a query
  // drops its own when it closes. A form that closes calls Post of both first or, without saving, Cancel of the details.
  void Close();
  // Closes even when a handler refuses, as destructors must. Exceptions of handlers and detail data
  // sets are dropped, and none of them can open the data set meanwhile.
  void CloseAnyway() noexcept;
  virtual void CheckCanClose() const { CheckCanMove(); }

  // Moving posts an edit that changed something, and cancels the new record that AfterPost may begin then. The last
  // record isn't the newest one unless an index sorts them: new records take the places of deleted ones.
  void First();
  void Last();
  void Next() { MoveBy(1); }
  void Prior() { MoveBy(-1); }
  int MoveBy(int distance);          // returns how far it came
  bool Bof() const { return bof_; }  // First was called, or Prior found nothing more
  bool Eof() const { return eof_; }
  bool IsEmpty() const { return !Record(); }
  TBookmark GetBookmark();  // empty for a new record
  // EDatabaseError when that record is gone, or a filter hides it: the current record stays then.
  // The bookmark of a deleted record finds a new one that was stored in its place. When a query runs
  // again, the rows that it has copied are recognised by their values, even if some have changed.
  void GotoBookmark(const TBookmark& bookmark);
  // Reads all records anew, also for filters that depend on the time or the program's state: a search box whose text
  // OnFilterRecord looks at calls this for each key. An unfinished edit is stored first, also that of a detail, and a new
  // record in which nothing was typed is dropped: a timer asks the State() of all before.
  // When the current record is gone, or hidden by now, a neighbour takes its place, and GetBookmark gives another one
  // than before. The list of a query that can't be edited begins at the top again; a bookmark leads back.
  void Refresh();

  void Insert();
  void Append();
  // Insert or Append, and Post, in one: the values go to the fields in their order, but for nulls.
  void InsertRecord(const std::vector<TKRVVariant>& values) { AddRecord(values, false); }
  void AppendRecord(const std::vector<TKRVVariant>& values) { AddRecord(values, true); }
  // Refused, until Refresh, for a record that another user has changed, or a statement of this program, as in AfterPost.
  // If a handler of Edit or Delete leads to another record, as Refresh does when this one is gone, that ends with
  // EDatabaseError, unless the handler has found the other one by Locate or the like: then that is changed.
  // Details end their edits first, as for a move: a new one in which nothing was typed is dropped. If their AfterPost hides
  // this record by a filter, Edit and Delete are refused.
  void Edit();
  // A record that can't be stored stays as it was typed until Cancel: Append, or a move, posts it again. When a
  // filter hides the stored record, the data set stands at a neighbour.
  virtual void Post();
  void Cancel();
  void Delete();
  bool Modified() const { return change_ != Change::None; }
  virtual bool GetCanModify() const { return true; }
  void CheckActive() const;
  void CheckBrowseMode();  // ends an edit, as moving does

  const std::vector<std::unique_ptr<TField>>& Fields() const { return fields_; }
  TField* FindField(std::string_view name) const;    // null when there is none
  TField& FieldByName(std::string_view name) const;  // EDatabaseError when there is none
  // Persistent fields, added while closed: they outlast closing. Once there is a data field among
  // them, the other columns get none; opening raises EDatabaseError when its column is missing or
  // has another type.
  TField& AddDataField(const TFieldDef& field);
  // Calculated and lookup fields hold no large objects, and cut longer text off.
  TField& AddCalculatedField(const TFieldDef& field);
  TField& AddLookupField(const TFieldDef& field, TFieldLookup lookup);
  // OnCalcFields runs when a record is read and, with this set, whenever one of its fields changes.
  bool AutoCalcFields = true;
  TFieldDefs FieldDefs;  // of the columns: read from the data set when it opens

  virtual int64_t GetRecordCount() { return -1; }
  virtual int64_t GetRecNo() { return -1; }  // from 1
  virtual void SetRecNo(int64_t) {}

  // While `Filtered`, the data set shows only the records that pass `Filter` and OnFilterRecord.
  // `Filter` is a condition of SQL on the stored columns; OnFilterRecord can ask for calculated and
  // lookup fields, too.
  const std::string& Filter() const { return filter_; }
  bool Filtered() const { return filtered_; }
  TFilterOptions FilterOptions() const { return filterOptions_; }
  const std::function<void(TDataSet&, bool& accept)>& OnFilterRecord() const {
    return onFilterRecord_;
  }
  virtual void SetFilter(std::string_view text) { filter_ = text; }
  virtual void SetFiltered(bool filtered) { filtered_ = filtered; }
  virtual void SetFilterOptions(TFilterOptions options) { filterOptions_ = options; }
  virtual void SetOnFilterRecord(std::function<void(TDataSet&, bool& accept)> accepts) {
    onFilterRecord_ = std::move(accepts);
  }

  // These move among the records that pass the filter, even while not `Filtered`. False, without a
  // move, when there is none.
  bool FindFirst() { return FindRecord(true, true); }
  bool FindLast() { return FindRecord(true, false); }
  bool FindNext() { return FindRecord(false, true); }
  bool FindPrior() { return FindRecord(false, false); }

  // Locate moves to a record with these values in stored columns. Lookup doesn't move: it returns
  // other fields of the record that it found, or nothing.
  virtual bool Locate(std::string_view /*keyFields*/, const std::vector<TKRVVariant>& /*values*/,
                      TLocateOptions = {}) {
    return false;
  }
  virtual std::vector<TKRVVariant> Lookup(std::string_view /*keyFields*/,
                                          const std::vector<TKRVVariant>& /*values*/,
                                          std::string_view /*resultFields*/) {
    return {};
  }

  // A BLOB field's value, to read or write in pieces. It is stored when the stream ends. Compressed
  // values are written from their beginning to their end: see TKRVBLOBStream.
  virtual std::unique_ptr<TKRVStream> CreateBlobStream(TField& field, TBlobStreamMode mode) = 0;

  // Reads a field's value from the record that the state shows; false for NULL.
  virtual bool GetFieldData(const TField& field, TKRVVariant& value) = 0;
  virtual void SetFieldData(TField& field, const TKRVVariant& value) = 0;  // a null stores NULL
  virtual bool IsFieldNull(const TField& field);
  // The type of the field's stored values. For a large object, it tells the content: Memo, WideMemo
  // or, unless that is text, Blob.
  virtual BaseType StoredType(const TField& field) const { return field.ValueType(); }

  // The source whose records this data set follows.
  virtual TDataSource* GetDataSource() const { return nullptr; }
  TDataSet* Master() const;  // the data set that the source shows; null: none
  // Whether the source shows this data set, or one that follows it, directly or through others.
  bool IsLinkedTo(const TDataSource* source) const;
  bool Follows(const TDataSource& source) const;  // directly or through others
  uint64_t Opening() const { return opening_; }   // another number after each Open; 0 while closed

  // Data links get no events between these two calls, which may be nested: details don't follow. A table does before it
  // adds one; a query doesn't, so that a new detail of another master is hidden once it is stored, and a neighbour takes
  // its place. Controls hand over what the user has typed before.
  void DisableControls();
  void EnableControls();

  virtual void DataEvent(TDataEvent event, TField* field = nullptr);

 protected:
  // Threads that share a connection take turns with it. Each operation locks the connections that
  // HoldConnections adds, until it has ended with all handlers that it calls.
  virtual void HoldConnections(TKRVHeldConnections&) const {}
  class Operation : public TKRVHeldConnections {
   public:
    explicit Operation(const TDataSet& dataSet, bool mayGiveUp = true)
        : TKRVHeldConnections(mayGiveUp) {
      dataSet.HoldConnections(*this);
    }
  };

  // Whether Open, when the data set is open already, closes it and opens it anew.
  virtual bool IsAskedAnew() const { return false; }
  // Called by Open and Close. Connect finds the connection, which OpenCursor then uses. Both raise
  // when they can't; CloseCursor never does.
  virtual void Connect() {}
  virtual void OpenCursor() = 0;
  virtual void CloseCursor() = 0;

  // Whether the records were opened by another process, from which this one was forked. Close then
  // leaves untouched all that the other process needs, and calls no handler.
  virtual bool IsInherited() const { return false; }
  virtual void AbandonCursor() {}

  virtual TRecordBuffer AllocRecordBuffer() = 0;
  virtual void FreeRecordBuffer(TRecordBuffer& buffer) { buffer.reset(); }

  // The descendant's own place among the records. GetRecord moves it and fills the buffer.
  virtual TGetResult GetRecord(std::byte* buffer, TGetMode mode) = 0;
  virtual void InternalFirst() = 0;  // before the first record
  virtual void InternalLast() = 0;   // after the last one
  virtual void InternalSetToRecord(const std::byte* buffer) = 0;
  virtual TBookmark GetBookmarkData(const std::byte* buffer) = 0;
  virtual void InternalGotoBookmark(const TBookmark& bookmark) = 0;
  // The current record's bookmark, with its key if it has one: a bookmark alone also fits a new record that was
  // stored in the place of the deleted one.
  virtual TBookmark GetIdentity() { return GetBookmark(); }

  // These work on the current record, which is in ActiveBuffer.
  virtual void InternalInitRecord(std::byte* buffer) = 0;
  virtual void InternalEdit() {}
  virtual void InternalPost() = 0;
  virtual void InternalAddRecord() { InternalPost(); }
  virtual void InternalCancel() {}  // after an edit, ActiveBuffer has the record as it was before
  virtual void InternalDelete() = 0;
  virtual void InternalRefresh() {}
  virtual void EditEnded() {}  // stored or cancelled; what had to wait for it can be done

  virtual void DoOnNewRecord();
  // Shows the details of the master's present record. Called before a new one is added whose master has disabled controls.
  virtual void FollowMaster() {}
  virtual bool FindRecord(bool /*restart*/, bool /*forward*/) { return false; }
  virtual void ClearCalcFields(std::byte* /*buffer*/) {}

  std::byte* ActiveBuffer() const { return active_.get(); }  // the current record

  // Ends an edit because the master is about to leave its record. Returns false, and leaves the edit as it is, within a
  // handler of this data set: OnNewRecord may count the new record in its master, and BeforePost change that.
  bool EndEditForMaster();
  // The values by which the details of the master's present record are found.
  virtual std::vector<TKRVVariant> MasterValues() const { return {}; }
  TDetailPlace& Place() const { return *place_; }  // beside the master

  // Scope guard around a handler's call. While it lives, the data set's properties tell of the
  // given record instead of the current one. Guards nest: OnCalcFields may look up another record,
  // whose fields are calculated too.
  class RecordInHand {
   public:
    // `isScanning`: the search for the next record is under way, and can't begin another one.
    RecordInHand(TDataSet& dataSet, TDataSetState state, std::byte* record, bool isScanning = false)
        : State(state),
          Record(record),
          IsScanning(isScanning || (dataSet.inHand_ && dataSet.inHand_->IsScanning)),
          Depth(dataSet.inHand_ ? dataSet.inHand_->Depth + 1 : 1),
          dataSet_(dataSet),
          outer_(std::exchange(dataSet.inHand_, this)) {}
    ~RecordInHand() { dataSet_.inHand_ = outer_; }
    RecordInHand(const RecordInHand&) = delete;

    const TDataSetState State;
    std::byte* Record;
    bool HasCalcFields = true;  // the buffer has room for them, and they are there
    const bool IsScanning;
    const int Depth;

   private:
    TDataSet& dataSet_;
    RecordInHand* const outer_;
  };
  RecordInHand* InHand() const { return inHand_; }
  // The record that fields show, or null.
  std::byte* Record() const {
    return inHand_ ? inHand_->Record : hasRecord_ ? active_.get() : nullptr;
  }
  // dsEdit or dsInsert while the shown record is the one being edited; else dsBrowse.
  TDataSetState RecordState() const {
    const bool isEdited = state_ == dsEdit || state_ == dsInsert;
    return isEdited && Record() == active_.get() ? state_ : dsBrowse;
  }
  void CheckCanMove() const;    // raises when moving, editing and closing are forbidden
  void CheckCanSearch() const;  // raises when even a search without a move is forbidden

  size_t CalcFieldsSize() const { return calcFieldsSize_; }

  void CreateFields();  // from FieldDefs, before the calculated ones; or binds the persistent ones
  void CloseFields();
  [[noreturn]] void RaiseFieldNotFound(std::string_view name) const;
  // Reads the records anew: fields keep what the program has set in them. The data set begins with the
  // first record or, if `goBack` moves it and returns true, there, with Bof and Eof as they were.
  void Reopen(std::function<bool()> goBack = {});
  void GetCalcFields(std::byte* buffer);

  void SetState(TDataSetState state);
  void SetModified(bool modified) { change_ = modified ? Change::Typed : Change::None; }
  void CheckInactive() const;

  void Notify(NotifyEvent event) {  // a copy: the handler may set another one
    if (event) CallHandler([&] { event(*this); });
  }
  long HandlersRunning() const { return handlers_.use_count() - 1; }  // of this data set
  bool IsInHandler() const { return HandlersRunning() > 0; }
  // Calls a handler before an operation that needs the records: EDatabaseError when the handler
  // closed the data set.
  void NotifyWhileOpen(const NotifyEvent& event) {
    Notify(event);
    CheckActive();
  }
  void UpdateCursorPos();  // the descendant's place becomes the current record
  void Resync();           // reads the record at the descendant's place, or a neighbour of it
  // The record that `find` puts into the buffer becomes the current one without being read anew:
  // meanwhile it might be gone or changed by another user, and a neighbour would take its place.
  // Returns what `find` returns. Going back by a bookmark is no search: see CheckStillAt.
  bool GoToFound(const std::function<bool(std::byte* buffer)>& find, bool isSearch = true);

 private:
  friend class TDataSource;
  friend class TDataSetWalk;
  friend class TDetailPlace;
  friend class TField;

  void CallHandler(const std::function<void()>& handler);

  bool Fetch(
      TGetMode mode);  // into the active buffer, which stays as it is when there is no such record
  void ShowSpare();
  void MoveToEnd(bool first);
  void SetInactive();
  void CloseRecords();
  void BeginInsert(bool append);
  void AddRecord(const std::vector<TKRVVariant>& values, bool append);
  void Store(void (TDataSet::*operation)(), const NotifyEvent& after);
  std::unique_ptr<TField> OpenField(const TFieldDef& column, int32_t number);
  TField& AddFieldBehindRecord(const TFieldDef& def, TFieldKind kind);
  void BindDataField(TField& field) const;
  void LookUpValue(TField& field);
  std::vector<TField*> Recalculate();
  bool LooksUpIn(const TDataSet& other) const;
  bool IsLookupKey(const TField& field) const;
  bool DropEdit();
  void EndEdit();
  void CheckCanModify() const;
  void CheckRequiredFields() const;
  struct TypedValue {
    TField* Field;
    TKRVVariant Value, Stored;
  };
  std::vector<TypedValue> TypedValues() const;
  void TypeAgain(const std::vector<TypedValue>& typed, const TBookmark& record);
  void CheckStillAt(TBookmark& chosen);
  void Attempt(void (TDataSet::*operation)(), ErrorEvent onError, TBookmark chosen = {});

  TDataSetState state_ = dsInactive;  // never dsCalcFields or dsFilter
  uint64_t opening_ = 0;
  uint64_t steps_ = 0;  // counts Open, First, Last, Next and Prior
  const std::shared_ptr<TDetailPlace> place_;
  // Each running handler holds a copy.
  const std::shared_ptr<void> handlers_ = std::make_shared<bool>();
  bool isEnding_ = false;           // within CloseAnyway
  RecordInHand* inHand_ = nullptr;  // the innermost
  bool isWalked_ = false, mayWalk_ = false;
  bool bof_ = true, eof_ = true, hasRecord_ = false;
  // The changes in the record that is being edited. ByAfterPost: only those of that handler, such as a number.
  enum class Change : uint8_t { None, ByAfterPost, Typed };
  Change change_ = Change::None;
  TRecordBuffer active_, spare_;  // the current record, and room for the next one
  bool hadRecord_ = false;        // while inserting: `spare_` is the record before
  size_t calcFieldsSize_ = 0;
  int disabled_ = 0;
  std::exception_ptr wrongText_;  // that a control couldn't hand over: Post raises it
  bool isAsking_ = false;         // while Post asks controls and details for their changes
  bool isStoring_ = false;        // while BeforePost runs
  TBookmark deleted_;             // the record for which BeforeDelete runs
  TBookmark found_;               // by the last search; empty: nothing. See CheckStillAt

  std::vector<std::unique_ptr<TField>> fields_;
  std::vector<std::unique_ptr<TField>>
      closedFields_;  // of columns that aren't there; the last first
  bool isReopening_ = false;
  std::function<void()> goBack_;  // see Reopen
  bool hasPersistentDataFields_ = false;
  std::vector<TDataSource*> sources_;
  std::vector<TDataSet*> lookedUpBy_;  // data sets with lookup fields that read this one

  std::string filter_;
  TFilterOptions filterOptions_;
  bool filtered_ = false;
  std::function<void(TDataSet&, bool& accept)> onFilterRecord_;
};

// A walk through all records on behalf of some other work, as an import. Until it ends, data links
// aren't notified, and any other code that moves, edits or closes the data set gets an
// EDatabaseError: a handler called by the work could otherwise make it miss records, or never end.
class TDataSetWalk {
 public:
  explicit TDataSetWalk(TDataSet& dataSet);
  ~TDataSetWalk();  // back to where the data set was
  TDataSetWalk(const TDataSetWalk&) = delete;

  bool Next();  // from the first record on; false behind the last one
  void Restart() { hasBegun_ = false; }

 private:
  TDataSet& dataSet_;
  const TBookmark place_;
  const bool bof_, eof_;
  const uint64_t lead_;  // by which the master has led it there
  bool hasBegun_ = false;
};

}  // namespace krv
