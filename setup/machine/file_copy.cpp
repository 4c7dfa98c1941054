#include "file_copy.h"

#include <sys/sendfile.h>
#include <sys/stat.h>
#include <zlib.h>

#include "file_system.h"
#include "mapped_file.h"
#include "szdd.h"

namespace dorwin {
namespace {

using platform::FileDescriptor;

bool IsCompressed(const FileDescriptor& file) {
  char start[kSzddSignature.size()];
  return pread(file.Get(), start, sizeof start, 0) == sizeof start &&
         std::string_view(start, sizeof start) == kSzddSignature;
}

bool Expand(const FileDescriptor& from, const FileDescriptor& to) {
  return ExpandSzdd(MappedFile(from).View(),
                    [&](std::string_view block) { return to.WriteAll(block); });
}

// Copies within the kernel. Between file systems copy_file_range is refused; sendfile isn't.
bool Transfer(const FileDescriptor& from, const FileDescriptor& to, size_t size) {
  while (size > 0) {
    ssize_t count = copy_file_range(from.Get(), nullptr, to.Get(), nullptr, size, 0);
    if (count <= 0) count = sendfile(to.Get(), from.Get(), nullptr, size);
    if (count == 0 || (count < 0 && errno != EINTR)) return false;
    if (count > 0) size -= static_cast<size_t>(count);
  }
  return true;
}

// A new file beside the target. None where the target may not be replaced.
FileDescriptor CreateBeside(std::string_view target) {
  FileInfo old;
  const SystemError found = GetFileInfo(target, old);
  const bool replaceable = Failed(found) ? found == SystemError::FileNotFound
                                         : old.kind == FileKind::Regular && !old.readOnly;
  FileDescriptor file;
  if (replaceable)
    OpenFile(std::string(target) + kUnfinishedCopy, FileAccess::ReadWrite,
             Disposition::CreateAlways, file);
  return file;
}

// Gives a written file the target's name. The content has to be on the disk before: otherwise a
// power failure may leave the name without the content.
SystemError FinishBeside(FileDescriptor file, std::string_view target, bool isWritten) {
  const std::string beside = std::string(target) + kUnfinishedCopy;
  const bool isStored = isWritten && fdatasync(file.Get()) == 0 && close(file.Release()) == 0;
  const SystemError error =
      isStored ? MoveFile(beside, target, IfExists::Replace) : SystemErrorOf(errno);
  if (Failed(error)) {
    file = {};
    RemoveFile(beside);
  }
  return error;
}

uLong Checksum(uLong sum, std::string_view block) {
  return crc32_z(sum, reinterpret_cast<const Bytef*>(block.data()), block.size());
}

std::string DigestText(uLong sum, uint64_t size) {
  return std::to_string(sum) + ':' + std::to_string(size);
}

}  // namespace

CopyResult CopyFile(std::string_view source, std::string_view target, CopyMode mode) {
  FileDescriptor from;
  struct stat status;
  if (Failed(OpenFile(source, FileAccess::Read, Disposition::OpenExisting, from)) ||
      fstat(from.Get(), &status) != 0)
    return CopyResult::SourceUnreadable;
  if (IsSameFile(source, target)) return CopyResult::Done;

  FileDescriptor to = CreateBeside(target);
  if (!to) return CopyResult::TargetRefused;
  const mode_t permissions =
      mode == CopyMode::PrivateProgram ? 0700 : (status.st_mode & 0755) | 0600;
  const timespec times[] = {{0, UTIME_OMIT}, status.st_mtim};
  const bool written = fchmod(to.Get(), permissions) == 0 &&
                       (mode == CopyMode::Expanded && IsCompressed(from)
                            ? Expand(from, to)
                            : Transfer(from, to, static_cast<size_t>(status.st_size))) &&
                       futimens(to.Get(), times) == 0;
  return Failed(FinishBeside(std::move(to), target, written)) ? CopyResult::Failed
                                                              : CopyResult::Done;
}

SystemError WriteWholeFile(std::string_view target, std::string_view text) {
  FileDescriptor file = CreateBeside(target);
  if (!file) return SystemError::AccessDenied;
  const bool isWritten = file.WriteAll(text);
  return FinishBeside(std::move(file), target, isWritten);
}

std::string CopyDigest(std::string_view source, CopyMode mode) {
  FileDescriptor file;
  if (Failed(OpenFile(source, FileAccess::Read, Disposition::OpenExisting, file))) return {};
  const MappedFile content(file);
  uLong sum = 0;
  uint64_t size = 0;
  const auto add = [&](std::string_view block) {
    sum = Checksum(sum, block);
    size += block.size();
    return true;
  };
  const bool whole = mode == CopyMode::Expanded && IsCompressed(file)
                         ? ExpandSzdd(content.View(), add)
                         : add(content.View().Text());
  if (!whole || Failed(content.Error())) return {};
  return DigestText(sum, size);
}

std::string TextDigest(std::string_view text) { return DigestText(Checksum(0, text), text.size()); }

}  // namespace dorwin
