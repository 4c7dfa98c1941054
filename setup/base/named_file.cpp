#include "named_file.h"

#include <sys/stat.h>

#include <algorithm>

#include "byte_view.h"
#include "exceptions.h"
#include "paths.h"

namespace dorwin {

using namespace message;

void CBsrFile::Open(FileAccess access, Disposition disposition) {
  handle_ = {};
  Check(OpenFile(name_, access, disposition, handle_), kCannotOpen);
}

void CBsrFile::Create(Disposition disposition) {
  handle_ = {};
  Check(OpenFile(name_, FileAccess::ReadWrite, disposition, handle_), kCannotCreate);
}

void CBsrFile::Close() { Check(close(handle_.Release()) == 0, kCannotClose); }

size_t CBsrFile::Read(std::span<char> buffer) {
  const ssize_t count = read(handle_.Get(), buffer.data(), buffer.size());
  Check(count >= 0, kCannotRead);
  return static_cast<size_t>(count);
}

uint32_t CBsrFile::ReadValue(size_t size) {
  std::string bytes(std::min<size_t>(size, 4), '\0');
  if (Read(bytes) < size) Check(SystemError::InvalidData, kCannotRead);
  return platform::LittleEndianView(bytes).Number(0, size);
}

void CBsrFile::Write(std::string_view bytes) { Check(handle_.WriteAll(bytes), kCannotWrite); }

void CBsrFile::ZeroFill(uint64_t size) {
  constexpr uint64_t kLargestPiece = 60 * 1024;
  const std::string zeros(std::min(size, kLargestPiece), '\0');
  for (; size > 0; size -= std::min<uint64_t>(size, zeros.size()))
    Write(std::string_view(zeros).substr(0, size));
}

void CBsrFile::Truncate() {
  Check(ftruncate(handle_.Get(), lseek(handle_.Get(), 0, SEEK_CUR)) == 0, kCannotWrite);
}

bool CBsrFile::Flush() { return fdatasync(handle_.Get()) == 0; }

CBsrFile::Times CBsrFile::GetTimes() const {
  struct stat status;
  Check(fstat(handle_.Get(), &status) == 0, kCannotRead);
  return {status.st_atim, status.st_mtim};
}

void CBsrFile::SetTimes(const Times& times) {
  const timespec both[] = {times.accessed, times.written};
  Check(futimens(handle_.Get(), both) == 0, kCannotWrite);
}

FileInfo CBsrFile::GetAttributes() const {
  FileInfo info;
  Check(GetFileInfo(name_, info), kCannotRead);
  return info;
}

void CBsrFile::SetAttributes(bool readOnly) { Check(SetReadOnly(name_, readOnly), kCannotWrite); }

bool CBsrFile::Delete(bool mustExist) {
  const SystemError error = RemoveFile(name_);
  if (error == SystemError::FileNotFound && !mustExist) return false;
  Check(error, kAccessDenied);
  return true;
}

void CBsrFile::Rename(const std::string& newName) {
  std::string path = AppendPath(PathPart(name_, kParentFolder), PathPart(newName, kFileName));
  Check(MoveFile(name_, path, IfExists::Fail), kAccessDenied);
  name_ = std::move(path);
}

bool CBsrFile::Wipe() {
  handle_ = {};
  const SystemError error =
      OpenFile(name_, FileAccess::ReadWrite, Disposition::OpenExisting, handle_);
  if (error == SystemError::FileNotFound) return false;
  Check(error, kCannotOpen);
  ZeroFill(GetAttributes().size);
  Flush();  // before the truncation, which would drop zeros that aren't on the disk
  Check(lseek(handle_.Get(), 0, SEEK_SET) == 0, kCannotRead);
  Truncate();
  constexpr timespec kSecondOfJanuary1980 = {315619200, 0};
  SetTimes({kSecondOfJanuary1980, kSecondOfJanuary1980});
  Close();

  CBsrFile temporary(TempFileName(PathPart(FullPath(name_), kParentFolder)));
  temporary.Delete();
  Rename(temporary.GetName());
  return true;
}

void CBsrFile::Check(SystemError error, int messageNumber) const {
  if (Failed(error)) RaiseFileError(name_, messageNumber, error);
}

void CBsrFile::Check(bool hostCallSucceeded, int messageNumber) const {
  if (!hostCallSucceeded) RaiseFileError(name_, messageNumber, SystemErrorOf(errno));
}

}  // namespace dorwin
