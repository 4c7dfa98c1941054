/*
 * Puts a database file on top of the platform's shared file and turns its system errors into
 * database exceptions with an error code and the file's name. CreateFile or OpenFile comes first,
 * as both set the name that later messages and checks use. Failed writes, size changes and flushes
 * go through RaiseWriteFailure, which tells a full disk from other failures by the exception's
 * type. Lock calls and questions about other processes go through Locking, which shares hasLocks_
 * among them. FindSignature looks for the place where the database begins, since other data may
 * stand before it.
 */
#include "database_file.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <optional>
#include <string_view>
#include <system_error>
#include <vector>

#include "database_header.h"
#include "file_users.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"
#include "retry.h"

namespace krv {

namespace {

// A busy file is described by who uses it, as the system's own text wouldn't tell the user which
// program to close.
std::string ReasonOf(const std::system_error& failure, const std::string& fileName) {
  return failure.code() == std::errc::text_file_busy
             ? "The file is " + platform::DescribeUsers(fileName)
             : failure.code().message();
}

// Takes the finished error, so that its code and message stay and just the type is chosen here.
// Callers depend on that type: on EKRVDiskFull, KeepOldContent can go on without a journal, while
// other failures stop the commit. An exceeded quota or a file too large counts as a full disk.
[[noreturn]] void RaiseWriteFailure(const std::system_error& failure, const EKRVException& error) {
  const int reason = failure.code().value();
  if (reason == ENOSPC || reason == EDQUOT || reason == EFBIG) throw EKRVDiskFull(error);
  throw EKRVWriteFailure(error);
}

}  // namespace

void TKRVDatabaseFile::CreateFile(const std::string& fileName) {
  if (fileName.empty())
    throw EKRVException(errors::DatabaseFileNameBlank, "Cannot create file with blank FileName");
  name_ = fileName;
  try {
    file_.Create(fileName);
  } catch (const std::system_error& failure) {
    throw EKRVException::CreateFmt(errors::DatabaseFileNotCreated,
                                   "Cannot create file: '%s' Error code: %d. ErrorMessage: %s",
                                   fileName, failure.code().value(), ReasonOf(failure, fileName));
  }
}

void TKRVDatabaseFile::OpenFile(const std::string& fileName, Access access, Others others) {
  name_ = fileName;
  // Another process may have the file open exclusively for a moment, to create it, or to delete it because it is still
  // empty.
  constexpr std::chrono::milliseconds kMoment{500};
  std::optional<std::system_error> refusal;
  const auto isOpen = [&] {
    try {
      file_.Open(fileName, access, others);
      return true;
    } catch (const std::system_error& failure) {
      // Waiting helps only against a busy file. Other errors, such as a missing file, leave the
      // loop at once.
      if (failure.code() != std::errc::text_file_busy) throw;
      // Kept beyond the handler, so that the last refusal can be thrown when the time is up and
      // gets the same message as other errors.
      refusal = failure;
      return false;
    }
  };
  try {
    if (!RetryWithSleep(kMoment, isOpen)) throw std::system_error(*refusal);
  } catch (const std::system_error& failure) {
    throw EKRVException::CreateFmt(errors::DatabaseFileNotOpened,
                                   "Cannot open file:'%s' Error code: %d. ErrorMessage: %s",
                                   fileName, failure.code().value(), ReasonOf(failure, fileName));
  }
}

void TKRVDatabaseFile::ReadBuffer(std::span<std::byte> buffer, int32_t errorCode,
                                  int64_t position) {
  std::error_code error;
  try {
    // A short read isn't an exception of the platform. It falls through with `error` unset, which
    // selects the text about the file's end below. A negative position gets there without a read.
    if (position >= 0 && file_.Read(buffer, position) == buffer.size()) return;
  } catch (const std::system_error& failure) {
    error = failure.code();
  }
  throw EKRVException::CreateFmt(
      errorCode,
      "Cannot Read from file: '%s' Position = %d, Count = %d, FilePosition = %d, FileSize = %d, "
      "ErrorCode:%d. ErrorMessage: %s",
      name_, position, buffer.size(), position, GetSize(), error.value(),
      error ? error.message() : "The file ends before");
}

void TKRVDatabaseFile::WriteBuffer(std::span<const std::byte> data, int32_t errorCode,
                                   int64_t position) {
  try {
    file_.Write(data, position);
  } catch (const std::system_error& failure) {
    RaiseWriteFailure(failure,
                      EKRVException::CreateFmt(errorCode,
                                               "Cannot Write to file: '%s' Position = %d, Count = "
                                               "%d, FilePosition = %d, FileSize = %d, "
                                               "ErrorCode:%d. ErrorMessage: %s",
                                               name_, position, data.size(), position, GetSize(),
                                               failure.code().value(), failure.code().message()));
  }
}

// ApplyChanges asks this before it writes anything: changes to a file that has lost its name would
// be gone once the last program closes it.
void TKRVDatabaseFile::RequireName() const {
  // Some file systems don't count a file's names, so that every file seems to have none.
  if (IsNamed() || !(file_.IsNameless() || file_.IsReplaced(name_))) return;
  throw EKRVException::CreateFmt(errors::DatabaseFileGone,
                                 "Cannot store changes in file '%s'. It was deleted or replaced "
                                 "while this program has it open. Close the database everywhere "
                                 "and open it again",
                                 name_);
}

void TKRVDatabaseFile::RequirePlace() const {
  if (!file_.IsReplaced(name_)) return;
  throw EKRVException::CreateFmt(errors::DatabaseFileGone,
                                 "File '%s' was replaced while this program has it open. Close the "
                                 "database everywhere and open it again",
                                 name_);
}

int64_t TKRVDatabaseFile::GetSize() {
  try {
    return file_.GetSize();
  } catch (const std::system_error& failure) {
    throw EKRVException::CreateFmt(
        errors::DatabaseFileSizeUnknown,
        "Cannot Get File Size for file: '%s'. ErrorCode:%d. ErrorMessage: %s", name_,
        failure.code().value(), failure.code().message());
  }
}

void TKRVDatabaseFile::SetSize(int64_t size) {
  // Asked before the change and outside the try block, so that a failure to get the size keeps its
  // own error code. It only chooses the message.
  const bool grows = size > GetSize();
  try {
    file_.SetSize(size);
  } catch (const std::system_error& failure) {
    RaiseWriteFailure(
        failure,
        EKRVException::CreateFmt(
            errors::DatabaseFileNotTruncated,
            grows ? "Cannot enlarge file '%s' to %d bytes. ErrorCode:%d. ErrorMessage: %s"
                  : "Cannot Truncate File '%s' to %d bytes. ErrorCode:%d. ErrorMessage: %s",
            name_, size, failure.code().value(), failure.code().message()));
  }
}

// A secured commit calls this twice: before the pages are overwritten, so that the journal and the
// header naming it are on the disk first, and after that, before the header drops the journal.
void TKRVDatabaseFile::FlushFileBuffers() {
  try {
    file_.Sync();
  } catch (const std::system_error& failure) {
    RaiseWriteFailure(
        failure, EKRVException::CreateFmt(
                     errors::DatabaseFileNotFlushed,
                     "Cannot flush file buffers for file: '%s'. ErrorCode:%d. ErrorMessage: %s",
                     name_, failure.code().value(), failure.code().message()));
  }
}

// KeepOldContent calls this before the commit changes the header or any page, so a refusal leaves
// the database as it was.
void TKRVDatabaseFile::CheckRoomToOverwrite(
    std::span<const platform::SharedFile::ByteRange> parts) {
  try {
    file_.CheckRoomToOverwrite(parts);
  } catch (const std::system_error& failure) {
    RaiseWriteFailure(
        failure, EKRVException::CreateFmt(errors::SavePage,
                                          "Cannot change file '%s', as the disk has no room for "
                                          "both the old and the new content. "
                                          "ErrorCode:%d. ErrorMessage: %s",
                                          name_, failure.code().value(), failure.code().message()));
  }
}

// If the very first lock fails with an error, the file system has no locks. Later, such a lock counts as taken by
// others: the system may be short of memory for it.
template <class Action>
bool TKRVDatabaseFile::Locking(Action action) {
  try {
    const bool isDone = action();
    if (!hasLocks_) hasLocks_ = true;
    return isDone;
  } catch (const std::system_error&) {
    if (hasLocks_) return false;
    hasLocks_ = false;
    file_.LockOnlyHere();
    // Runs the action a second time, now with locks that count only here. So an action must bear
    // being repeated. An exception from this run goes to the caller.
    return action();
  }
}

bool TKRVDatabaseFile::LockByte(int64_t position, int64_t count) {
  return Locking([&] { return file_.TryLock(position, count); });
}

bool TKRVDatabaseFile::LockShared(int64_t position, int64_t count) {
  return Locking([&] { return file_.TryLockShared(position, count); });
}

bool TKRVDatabaseFile::UnlockByte(int64_t position, int64_t count) {
  return Locking([&] { return file_.Unlock(position, count); });
}

// Negated twice, because Locking answers a later error with false. That way the error reads as
// "locked elsewhere", the cautious answer, and not as "free".
bool TKRVDatabaseFile::IsLockedElsewhere(int64_t position, int64_t count) {
  return !Locking([&] { return !file_.IsLockedElsewhere(position, count); });
}

// Negated twice like IsLockedElsewhere: after an error, KeepOthersOut must not believe that it is
// alone.
bool TKRVDatabaseFile::IsOpenElsewhere() {
  return !Locking([&] { return !file_.IsOpenElsewhere(); });
}

std::vector<platform::SharedFile::ByteRange> TKRVDatabaseFile::FindLocksElsewhere(int64_t position,
                                                                                  int64_t count) {
  std::vector<platform::SharedFile::ByteRange> found;
  Locking([&] {
    // Locking passes on only a bool, so the list leaves through the captured variable. Assigning
    // it whole keeps a repeated run from adding entries twice.
    found = file_.FindLocksElsewhere(position, count);
    return true;
  });
  return found;
}

int64_t TKRVDatabaseFile::FindSignature() {
  // Each window repeats the end of the one before, where a signature may begin. The first window is
  // small, as the signature mostly stands at the very beginning.
  constexpr size_t kFound = DatabaseHeader::kSignature.size() + 2;
  std::vector<std::byte> window(DatabaseHeader::kSize);
  for (int64_t start = 0;; window.resize(1 << 20)) {
    size_t size = 0;
    try {
      size = file_.Read(window, start);
    } catch (const std::system_error&) {
    }
    // Limited to what was read: behind a short last read, the window still holds bytes of the one
    // before.
    const std::string_view text(reinterpret_cast<const char*>(window.data()), size);
    // The text alone may occur in other data, so the header's size, 76, must follow it. A match
    // too close to the window's end is skipped here and found whole in the next window.
    for (size_t at = 0; (at = text.find(DatabaseHeader::kSignature, at)) != text.npos; ++at)
      if (at + kFound <= size &&
          Load<int16_t>(&window[at + kFound - 2]) == static_cast<int16_t>(DatabaseHeader::kSize))
        return start + static_cast<int64_t>(at);
    // A short or failed read ends the search. The result 0 also stands for a signature at the very
    // beginning, so it doesn't prove that there is one.
    if (size < window.size()) return 0;
    // With 18 bytes to find, the first window of 76 covers beginnings up to 58, so the next starts
    // at 59.
    start += static_cast<int64_t>(size - kFound + 1);
  }
}

}  // namespace krv
