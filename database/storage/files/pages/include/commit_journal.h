// The old content of what a commit is about to overwrite. When a process ends in the middle of a
// commit, the next one that opens the file puts it back.
//
//   journal.Begin(place);
//   journal.Keep(position, size);  // for everything in use that the commit overwrites
//   journal.Keep(start, header);   // last: the database's header as it was before the commit
//   journal.Finish();              // from here on the commit can be taken back
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "database_file.h"
#include "database_header.h"

namespace krv {

class TKRVCommitJournal {
 public:
  explicit TKRVCommitJournal(TKRVDatabaseFile& file) : file_(file) {}

  // The journal begins at `place` of the file, behind all that will be kept of its pages.
  void Begin(int64_t place, size_t pageSize);
  void Keep(int64_t position, size_t size);  // as it is in the file
  void Keep(int64_t position, std::span<const std::byte> content);
  int64_t Finish();  // returns the size of the journal

  // A part of the old content: `size` bytes that belong to `position` of the file, and are at `place`.
  struct Part {
    int64_t position, size, place;
  };
  struct Content {
    std::vector<Part> parts;   // in the order in which they were kept
    bool isFromBeforeRestart;  // the system has gone down since, perhaps with other writes
  };
  // Reads the journal that `header` names. That header belongs to the database that begins at `start` of the file.
  // Nothing when the journal is missing, incomplete or of another commit.
  static std::optional<Content> Find(TKRVDatabaseFile& file, int64_t start,
                                     const DatabaseHeader& header);

  // Whether a journal begins there, of whatever commit.
  static bool IsAt(TKRVDatabaseFile& file, int64_t place);

  enum class Result {
    NotWhole,     // nothing was put back
    Restored,     // the file is as it was before the commit
    AfterRestart  // likewise, but other writes may be lost
  };
  // Puts back all old content but the database's header, which `header` becomes. The commit is
  // taken back once the caller has saved that header.
  static Result Restore(TKRVDatabaseFile& file, int64_t start, DatabaseHeader& header);

 private:
  std::span<std::byte> AddPart(int64_t position, size_t size);
  void WriteOut();

  TKRVDatabaseFile& file_;
  int64_t place_ = 0;  // of the journal
  int64_t pageSize_ = 1;
  int64_t written_ = 0;            // bytes of it that are in the file
  uint32_t crc_ = 0;               // of these
  std::vector<std::byte> buffer_;  // those that follow
};

}  // namespace krv
