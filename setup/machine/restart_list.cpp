// NT's list is the value "PendingFileRenameOperations": pairs of source and target, each text
// ending with a zero byte, an empty target meaning deletion. WININIT.INI has lines of the forms
// "NUL = path" and "target = source". It is read line by line and not as a profile file, because its
// key "NUL" repeats.
//
// The notes, which tell the files that are meant, are values of a key beside NT's list, on all
// systems. The name of a value is a path, its text the file's stamp (FileStamp) or "folder". A
// change of another program or an older setup comes without a note. If it has to wait, the first
// start that sees it notes the file that has the name then.

#include "restart_list.h"

#include <functional>
#include <set>
#include <vector>

#include "file_replacement.h"
#include "file_system.h"
#include "machine.h"
#include "text_file.h"

namespace dorwin {
namespace {

using platform::EqualIgnoringCase;
using platform::Trimmed;

constexpr char kListKey[] =
    "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Control\\Session Manager";
constexpr char kListName[] = "PendingFileRenameOperations";
constexpr char kNotesKey[] =
    "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Control\\Session Manager\\PendingFiles";
constexpr char kFolderNote[] = "folder";
constexpr std::string_view kRenameSection = "[rename]";

struct Operation {
  std::string source, target;  // no target: a deletion
  bool finished = false;       // to be taken from its list
  bool changed = false;        // to be written anew

  const std::string& Affected() const { return target.empty() ? source : target; }
  bool IsIn(std::string_view folder) const { return IsInFolder(Affected(), folder); }
  bool IsFor(const std::string& fullPath) const {
    return EqualIgnoringCase(FullPath(Affected()), fullPath);
  }
};

// Stores the stamp of `file` as the note of `path`. Removes the note when there is no such file.
void Note(std::string_view path, std::string_view file) {
  if (const std::string stamp = FolderExists(file) ? kFolderNote : FileStamp(file); !stamp.empty())
    MachineRegistry().SetText(kNotesKey, FullPath(path), stamp);
  else
    MachineRegistry().DeleteValue(kNotesKey, FullPath(path));
}

// Whether the setup has noted the file that has this name now.
bool IsNoted(std::string_view path) {
  return HasStamp(path, MachineRegistry().GetText(kNotesKey, FullPath(path)).value_or(""));
}

bool HasNote(std::string_view path) { return MachineRegistry().Find(kNotesKey, FullPath(path)); }

// Whether this name has passed from the noted file to another.
bool IsTaken(std::string_view path) { return FileExists(path) && HasNote(path) && !IsNoted(path); }

// Whether the change must not be done: it was meant for another file, or reaches beyond C:.
bool IsVoid(const Operation& operation) {
  const std::string& affected = operation.Affected();
  return !IsOnSystemDrive(operation.source) || !IsOnSystemDrive(affected) || IsTaken(affected);
}

// Whether the file that a move is to rename is still there.
bool HasNewFile(const Operation& move) { return FileExists(move.source) && !IsTaken(move.source); }

// Cancels an operation. A new file that waits for the name is the setup's own if it has a note, and
// is deleted, if need be at the restart. A file without a note is foreign, and keeps its present
// name.
void Drop(Operation& operation) {
  operation.changed = !operation.target.empty() && IsNoted(operation.source) &&
                      Failed(RemoveFile(operation.source));
  operation.finished = !operation.changed;
  if (operation.changed) operation.target.clear();
}

using Visitor = std::function<void(std::vector<Operation>&)>;

std::vector<Operation> ReadRegistryList() {
  const platform::RegistryValue* value = MachineRegistry().Find(kListKey, kListName);
  std::string_view data = value ? std::string_view(value->data) : "";
  const auto take = [&] {
    const std::string text(data.substr(0, data.find('\0')));
    data.remove_prefix(std::min(text.size() + 1, data.size()));
    return text;
  };
  std::vector<Operation> operations;
  while (!data.empty() && data[0] != '\0') operations.push_back({take(), take()});
  return operations;
}

SystemError WriteRegistryList(const std::vector<Operation>& operations) {
  std::string data;
  for (const Operation& operation : operations)
    if (!operation.finished) data += operation.source + '\0' + operation.target + '\0';
  if (data.empty())
    MachineRegistry().DeleteValue(kListKey, kListName);
  else
    MachineRegistry().Set(kListKey,
                          {kListName, platform::RegistryValue::Type::TextList, data + '\0'});
  return CommitRegistry();
}

// The lines of WININIT.INI, and where its [rename] section lies among them.
struct Wininit {
  std::vector<std::string> lines;
  size_t begin = 0, end = 0;  // begin is 0 when there is no such section

  SystemError Read() {
    std::string content;
    const std::string host = HostPath(kWininitFile);
    if (host.empty()) return SystemError::AccessDenied;
    if (const auto error = platform::ReadTextFile(host, content))
      return SystemErrorOf(error.value());
    for (std::string_view text = content; !text.empty();)
      lines.emplace_back(platform::TakeLine(text));
    for (size_t i = 0; i < lines.size() && !begin; ++i)
      if (EqualIgnoringCase(Trimmed(lines[i]), kRenameSection)) begin = end = i + 1;
    while (begin && end < lines.size() && !Trimmed(lines[end]).starts_with('[')) ++end;
    return SystemError::None;
  }

  SystemError Write() const {
    std::string text;
    for (const std::string& line : lines) text += line + "\r\n";
    return SystemErrorOf(platform::ReplaceFile(HostPath(kWininitFile), text,
                                               platform::FileReplacement::Devices::AreRefused)
                             .value());
  }
};

// Where a line "target = source" is divided. Folders may have a "=" in their names, but only the source's
// drive is followed by a colon.
size_t DividerOf(std::string_view line) {
  for (size_t at = line.find('='); at != std::string_view::npos; at = line.find('=', at + 1)) {
    const std::string_view source = Trimmed(line.substr(at + 1));
    if (source.size() > 1 && source[1] == ':') return at;
  }
  return line.find('=');
}

std::string WininitLine(const Operation& operation) {
  return (operation.target.empty() ? "NUL" : operation.target) + " = " + operation.source;
}

void VisitWininit(const Visitor& visit) {
  Wininit file;
  if (Failed(file.Read())) return;
  std::vector<Operation> operations;
  std::vector<size_t> places;
  for (size_t i = file.begin; i < file.end; ++i) {
    const std::string_view line = Trimmed(file.lines[i]);
    const size_t equals = DividerOf(line);
    if (equals == std::string_view::npos || equals == 0 || line.starts_with(';')) continue;
    const std::string target(Trimmed(line.substr(0, equals)));
    operations.push_back({std::string(Trimmed(line.substr(equals + 1))),
                          EqualIgnoringCase(target, "NUL") ? "" : target});
    places.push_back(i);
  }
  visit(operations);
  const size_t before = file.lines.size();
  for (size_t i = operations.size(); i--;) {
    if (operations[i].changed) file.lines[places[i]] = WininitLine(operations[i]);
    if (operations[i].finished)
      file.lines.erase(file.lines.begin() + static_cast<ptrdiff_t>(places[i]));
  }
  if (file.lines.size() == before && std::ranges::none_of(operations, &Operation::changed)) return;
  if (file.lines.size() > 1 || Failed(RemoveFile(kWininitFile))) file.Write();
}

// Deletes what processes have left that were killed while they wrote WININIT.INI. Also deletes that
// file itself if its section is empty: it may have been in use when its last change was removed.
void RemoveOldWininit() {
  const std::string path = kWininitFile, folder = path.substr(0, path.rfind('\\') + 1);
  std::vector<FolderEntry> entries;
  ListFolder(folder, "*.*", entries);
  for (const FolderEntry& entry : entries)
    if (platform::IsUnfinishedReplacement(entry.name, path.substr(folder.size())))
      RemoveFile(folder + entry.name);
  Wininit file;
  if (!Failed(file.Read()) && file.begin && file.lines.size() == 1) RemoveFile(kWininitFile);
}

// Whether this is a deletion that only makes room for the move after it. It is left to that move:
// should the new file be missing, the old one stays.
bool MakesRoom(const std::vector<Operation>& operations, size_t place) {
  return operations[place].target.empty() && place + 1 < operations.size() &&
         EqualIgnoringCase(operations[place + 1].target, operations[place].source);
}

// True when the operation is done or has become pointless, and false when a later start may do it.
bool CarryOut(const Operation& operation) {
  const std::string &source = operation.source, &target = operation.target;
  if (!target.empty() && !HasNewFile(operation)) return true;
  SetReadOnly(operation.Affected(), false);  // as a change without restart does
  if (!target.empty()) return !Failed(MoveFile(source, target, IfExists::Replace));
  if (!FolderExists(source)) return !Failed(RemoveFile(source)) || !FileExists(source);
  const SystemError error = RemoveEmptyFolder(source);
  return !Failed(error) || error == SystemError::FolderNotEmpty;
}

void VisitBothLists(const Visitor& visit) {
  std::vector<Operation> operations = ReadRegistryList();
  visit(operations);
  const auto isEdited = [](const Operation& each) { return each.finished || each.changed; };
  if (std::ranges::any_of(operations, isEdited)) WriteRegistryList(operations);
  VisitWininit(visit);
}

// The operations of both lists, even the void ones. The system's list may be long, so callers
// compare the names first: IsVoid reads files.
std::vector<Operation> ListOperations() {
  std::vector<Operation> all;
  VisitBothLists([&](const std::vector<Operation>& operations) {
    all.insert(all.end(), operations.begin(), operations.end());
  });
  return all;
}

// Adds the changes to the list of the machine's system.
SystemError AddOperations(const std::vector<Operation>& added) {
  if (!std::ranges::all_of(added, IsOnSystemDrive, &Operation::source))
    return SystemError::WriteProtected;
  if (MachineVersion().isNT) {
    std::vector<Operation> operations = ReadRegistryList();
    operations.insert(operations.end(), added.begin(), added.end());
    return WriteRegistryList(operations);
  }
  if (const SystemError error = CommitRegistry(); Failed(error)) return error;  // the notes
  Wininit file;
  if (const SystemError error = file.Read(); Failed(error)) return error;
  if (!file.begin) {
    file.lines.emplace_back(kRenameSection);
    file.end = file.lines.size();
  }
  for (const Operation& operation : added)
    file.lines.insert(file.lines.begin() + static_cast<ptrdiff_t>(file.end++),
                      WininitLine(operation));
  return file.Write();
}

// Forgets the notes of files for which nothing waits any more, and renews the others.
void RenewNotes() {
  const std::vector<platform::RegistryValue> notes = MachineRegistry().Values(kNotesKey);
  if (notes.empty()) return EndStamps();
  std::set<std::string, platform::LessIgnoringCase> waiting;
  for (const Operation& operation : ListOperations())
    if (!IsVoid(operation))
      waiting.insert({FullPath(operation.source), FullPath(operation.Affected())});
  if (waiting.empty())
    MachineRegistry().DeleteKey(kNotesKey);
  else
    for (const platform::RegistryValue& note : notes)
      if (!waiting.contains(note.name)) MachineRegistry().DeleteValue(kNotesKey, note.name);
  if (Failed(CommitRegistry())) return;
  // The files that still wait get new stamps, so that HasStamp also notices when a backup from before is put back.
  EndStamps();
  for (const std::string& path : waiting)
    if (IsNoted(path)) Note(path, path);
  CommitRegistry();
}

}  // namespace

SystemError DeleteFileAtRestart(std::string_view path) { return DeleteFileAtRestart(path, path); }

SystemError DeleteFileAtRestart(std::string_view path, std::string_view file) {
  CancelRestartOperations(path);
  Note(path, file);
  return AddOperations({{FullPath(path), ""}});
}

SystemError ReplaceFileAtRestart(std::string_view path, std::string_view newFile) {
  CancelRestartOperations(path);
  CancelRestartOperations(newFile);
  Note(path, path);
  Note(newFile, "");
  return AddOperations({{FullPath(path), ""}, {FullPath(newFile), FullPath(path)}});
}

SystemError MoveFileAtRestart(std::string_view from, std::string_view to) {
  Note(to, to);
  return AddOperations({{FullPath(from), FullPath(to)}});
}

SystemError NoteFileForRestart(std::string_view path) {
  Note(path, path);
  return CommitRegistry();
}

bool CancelRestartOperations(std::string_view path) {
  bool cancelled = false;
  VisitBothLists([&, full = FullPath(path)](std::vector<Operation>& operations) {
    for (Operation& operation : operations) {
      if (!operation.IsFor(full)) continue;
      Drop(operation);
      cancelled = true;
    }
  });
  return cancelled;
}

std::string FileAfterRestart(const std::string& path) {
  const std::string full = FullPath(path);
  std::string file = FileExists(path) ? path : "";
  const std::vector<Operation> operations = ListOperations();
  for (size_t i = 0; i < operations.size(); ++i) {
    const Operation& operation = operations[i];
    const bool leavesName = EqualIgnoringCase(FullPath(operation.source), full);
    if ((!leavesName && !operation.IsFor(full)) || MakesRoom(operations, i) || IsVoid(operation))
      continue;
    if (leavesName)
      file.clear();
    else if (HasNewFile(operation))
      file = operation.source;
  }
  return file;
}

std::optional<std::string> RestartTargetOf(std::string_view source) {
  const std::string full = FullPath(source);
  std::optional<std::string> target;
  for (const Operation& operation : ListOperations())
    if (EqualIgnoringCase(FullPath(operation.source), full) && !IsVoid(operation))
      target = operation.target.empty() ? "" : FullPath(operation.target);
  return target;
}

bool HasRestartOperationIn(std::string_view folder) {
  return std::ranges::any_of(ListOperations(), [&](const Operation& waiting) {
    return waiting.IsIn(folder) && !IsVoid(waiting);
  });
}

void ApplyRestartOperations() {
  RemoveOldWininit();
  VisitBothLists([&](std::vector<Operation>& operations) {
    // The files whose change has to wait. Later operations for the same files wait, too.
    std::set<std::string, platform::LessIgnoringCase> held;
    for (size_t i = 0; i < operations.size(); ++i) {
      Operation& operation = operations[i];
      if (IsVoid(operation)) {
        Drop(operation);
        continue;
      }
      if (MakesRoom(operations, i)) continue;
      const std::string& affected = operation.Affected();
      const bool holdsWaitingFile =
          operation.target.empty() && FolderExists(affected) &&
          std::any_of(operations.begin(), operations.begin() + static_cast<ptrdiff_t>(i),
                      [&](auto& other) { return !other.finished && other.IsIn(affected); });
      operation.finished = !held.contains(affected) && !holdsWaitingFile && !IsInUse(affected) &&
                           CarryOut(operation);
      if (!operation.finished) {
        held.insert(affected);
        if (!HasNote(affected)) Note(affected, affected);
      }
      if (i > 0 && MakesRoom(operations, i - 1)) operations[i - 1].finished = operation.finished;
    }
  });
  RenewNotes();
}

}  // namespace dorwin
