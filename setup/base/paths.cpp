#include "paths.h"

#include <algorithm>
#include <bit>
#include <new>

#include "drive_path.h"
#include "exceptions.h"
#include "machine.h"
#include "processes.h"
#include "product.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

constexpr size_t kNowhere = std::string_view::npos;
constexpr char kSeparators[] = "\\/";

bool IsSeparator(char c) { return c == '\\' || c == '/'; }

size_t DriveLength(std::string_view path) {
  if (path.size() >= 2 && path[1] == ':') return 2;
  if (path.size() < 2 || !IsSeparator(path[0]) || !IsSeparator(path[1])) return 0;
  const size_t share = path.find_first_of(kSeparators, 2);
  return share == kNowhere ? path.size()
                           : std::min(path.find_first_of(kSeparators, share + 1), path.size());
}

}  // namespace

size_t FindPart(std::string_view path, unsigned part) {
  if (part == kDrive) return 0;
  if (part == kFolder) return DriveLength(path);
  const size_t name = std::max(path.find_last_of("\\/:") + 1, DriveLength(path));
  if (part == kName) return name;
  const size_t dot = path.rfind('.');
  return dot != kNowhere && dot >= name ? dot : path.size();
}

std::string PathPart(std::string_view path, unsigned selection) {
  const unsigned last = 1u << std::countr_zero(selection);
  const size_t begin = FindPart(path, std::bit_floor(selection));
  size_t end = last == kExtension ? path.size() : FindPart(path, last / 2);
  if (last == kFolder && end > FindPart(path, kFolder) + 1) --end;
  return std::string(path.substr(begin, end - begin));
}

std::string AppendPath(std::string path, std::string_view piece) {
  if (!path.empty() && !IsSeparator(path.back())) path += '\\';
  return path.append(piece);
}

std::string AppendPath(std::string path, std::string_view subfolder, std::string_view piece) {
  return AppendPath(AppendPath(std::move(path), subfolder), piece);
}

std::string JoinParts(const std::string& first, std::string_view second) {
  return second.empty() ? first : AppendPath(first, second);
}

std::string AddExtension(std::string path, std::string_view extension) {
  if (FindPart(path, kExtension) == path.size()) path += extension;
  return path;
}

std::string RelativeTo(const std::string& path, std::string_view base) {
  if (DriveLength(path) > 0) return path;
  if (base.size() >= kMaxPath) throw std::bad_alloc();
  return FullPath(AppendPath(std::string(base), path));
}

std::optional<std::string> PathAfterMove(const std::string& path, const std::string& from,
                                         const std::string& to) {
  const std::string start = AppendPath(FullPath(from), "");
  if (!platform::StartsWithIgnoringCase(path, start)) return std::nullopt;
  return AppendPath(FullPath(to), path.substr(start.size()));
}

std::string Name16(std::string_view path) {
  std::string name = PathPart(path, kName).substr(0, 6);
  while (name.size() > 1 && name.back() >= '0' && name.back() <= '9') name.pop_back();
  return std::string(path.substr(0, FindPart(path, kName))) + name;
}

std::string QuotedIfNeeded(const std::string& path) {
  return path.find(' ') == kNowhere ? path : '"' + path + '"';
}

std::string Unquoted(const std::string& path) {
  return path.starts_with('"') ? path.substr(1, path.find('"', 1) - 1) : path;
}

std::string DisplayForm(std::string_view path, size_t maximum, unsigned flags) {
  const bool relative = flags & kRelativeForm;
  if (path.empty() && relative) return "<none>";
  const std::string quote = !(flags & kUnquotedForm) && path.find(' ') != kNowhere ? "\"" : "";
  std::string start = PathPart(path, kDrive);
  std::string_view rest = path.substr(start.size());
  if (start.size() == 2) start = platform::UpperCase(start);

  // Only the current drive has a current folder.
  const std::string current = relative ? CurrentFolder() : "";
  if (relative && current.starts_with(start)) {
    start.clear();
    const std::string folder = current.substr(2);
    const std::string below = AppendPath(folder, "");
    if (platform::EqualIgnoringCase(rest, folder))
      rest = ".";
    else if (platform::StartsWithIgnoringCase(rest, below))
      rest.remove_prefix(below.size());
  }

  const size_t whole = rest.size();
  while (maximum != 0 && rest.size() > maximum && rest.find_first_of(kSeparators, 1) != kNowhere)
    rest.remove_prefix(rest.find_first_of(kSeparators, 1));
  if (rest.size() < whole) start += "\\...";
  return quote + start.append(rest) + quote;
}

std::string WindowsFolder() { return platform::kWindowsFolder; }
std::string SystemFolder() { return MachineVersion().SystemFolder(); }
std::string ModuleFile() { return ProgramPath(); }

std::string ComputerName(bool withBackslashes) {
  return (withBackslashes ? "\\\\" : "") + MachineName();
}

void CreateFolderChain(const std::string& path) {
  for (size_t end = DriveLength(path); end != kNowhere;) {
    end = path.find_first_of(kSeparators, end + 1);
    const SystemError error = MakeFolder(path.substr(0, end));
    if (Failed(error) && error != SystemError::AlreadyExists && error != SystemError::AccessDenied)
      RaiseFileError(path, message::kCannotCreateFolder, error);
  }
}

std::string TempFileName(const std::string& folder) {
  std::string path;
  const SystemError error = CreateUnderTempName(folder, kApplicationName, path, [](auto& name) {
    platform::FileDescriptor file;
    return OpenFile(name, FileAccess::ReadWrite, Disposition::CreateNew, file);
  });
  if (Failed(error)) RaiseFileError(folder, message::kCannotCreateTempFile, error);
  return path;
}

}  // namespace dorwin
