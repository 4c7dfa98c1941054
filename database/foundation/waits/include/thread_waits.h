// Finds deadlocks, by a wait-for graph. Its nodes are the threads of this process, and the sessions of other
// processes in shared files. An edge leads from each waiting node to the holder of the lock that it wants. A cycle in
// that graph (a "circle" in the names here) is a deadlock: it stays until one of its threads gives up and rolls back
// its transaction.
//
// The victim is the wait that comes last in TKRVWaitOrder. Every thread and process that finds the cycle picks the
// same one, so that exactly one gives up. Waits that must not give up come first in that order.
//
// Threads report their edges one by one, between two tries, so the graph is no snapshot of one moment: a cycle may
// consist of an old edge that is gone and a new one. Therefore a cycle counts as a deadlock only if it still exists
// after all its threads have tried again.
//
// Waits for connections, table locks, records that others edit, and the turn to change a database are reported here.
// Locks that are held for a moment only, such as the lock of a database, aren't.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace krv {

class TKRVSharedWaits;

// The holder of a lock for which others wait.
struct TKRVHolder {
  // Threads of this process, either of which may release it: the one that began the transaction, and the one that
  // worked in it last.
  int first = 0, last = 0;
  // Alternatively, a session of another process, in a file that this process has open too.
  TKRVSharedWaits* file = nullptr;
  int32_t session = -1;

  static TKRVHolder Thread(int thread) { return {.first = thread, .last = thread}; }
};

// The kind of a wait, and its place in the order in which deadlocks choose their victim: the last wait gives up.
struct TKRVWaitOrder {
  enum class Kind : uint8_t {
    MustGoOn,  // a wait that must not give up
    Connection,
    Table,  // in a shared file: the only waits that other processes see
    Change,
    Record,  // edited by another session: only the statement fails, and can be repeated
  };
  Kind kind;
  uint64_t file = 0;  // for a table: the file's number, and in `who` the waiting session
  int32_t who = 0;    // for all else: the thread
  auto operator<=>(const TKRVWaitOrder&) const = default;
};

// The part of the graph in a file that several processes use, visible to all of them (files/locks/table_waits.h).
class TKRVSharedWaits {
 public:
  virtual ~TKRVSharedWaits() = default;
  virtual uint64_t Number() const = 0;  // of the file: the same for all processes

  // The wait of another process's session, in this file or in one of `files`.
  struct Wait {
    TKRVWaitOrder order;
    std::vector<TKRVHolder> holders;
  };
  virtual std::optional<Wait> FindWait(int32_t session) = 0;
  virtual std::optional<Wait> FindWait(int32_t session,
                                       std::span<TKRVSharedWaits* const> files) = 0;

  // Publishes the wait of a thread to other processes, for each session that the thread has here. Returns false when
  // it has no locks in this file.
  virtual bool TellOfWait(int thread, const TKRVWaitOrder& order) = 0;
  virtual void EndTelling(int thread) = 0;
};

// The waits of the calling thread, which has one at a time.
class TKRVThreadWaits {
 public:
  enum class Answer : uint8_t { GoOn, IsForItself, IsInCircle };
  // Call this after each failed try. IsForItself: only this thread could release what it wants. The answer comes
  // after a grace period, in which another thread may take over the session that holds it.
  static Answer Await(TKRVWaitOrder::Kind kind, std::vector<TKRVHolder> holders);
  static Answer Await(const TKRVWaitOrder& order, std::vector<TKRVHolder> holders);
  // For a thread that releases its own locks between two tries, such as a statement that needs a record which another
  // session edits. AwaitEditors reports the editors, and Pause that the locks are released. The next try begins with
  // DoEditorsWait. It finds a deadlock: editors that have tried since Pause, and still wait for what this thread keeps.
  static void AwaitEditors(std::vector<TKRVHolder> editors);
  static void Pause();
  static bool DoEditorsWait();
  static void WakeAfterEdit();  // those who wait for a record that this thread edited

  static bool HasLocksInFiles();  // besides those of the waiting session
  static void End();              // ends the wait, if there is one

  static void AddFile(TKRVSharedWaits& file);
  static void RemoveFile(const TKRVSharedWaits& file);  // if it is there
};

}  // namespace krv
