// The records of one table in storage order. Each engine has a manager of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "record_buffer.h"
#include "record_place.h"
#include "session_ids.h"

namespace krv {

// Records are given and taken in the form of record buffers. Managers are used under the lock of
// their database.
class TKRVBaseRecordManager {
 public:
  virtual ~TKRVBaseRecordManager() = default;

  int64_t RecordCount = 0;
  // RecordCount, but correct even where a damaged file has an older number.
  virtual int64_t CountRecords(TKRVSessionID /*session*/) { return RecordCount; }
  int32_t ChangeCounter = 0;  // grows with every change: bitmaps and temporary indexes compare it

  virtual void Clear(TKRVSessionID session) = 0;
  virtual TKRVRecordID InsertRecord(TKRVSessionID session, const std::byte* record) = 0;

  // These three are false when the ID names no record.
  virtual bool UpdateRecord(TKRVSessionID session, const std::byte* record, TKRVRecordID id) = 0;
  virtual bool DeleteRecord(TKRVSessionID session, TKRVRecordID id) = 0;
  virtual bool ReadRecord(TKRVSessionID session, TKRVRecordID id, std::byte* record) = 0;

  // Moves one record forward or back and reads it. Returns Ok, Bof or Eof, and sets these in `place`, too. The record
  // from which it moves need not exist any more.
  virtual TKRVGetResult Step(TKRVSessionID session, TKRVBookmark& place, bool forward,
                             std::byte* record) = 0;

  // Reads records that follow `place`, up to `Count`, and returns how many: 0 only at the end. Each
  // has `Size` bytes and its ID behind them; they lie `Stride` bytes apart.
  struct Batch {
    std::byte* Records;
    size_t Count, Size, Stride;
  };
  virtual size_t ReadFollowing(TKRVSessionID session, TKRVBookmark place, const Batch& batch) {
    size_t count = 0;
    for (std::byte* record = batch.Records; count < batch.Count; ++count, record += batch.Stride) {
      if (Step(session, place, true, record) != TKRVGetResult::Ok) break;
      place.RecordID.Write(record + batch.Size);
    }
    return count;
  }

  // Places in storage order, counted from 1: exact ones, of which -1 stands for no such record, and an
  // estimate for the cost of a scan.
  virtual int64_t GetPhysicalRecNo(TKRVSessionID session, TKRVRecordID id) = 0;
  virtual std::optional<TKRVRecordID> SeekPhysicalRecNo(TKRVSessionID session, int64_t number) = 0;
  virtual int64_t GetApproxRecNo(TKRVRecordID id) = 0;

  // Numbers for sets of records. They have the order of the storage and may have gaps.
  virtual int64_t RecordIDToRecordNo(TKRVRecordID id) const = 0;
  virtual TKRVRecordID RecordNoToRecordID(int64_t number) const = 0;
};

}  // namespace krv
