// Bookmarks (positions among a table's records), and the results of moving between them.
#pragma once

#include <cstdint>

#include "record_buffer.h"

namespace krv {

enum class TKRVGetMode : uint8_t { Current, Next, Prior };
enum class TKRVGetResult : uint8_t {
  Ok,
  Bof,       // nothing before
  Eof,       // nothing after, or no record at all
  NotFound,  // the current record is gone, or no longer passes the filter
};

struct TKRVBookmark {
  TKRVRecordID RecordID;
  bool Bof = false, Eof = false;
};

}  // namespace krv
