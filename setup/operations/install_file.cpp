/*
 * Carries out the steps on one file and notes in done_ what each has changed, so that Finish can
 * drop the backup or Rollback can restore the former state. CheckTarget finds the earlier file and
 * must come before CompareFileVersions, which reads the path it stored. The backup beside the
 * target also serves as the sign of an interrupted run. The lists of owners live in the registry;
 * edits to them are stored by CommitOwners, for all files together.
 */
#include "install_file.h"

#include <algorithm>
#include <cstdio>
#include <future>
#include <tuple>

#include "exceptions.h"
#include "file_copy.h"
#include "file_version.h"
#include "machine.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"

namespace dorwin {
namespace {

constexpr size_t kNowhere = std::string::npos;

// The suffix of a backup, after the target's name. No other program may use this suffix, since the
// next run deletes the backup of a killed one.
constexpr char kReplacedFile[] = ".replaced";

// The owners of a file; nothing when they can't be read.
std::optional<std::string> ReadOwners(const std::string& name) {
  // A missing value is an empty list, but a read error or a value that isn't text gives nothing.
  // The callers treat the two differently: EditOwners throws on nothing, and IsSharedByOthers
  // answers true.
  const platform::Registry& registry = MachineRegistry();
  const platform::RegistryValue* list = registry.Find(kSharedFilesKey, name);
  if (registry.ReadError() || (list && list->type != platform::RegistryValue::Type::Text))
    return std::nullopt;
  return list ? list->data : "";
}

// With "{A}" and the owner "{B}" the result is "{A}, {B}". The braces keep an id from being found
// inside a longer one. A list of one character can't hold an id and is replaced.
std::string WithOwner(std::string owners, const std::string& owner) {
  if (owners.find(owner) != kNowhere) return owners;
  return owners.size() > 1 ? owners + ", " + owner : owner;
}

// Removes one separator with the owner. "{A}, {B}, {C}" without "{B}" is first "{A}, , {C}", and
// the separator at position 5 goes. Without the last owner, "{A}, {B}" leaves "{A}, ", which is
// cut to three characters. A sole owner leaves an empty list.
std::string WithoutOwner(std::string owners, const std::string& owner) {
  const size_t start = owners.find(owner);
  if (start == kNowhere) return owners;
  owners.erase(start, owner.size());
  if (start == owners.size() && owners.ends_with(", "))
    owners.resize(start - 2);
  else if (owners.compare(start, 2, ", ") == 0)
    owners.erase(start, 2);
  return owners;
}

// The text of a time stamp that serves as a version.
std::string FormatTime(const Date& day, Version time) {
  char text[40];
  std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d", day.year, day.month, day.day,
                time.majorNumber, time.minorNumber);
  return text;
}

// Lets Rollback go on: a step that can't be undone mustn't keep the later ones from being undone.
void IgnoringFailure(auto step) {
  try {
    step();
  } catch (const CInstallException&) {
  }
}

}  // namespace

// backup_ is built from target_, so target_ must stay declared before it in the class. The owner
// is still unset: SetOwner has to be called before the steps that edit the list.
CInstallFile::CInstallFile(const std::string& name, const std::string& sourceFolder,
                           const std::string& targetFolder)
    : name_(name),
      source_(AppendPath(sourceFolder, name)),
      target_(AppendPath(targetFolder, name)),
      backup_(target_ + kReplacedFile) {}

bool CInstallFile::NameIs(std::string_view name) const {
  return platform::EqualIgnoringCase(name_, name);
}

// The result may be another path than the target, when a file waits there to take the name. It is
// a snapshot: after a step that changes the target, call this again.
bool CInstallFile::CheckTarget() {
  installed_ = FileAfterRestart(target_);
  return !installed_.empty();
}

void CInstallFile::CheckAccess() {
  platform::FileDescriptor file;
  FileInfo info;
  if (Failed(OpenFile(target_, FileAccess::Read, Disposition::OpenExisting, file)) ||
      Failed(GetFileInfo(target_, info)))
    throw CInstallException(InstallCode::AccessDenied, target_);
  // Checked before the file is opened for writing, because Windows refuses that for a read-only
  // file with the same error as for missing rights, and the user would get the wrong message.
  if (info.readOnly) throw CInstallException(InstallCode::ReadOnly, target_);
  const SystemError error =
      OpenFile(target_, FileAccess::ReadWrite, Disposition::OpenExisting, file);
  if (error == SystemError::AccessDenied)
    throw CInstallException(InstallCode::AccessDenied, target_);
  if (error == SystemError::InUse) throw CInstallException(InstallCode::InUse, target_);
}

// Changes no member, and must not, since CompareFileVersions runs it in two threads at once. The
// handler takes file exceptions alone, so the CInstallExceptions thrown in the body reach the
// caller unchanged.
CInstallFile::FileFacts CInstallFile::ReadFacts(const std::string& path,
                                                std::optional<Versions> versions,
                                                bool checkProcessor) const try {
  using TimeStamp = CBsrFileVersion::TimeStamp;
  if (!FileExists(path)) throw CInstallException(InstallCode::NotFound, path);
  CBsrFileVersion file(path,
                       versions == Versions::OfProgram ? TimeStamp::Refused : TimeStamp::Allowed);
  FileFacts facts = {.size = file.GetSize()};
  if (versions) {
    facts.version = file.GetVersion();
    facts.hasVersion = file.HasVersion();
    if (!facts.hasVersion) facts.changed = file.GetDate().value_or(Date());
  }
  if (facts.size == 0) throw CInstallException(InstallCode::Corrupt, path);
  if (checkProcessor) {
    const ProcessorFamily family = file.GetExecutableKind().Family();
    // Unknown is accepted because files that aren't programs have no processor.
    if (family != ProcessorFamily::I386 && family != ProcessorFamily::Unknown)
      throw CInstallException(InstallCode::WrongProcessor, path);
  }
  return facts;
} catch (const CBsrFileException& error) {
  if (error.code == message::kFileCorrupt) throw CInstallException(InstallCode::Corrupt, path);
  const bool denied = error.systemError == SystemError::AccessDenied;
  throw CInstallException(denied ? InstallCode::AccessDenied : InstallCode::Internal, path);
}

Verdict CInstallFile::CompareFileVersions(Versions versions) {
  sourceIsSound_ = false;
  if (installed_.empty()) {
    ReadFacts(source_, std::nullopt, true);
    return Verdict::Replace;
  }
  // Finding a version may take reading the whole file, so both files are read at once.
  std::future<FileFacts> reading = std::async(
      std::launch::async, [this, versions] { return ReadFacts(installed_, versions, false); });
  const FileFacts source = ReadFacts(source_, versions, true);
  // Set before the target's result is fetched. A failure in reading the target appears at get(),
  // and the caller can tell by this flag that the source wasn't to blame.
  sourceIsSound_ = true;
  const FileFacts target = reading.get();
  // Compared from left to right. A file with a version beats one without, whatever their dates.
  // Two with versions have the same default date, so the version decides. Of two without, the day
  // counts before the time: 00:10 on March 8 is newer than 23:50 on March 7.
  const auto age = [](const FileFacts& file) {
    return std::tuple(file.hasVersion, file.changed, file.version);
  };
  if (age(target) > age(source)) {
    CInstallException newer(InstallCode::TargetNewer, source_, target_);
    // The usual form leaves out the build, which may be all that differs.
    const bool isUsualForm =
        versions == Versions::OfProgram &&
        FormatVersion(source.version, true) != FormatVersion(target.version, true);
    // If the target has a version and the source has none, the source is shown as "-". If the
    // target has none, the source has none either, or the target wouldn't be newer, and both are
    // shown as times.
    const auto text = [&](const FileFacts& file) {
      if (file.hasVersion) return FormatVersion(file.version, isUsualForm);
      return target.hasVersion ? "-" : FormatTime(file.changed, file.version);
    };
    newer.firstVersion = text(source);
    newer.secondVersion = text(target);
    throw newer;
  }
  // Equal age with a different size still means Replace, so a truncated copy of the same version
  // is renewed.
  const bool same = age(target) == age(source) && target.size == source.size;
  return same ? Verdict::Keep : Verdict::Replace;
}

InstallCode CInstallFile::CheckSource() try {
  const bool released = ReadFacts(source_, Versions::OfAnyFile, true).version.level != 0;
  return released ? InstallCode::None : InstallCode::Corrupt;
} catch (const CInstallException& error) {
  return error.code;
}

// Ask before Replace or DeleteLeftovers, since both remove what an earlier run left.
bool CInstallFile::WasInterrupted() const { return FileExists(backup_); }

void CInstallFile::Replace() {
  // A backup that couldn't be put back is the only copy of the old file.
  if (!done_.backedUp) {
    if (FileExists(backup_) && Failed(RemoveFile(backup_)))
      throw CInstallException(InstallCode::CannotDelete, backup_);
    if (FileExists(target_)) {
      if (Failed(BackUpFile(target_, backup_)))
        throw CInstallException(InstallCode::CannotRename, target_);
      done_.backedUp = true;
    } else if (NeedsRegistering()) {
      // An empty backup, for WasInterrupted to find.
      platform::FileDescriptor mark;
      // Failing to create the mark doesn't stop the replacement. The flag then stays false, and
      // Finish and Rollback don't look for a mark.
      done_.marked =
          !Failed(OpenFile(backup_, FileAccess::ReadWrite, Disposition::CreateNew, mark));
    }
  }
  // The copy is tried only when the move has failed.
  if (Failed(MoveFile(source_, target_, IfExists::Replace)) &&
      CopyFile(source_, target_) != CopyResult::Done) {
    // If the old file can't be put back, backedUp stays true. A second call then skips the block
    // above, which would delete the backup, and Rollback tries again to restore it.
    if (done_.backedUp) done_.backedUp = Failed(MoveFile(backup_, target_, IfExists::Replace));
    throw CInstallException(InstallCode::CannotCopy, source_, target_);
  }
  done_.copied = true;
}

InstallCode CInstallFile::DeleteTarget() {
  const bool remains = FileExists(target_) && Failed(RemoveFile(target_));
  // An operation still scheduled for this path would otherwise hit a new file that gets the name
  // before the restart.
  if (!remains) CancelRestartOperations(target_);
  done_.readOnlyCleared &= remains;  // another file may get the name
  return remains ? InstallCode::CannotDelete : InstallCode::None;
}

bool CInstallFile::EqualsSource() const { return CopyDigest(source_) == CopyDigest(target_); }

// The order counts: the cancellation has an effect and comes last, when the other conditions hold.
// CheckTarget has left installed_ empty by then, so it must be called again before the kept file
// counts as installed.
bool CInstallFile::KeepWaitingTarget() {
  return !CheckTarget() && IsInUse(target_) && EqualsSource() && CancelRestartOperations(target_);
}

// Not to be called between Replace and Finish, because Rollback needs the backup. Failures are
// ignored.
void CInstallFile::DeleteLeftovers() {
  RemoveFile(backup_);
  RemoveFile(target_ + kUnfinishedCopy);
}

void CInstallFile::ReplaceAtRestart() {
  if (!Succeeds([&] { ScheduleReplaceAtRestart(target_, source_); }))
    throw CInstallException(InstallCode::CannotCopy, source_, target_);
  done_.replacedAtRestart = true;
}

void CInstallFile::DeleteAtRestart() {
  if (!Succeeds([&] { ScheduleDeleteAtRestart(target_); }))
    throw CInstallException(InstallCode::CannotDelete, target_);
  done_.readOnlyCleared = false;  // a read-only file would outlast the restart
}

void CInstallFile::ClearReadOnly() {
  FileInfo info;
  // The flag is set only if the attribute was there and could be cleared, so a file that was
  // writable before doesn't become read-only in Finish. A second call finds the file writable and
  // leaves the flag set.
  if (!Failed(GetFileInfo(target_, info)) && info.readOnly && !Failed(SetReadOnly(target_, false)))
    done_.readOnlyCleared = true;
  SetReadOnly(backup_, false);
}

void CInstallFile::Install() {
  OnInstall();
  // Reached only if OnInstall returns. An OnInstall that throws must clean up after itself, since
  // Rollback undoes just noted steps.
  done_.installed = true;
}

void CInstallFile::Uninstall() {
  OnUninstall();
  done_.uninstalled = true;
}

bool CInstallFile::AddShared() {
  const bool added = EditOwners(WithOwner);
  // A repeated call finds the owner in the list and returns false; |= keeps the note of the first.
  done_.ownerAdded |= added;
  return added;
}

void CInstallFile::RemoveShared() {
  if (!EditOwners(WithoutOwner)) return;
  // Noted before Shared is thrown, so that Rollback can add the owner again after that failure
  // too. If this application wasn't an owner, the function has returned without looking at the
  // others.
  done_.ownerRemoved = true;
  if (IsSharedByOthers()) throw CInstallException(InstallCode::Shared, name_);
}

bool CInstallFile::IsSharedByOthers() const {
  const auto owners = ReadOwners(name_);
  if (!owners) return true;
  // Closing braces count the owners. "{A}" isn't shared for the owner "{A}", but "{A}, {B}" is.
  // After RemoveShared has taken "{A}" out, the remaining "{B}" counts as shared because "{A}"
  // isn't found.
  return !owners->empty() &&
         (owners->find(owner_) == kNowhere || std::ranges::count(*owners, '}') > 1);
}

// Returns whether the list changed.
bool CInstallFile::EditOwners(std::string (*edit)(std::string, const std::string&)) const {
  const auto owners = ReadOwners(name_);
  if (!owners) throw CInstallException(InstallCode::RegistryRead);
  // Tried on a copy first: a list that needs no change is no failure, even where the registry
  // can't be written.
  if (edit(*owners, owner_) == *owners) return false;
  if (!IsRegistryWritable()) throw CInstallException(InstallCode::RegistryWrite);
  return MachineRegistry().EditText(
      kSharedFilesKey, name_,
      [edit, owner = owner_](std::string list) { return edit(list, owner); });
}

void CInstallFile::CommitOwners() {
  if (Failed(CommitRegistry())) throw CInstallException(InstallCode::RegistryWrite);
}

void CInstallFile::Finish() {
  if (done_.readOnlyCleared) SetReadOnly(target_, true);
  // On failure done_ is kept, so Finish can be called again or Rollback can still restore the old
  // file.
  if ((done_.backedUp || done_.marked) && FileExists(backup_) && Failed(RemoveFile(backup_)))
    throw CInstallException(InstallCode::CannotDelete, backup_);
  if (done_.copied) CancelRestartOperations(target_);  // they were meant for the old file
  done_ = {};
}

// The order mirrors the steps. For an update, Uninstall runs while the new file is still there to
// be called, then the backup replaces it, and Install comes last, acting on the old file.
// RemoveShared throws Shared when other owners remain, which is expected here and ignored.
void CInstallFile::Rollback() {
  const Done done = done_;  // the steps that undo record themselves too
  if (done.ownerAdded) IgnoringFailure([&] { RemoveShared(); });
  if (done.installed) IgnoringFailure([&] { Uninstall(); });
  if (done.replacedAtRestart) UndoReplaceAtRestart(target_);
  if (done.backedUp)
    MoveFile(backup_, target_, IfExists::Replace);
  else if (done.copied)
    RemoveFile(target_);
  if (done.marked) RemoveFile(backup_);
  if (done.readOnlyCleared) SetReadOnly(target_, true);
  if (done.ownerRemoved) IgnoringFailure([&] { AddShared(); });
  if (done.uninstalled) IgnoringFailure([&] { Install(); });
  // Clears also what the undoing calls have noted, so a second Rollback does nothing.
  done_ = {};
}

void CInstallFile::CopyExpanded(const std::string& source, const std::string& target) {
  switch (CopyFile(source, target, CopyMode::Expanded)) {
    case CopyResult::SourceUnreadable:
      throw CInstallException(InstallCode::NotFound, source);
    case CopyResult::TargetRefused:
      throw CInstallException(InstallCode::CannotCreate, target);
    case CopyResult::Failed:
      throw CInstallException(InstallCode::CannotCopy, source, target);
    case CopyResult::Done:
      break;
  }
}

}  // namespace dorwin
