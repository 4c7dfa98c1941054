// The records are the values of one registry key, named by the paths. The text of a value has these
// words, in any order:
//
//   1234:567           the checksum and size of a file that the setup has put there; the last one may
//                      still be on its way
//   version=3.10.0.500 that of the last such file, if it is a program or driver; 0 if it has none
//   found=1234:567     somebody else's file that was there, "?" if it can't be read
//   installed          that file is also registered, or a service
//   complete           in the record of the installed setup program: see HasCompleteRecords
//
// The key's name is older than its use for all files.

#include "file_record.h"

#include <algorithm>
#include <sstream>

#include "exceptions.h"
#include "file_copy.h"
#include "file_version.h"
#include "install_exception.h"
#include "machine.h"
#include "paths.h"
#include "product.h"
#include "restart_changes.h"
#include "restart_list.h"

namespace dorwin {
namespace {

constexpr char kRecordsKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\SupportFiles";
constexpr std::string_view kVersion = "version=", kFound = "found=", kInstalled = "installed",
                           kComplete = "complete";
constexpr char kUnreadable[] = "?", kNoVersion[] = "0";

// The suffix of a file that is set aside.
constexpr char kSetAside[] = ".before-setup";

struct Record {
  std::vector<std::string> own;  // digests
  std::string version, found;
  bool foundInstalled = false, complete = false;

  bool Owns(const std::string& digest) const { return std::ranges::count(own, digest) != 0; }
};

Record ReadRecord(const std::string& path) {
  Record record;
  std::istringstream words(MachineRegistry().GetText(kRecordsKey, FullPath(path)).value_or(""));
  for (std::string word; words >> word;) {
    if (word.starts_with(kVersion))
      record.version = word.substr(kVersion.size());
    else if (word.starts_with(kFound))
      record.found = word.substr(kFound.size());
    else if (word == kInstalled)
      record.foundInstalled = true;
    else if (word == kComplete)
      record.complete = true;
    else
      record.own.push_back(word);
  }
  return record;
}

void WriteRecord(const std::string& path, const Record& record) {
  std::string text;
  const auto add = [&](std::string_view name, std::string_view word) {
    if (!word.empty()) text.append(text.empty() ? "" : " ").append(name).append(word);
  };
  for (const std::string& digest : record.own) add("", digest);
  add(kVersion, record.version);
  add(kFound, record.found);
  add("", record.foundInstalled ? kInstalled : "");
  add("", record.complete ? kComplete : "");
  MachineRegistry().SetText(kRecordsKey, FullPath(path), text);
}

// The name under which a foreign file is set aside. Further files, which the user has put there
// later, get a number.
std::string KeptName(const std::string& path, int number = 1) {
  return path + kSetAside + (number == 1 ? "" : std::to_string(number));
}

std::string VersionOf(const std::string& path) {
  std::string version = kNoVersion;
  Succeeds([&] {
    version = FormatVersion(CBsrFileVersion(path, CBsrFileVersion::TimeStamp::Refused).GetVersion(),
                            false);
  });
  return version;
}

std::string_view SizeIn(std::string_view digest) { return digest.substr(digest.find(':') + 1); }

// Whether the file is the setup's own, damaged by a crash of the machine. An empty file is, and so
// is a program that has lost its version, or has kept its version and size. Any other file is
// foreign.
bool IsDamagedCopy(const std::string& path, const std::string& digest, const Record& record) {
  if (digest == MarkOfText("").digest) return true;
  if (record.version.empty() || digest.empty()) return false;
  const std::string version = VersionOf(path);
  const auto hasSize = [&](const std::string& own) { return SizeIn(own) == SizeIn(digest); };
  return version == kNoVersion ||
         (version == record.version && std::ranges::any_of(record.own, hasSize));
}

// `file` is where the path's file lies (FileAfterRestart).
Holder HolderOfFile(const std::string& path, const std::string& file, const std::string& digest,
                    const Record& record) {
  if (file.empty()) return Holder::Nobody;
  // The file has been set aside. Either the setup's file hasn't replaced it yet, or it is about to
  // return.
  const std::string kept = KeptName(path);
  if (IsSameFile(file, kept)) return Holder::Other;
  if (record.own.empty() || (digest == record.found && !FileExists(kept))) return Holder::Other;
  return record.Owns(digest) || IsDamagedCopy(file, digest, record) ? Holder::Setup : Holder::Other;
}

// The path with the name in the spelling that its file has.
std::string AsSpelled(const std::string& path) {
  const std::string host = HostPath(path);
  return AppendPath(PathPart(path, kParentFolder), host.substr(host.rfind('/') + 1));
}

// The paths of the installed setup program: there are several if the install folder has changed.
std::vector<std::string> RecordedPrograms() {
  std::vector<std::string> paths = RecordedPaths();
  std::erase_if(paths, [](const std::string& path) {
    return !platform::EqualIgnoringCase(PathPart(path, kFileName), kProgramFile);
  });
  return paths;
}

// Whether the file was set aside, and gets the name back at the restart.
bool IsReturning(const std::string& file, const std::string& path) {
  return file != path && IsSameFile(file, KeptName(path));
}

std::string FoundMark(const std::string& digest) { return digest.empty() ? kUnreadable : digest; }

}  // namespace

Holder HolderOf(const std::string& path) {
  const std::string file = FileAfterRestart(path);
  return HolderOfFile(path, file, CopyDigest(file), ReadRecord(path));
}

FileMark MarkOfText(std::string_view text) { return {TextDigest(text), ""}; }

FileMark MarkOfCopy(const std::string& source) {
  return {CopyDigest(source, CopyMode::Expanded), ""};
}

FileMark MarkOfProgram(const std::string& source) {
  return {CopyDigest(source), VersionOf(source)};
}

Holder ClaimPath(const std::string& path, const FileMark& mark) {
  Record record = ReadRecord(path);
  const std::string file = FileAfterRestart(path), digest = CopyDigest(file);
  const Holder holder = HolderOfFile(path, file, digest, record);
  // Keeps only the digest of the file that has the name now. If that is in use, it keeps the name
  // until the restart, or for good if its replacement is cancelled.
  std::erase_if(record.own, [held = CopyDigest(path)](auto& own) { return own != held; });
  if (holder == Holder::Setup && !digest.empty() && !record.Owns(digest))
    record.own.push_back(digest);
  if (!mark.digest.empty() && !record.Owns(mark.digest)) record.own.push_back(mark.digest);
  record.version = mark.version;
  // Only the first foreign file gets the name back.
  if (!FileExists(KeptName(path)) || IsReturning(file, path)) {
    const std::string found = holder == Holder::Other ? FoundMark(digest) : "";
    record.foundInstalled &= found == record.found;
    record.found = found;
  }
  WriteRecord(path, record);
  return holder;
}

void AdoptFile(const std::string& path, const FileMark& mark) {
  Record record = ReadRecord(path);
  record.own = {mark.digest};
  record.version = mark.version;
  if (!FileExists(KeptName(path))) record.found.clear();
  WriteRecord(path, record);
}

void RecordForeignFile(const std::string& path) { RecordForeignFile(path, path); }

void RecordForeignFile(const std::string& path, const std::string& file) {
  Record record = ReadRecord(path);
  record.own.clear();
  record.found = FoundMark(CopyDigest(file));
  WriteRecord(path, record);
}

bool IsRecordedForeign(const std::string& path) {
  const std::string found = ReadRecord(path).found;
  return !found.empty() && found == FoundMark(CopyDigest(path));
}

void NoteForeignInstalled(const std::string& path) {
  Record record = ReadRecord(path);
  record.foundInstalled = true;
  WriteRecord(path, record);
}

bool WasForeignInstalled(const std::string& path) { return ReadRecord(path).foundInstalled; }

void ForgetPath(const std::string& path) {
  if (ReadRecord(path).complete) {
    Record empty;
    empty.complete = true;
    WriteRecord(path, empty);
    return;
  }
  MachineRegistry().DeleteValue(kRecordsKey, FullPath(path));
}

void MoveRecords(const std::string& from, const std::string& to) {
  for (const std::string& path : RecordedPaths()) {
    const std::optional<std::string> moved = PathAfterMove(path, from, to);
    if (!moved) continue;
    const Record record = ReadRecord(path);
    MachineRegistry().DeleteValue(kRecordsKey, path);
    WriteRecord(*moved, record);
  }
}

std::vector<std::string> RecordedPaths() {
  std::vector<std::string> paths;
  for (const platform::RegistryValue& value : MachineRegistry().Values(kRecordsKey))
    paths.push_back(value.name);
  return paths;
}

bool HasCompleteRecords() {
  const std::vector<std::string> programs = RecordedPrograms();
  return !programs.empty() && std::ranges::all_of(programs, [](const std::string& program) {
    return ReadRecord(program).complete;
  });
}

void NoteCompleteRecords(const std::string& installedProgram) {
  std::vector<std::string> programs = RecordedPrograms();
  programs.push_back(installedProgram);
  for (const std::string& program : programs) {
    Record record = ReadRecord(program);
    record.complete = true;
    WriteRecord(program, record);
  }
}

bool HasFileRecords() { return MachineRegistry().HasKey(kRecordsKey); }

// BackUpFile also leaves the file its first name until the setup's file replaces it. A read-only
// file can't be replaced, so it is moved.
std::string SetAside(const std::string& path) {
  if (const std::string file = FileAfterRestart(path); IsReturning(file, path)) return file;
  const std::string spelled = AsSpelled(path);
  // The user may have an earlier file that was set aside under this name. The name can be used
  // again if it leads to this very file, after a run that was killed, or to one with the same
  // content.
  const std::string digest = CopyDigest(path);
  const auto holdsFile = [&](const std::string& name) {
    return IsSameFile(path, name) || (!digest.empty() && CopyDigest(name) == digest);
  };
  std::string kept = KeptName(spelled);
  for (int number = 2; FileExists(kept) && !holdsFile(kept); ++number)
    kept = KeptName(spelled, number);
  const bool isKept = FileExists(kept);
  FileInfo info;
  SystemError error = SystemError::None;
  if (!Failed(GetFileInfo(path, info)) && info.readOnly)
    error = MoveFile(path, kept, isKept ? IfExists::Replace : IfExists::Fail);
  else if (!isKept)
    error = BackUpFile(path, kept);
  if (Failed(error)) throw CInstallException(InstallCode::CannotRename, path);
  // Once the file has given up its name, the path may lead to another file whose name differs only
  // in case.
  const bool isGivenUp = info.readOnly || (!isKept && !IsSameFile(path, kept));
  if (isGivenUp && FileExists(path)) SetAside(path);
  return kept;
}

void GiveBack(const std::string& path) {
  // A run that ended early may have left a second name to a file that still has its first.
  for (int number = 2; FileExists(KeptName(path, number)); ++number)
    if (IsSameFile(path, KeptName(path, number)))
      MoveFile(KeptName(path, number), path, IfExists::Replace);
  const std::string kept = AsSpelled(KeptName(path));
  const std::string first = kept.substr(0, kept.size() - std::string_view(kSetAside).size());
  if (IsSameFile(path, kept)) CancelRestartOperations(path);  // the file was to be replaced
  if (!FileExists(path) || IsSameFile(path, kept))
    MoveFile(kept, first, IfExists::Replace);
  else if (FileExists(kept) && FileAfterRestart(path).empty())
    Succeeds([&] { ScheduleMoveAtRestart(kept, first); });
}

}  // namespace dorwin
