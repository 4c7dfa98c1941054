// Tells the setup's own files from foreign ones, which belong to the user or to another program.
// There is one record for each path that the setup uses, for every kind of file: programs and
// drivers, help, key files, the driver's INF.
//
// A record holds the digests of the files that the setup has put under the path, and that of the
// foreign file that had the name before. The foreign file is set aside as NAME.before-setup when
// the setup's takes its place, and gets its name back at the removal. A record is stored before its
// file is touched, so it is right even after a kill or a power failure.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace dorwin {

enum class Holder {
  Nobody,  // there is no file
  Setup,
  Other,  // the user or another program; also where the setup's file has been changed
};

// Whose file has this name now.
Holder HolderOf(const std::string& path);

// Identifies a file of the setup: by its digest and, for a program or driver, by its version. A
// program with the right version may be a damaged copy of the setup's file; a text that was changed
// belongs to the user.
struct FileMark {
  std::string digest;
  std::string version;
};
// The marks of a text, of the copy that the setup makes of a source file, which may be compressed,
// and of a program or driver.
FileMark MarkOfText(std::string_view text);
FileMark MarkOfCopy(const std::string& source);
FileMark MarkOfProgram(const std::string& source);

// Records that the setup is going to put the marked file under the path, and returns the holder of
// the file that is there. To be committed before that file is touched: until then, the record tells
// the old file from the new one.
Holder ClaimPath(const std::string& path, const FileMark& mark);
// Records the file that is there as the setup's own, for example when an older setup has recorded
// it in another way.
void AdoptFile(const std::string& path, const FileMark& mark);
// Records a file that is there as somebody else's.
void RecordForeignFile(const std::string& path);
// The same for a file that is going to get this path.
void RecordForeignFile(const std::string& path, const std::string& file);
// Whether the file is one that was there before the setup, and hasn't been changed since.
bool IsRecordedForeign(const std::string& path);
// Notes that the foreign file is also registered, or a service.
void NoteForeignInstalled(const std::string& path);
bool WasForeignInstalled(const std::string& path);
void ForgetPath(const std::string& path);
// Moves the records of all files in a folder, after the folder itself was moved.
void MoveRecords(const std::string& from, const std::string& to);
// All paths that have a record, in the order in which they were recorded.
std::vector<std::string> RecordedPaths();

// Whether no older setup has run since the records were completed, in any folder. Older setups use
// the same key, but don't record programs, and they overwrite the record of the installed setup
// program. NoteCompleteRecords therefore puts a note into that record.
bool HasCompleteRecords();
void NoteCompleteRecords(const std::string& installedProgram);
// Whether there are records at all.
bool HasFileRecords();

// Gives a file that isn't the setup's a second name, so that the setup can take the first. Returns
// the new path, or throws CInstallException.
std::string SetAside(const std::string& path);
// Gives a file that was set aside its first name again, unless that is still taken. If the file
// that has the name is deleted at the next start, the other one gets the name then.
void GiveBack(const std::string& path);

}  // namespace dorwin
