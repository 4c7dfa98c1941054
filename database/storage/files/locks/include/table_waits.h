// The wait-for graph among processes (thread_waits.h): each session that waits shows for which table's lock, in the
// file itself. Who holds that lock is to be seen there too (table_locks_file.h), and both together are an edge of the
// graph. So a process finds deadlocks in which others take part, without talking to them; and when one ends, however
// it ends, the system takes its edges away.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "disk_page_manager.h"
#include "table_lock_type.h"

namespace krv {

struct TKRVTableWait {
  int32_t locksPage;  // start page of the table's locks file
  TKRVTableLockType type;

  bool operator==(const TKRVTableWait&) const = default;
};

// Tells the files of a process apart, as far as locks have room for their numbers.
constexpr int64_t MarkOfFile(uint64_t number) {
  return static_cast<int64_t>(number % (uint64_t{127} << 26));
}

// A session whose user waits in another file that the same processes have open.
struct TKRVWaitInOtherFile {
  int64_t file;  // MarkOfFile
  int32_t session;
  bool isWholeMark = true;  // an older library tells only a part of it

  bool IsIn(uint64_t number) const;  // whether it may be the file with that number
};

// A session waits for one lock at a time.
class TKRVTableWaits {
 public:
  explicit TKRVTableWaits(TKRVDiskPageManager& manager) : file_(manager.File()) {}

  void Tell(int32_t session, TKRVTableWait wait) const;
  void End(int32_t session, TKRVTableWait wait) const;
  std::optional<TKRVTableWait> FindElsewhere(int32_t session) const;  // of another process
  std::vector<TKRVTableWait> FindAllElsewhere() const;

  // The same for sessions of this file whose user waits in another one.
  void TellOfOtherFile(int32_t session, TKRVWaitInOtherFile wait) const;
  void EndOfOtherFile(int32_t session, TKRVWaitInOtherFile wait) const;
  std::optional<TKRVWaitInOtherFile> FindInOtherFile(int32_t session) const;

 private:
  TKRVDatabaseFile& file_;
};

}  // namespace krv
