// The columns of one table at work: autoincrement counters, defaults, and the two forms of a
// record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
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
  // Pulls a counter along to a value that came in otherwise, so that it isn't given out again.
  // False when the counter, in its direction, is already there, or never comes to that value.
  bool CountOn(size_t field, int64_t value);
  // Of a table whose records are copied: its last value may have been a deleted record's.
  void ContinueCounter(size_t field, const TKRVBaseFieldManager& source, size_t sourceField);

  void ApplyDefaults(std::byte* record) const;  // but those of BLOB fields
  // Fields whose NULL is copied from a record that has it, and gets no value.
  std::vector<size_t> KeptNulls;
  // Autoincrement fields that are NULL get their next value; a value that is there pulls the
  // counter along. Values are passed over for which `isTaken` says so of the record as it is with them.
  void ApplyAutoincValues(std::byte* record, const std::function<bool(size_t field)>& isTaken);
  // What becomes of those of the last call: the record was stored, or refused.
  void RememberAutoincValues(TKRVBaseSession& session);
  bool TakeBackAutoincValues(std::byte* record);  // whether there were any that it had given out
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
    bool isCounted = false;  // got its value from the counter, or pulled that along
  };
  std::vector<Drawn> drawn_;  // by the last new record
};

}  // namespace krv
