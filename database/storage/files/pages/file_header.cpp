#include "file_header.h"

#include <array>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

void TKRVFileHeader::Load() {
  std::array<std::byte, kSize> bytes;
  file_.ReadBuffer(bytes, errors::LoadDatabaseHeader, start_);
  DatabaseHeader header = Read(bytes);
  // Pages in memory have their size from when the file was opened.
  header.pageSize = pageSize;
  header.pagesPerExtent = pagesPerExtent;
  static_cast<DatabaseHeader&>(*this) = stored_ = header;
}

void TKRVFileHeader::Save() {
  std::array<std::byte, kSize> bytes;
  Write(bytes);
  file_.WriteBuffer(bytes, errors::SaveNewDatabase, start_);
  stored_ = *this;
}

}  // namespace krv
