// The steps of installing or removing one file. The engine calls them in its own order and ends
// with Finish, or with Rollback, which undoes what the steps have recorded.
//
// Failures are CInstallException. A step that failed may be called again.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "install_exception.h"
#include "version_record.h"

namespace dorwin {

// For each file name, the ids of the applications that use the file, joined by ", ".
inline constexpr char kSharedFilesKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\Files";

// Whether an installed file is replaced.
enum class Verdict { Replace, Keep };

class CInstallFile {
 public:
  CInstallFile(const std::string& name, const std::string& sourceFolder,
               const std::string& targetFolder);
  virtual ~CInstallFile() = default;

  bool NameIs(std::string_view name) const;
  const std::string& TargetPath() const { return target_; }
  // The id, in braces, under which the list of owners knows this application.
  void SetOwner(std::string owner) { owner_ = std::move(owner); }

  // Whether an earlier file is installed. A file that is deleted at the next start doesn't count; a
  // file that takes the name then does.
  bool CheckTarget();
  // The path of the earlier file, which isn't the target while the file waits for that name.
  const std::string& InstalledPath() const { return installed_; }
  // Fails when the file that has the name now is read-only, in use or out of reach.
  void CheckAccess();

  // A program must have a version resource or record. Any other file may do without: one that has a
  // version counts as newer then, and of two without the time stamps decide.
  enum class Versions { OfProgram, OfAnyFile };
  // A target is kept that equals the source in version and size. A newer one is the failure TargetNewer.
  // Without a target only the source's size and processor are checked.
  Verdict CompareFileVersions(Versions versions);
  // Whether the last comparison got as far as the target, having found no fault in the source.
  bool SourceIsSound() const { return sourceIsSound_; }
  // The source's fault as a code. Here level 0 counts as corrupt.
  InstallCode CheckSource();
  // Whether a Replace of an earlier run never reached its Finish.
  bool WasInterrupted() const;

  // Keeps the old file as a backup until Finish. After a failure the old file is in place. The
  // source, a temporary copy, is moved where the host allows it, so that its bytes aren't written
  // twice.
  void Replace();
  // CannotDelete or None; a missing target is deleted already.
  InstallCode DeleteTarget();
  // If the target is in use, waits for its deletion and equals the source, cancels the deletion.
  // Returns whether the target can stay in place of the source.
  bool KeepWaitingTarget();
  // Deletes the backup and the unfinished copy of a run that was killed.
  void DeleteLeftovers();
  void ReplaceAtRestart();
  void DeleteAtRestart();
  // Makes the file writable until Finish or Rollback. Never fails.
  void ClearReadOnly();

  // Do and undo what the file needs beyond being copied (install_classes.h), such as its
  // registration.
  void Install();
  void Uninstall();
  // Whether Install's work is still there, so far as the machine can tell.
  virtual bool IsInstalled() const { return true; }
  // Whether a foreign file under this name is also registered, and has to be registered again when
  // it returns.
  virtual bool IsForeignOneInstalled() const { return false; }

  // False when this application is an owner already.
  bool AddShared();
  // Fails with Shared, having removed this owner, when others remain.
  void RemoveShared();
  // A list that can't be read counts as shared.
  bool IsSharedByOthers() const;
  // Stores the changed lists of all files.
  static void CommitOwners();

  void Finish();
  // Never fails.
  void Rollback();

  // Copies any file, expanding a compressed one.
  static void CopyExpanded(const std::string& source, const std::string& target);

  // The change can be completed only at the machine's next start.
  bool restartNeeded = false;
  // For a driver that can't be stopped: Uninstall only keeps it from being started again.
  bool mustStayLoaded = false;

 protected:
  // Whether the file that has the name now has the source's content.
  bool EqualsSource() const;
  virtual bool NeedsRegistering() const { return false; }
  virtual void OnInstall() {}
  virtual void OnUninstall() {}

 private:
  struct FileFacts {
    size_t size = 0;
    Version version = {};
    bool hasVersion = false;
    Date changed = {};  // of a file without version: the day, whose time is `version`
  };
  // Without `versions` the version isn't read.
  FileFacts ReadFacts(const std::string& path, std::optional<Versions> versions,
                      bool checkProcessor) const;
  bool EditOwners(std::string (*edit)(std::string, const std::string&)) const;

  // The steps that were done, and that Rollback has to undo.
  struct Done {
    bool backedUp = false, marked = false, copied = false, replacedAtRestart = false;
    bool installed = false, uninstalled = false;
    bool ownerAdded = false, ownerRemoved = false;
    bool readOnlyCleared = false;
  };

  std::string name_, source_, target_, backup_, owner_;
  std::string installed_;  // where the earlier file lies
  bool sourceIsSound_ = false;
  Done done_;
};

}  // namespace dorwin
