// A backup is a copy, table by table, and so is the repair of a damaged database or one of an older
// format. The file whose name it gets is replaced only when the copy is complete and on the disk.
//
// A backup reads a file of its own, which has what was committed when it began: so others go on storing.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <filesystem>
#include <fstream>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <system_error>
#include <utility>
#include <vector>

#include "cursor.h"
#include "database.h"
#include "database_data.h"
#include "database_error.h"
#include "database_session.h"
#include "file_descriptor.h"
#include "file_replacement.h"
#include "file_users.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "retry.h"
#include "session.h"
#include "shared_file.h"
#include "stream.h"
#include "table_maintenance.h"

namespace krv {

namespace {

// The first name that no file has yet: "orders.krv.damaged", "orders.krv.damaged2" ...
std::string FreeFileName(const std::string& name) {
  std::string file = name;
  for (int number = 2; std::filesystem::exists(file); file = name + std::to_string(number++)) {
  }
  return file;
}

// Keeps the old file under another name, before an incomplete copy takes its place.
void KeepOldFile(const std::string& file, const char* ending, std::string& errors) {
  const std::string kept = FreeFileName(file + ending);
  std::error_code hasNoLinks;  // some file systems, as those of memory sticks
  std::filesystem::create_hard_link(file, kept, hasNoLinks);
  if (hasNoLinks) std::filesystem::copy_file(file, kept);
  errors += "The old file is kept as '" + kept + "'.\r\n";
}

// A text beside an incomplete backup says what that lacks. It has the time of the backup's file, so that it isn't taken
// for one about another file that was put in its place.
std::string NoteOf(const std::string& backup) { return backup + ".incomplete"; }

void NoteFor(const std::string& backup, const std::string& lacks) {
  const std::string note = NoteOf(backup);
  std::error_code isImpossible;  // then the next backup keeps this one
  std::filesystem::remove(note, isImpossible);
  if (lacks.empty()) return;
  std::ofstream(note, std::ios::binary) << lacks;
  const auto time = std::filesystem::last_write_time(backup, isImpossible);
  if (!isImpossible) std::filesystem::last_write_time(note, time, isImpossible);
}

// Whether the backup lacks the same data. Numbers, as of records, are ignored: they differ from
// night to night.
bool IsNotedFor(const std::string& backup, std::string lacks) {
  const std::string note = NoteOf(backup);
  std::error_code isMissing;
  const auto time = std::filesystem::last_write_time(note, isMissing);
  if (isMissing || time != std::filesystem::last_write_time(backup)) return false;
  std::ifstream file(note, std::ios::binary);
  std::string noted(std::istreambuf_iterator<char>(file), {});
  const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
  std::erase_if(noted, isDigit);
  std::erase_if(lacks, isDigit);
  return noted == lacks;
}

// Whether a killed program has left the file: an unfinished database that nobody uses, or an empty
// file.
bool IsAbandonedCopy(const std::string& file, const TKRVPassword& password) {
  if (std::filesystem::is_regular_file(file) && std::filesystem::is_empty(file))
    return !platform::SharedFile::IsInUse(file);
  TKRVLocalSession session;
  session.DatabaseFileName = file;
  session.Password = password;
  session.Exclusive = true;
  try {
    session.SetConnected(true);
    return session.NeedsRepair;
  } catch (const EKRVException& error) {
    constexpr int32_t kNotMade = errors::DatabaseNotMade;
    return error.NativeError == kNotMade;
  } catch (const std::exception&) {
    return false;  // the file is in use, or no database
  }
}

// The file behind a link, which goes on pointing there. It needn't exist.
std::string WithoutLinks(std::filesystem::path file) {
  constexpr int kMostLinks = 40;  // in a row, for the system too
  for (int i = 0; i < kMostLinks && std::filesystem::is_symlink(file); ++i)
    file = file.parent_path() / std::filesystem::read_symlink(file);
  return file;
}

// A new database that is written beside the file which it will replace. The destructor deletes it
// if it hasn't taken that place. Files that killed programs have left are deleted, too. Other
// programs may write a database for the same place meanwhile, so each has a name of its own.
class NewFile {
  platform::SharedFile reservation_;

 public:
  NewFile(const std::string& target, const TKRVPassword& password)
      : Target(WithoutLinks(target)), Name(Reserve(Target + ".tmp", password)) {}
  ~NewFile() {
    std::error_code isGone;
    if (!isInPlace_) std::filesystem::remove(Name, isGone);
  }
  NewFile(const NewFile&) = delete;

  const std::string Target, Name;
  bool IsPossible() const { return reservation_.IsOpen(); }  // in that folder
  void TakePlace() {
    std::filesystem::rename(Name, Target);
    isInPlace_ = true;
  }
  // Takes the place only if it is free. A file that is there now was made later by another program,
  // and stays.
  void TakeFreePlace() {
    std::error_code error;
    std::filesystem::create_hard_link(Name, Target, error);
    if (error && !std::filesystem::exists(Target)) TakePlace();  // some file systems have no links
  }

 private:
  std::string Reserve(const std::string& name, const TKRVPassword& password) {
    std::string file = name, own;
    for (int number = 2; own.empty() || std::filesystem::exists(file);
         file = name + std::to_string(number++)) {
      platform::SharedFile reserved;
      try {
        if (!(own.empty() ? reservation_ : reserved).Reserve(file)) continue;
      } catch (const std::system_error&) {
        if (!own.empty() || std::filesystem::exists(file)) continue;
        return file;  // making it says what is wrong
      }
      const bool isFree = IsAbandonedCopy(file, password);
      if (own.empty() && isFree)
        own = file;
      else if (own.empty())
        reservation_.Close();
      else if (isFree)
        std::filesystem::remove(file);
    }
    return own;
  }

  bool isInPlace_ = false;
};

// Puts the first `size` bytes of a file in front of `copy`: the data to which a database was
// appended.
void PutInFront(const std::string& file, int64_t size, const std::string& copy) {
  platform::RemoveAbandonedReplacements(copy);
  platform::FileReplacement joined(copy, platform::FileReplacement::Devices::AreRefused);
  std::string buffer(1 << 20, '\0');
  const auto append = [&](const std::string& source, int64_t count) {
    std::ifstream in(source, std::ios::binary);
    while (count > 0) {
      in.read(buffer.data(), std::min<int64_t>(count, std::ssize(buffer)));
      if (in.gcount() == 0) throw std::runtime_error("The end of '" + source + "' is missing");
      joined.Write(std::string_view(buffer).substr(0, static_cast<size_t>(in.gcount())));
      count -= in.gcount();
    }
  };
  append(file, size);
  append(copy, static_cast<int64_t>(std::filesystem::file_size(copy)));
  const int unsaved = fsync(joined.Descriptor()) == 0 ? 0 : errno;
  std::error_code error = joined.Finish();
  if (!error) error = {unsaved, std::generic_category()};
  if (error) throw std::system_error(error, copy);
}

// Scope guard that keeps others from committing, so that a copy has the whole of each transaction
// or nothing of it, also of one that changed several tables.
class TablesAtRest {
 public:
  explicit TablesAtRest(TKRVLocalSession& source) {
    source.StartTransaction();  // other connections of this program wait for its end
    for (const std::string& name : source.GetTablesList()) {
      auto table = std::make_unique<TKRVLocalCursor>(source, name);
      try {
        table->Open();
      } catch (const std::exception&) {
        continue;  // copying it says what is wrong
      }
      if (!table->LockTable(TKRVTableLockType::Read))
        throw EKRVException::CreateFmt(errors::CopyTableLocked,
                                       "Cannot copy table '%s'. Table is locked", name);
      tables_.push_back(std::move(table));
    }
  }
  ~TablesAtRest() {
    for (const auto& table : tables_) {
      try {
        table->UnlockTable(TKRVTableLockType::Read);
      } catch (const std::exception&) {
        // The lock ends with the session.
      }
    }
  }
  TablesAtRest(const TablesAtRest&) = delete;

 private:
  std::vector<std::unique_ptr<TKRVLocalCursor>> tables_;
};

// Saves the state of the last commit to an unnamed temporary file in one of these folders. Null
// when there is no room for it and the copy that is to be made, when it can't be opened, or when
// `goesOn` has ended the work.
std::unique_ptr<TKRVFileStream> SaveLastCommit(TKRVLocalSession& source,
                                               std::initializer_list<std::filesystem::path> places,
                                               const std::function<bool()>& goesOn) {
  for (const std::filesystem::path& place : places) {
    const std::filesystem::path folder = place.has_parent_path() ? place.parent_path() : ".";
    std::error_code isUnknown;
    const uintmax_t size = std::filesystem::file_size(source.DatabaseFileName, isUnknown);
    if (isUnknown || std::filesystem::space(folder, isUnknown).available / 3 < size || isUnknown)
      continue;
    try {
      auto copy = TKRVFileStream::CreateTemporary(folder);
      // Some encrypted and remote folders don't open a deleted file once more, and nothing does so without /proc.
      if (!platform::FileDescriptor(open(copy->Path().c_str(), O_RDWR | O_CLOEXEC))) continue;
      if (!source.SaveLastCommit(*copy, goesOn)) return {};
      return copy;
    } catch (const std::exception&) {
      // One of the other folders may take the file.
    }
  }
  return {};
}

[[noreturn]] void RaiseNotCreated(const std::exception& error) {
  throw EKRVException::CreateFmt(errors::CopyDatabaseNotCreated, "Create database error: '%s'",
                                 std::string_view(error.what()));
}

// The time to wait for a program that just looks whether the file is there.
constexpr std::chrono::milliseconds kTimeToLook{500};

// Locks a file that is to be replaced, since changes of other programs would be lost. Other copies
// may replace it, too. The file needn't exist.
void KeepFromChanges(const std::string& fileName, platform::SharedFile& file) {
  const auto isKept = [&] {
    try {
      if (std::filesystem::exists(fileName))
        file.Open(fileName, platform::SharedFile::Access::Read, platform::SharedFile::Others::Read);
      return true;
    } catch (const std::system_error& error) {
      if (error.code() != std::errc::text_file_busy) RaiseNotCreated(error);
      return false;
    }
  };
  if (!RetryWithSleep(kTimeToLook, isKept))
    RaiseNotCreated(
        std::runtime_error("'" + fileName + "' is " + platform::DescribeUsers(fileName)));
}

// A backup's errors name the temporary file that is read: puts the original's name in its place.
std::string WithName(const std::string& name, const std::string& read, std::string_view message) {
  std::string text(message);
  for (size_t at = 0; name != read && (at = text.find(read, at)) != text.npos; at += name.size())
    text.replace(at, read.size(), name);
  return text;
}

// Adds each line of `problems` with the name of the table.
void AddProblems(const std::string& table, std::string_view problems, std::string& errors) {
  while (!problems.empty()) {
    const size_t end = std::min(problems.find('\n'), problems.size() - 1) + 1;
    errors += "Table '" + table + "': ";
    errors += problems.substr(0, end);
    problems.remove_prefix(end);
  }
}

}  // namespace

const char* TKRVDatabase::RepairQuestion() const {
  return isCutShort_
             ? "The end of the database file is missing, as after an incomplete copy. Do you want "
               "to "
               "repair the file, and keep what is there?"
             : "Database file was not correctly closed last time. Do you want to repair it?";
}

bool TKRVDatabase::WantsRepair(bool isOldFormat) {
  if (OnNeedRepair && !isOldFormat) {
    bool repair = false;
    OnNeedRepair(*this, repair);
    return repair;
  }
  return Dialogs().Confirm(
      isOldFormat
          ? "Database file you are opening is of old format. It will be converted to the current "
            "Korvel Database format now. It is recommended to make a backup of the database before "
            "continuing."
          : RepairQuestion());
}

void TKRVDatabase::RepairBeforeUse() {
  std::string errors;
  try {
    RepairDatabase(errors);
  } catch (const std::exception& error) {
    throw EKRVException::CreateFmt(errors::ConversionFailed,
                                   "Cannot convert database to the new format. %s",
                                   std::string_view(error.what()));
  }
  if (!errors.empty()) Dialogs().ShowMessage(errors);
}

void TKRVDatabase::CreateDatabase() {
  CheckDatabaseName();
  CheckClosed();
  {
    const std::lock_guard lock(SessionListLock());
    BindSession(true);
  }
  const auto handle = MakeHandle();
  std::error_code isMissing;
  const auto size = std::filesystem::file_size(fileName_, isMissing);
  const bool isThere = !isMissing && size > 0;
  if (isThere && fileUnseen_ == FileUnseen::Refused)
    DatabaseError(
        "Cannot create '" + fileName_ +
            "': there is a file that could not be opened. If nobody needs it any more, delete "
            "it first",
        this);
  looks_.NoteAll({});  // a new database has none
  if (std::exchange(fileUnseen_, FileUnseen::No) == FileUnseen::Missed && isThere) return;
  if (!isMissing || fileName_.empty()) return handle->CreateDatabase();
  // Others may be about to open the file: they must find a whole database or no file.
  NewFile made(fileName_, Settings.Password);
  if (!made.IsPossible()) return handle->CreateDatabase();  // says what is wrong
  handle->DatabaseFileName = made.Name;
  handle->CreateDatabase();
  made.TakeFreePlace();
}

void TKRVDatabase::DeleteDatabase() {
  CheckDatabaseName();
  CheckClosed();
  platform::SharedFile file;  // locked against others until it is gone
  const auto isKept = [&] {
    try {
      file.Open(fileName_, platform::SharedFile::Access::Read,
                platform::SharedFile::Others::Nothing);
      return true;
    } catch (const std::system_error& error) {
      return error.code() != std::errc::text_file_busy;
    }
  };
  if (!RetryWithSleep(kTimeToLook, isKept)) RaiseInUse("delete");
  std::error_code error;
  std::filesystem::remove(fileName_, error);
  if (!error) fileUnseen_ = FileUnseen::Missed;
  if (error) DatabaseError("Cannot delete '" + fileName_ + "': " + error.message(), this);
}

bool TKRVDatabase::RepairDatabase(std::string& errors) {
  CheckNotInUse("repair");
  auto opened = OpenForCopy(true);
  TKRVProgressReport report(*this, BeforeRepair, OnRepairProgress, AfterRepair,
                            "Repairing Database...", SilentMode);
  // When a user has interrupted the program, the report's destructor ends it. The copy must be
  // deleted by then, so it is declared after the report.
  const auto source = std::move(opened);
  NewFile copy(fileName_, source->Password);
  const std::string& file = copy.Target;
  const auto progress = [&report](int percent) { return report.Show(percent); };
  if (!CopyTables(*source, copy.Name, {}, progress, true, errors)) {
    if (errors.empty()) errors = "Unknown error";
    return false;
  }
  const int64_t start = source->DatabaseData()->StartInFile();
  if (start > 0) PutInFront(file, start, copy.Name);
  if (!errors.empty()) KeepOldFile(file, ".damaged", errors);
  // Only this user could open the copy while it was made.
  std::filesystem::permissions(copy.Name, std::filesystem::status(file).permissions());
  // The old file is still open, so that no other program begins to work on it now.
  copy.TakePlace();
  return true;
}

bool TKRVDatabase::CopyDatabase(const std::string& fileName,
                                const std::optional<TKRVDatabaseSettings>& settings,
                                const std::function<bool(int percent)>& progress, bool ignoreErrors,
                                std::string& errors) {
  if (fileName.empty() || std::filesystem::is_directory(fileName))
    DatabaseError(fileName.empty() ? "The name of the file for the copy is missing"
                                   : "Cannot copy to '" + fileName + "': it is a folder",
                  this);
  auto original = OpenForCopy(false);
  std::error_code isMissing;
  if (std::filesystem::equivalent(fileName, fileName_, isMissing))
    RaiseNotCreated(std::runtime_error("'" + fileName + "' is the original"));
  platform::SharedFile old, latest;
  KeepFromChanges(fileName, old);
  NewFile copy(fileName, settings ? settings->Password : original->Password);
  bool isEnded = false;
  std::exception_ptr failure;  // of `progress`
  const auto goesOn = [&] {
    try {
      isEnded = progress && !progress(0);
    } catch (...) {
      isEnded = true;
      failure = std::current_exception();
    }
    return !isEnded;
  };
  const auto asItIsNow = SaveLastCommit(*original, {fileName_, copy.Target}, goesOn);
  if (failure) std::rethrow_exception(failure);
  if (isEnded) {
    errors = "Terminated by User.\r\n";
    return false;
  }
  // `source` must end before `asItIsNow`: it opens that file by the number of its descriptor, which
  // the next file of another thread would get.
  const auto source = asItIsNow ? OpenForCopy(false, asItIsNow->Path()) : std::move(original);
  original.reset();
  {
    const TablesAtRest unchanged(*source);
    if (!CopyTables(*source, copy.Name, settings, progress, ignoreErrors, errors)) return false;
  }
  KeepFromChanges(fileName, latest);  // another copy may have taken the place since
  const std::string lacks = errors;
  if (!lacks.empty() && std::filesystem::exists(copy.Target) && !IsNotedFor(copy.Target, lacks))
    KeepOldFile(copy.Target, ".old", errors);
  copy.TakePlace();
  NoteFor(copy.Target, lacks);
  return true;
}

void TKRVDatabase::CheckNotInUse(std::string_view operation) const {
  if (platform::SharedFile::IsInUse(fileName_)) RaiseInUse(operation);
}

void TKRVDatabase::RaiseInUse(std::string_view operation) const {
  DatabaseError("Cannot " + std::string(operation) + " '" + fileName_ + "': it is " +
                    platform::DescribeUsers(fileName_),
                this);
}

std::unique_ptr<TKRVLocalSession> TKRVDatabase::OpenForCopy(bool isReplaced,
                                                            const std::string& fileName) {
  CheckDatabaseName();
  if (isReplaced || !HandleShared) CheckClosed();
  {
    const std::lock_guard lock(SessionListLock());
    BindSession(true);
  }
  const auto connect = [&](bool isMultiUser, bool isExclusive, bool isAlone) {
    auto source = MakeHandle();
    if (!fileName.empty()) source->DatabaseFileName = fileName;
    source->MultiUser = isMultiUser;
    source->Exclusive = isExclusive;
    source->IsAlone = isAlone;
    if (isAlone) source->ReadOnly = false;
    source->SetIgnorePageOwner(true);
    source->SetConnected(true);
    return source;
  };
  // Without MultiUser, the connection would make do with reading a file that others have open.
  if (isReplaced) return connect(true, true, true);
  try {
    return connect(true, false, false);
  } catch (const std::exception&) {
    // The file has a single user, or the pages through which several would share it are damaged.
    return connect(false, true, false);
  }
}

bool TKRVDatabase::CopyTables(TKRVLocalSession& source, const std::string& fileName,
                              const std::optional<TKRVDatabaseSettings>& settings,
                              const std::function<bool(int percent)>& progress, bool ignoreErrors,
                              std::string& errors) {
  errors.clear();
  TKRVLocalSession dest;
  dest.DatabaseFileName = fileName;
  dest.Password = settings ? settings->Password : source.Password;
  dest.PageSize = settings ? settings->PageSize : source.PageSize;
  dest.ExtentPageCount = settings ? settings->ExtentPageCount : source.ExtentPageCount;
  dest.MaxConnections = settings ? settings->MaxConnections : source.MaxConnections;
  dest.StartsIncomplete = true;
  try {
    dest.CreateDatabase();
    // Copies the original's permissions before there is anything to read.
    const platform::FileDescriptor file(open(fileName.c_str(), O_WRONLY | O_CLOEXEC));
    platform::TakeRights(file.Get(), fileName_);
    dest.SetConnected(true);
  } catch (const std::exception& error) {
    RaiseNotCreated(error);
  }

  const std::vector<std::string> tables = source.GetTablesList();
  const int count = static_cast<int>(tables.size());
  int copied = 0;
  for (int i = 0; i < count; ++i) {
    const std::string& table = tables[static_cast<size_t>(i)];
    bool ended = false;
    TKRVTableCopyOptions options;
    options.IgnoreErrors = ignoreErrors;
    options.ProgressFrom = i * 100 / count;
    options.ProgressTo = std::max(options.ProgressFrom, (i + 1) * 100 / count - 1);
    options.Progress = [&](int percent) {
      ended = progress && !progress(percent);
      return !ended;
    };
    std::string problems;
    const auto inUsersFile = [&](std::string_view message) {
      return WithName(fileName_, source.DatabaseFileName, message);
    };
    try {
      CopyTable(source, table, dest, table, options, problems);
      AddProblems(table, inUsersFile(problems), errors);
    } catch (const std::exception& error) {
      AddProblems(table, inUsersFile(problems), errors);
      const auto problem = EKRVException::CreateFmt(
          errors::RepairTableFailed, "Problem occured while copying table '%s': '%s'", table,
          inUsersFile(error.what()));
      if (!ignoreErrors || IsWriteFailure(error)) throw problem;
      errors += problem.what();
      errors += "\r\n";
    }
    if (ended) return false;
    copied += dest.TableExists(table);
  }
  if ((copied == 0 && count > 0) || (!ignoreErrors && !errors.empty())) return false;
  if (progress) progress(100);
  dest.TruncateDatabaseFile();
  dest.FlushBuffers();
  dest.MarkComplete();
  dest.FlushBuffers();
  return true;
}

}  // namespace krv
