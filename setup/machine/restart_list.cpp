// NT's list is the value "PendingFileRenameOperations": pairs of source and target, each text
// ending with a zero byte, an empty target meaning deletion. WININIT.INI is read line by line and
// not as a profile file, because its key "NUL" repeats.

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
constexpr std::string_view kRenameSection = "[rename]";

struct Operation {
  std::string source, target;  // no target: a deletion
  bool finished = false;       // to be taken from its list

  const std::string& Affected() const { return target.empty() ? source : target; }
  bool IsIn(std::string_view folder) const { return IsInFolder(Affected(), folder); }
};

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
  for (size_t i = operations.size(); i--;)
    if (operations[i].finished)
      file.lines.erase(file.lines.begin() + static_cast<ptrdiff_t>(places[i]));
  if (file.lines.size() == before) return;
  if (file.lines.size() == 1)
    RemoveFile(kWininitFile);
  else
    file.Write();
}

// What killed processes have left when they wrote WININIT.INI.
void RemoveUnfinishedWininit() {
  const std::string path = kWininitFile, folder = path.substr(0, path.rfind('\\') + 1);
  std::vector<FolderEntry> entries;
  ListFolder(folder, "*.*", entries);
  for (const FolderEntry& entry : entries)
    if (platform::IsUnfinishedReplacement(entry.name, path.substr(folder.size())))
      RemoveFile(folder + entry.name);
}

// Whether this is a deletion that only makes room for the move after it. It is left to that move:
// should the new file be missing, the old one stays.
bool MakesRoom(const std::vector<Operation>& operations, size_t place) {
  return operations[place].target.empty() && place + 1 < operations.size() &&
         EqualIgnoringCase(operations[place + 1].target, operations[place].source);
}

// True when the operation is done or has become pointless, and false when a later start may do it.
bool CarryOut(const Operation& operation) {
  const auto& [source, target, finished] = operation;
  if (!target.empty())
    return !Failed(MoveFile(source, target, IfExists::Replace)) || !FileExists(source);
  if (!FolderExists(source)) return !Failed(RemoveFile(source)) || !FileExists(source);
  const SystemError error = RemoveEmptyFolder(source);
  return !Failed(error) || error == SystemError::FolderNotEmpty;
}

SystemError AddOperation(const std::string& source, const std::string& target) {
  if (!IsOnSystemDrive(source)) return SystemError::WriteProtected;
  std::vector<Operation> operations = ReadRegistryList();
  operations.push_back({source, target});
  return WriteRegistryList(operations);
}

void VisitBothLists(const Visitor& visit) {
  std::vector<Operation> operations = ReadRegistryList();
  visit(operations);
  if (std::ranges::any_of(operations, &Operation::finished)) WriteRegistryList(operations);
  VisitWininit(visit);
}

}  // namespace

SystemError DeleteFileAtRestart(std::string_view path) { return AddOperation(FullPath(path), ""); }

SystemError MoveFileAtRestart(std::string_view from, std::string_view to) {
  return AddOperation(FullPath(from), FullPath(to));
}

SystemError AddWininitLines(std::string_view lines) {
  Wininit file;
  if (const SystemError error = file.Read(); Failed(error)) return error;
  if (!file.begin) {
    file.lines.emplace_back(kRenameSection);
    file.end = file.lines.size();
  }
  while (!lines.empty())
    file.lines.emplace(file.lines.begin() + static_cast<ptrdiff_t>(file.end++),
                       platform::TakeLine(lines));
  return file.Write();
}

bool CancelRestartOperations(std::string_view path) {
  bool cancelled = false;
  VisitBothLists([&, full = FullPath(path)](std::vector<Operation>& operations) {
    for (Operation& operation : operations) {
      operation.finished = EqualIgnoringCase(FullPath(operation.Affected()), full);
      cancelled |= operation.finished;
    }
  });
  return cancelled;
}

bool HasRestartOperationIn(std::string_view folder) {
  bool found = false;
  VisitBothLists([&](std::vector<Operation>& operations) {
    found |= std::ranges::any_of(operations, [&](auto& waiting) { return waiting.IsIn(folder); });
  });
  return found;
}

std::optional<std::string> RestartTargetOf(std::string_view source) {
  std::optional<std::string> target;
  VisitBothLists([&, full = FullPath(source)](std::vector<Operation>& operations) {
    for (const Operation& operation : operations)
      if (EqualIgnoringCase(FullPath(operation.source), full))
        target = operation.target.empty() ? "" : FullPath(operation.target);
  });
  return target;
}

std::optional<std::string> ReplacementAtRestart(std::string_view path) {
  std::optional<std::string> source;
  VisitBothLists([&, full = FullPath(path)](std::vector<Operation>& operations) {
    for (const Operation& operation : operations)
      if (!operation.target.empty() && EqualIgnoringCase(FullPath(operation.target), full))
        source = FullPath(operation.source);
  });
  return source;
}

void ApplyRestartOperations() {
  RemoveUnfinishedWininit();
  VisitBothLists([&](std::vector<Operation>& operations) {
    // The files whose change has to wait. What is listed for them later waits too.
    std::set<std::string, platform::LessIgnoringCase> held;
    for (size_t i = 0; i < operations.size(); ++i) {
      if (MakesRoom(operations, i)) continue;
      Operation& operation = operations[i];
      const std::string& affected = operation.Affected();
      const bool refused = !IsOnSystemDrive(operation.source) || !IsOnSystemDrive(affected);
      const bool holdsWaitingFile =
          operation.target.empty() &&
          std::any_of(operations.begin(), operations.begin() + static_cast<ptrdiff_t>(i),
                      [&](auto& other) { return !other.finished && other.IsIn(affected); });
      operation.finished = refused || (!held.contains(affected) && !holdsWaitingFile &&
                                       !IsInUse(affected) && CarryOut(operation));
      if (!operation.finished) held.insert(affected);
      if (i > 0 && MakesRoom(operations, i - 1)) operations[i - 1].finished = operation.finished;
    }
  });
}

}  // namespace dorwin
