// The base of tables and queries: a data set whose records an engine cursor reads and writes.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adv_index_defs.h"
#include "data_set.h"
#include "database.h"
#include "params.h"
#include "table_structure.h"

namespace krv {

class TKRVBLOBStream;
class TKRVLocalBLOBStream;
class TKRVExpression;
class TKRVLocalCursor;
enum class TKRVGetMode : uint8_t;
enum class TKRVBlobOpenMode : uint8_t;

// The change of a record by a provider, and the outcome of OnUpdateRecord for it.
enum TUpdateKind : uint8_t { ukModify, ukInsert, ukDelete };
enum TUpdateAction : uint8_t { uaFail, uaAbort, uaSkip, uaRetry, uaApplied };

class TKRVDataSet : public TDataSet {
 public:
  explicit TKRVDataSet(TComponent* owner = nullptr);
  ~TKRVDataSet() override;

  static constexpr std::string_view CurrentVersion = TKRVDatabase::CurrentVersion;

  bool ReadOnly = false;  // opening sets it where the records can't be changed

  // FieldDefs and a table's IndexDefs with the attributes that only this engine has. They are read
  // when the data set opens, and cleared when it closes.
  TKRVAdvFieldDefs AdvFieldDefs;
  TKRVAdvIndexDefs AdvIndexDefs;
  // Copies of the two that outlast closing: change them, then call TKRVTable::RestructureTable.
  TKRVAdvFieldDefs RestructureFieldDefs;
  TKRVAdvIndexDefs RestructureIndexDefs;

  // The name of a database component. Without a component there is only "MEMORY": the tables of
  // this process.
  const std::string& DatabaseName() const { return databaseName_; }
  void SetDatabaseName(std::string_view name);  // while closed, like the next two
  const std::string& SessionName() const { return sessionName_; }
  void SetSessionName(std::string_view name);
  bool InMemory() const { return inMemory_; }
  void SetInMemory(bool inMemory);

  virtual void Disconnect();  // closes the data set and releases the database
  // EDatabaseError while anything but the open records needs the database, as a copy does, or
  // another thread works with the data set. Until `held` ends, no other thread can begin to.
  void CheckCanCloseDatabase(TKRVHeldConnections& held) const;
  // Whether another living thread was the last to use the data set, or is about to.
  bool IsUsedElsewhere() const;
  // Replaces the database component by `other`, which has the same connection. The caller has
  // locked the connection and the session lists.
  virtual void ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other);
  // The living thread, besides this one, that has the records open; 0: none.
  int OtherUser() const;

  void Post() override;  // InsertNotOpen while closed, InsertReadOnly while no record is edited

  int64_t GetRecordCount() override;
  int64_t GetRecNo() override;
  void SetRecNo(int64_t number) override;
  bool GetCanModify() const override { return !ReadOnly; }
  bool IsIndexField(const TField& field) const;  // of the current index

  void SetFilter(std::string_view text) override;
  void SetFiltered(bool filtered) override;
  void SetFilterOptions(TFilterOptions options) override;
  void SetOnFilterRecord(std::function<void(TDataSet&, bool& accept)> accepts) override;

  bool Locate(std::string_view keyFields, const std::vector<TKRVVariant>& values,
              TLocateOptions options = {}) override;
  std::vector<TKRVVariant> Lookup(std::string_view keyFields,
                                  const std::vector<TKRVVariant>& values,
                                  std::string_view resultFields) override;

  // Reads the current record anew into a buffer of GetRecordSize() bytes. False when there is none,
  // or it isn't stored.
  bool GetCurrentRecord(std::byte* buffer);
  size_t GetRecordSize() const;

  bool BookmarkValid(const TBookmark& bookmark);
  // Compares the places of two records: below 0, 0 or above 0. An empty bookmark comes last.
  int CompareBookmarks(const TBookmark& left, const TBookmark& right);

  std::unique_ptr<TKRVStream> CreateBlobStream(TField& field, TBlobStreamMode mode) override;
  bool GetFieldData(const TField& field, TKRVVariant& value) override;
  void SetFieldData(TField& field, const TKRVVariant& value) override;
  bool IsFieldNull(const TField& field) override;
  BaseType StoredType(const TField& field) const override;

  // For a provider, which reads a data set on behalf of a client and writes its changes back
  // (provider_operations.cpp). It holds the database from PSStartTransaction to PSEndTransaction.
  void PSStartTransaction();
  void PSEndTransaction(bool commit);
  bool PSInTransaction() const;                                             // false while closed
  int64_t PSExecuteStatement(std::string_view sql, const TParams& params);  // the rows affected
  // Whether OnUpdateRecord has applied the change itself.
  bool PSUpdateRecord(TUpdateKind kind, TDataSet& delta);
  std::function<void(TDataSet& delta, TUpdateKind, TUpdateAction&)> OnUpdateRecord;
  void PSReset();  // reads the records anew
  static constexpr std::string_view PSGetQuoteChar() { return "`"; }
  static constexpr bool PSIsSQLBased() { return true; }
  static constexpr bool PSIsSQLSupported() { return true; }
  virtual std::optional<TIndexDef> PSGetDefaultOrder() = 0;
  virtual std::string PSGetTableName() const = 0;
  virtual void PSSetCommandText(std::string_view text) = 0;  // an empty one changes nothing
  virtual void PSSetParams(const TParams& params) = 0;

 protected:
  // Scope guard that opens the database component if need be, and keeps it open. Guards may be
  // nested. An open data set has one.
  class DatabaseUse {
   public:
    explicit DatabaseUse(TKRVDataSet& dataSet) : dataSet_(dataSet) { dataSet_.AcquireDatabase(); }
    ~DatabaseUse() { dataSet_.ReleaseDatabase(); }
    DatabaseUse(const DatabaseUse&) = delete;

   private:
    TKRVDataSet& dataSet_;
  };
  // The same for one operation. No other thread uses the connection meanwhile.
  class DatabaseWork {
   public:
    explicit DatabaseWork(TKRVDataSet& dataSet) : use_(dataSet), operation_(dataSet) {}

   private:
    DatabaseUse use_;
    Operation operation_;
  };

  // The number of DatabaseUse guards while no operation is under way.
  virtual int RestingUses() const { return (cursor_ != nullptr) + providerUse_.has_value(); }

  // Switches to a database without a file or, when it `isUsed` no longer, back to the one before.
  void SetProcessDatabase(std::string_view name, bool isUsed);
  TKRVDatabase& Database() const { return *database_; }  // while it is held
  TKRVLocalSession& Handle() const;                      // its connection

  // Returns the open cursor, which the descendant goes on owning; null when there is none.
  virtual TKRVLocalCursor* CreateHandle() = 0;
  virtual void DestroyHandle() = 0;
  virtual void CursorOpened() {}
  TKRVLocalCursor* Cursor() const { return cursor_; }

  // The buffer in which fields find their values now; null when there is none.
  virtual std::byte* GetActiveRecBuf() const { return Record(); }
  void RequireIndex(
      std::string_view name) const;         // IndexUnknown when the cursor has none of that name
  std::vector<size_t> IndexFields() const;  // the columns of the current index, from 0
  void ReadFieldDefs(const TKRVLocalCursor& cursor);  // in all three forms
  void ClearAdvDefs();  // so that they don't hide FieldDefs and IndexDefs from CreateTable

  void OpenCursor() override;
  void CloseCursor() override;
  void HoldConnections(TKRVHeldConnections& held) const override;
  // Locks further connections besides the data set's own, without waiting. False when another
  // thread has one.
  virtual bool TryToHoldOthers(TKRVHeldConnections&) const { return true; }
  void Connect() override { cursorUse_.emplace(*this); }
  bool IsInherited() const override;
  void AbandonCursor() override;
  // The descendant's part of AbandonCursor. It must not end anything that the other process goes on
  // using.
  virtual void AbandonHandle() = 0;
  TRecordBuffer AllocRecordBuffer() override;
  void FreeRecordBuffer(TRecordBuffer& buffer) override;
  TGetResult GetRecord(std::byte* buffer, TGetMode mode) override;
  void InternalFirst() override;
  void InternalLast() override;
  void InternalSetToRecord(const std::byte* buffer) override;
  virtual size_t BookmarkSize() const;
  TBookmark GetBookmarkData(const std::byte* buffer) override;
  void InternalGotoBookmark(const TBookmark& bookmark) override;
  TBookmark GetIdentity() override;
  void InternalInitRecord(std::byte* buffer) override;
  void InternalEdit() override;
  void InternalPost() override;
  void InternalAddRecord() override;
  void InternalCancel() override;
  void InternalDelete() override;
  void InternalRefresh() override;
  bool FindRecord(bool restart, bool forward) override;
  void ClearCalcFields(std::byte* buffer) override;
  void ActivateFilters();
  void DeactivateFilters();

 private:
  friend class TKRVBLOBStream;
  friend class TKRVDataSetContext;
  friend class TKRVTable;  // ImportTable locks the table whose records another data set shows
  struct FilterHost;

  bool HasOtherEdit() const;
  void LockRecord(const std::function<void()>& change);
  void CheckCanPost(int32_t ofClosed, int32_t ofBrowsing, int32_t ofReadOnly) const;
  void CheckTransaction() const;
  void CheckSessionDatabase() const;
  void AcquireDatabase();
  void ReleaseDatabase();
  void LeaveDatabase();
  void ChangeFilter(const std::function<void()>& change);
  std::unique_ptr<TKRVExpression> MakeFilter(FilterHost& host);
  bool AcceptRecord(const std::byte* record);
  bool FindNextRecord(TKRVGetMode mode, std::byte* buffer);
  void MarkStored(std::byte* buffer);
  void ReadBlob(size_t column, std::byte* record, TKRVVariant& value);
  void ShowReadAnew();
  void WriteBlob(size_t column, std::byte* record, const TKRVVariant& value);
  void GoTo(const std::byte* record);
  size_t ColumnOf(const TField& field) const;  // from 0; EDatabaseError when it isn't there
  void UseBlob(size_t column, std::byte* record, auto use);
  TKRVLocalBLOBStream* OpenBlob(size_t column, std::byte* record, TKRVBlobOpenMode mode);
  void CloseBlob(TKRVLocalBLOBStream* stream);
  std::byte* GetCalculated(std::byte* record);
  bool LocateRecord(std::string_view keyFields, const std::vector<TKRVVariant>& values,
                    TLocateOptions options, std::byte* buffer);

  std::string databaseName_, sessionName_;
  std::optional<std::string> nameBefore_;  // the name before that of a database without a file
  bool inMemory_ = false;
  // SessionListLock() is held when this changes from or to 0.
  std::atomic<int> databaseUses_ = 0;
  TKRVDatabase* database_ = nullptr;
  std::shared_ptr<TKRVConnectionLock> connection_;  // of the last database
  mutable int user_ = 0;                            // the thread that had it last
  std::optional<DatabaseUse> cursorUse_, providerUse_;
  std::unique_ptr<FilterHost> filterHost_;  // of the filter that the cursor has
  TKRVLocalCursor* cursor_ = nullptr;
  TRecordBuffer editBuffer_;  // the record as it was when editing began
  std::vector<std::byte>
      readBefore_;  // the current record as it was before ShowReadAnew; empty: as it is
  // Errors of BLOB streams that ended while the record is edited, by FieldNo.
  std::map<int32_t, std::exception_ptr> blobFailures_;
  std::vector<TKRVBLOBStream*> writtenStreams_;  // with data for the edited record
  TRecordBuffer filtered_;  // a record in OnFilterRecord, with room for its calculated fields
};

}  // namespace krv
