/*
 * Opens a Unicode data file and hands out its lines as codes and tokens. NextCodeLine comes first;
 * the other readers then consume rest_, a view of the current line inside buffer_, so tokens last
 * only until the next line is fetched. A file that didn't open reads as empty, since read fails on
 * its negative descriptor.
 */
#include "file_parser.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <new>

#include "data_folder.h"

namespace kerjet {
namespace {

constexpr size_t kBlockSize = 16384;
constexpr size_t kMaxHexDigits = 4;

constinit EngineLocal<String> dataLocation;

int OpenDataFile(DataFile file) {
  // Indexed by DataFolderKind, so the order must match that enum.
  static constexpr const char* kSubfolders[] = {"/UniData/", "/Mappings/Mac/", "/Mappings/Win/",
                                                "/Mappings/Quennel/"};
  String path = dataLocation.IfMade() ? *dataLocation : DataFolder() + "/VeriVar/Unicode";
  path += kSubfolders[static_cast<size_t>(file.folder)];
  // X_OK asks whether the folder can be searched; one that can't counts as missing.
  if (access(path.c_str(), X_OK) != 0) path.clear();
  path += file.name;
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  // Descriptors may be free the next time, as memory may. A missing file stays missing.
  if (descriptor < 0 && (errno == EMFILE || errno == ENFILE)) throw std::bad_alloc();
  return descriptor;
}

}  // namespace

void SetDataLocation(const char* path) {
  dataLocation.Reset();
  if (path) *dataLocation = path;
}

FileParser::FileParser(DataFile file, Comments comments)
    : descriptor_(OpenDataFile(file)), comments_(comments) {}

FileParser::~FileParser() {
  if (IsOpen()) close(descriptor_);
}

Code FileParser::NextCodeLine() {
  while (NextLine()) {
    // A Code is true by its length, so the number 0 still counts.
    if (const Code code = ReadHex()) return code;
  }
  return {};
}

Code FileParser::ReadHex() {
  SkipSpace();
  std::string_view digits = rest_;
  if (digits.starts_with("0x") || digits.starts_with("0X")) digits.remove_prefix(2);
  unsigned value = 0;
  // from_chars passes all the digits even on overflow, so overlong numbers show in the count.
  const size_t count =
      std::from_chars(digits.data(), digits.data() + digits.size(), value, 16).ptr - digits.data();
  if (count == 0 || count > kMaxHexDigits) return {};
  rest_ = digits.substr(count);
  // The digits written decide, not the value: "41" gives one byte, "0041" two.
  return count > 2 ? Code::TwoBytes(value) : Code::OneByte(value);
}

bool FileParser::SkipSeparator(char separator) {
  SkipSpace();
  if (!rest_.starts_with(separator)) return false;
  rest_.remove_prefix(1);
  return true;
}

bool FileParser::FindText(std::string_view text) {
  const size_t start = rest_.find(text);
  if (start == std::string_view::npos) return false;
  rest_.remove_prefix(start + text.size());
  return true;
}

std::string_view FileParser::NextToken(char delimiter) {
  SkipSpace();
  // The delimiter stays in rest_, where SkipSeparator can take it.
  const std::string_view token = rest_.substr(0, rest_.find(delimiter));
  rest_.remove_prefix(token.size());
  return token;
}

bool FileParser::NextLine() {
  size_t end = buffer_.find('\n', unread_);
  while (end == String::npos) {
    // Keeps only the unfinished line; later rounds erase nothing, as unread_ is then 0. If "cd" is
    // left, the next search starts at 2.
    buffer_.erase(0, std::exchange(unread_, 0));
    const size_t searched = buffer_.size();
    if (!ReadBlock()) {
      if (buffer_.empty()) return false;
      buffer_ += '\n';  // the last line had none
    }
    end = buffer_.find('\n', searched);
  }
  rest_ = std::string_view(buffer_).substr(unread_, end - unread_);
  unread_ = end + 1;
  if (rest_.ends_with('\r')) rest_.remove_suffix(1);
  if (comments_ == Comments::Anywhere || rest_.starts_with('#')) {
    rest_ = rest_.substr(0, rest_.find('#'));
  }
  return true;
}

bool FileParser::ReadBlock() {
  const size_t held = buffer_.size();
  buffer_.resize(held + kBlockSize);
  const ssize_t count = TEMP_FAILURE_RETRY(read(descriptor_, buffer_.data() + held, kBlockSize));
  // A failed read gives -1 and ends the file as 0 does.
  buffer_.resize(held + std::max<ssize_t>(count, 0));
  return count > 0;
}

void FileParser::SkipSpace() {
  // On a blank rest the search gives npos, which min cuts to the length.
  rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\v\f\r"), rest_.size()));
}

}  // namespace kerjet
