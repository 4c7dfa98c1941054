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

// What is to become of an installed file.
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

  // Whether an earlier file is installed. One that waits for its deletion isn't, and one that waits to
  // take the name is.
  bool CheckTarget();
  // Where that file lies: elsewhere than the target while it waits.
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
  // Whether an equal file, in use and waiting for its deletion, can stay in place of the source.
  bool KeepWaitingTarget();
  // Deletes the backup and the unfinished copy of a run that was killed.
  void DeleteLeftovers();
  void ReplaceAtRestart();
  void DeleteAtRestart();
  // Until Finish or Rollback. Never fails.
  void ClearReadOnly();

  // What the file needs beyond being copied (install_classes.h).
  void Install();
  void Uninstall();
  // Whether Install's work is still there, so far as the machine can tell.
  virtual bool IsInstalled() const { return true; }
  // Whether somebody else's file of this name has that too, and needs it again when it comes back.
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

  // What Rollback has to undo.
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
