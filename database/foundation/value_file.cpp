#include "value_file.h"

#include <utility>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

int64_t TKRVValueFile::Allocate(int64_t size) {
  const std::lock_guard lock(lock_);
  return std::exchange(end_, end_ + size);
}

void TKRVValueFile::Write(int64_t place, std::span<const std::byte> data) {
  const std::lock_guard lock(lock_);
  if (!file_) file_ = TKRVFileStream::CreateTemporary();
  file_->SetPosition(place);
  SaveDataToStream(data, *file_, errors::SaveTemporaryRecords);
}

void TKRVValueFile::Read(int64_t place, std::span<std::byte> buffer) {
  const std::lock_guard lock(lock_);
  file_->SetPosition(place);
  LoadDataFromStream(buffer, *file_, errors::LoadTemporaryRecords);
}

}  // namespace krv
