// The header of a database file in use: as this process has changed it, and as the file has it.
//
// Use it only under the database lock. Load() reads what other processes may have written since.
#pragma once

#include <cstdint>

#include "database_file.h"
#include "database_header.h"

namespace krv {

class TKRVFileHeader : public DatabaseHeader {
 public:
  // The header stands at `start` of the file, which has it as `header` says.
  TKRVFileHeader(TKRVDatabaseFile& file, int64_t start, const DatabaseHeader& header)
      : DatabaseHeader(header), file_(file), start_(start), stored_(header) {}

  void Load();
  void Save();
  const DatabaseHeader& Stored() const { return stored_; }
  bool IsChanged() const { return static_cast<const DatabaseHeader&>(*this) != stored_; }

 private:
  TKRVDatabaseFile& file_;
  const int64_t start_;
  DatabaseHeader stored_;
};

}  // namespace krv
