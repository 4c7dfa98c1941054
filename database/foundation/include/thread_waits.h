// Finds deadlocks, by a wait-for graph: its nodes are the threads of this process and the users that its files have
// in other processes, and an edge leads from each that waits to whoever holds what it wants. A cycle in that graph, here
// called a circle, is a deadlock: nobody in it would ever get on, unless one gives up and undoes its transaction.
//
// Who gives up: of all waits in the circle, the last one in TKRVWaitOrder. Everybody who finds the circle, in whichever
// process, comes to the same answer, so that it is exactly one. Waits that must go on come first, and never give up.
//
// Edges are told one by one, each between two tries of its thread, and no look at them sees all at the same moment. So
// a circle may consist of an edge that is gone and another one that is new. Therefore it is looked at twice: it counts
// when it is still there after all threads in it have tried again.
//
// Connections, locks of tables, records that others edit and the turn to change a database are waited for so. What is
// held for a moment only, as the lock of a database, needs no such care.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace krv {

class TKRVSharedWaits;

// Who keeps others waiting.
struct TKRVHolder {
  // Threads of this process, either of which may let go: who has begun a transaction, and who was the last to
  // work in it.
  int first = 0, last = 0;
  // Or a session of another process, in a file that this one has open too.
  TKRVSharedWaits* file = nullptr;
  int32_t session = -1;

  static TKRVHolder Thread(int thread) { return {.first = thread, .last = thread}; }
};

// What a thread waits for, in the order in which a deadlock spares the waits: the last one gives up.
struct TKRVWaitOrder {
  enum class Kind : uint8_t {
    MustGoOn,  // what it does has to be done
    Connection,
    Table,  // of a file that other processes use: the only waits that they see
    Change,
    Record,  // that another one edits: only the statement fails, and may be repeated
  };
  Kind kind;
  uint64_t file = 0;  // of a table: the file's number, and the session that waits
  int32_t who = 0;    // else the thread
  auto operator<=>(const TKRVWaitOrder&) const = default;
};

// The edges of the graph in a file that several processes use, as all of them see them (files/locks/table_waits.h).
class TKRVSharedWaits {
 public:
  virtual ~TKRVSharedWaits() = default;
  virtual uint64_t Number() const = 0;  // of the file: the same for all processes

  // Where the user of another process's session waits: here, or in another one of the `files`.
  struct Wait {
    TKRVWaitOrder order;
    std::vector<TKRVHolder> holders;
  };
  virtual std::optional<Wait> FindWait(int32_t session) = 0;
  virtual std::optional<Wait> FindWait(int32_t session,
                                       std::span<TKRVSharedWaits* const> files) = 0;

  // Tells other processes that a thread waits, to whichever session of his they look. False when he has no
  // locks in this file.
  virtual bool TellOfWait(int thread, const TKRVWaitOrder& order) = 0;
  virtual void EndTelling(int thread) = 0;
};

// Of this thread: one wait at a time.
class TKRVThreadWaits {
 public:
  enum class Answer : uint8_t { GoOn, IsForItself, IsInCircle };
  // To be called with each try that fails. A thread waits for itself when nobody else could let go of what it
  // wants; another one to which it hands that over has a moment to show up.
  static Answer Await(TKRVWaitOrder::Kind kind, std::vector<TKRVHolder> holders);
  static Answer Await(const TKRVWaitOrder& order, std::vector<TKRVHolder> holders);
  // For who lets go of what he has locked between two tries, as a statement does when it needs a record that somebody
  // edits. AwaitEditors tells for whom it waits, Pause that it has let go; the next try begins with DoEditorsWait: until
  // then, whoever else has tried has met only what this thread keeps.
  static void AwaitEditors(std::vector<TKRVHolder> editors);
  static void Pause();
  static bool DoEditorsWait();
  static void WakeAfterEdit();  // those who wait for a record that this thread has edited

  static bool HasLocksInFiles();  // besides those of the session that waits
  static void End();              // if it waits

  static void AddFile(TKRVSharedWaits& file);
  static void RemoveFile(const TKRVSharedWaits& file);  // if it is there
};

}  // namespace krv
