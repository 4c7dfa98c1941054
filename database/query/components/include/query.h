// The data set of an SQL text.
//
//   TKRVQuery query;
//   query.SetDatabaseName("company");
//   query.SetSQL("SELECT Name FROM People WHERE Age > :Age");
//   query.Params.ParamByName("Age").SetValue(age);
//   query.Open();
//
// A parameter for bytes needs a value whose type holds bytes. A value without a type takes only
// text.
//
//   TKRVVariant photo(BaseType::Blob);
//   photo.SetAsString(bytes);
//   query.SetSQL("UPDATE People SET Photo = :Photo WHERE Id = 7");
//   query.Params.ParamByName("Photo").SetValue(photo);
//   query.ExecSQL();
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine_data_set.h"
#include "params.h"

namespace krv {

class TKRVQuery : public TKRVDataSet {
 public:
  explicit TKRVQuery(TComponent* owner = nullptr);
  ~TKRVQuery() override;

  // One statement or several. A new text closes the query, after an edit was posted, and finds its
  // parameters anew; those of the same names keep their values.
  const std::string& SQL() const { return sql_; }
  void SetSQL(std::string_view text);
  // Each parameter needs a value with a type, NULL too: TKRVVariant(BaseType::Integer) is a NULL of
  // that type. From a field, take GetValue(): AsDateTime() makes a TIME a moment of 1899-12-30.
  TParams Params;
  bool ParamCheck = true;  // otherwise Params are the application's own
  // A SELECT over one table shall give the table itself, to be edited, not a copy of its rows. What
  // is deleted after Open() is gone from it. A loop that inserts rows, or raises the columns of ORDER
  // BY, also by SQL, may meet the same rows again, and never end. Details in order want an index on
  // their master's number and the columns of ORDER BY: without it, the whole table is sorted for each
  // master.
  bool RequestLive = false;

  // Parameters without a value take that of the field with their name in this source's record. The fields of an empty
  // master are NULL, and "boss = :id" then finds those without a boss: add "AND :id IS NOT NULL".
  // The rows begin with the first one for another record of the master, and after its Open, First or Last by the program.
  // They stay where the user is while the master is edited, posted, refreshed or found again: a loop over them alone begins
  // with First. If one of their own handlers leads the master away and back, they follow, and are where they were when it
  // has ended: such a handler reads the fields of its record before.
  TDataSource* DataSource() const { return masterLink_.DataSource(); }
  void SetDataSource(TDataSource* source);
  TDataSource* GetDataSource() const override { return DataSource(); }

  // The master's fields that parameters are named after, and the query's own of these names.
  void GetDetailLinkFields(std::vector<TField*>& masterFields,
                           std::vector<TField*>& detailFields) const;

  // A prepared query has its processor, with the text and RequestLive as they were then. Running
  // prepares it, and the end of the run or of its rows unprepares it. One that the application has
  // prepared stays so, and keeps its tables open: statements that run often, with other values for
  // their parameters, take much less time then. Nobody else can delete or restructure these tables
  // until UnPrepare. Preparing raises PrepareWhileOpen while it is open, and PrepareWithoutStatement
  // without a statement.
  bool Prepared() const { return context_ != nullptr; }
  void SetPrepared(bool prepared);
  void UnPrepare() { SetPrepared(false); }

  // Open runs the text and shows the rows of its last statement; TableHandleMissing when that gives
  // none. When it is open, it runs again if the text or a parameter was set since, even to the same.
  // Else it stays as it is: a SELECT COUNT(*) that is kept open gives the old number until Close or Refresh.
  // ExecSQL wants no rows. Run opens the query when there are rows, and says so. A text that starts a
  // transaction and fails leaves it open: TKRVDatabase::Rollback ends it.
  void ExecSQL();
  bool Run();
  // Whether the rows are those of a table into which SELECT … INTO has copied them.
  bool IsResultStored() const;
  // The number of rows that all completed statements have changed, also when another one failed;
  // -1: none has begun yet.
  int64_t RowsAffected() const { return rowsAffected_; }
  // Sentences about words of the statements that had no effect.
  const std::vector<std::string>& Notes() const { return notes_; }
  // After an error, the line on which the statement that failed begins; 0 when none had begun, as
  // the whole text is read first.
  int32_t FailedLine() const { return failedLine_; }

  void Disconnect() override;
  void CheckCanClose() const override;
  void ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other) override;
  bool GetCanModify() const override;

  void PSExecute() { ExecSQL(); }
  TParams& PSGetParams() { return Params; }
  std::optional<TIndexDef> PSGetDefaultOrder() override;  // of ORDER BY
  std::string PSGetTableName() const override;            // the first one behind FROM
  void PSSetCommandText(std::string_view text) override;
  void PSSetParams(const TParams& params) override;  // closes the query

 protected:
  bool IsAskedAnew() const override;
  TKRVLocalCursor* CreateHandle() override;
  void DestroyHandle() override;
  void InternalRefresh() override;
  size_t BookmarkSize() const override;
  TBookmark GetBookmarkData(const std::byte* buffer) override;
  void InternalGotoBookmark(const TBookmark& bookmark) override;
  void EditEnded() override;
  std::vector<TKRVVariant> MasterValues() const override;
  int RestingUses() const override;
  void HoldConnections(TKRVHeldConnections& held) const override;
  bool TryToHoldOthers(TKRVHeldConnections& held) const override;
  void AbandonHandle() override;

 private:
  struct Context;
  class MasterLink : public TDataLink {
   public:
    explicit MasterLink(TKRVQuery& query) : query_(query) {}

   protected:
    void ActiveChanged() override { query_.RefreshParams(); }
    void CheckBrowseMode() override {
      if (query_.Active()) query_.EndEditForMaster();
    }
    void UpdateRecord() override {}
    void RecordRead() override {}
    void Closing() override { CheckBrowseMode(); }
    void RecordChanged(TField* field) override {
      if (!field) query_.RefreshParams();
    }

   private:
    TKRVQuery& query_;
  };

  void Prepare();
  void EndRun();
  void EndContext();
  TKRVLocalCursor* Execute(bool isSilent);  // shows nothing of long work then
  void RefreshParams();
  using Columns = std::vector<size_t>;
  std::vector<Columns> FindKeys();
  const std::vector<Columns>& Keys();
  std::function<bool()> WayBack();

  std::string sql_;
  bool isTextNew_ = false;            // set since the last run
  TParams ranWith_;                   // in the last run
  std::unique_ptr<Context> context_;  // with the processor that owns the rows
  TKRVLocalCursor* rows_ = nullptr;   // of a run that is about to be opened
  std::vector<Columns> keys_;         // of the rows, once a bookmark needed them
  bool isRunning_ = false;            // a handler of progress events may want to close
  int64_t rowsAffected_ = -1;
  std::vector<std::string> notes_;
  int32_t failedLine_ = 0;
  // Whether the rows are of another record than the master's, until the edit ends that keeps them, and who has led the
  // master away.
  enum class Lag : uint8_t { None, ByOthers, ByOwnHandler };
  Lag lag_ = Lag::None;
  MasterLink masterLink_{*this};
};

}  // namespace krv
