// Whose file is this? One record for each path that the setup uses answers it, for every kind of
// file: programs and drivers, help, key files, the driver's INF.
//
// A record holds the digests of what the setup puts under the path, and that of the file of somebody
// else that had the name when the setup came. That file is set aside, as NAME.before-setup, when the
// setup's takes its place, and gets its name back in the end. A record is stored before its file is
// touched, so it also tells what a kill or a power failure has left.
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

// What tells a file from others: its digest and, for a program or driver, its version. Those can be
// damaged copies of the setup's file; a changed text is its user's.
struct FileMark {
  std::string digest;
  std::string version;
};
// Of the copy that the setup makes of a source, which may be compressed.
FileMark MarkOfText(std::string_view text);
FileMark MarkOfCopy(const std::string& source);
FileMark MarkOfProgram(const std::string& source);

// Records that the setup is going to put such a file there, and returns whose file it finds. To be
// committed before that file is touched: until then both are told apart.
Holder ClaimPath(const std::string& path, const FileMark& mark);
// Takes the file that is there for the setup's, as one that an older setup has recorded otherwise.
void AdoptFile(const std::string& path, const FileMark& mark);
// Records a file that is there as somebody else's.
void RecordForeignFile(const std::string& path);
// The same for a file that is going to get this path.
void RecordForeignFile(const std::string& path, const std::string& file);
// Whether the file is one that was there before the setup, and hasn't been changed since.
bool IsRecordedForeign(const std::string& path);
// Notes that the file which was there is also registered, or a service.
void NoteForeignInstalled(const std::string& path);
bool WasForeignInstalled(const std::string& path);
void ForgetPath(const std::string& path);
// For a folder that somebody has moved: what is known of its files holds for them in the new place.
void MoveRecords(const std::string& from, const std::string& to);
// In the order in which they were recorded.
std::vector<std::string> RecordedPaths();

// Older setups store their records under the same key, without those of programs, and write that of
// the installed setup program anew. So a note in that record tells that no older one has run since,
// in whatever folder.
bool HasCompleteRecords();
void NoteCompleteRecords(const std::string& installedProgram);
// Whether there are records at all.
bool HasFileRecords();

// Gives a file that isn't the setup's a second name, so that the setup can take the first. Returns
// the new path, or throws CInstallException.
std::string SetAside(const std::string& path);
// Gives a file that was set aside its first name again, unless that is taken still. One whose holder
// goes at the next start gets it then.
void GiveBack(const std::string& path);

}  // namespace dorwin
