// A record buffer that a cursor works on for as long as this object lives.
#pragma once

#include "cursor.h"

namespace krv {

class CursorRecord {
 public:
  explicit CursorRecord(TKRVLocalCursor& cursor)
      : cursor_(cursor), bytes_(cursor.AllocRecordBuffer()) {
    Select();
  }
  ~CursorRecord() {
    cursor_.RecordBuffer = nullptr;
    cursor_.FreeRecordBuffer(bytes_);
  }
  CursorRecord(const CursorRecord&) = delete;
  CursorRecord& operator=(const CursorRecord&) = delete;

  // Makes this buffer the cursor's current record again, after another one was in use.
  void Select() { cursor_.RecordBuffer = bytes_.get(); }
  std::byte* Bytes() const { return bytes_.get(); }

 private:
  TKRVLocalCursor& cursor_;
  OwnedRecord bytes_;
};

}  // namespace krv
