// The columns of one table at work: autoincrement counters, defaults, and the two forms of a
// record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "cursor.h"
#include "field_definitions.h"

namespace krv {

class TKRVBaseFieldManager {
 public:
  TKRVFieldDefs Defs;

  // The last value that was given out, for each field; 0 for those that don't count.
  std::vector<int64_t> AutoincCounters;

  // Takes definitions over, with offsets and fresh counters.
  void SetDefs(const TKRVFieldDefs& defs);
  void InitAutoincCounters();
  bool HasBlobFields() const { return !blobFields_.empty(); }
  const std::vector<size_t>& BlobFields() const { return blobFields_; }

  // Throws (AutoincExhausted) when the last value is passed, unless the field cycles.
  int64_t GetNextAutoincValue(size_t field);
  // Moves a counter on to a value that was given explicitly, so that it isn't drawn again. False when the counter is
  // already past that value, or never reaches it.
  bool CountOn(size_t field, int64_t value);
  // Continues the counter of a table whose records are copied: its last value may have been a deleted record's.
  void ContinueCounter(size_t field, const TKRVBaseFieldManager& source, size_t sourceField);

  void ApplyDefaults(std::byte* record) const;  // but those of BLOB fields
  // Autoincrement fields whose NULL is copied from another record, and gets no value.
  std::vector<size_t> KeptNulls;
  // Autoincrement fields that are NULL get their next value; other values move the counter on. A drawn value is
  // skipped if `isTaken` returns true for the record with that value.
  void ApplyAutoincValues(std::byte* record, const std::function<bool(size_t field)>& isTaken);
  // Call one of these after ApplyAutoincValues, when the record was stored, or refused.
  void RememberAutoincValues(TKRVBaseSession& session);
  bool TakeBackAutoincValues(std::byte* record);  // whether any were drawn
  void CountChangedValues(const std::byte* before, const std::byte* record);
  int64_t GetLastAutoincValue(const TKRVBaseSession& session,
                              size_t field) const;  // AutoincFieldUnknown

  // Between a record buffer and the stored form, which is the same but for BLOB fields: these keep
  // the first 6 of their 10 bytes.
  void RecordToBuffer(const std::byte* stored, std::byte* record) const;
  void BufferToRecord(const std::byte* record, std::byte* stored) const;

  // Whether two buffers would be stored alike.
  bool RecordBuffersEqual(const std::byte* a, const std::byte* b) const;

 private:
  bool IsAhead(size_t field, int64_t value) const;  // of the counter, in its direction

  // Neighbouring fields move together: without BLOBs a record is one run.
  struct Run {
    size_t memory, stored, size;
  };
  std::vector<Run> runs_;
  std::vector<size_t> blobFields_, countedFields_;
  struct Drawn {
    size_t field;
    int64_t before;  // in the counter
    bool wasNull;
    std::optional<int64_t> value = {};  // drawn, or given and ahead of the counter
  };
  std::vector<Drawn> drawn_;  // by the last new record
};

}  // namespace krv
