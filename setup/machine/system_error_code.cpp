#include "system_error_code.h"

#include <cerrno>
#include <utility>

namespace dorwin {

SystemError SystemErrorOf(int hostError) {
  using enum SystemError;
  constexpr std::pair<int, SystemError> kNumbers[] = {
      {0, None},
      {ENOENT, FileNotFound},
      {ENOTDIR, PathNotFound},
      {EMFILE, TooManyOpenFiles},
      {ENFILE, TooManyOpenFiles},
      {EACCES, AccessDenied},
      {EPERM, AccessDenied},
      {EISDIR, AccessDenied},
      {ELOOP, AccessDenied},
      {EBADF, InvalidHandle},
      {ENOMEM, OutOfMemory},
      {EBADMSG, InvalidData},
      {EROFS, WriteProtected},
      {ETXTBSY, InUse},
      {EWOULDBLOCK, InUse},
      {EBUSY, InUse},
      {ENOSPC, DiskFull},
      {EDQUOT, DiskFull},
      {EFBIG, DiskFull},
      {ENAMETOOLONG, InvalidName},
      {ENOTEMPTY, FolderNotEmpty},
      {EEXIST, AlreadyExists},
  };
  for (const auto& [host, number] : kNumbers)
    if (host == hostError) return number;
  return GeneralFailure;
}

}  // namespace dorwin
