/*
 * Reads a profile file into a list of lines and answers from an index over them. The lines are
 * what counts: the constructor decodes and splits the content, and FindSections derives from it
 * the range of each section and the line number of each key. Get looks up a number there and
 * parses that line anew. Set changes lines and must rebuild the index whenever their numbers
 * shift. Save joins the lines again, so comments and unknown text survive.
 */
#include "profile_file.h"

#include <filesystem>

#include "drive_path.h"
#include "file_replacement.h"
#include "ignoring_case.h"
#include "machine_root.h"
#include "text_file.h"

namespace platform {
namespace {

constexpr size_t kNowhere = std::string_view::npos;

// Text after "]" is ignored, and without a "]" the rest of the line is the name: "[a" gives "a".
std::optional<std::string_view> SectionOf(std::string_view line) {
  line = Trimmed(line);
  if (!line.starts_with('[')) return std::nullopt;
  return Trimmed(line.substr(1, line.find(']') - 1));
}

// Doesn't rule out headers: "[a]=b" would give the key "[a]". Callers therefore test SectionOf
// first or stay inside a section's range.
std::optional<std::string_view> KeyOf(std::string_view line) {
  line = Trimmed(line);
  const size_t equals = line.find('=');
  if (line.starts_with(';') || equals == kNowhere || equals == 0) return std::nullopt;
  return Trimmed(line.substr(0, equals));
}

std::string_view Unquoted(std::string_view value) {
  value = Trimmed(value);
  const bool quoted =
      value.size() >= 2 && value.front() == value.back() && (value[0] == '"' || value[0] == '\'');
  return quoted ? value.substr(1, value.size() - 2) : value;
}

}  // namespace

ProfileFile::ProfileFile(std::string_view path) {
  if (path.starts_with('/')) {
    hostPath_ = path;
  } else {
    const bool bare = path.find_first_of("\\/:") == kNowhere;
    // "a.ini" becomes C:\WINDOWS\a.ini, but "x\a.ini" becomes C:\x\a.ini.
    ResolvedPath resolved = ResolveDrivePath(FullDrivePath(path, bare ? kWindowsFolder : "C:\\"));
    hostPath_ = std::move(resolved.host);
    writable_ = onDriveC_ = resolved.writable;
  }
  std::string content;
  readError_ = hostPath_.empty() ? std::make_error_code(std::errc::permission_denied)
                                 : ReadTextFile(hostPath_, content);
  if (readError_) return;

  const std::string decoded = DecodeText(content);
  hasByteOrderMark_ = decoded != content;
  std::string_view text = decoded;
  // One CR anywhere keeps CR LF, so a file with mixed line ends is saved with CR LF throughout. So
  // is one without any line break.
  if (text.find('\n') != kNowhere && text.find('\r') == kNowhere) lineEnd_ = "\n";
  while (!text.empty()) lines_.emplace_back(TakeLine(text));
  FindSections();
}

std::vector<std::string> ProfileFile::Sections() const {
  std::vector<std::string> names;
  // Goes through the lines, not the index, so a section that occurs twice is listed twice.
  for (const std::string& line : lines_)
    if (const auto name = SectionOf(line)) names.emplace_back(*name);
  return names;
}

std::vector<std::string> ProfileFile::Keys(std::string_view section) const {
  std::vector<std::string> names;
  if (const Section* found = FindSection(section))
    for (size_t i = found->begin; i < found->end; ++i)
      if (const auto name = KeyOf(lines_[i])) names.emplace_back(*name);
  return names;
}

std::optional<std::string> ProfileFile::Get(std::string_view section, std::string_view key) const {
  const Section* found = FindSection(section);
  if (!found) return std::nullopt;
  const auto place = found->keys.find(Trimmed(key));
  if (place == found->keys.end()) return std::nullopt;
  const std::string_view line = lines_[place->second];
  // Only the first "=" separates: "a=b=c" has the value "b=c".
  return std::string(Unquoted(line.substr(line.find('=') + 1)));
}

int32_t ProfileFile::GetInteger(std::string_view section, std::string_view key,
                                int32_t fallback) const {
  const auto value = Get(section, key);
  if (!value || value->empty()) return fallback;
  const bool negative = value->starts_with('-');
  // Unsigned, so that overflow wraps: "4294967295" gives -1. "12px" gives 12, and a lone "-" gives
  // 0.
  uint32_t number = 0;
  for (char c : std::string_view(*value).substr(negative || value->starts_with('+'))) {
    if (c < '0' || c > '9') break;
    number = number * 10 + static_cast<uint32_t>(c - '0');
  }
  return static_cast<int32_t>(negative ? 0 - number : number);
}

bool ProfileFile::Set(std::string_view section, std::string_view key, std::string_view value) {
  const std::string header = '[' + std::string(section) + ']';
  // A value that reading would strip gets a pair of quotes to lose: " a" with its leading blank is
  // stored quoted, and a quoted value gets a second pair.
  const std::string_view quote = Unquoted(value) == value ? "" : "\"";
  const std::string line = ((std::string(key) + '=').append(quote).append(value)).append(quote);
  // Parses the new lines as a reader would. This refuses the section "a]b", which would read back
  // as "a", and the keys "a=b", ";a", "[a" and the empty one.
  if ((header + line).find_first_of("\r\n") != kNowhere || SectionOf(header) != Trimmed(section) ||
      SectionOf(line) || KeyOf(line) != Trimmed(key))
    return false;

  const Section* found = FindSection(section);
  if (!found) {
    lines_.insert(lines_.end(), {header, line});
  } else if (const auto place = found->keys.find(Trimmed(key)); place != found->keys.end()) {
    // No line moves and the key stays the same but for case, so the index remains valid.
    lines_[place->second] = line;
    return true;
  } else {
    // Blank lines and comments at the end of a section lead in the next one.
    size_t end = found->end;
    while (end > found->begin && !KeyOf(lines_[end - 1])) --end;
    // With "[a]", "x=1", a blank line and "[b]", the new line goes to index 2, before the blank
    // one.
    lines_.insert(lines_.begin() + static_cast<ptrdiff_t>(end), line);
  }
  FindSections();
  return true;
}

std::error_code ProfileFile::Save() const {
  if (readError_) return readError_;
  if (!writable_) return std::make_error_code(std::errc::read_only_file_system);
  if (onDriveC_) {
    // The root must come first: create_directories would otherwise make it on the way, without
    // mode 0700.
    std::error_code error = CreateMachineRoot();
    if (!error)
      std::filesystem::create_directories(std::filesystem::path(hostPath_).parent_path(), error);
    if (error) return error;
  }
  std::string text(hasByteOrderMark_ ? kByteOrderMark : "");
  for (const std::string& line : lines_) text.append(line).append(lineEnd_);
  return ReplaceFile(hostPath_, text, FileReplacement::Devices::AreRefused);
}

void ProfileFile::FindSections() {
  sections_.clear();
  Section* current = nullptr;
  for (size_t i = 0; i < lines_.size(); ++i) {
    if (const auto name = SectionOf(lines_[i])) {
      // A repeated header sets current to null, so the lines under it belong to no section in the
      // index, like those before the first header.
      const auto [entry, isFirst] =
          sections_.try_emplace(std::string(*name), Section{i + 1, i + 1, {}});
      current = isFirst ? &entry->second : nullptr;
    } else if (current) {
      current->end = i + 1;
      if (const auto key = KeyOf(lines_[i])) current->keys.try_emplace(std::string(*key), i);
    }
  }
}

const ProfileFile::Section* ProfileFile::FindSection(std::string_view section) const {
  const auto found = sections_.find(Trimmed(section));
  return found == sections_.end() ? nullptr : &found->second;
}

}  // namespace platform
