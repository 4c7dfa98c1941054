// Records copied into a table, one by one, with a report of what went wrong.
#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace krv {

class CursorRecord;
class TKRVLocalCursor;

struct TKRVCopyOptions {
  // Leave out what can't be copied. Otherwise the first error ends the copy and is thrown. A write
  // failure always does: it comes from a full disk, not from damage in the source.
  bool IgnoreErrors = false;

  // Called with a percentage from ProgressFrom to ProgressTo; false ends the copy.
  std::function<bool(int percent)> Progress;
  int ProgressFrom = 0, ProgressTo = 100;
};

bool IsWriteFailure(const std::exception& error);

// The source of the records to copy.
class TRecordSource {
 public:
  virtual ~TRecordSource() = default;
  virtual int64_t GetRecordCount() = 0;
  // Whether GetRecordCount is exact: fewer or more records are then a sign of damage.
  virtual bool KnowsItsCount() const { return false; }
  virtual bool Next() = 0;  // to the first record, then to the one after
  virtual void Restart() = 0;
  virtual std::string_view FieldName(size_t field) const = 0;
  // Copies a field of the current record into the cursor's record buffer.
  virtual void CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) = 0;
  // Called after the last record. Continues the autoincrement counters, so that numbers of deleted
  // records aren't given out again.
  virtual void ContinueCounters(TKRVLocalCursor&, const std::vector<int>& /*destFields*/) {}
};

// The records of an open cursor, with their BLOBs.
class TCursorRecords : public TRecordSource {
 public:
  explicit TCursorRecords(TKRVLocalCursor& cursor);  // rewinds it
  ~TCursorRecords() override;
  int64_t GetRecordCount() override;
  bool KnowsItsCount() const override { return true; }
  bool Next() override;
  void Restart() override;
  std::string_view FieldName(size_t field) const override;
  void CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) override;
  void ContinueCounters(TKRVLocalCursor& dest, const std::vector<int>& destFields) override;

 private:
  TKRVLocalCursor& cursor_;
  std::unique_ptr<CursorRecord> record_;
};

// Copies field n of each record to field `destFields[n]`, or nowhere when that is -1. `dest` is
// open. False when something was left out or the copy was ended; `log` then says what and why, in
// lines.
bool CopyRecords(TRecordSource& source, TKRVLocalCursor& dest, const std::vector<int>& destFields,
                 const TKRVCopyOptions& options, std::string& log);

}  // namespace krv
