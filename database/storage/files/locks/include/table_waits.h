// The wait-for graph among processes (thread_waits.h). Each waiting session shows in the database file which table's
// lock it waits for. The table's locks file shows who holds that lock (table_locks_file.h), and both together are an
// edge of the graph. So a process finds deadlocks in which other processes take part, without talking to them. When a
// process ends, even by a crash, the system releases its file locks, and its edges are gone.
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

// Shortens a file's number to what the position and length of a lock can hold. It still tells the
// files of a process apart.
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
