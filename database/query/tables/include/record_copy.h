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
  // Otherwise the first failure ends the copy and is raised. A write failure always does: a copy
  // that found no room on the disk isn't one that left out what was damaged.
  bool IgnoreErrors = false;

  // Called with per cent between the two; false ends the copy.
  std::function<bool(int percent)> Progress;
  int ProgressFrom = 0, ProgressTo = 100;
};

bool IsWriteFailure(const std::exception& error);

// Where records come from.
class TRecordSource {
 public:
  virtual ~TRecordSource() = default;
  virtual int64_t GetRecordCount() = 0;
  // Whether it has exactly so many: fewer or more are a sign of damage.
  virtual bool KnowsItsCount() const { return false; }
  virtual bool Next() = 0;  // to the first record, then to the one after
  virtual void Restart() = 0;
  virtual std::string_view FieldName(size_t field) const = 0;
  // Into the cursor's record buffer.
  virtual void CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) = 0;
  // After the last record: numbers of deleted records aren't given out again.
  virtual void ContinueCounters(TKRVLocalCursor&, const std::vector<int>& /*destFields*/) {}
};

// The fields of an open cursor, BLOBs included.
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
