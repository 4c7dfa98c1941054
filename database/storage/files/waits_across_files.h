// Circles of waits that lead through several database files. One user changes a table in the first
// file and waits for one in the second, while another user does the opposite: neither file shows a
// circle by itself.
//
// Who waits in one file therefore tells so in all others where he has locks. "Who" is a thread, the
// last that used a session's locks.
#pragma once

#include <cstdint>

#include "disk_page_manager.h"

namespace krv {

class TKRVDatabaseTableLockManager;

class TKRVWaitsAcrossFiles {
 public:
  // The files that this process has open together with others.
  static void AddFile(TKRVDatabaseTableLockManager& locks, TKRVDiskPageManager& pages);
  static void RemoveFile(const TKRVDatabaseTableLockManager& locks);

  // Between the tries of a session that waits for a lock of this file.
  struct Findings {
    bool isInCircle = false;     // and the one among those who wait there that has to give up
    bool hasOtherLocks = false;  // this thread, in other files
  };
  static Findings Await(const TKRVDatabaseTableLockManager& locks, int32_t session);
  static void EndWait();  // of this thread
};

}  // namespace krv
