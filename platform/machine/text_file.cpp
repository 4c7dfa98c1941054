/*
 * Reads whole files and turns their bytes into UTF-8, and offers the helpers with which parsers
 * walk through a text line by line. Reading and decoding are separate steps: ReadTextFile returns
 * the bytes as they are, and DecodeText picks the encoding by the mark at the start or, without a
 * UTF-16 mark, for each line.
 */
#include "text_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "byte_view.h"
#include "file_descriptor.h"
#include "utf16.h"

namespace platform {
namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

// Where code page 1252 differs from Latin-1. Its five free codes stay as they are.
constexpr uint8_t kFirstOther = 0x80;
constexpr char16_t kOtherCharacters[] =
    u"\u20AC\x81\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\x8D\u017D\x8F"
    u"\x90\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\x9D\u017E\u0178";

std::u16string WidenText(std::string_view text) {
  std::u16string wide;
  for (const char c : text) {
    const auto code = static_cast<uint8_t>(c);
    const size_t other = size_t{code} - kFirstOther;
    // Codes below 0x80 wrap around to huge indices, so one comparison covers both ends; the -1
    // leaves out the terminator. 0x80 has index 0 and becomes U+20AC, while 0xC4 lies past the
    // table and stays U+00C4.
    wide += other < std::size(kOtherCharacters) - 1 ? kOtherCharacters[other] : code;
  }
  return wide;
}

template <class View>
std::u16string ReadUnits(View bytes) {
  std::u16string units;
  for (size_t at = 0; bytes.Has(at, 2); at += 2) units += bytes.U16(at);
  return units;
}

}  // namespace

std::error_code ReadTextFile(const std::string& path, std::string& text) {
  text.clear();
  // O_NONBLOCK: a pipe of that name must not stop the program.
  const FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // A missing file counts as an empty text, not as an error.
  if (!file) return errno == ENOENT ? std::error_code() : LastError();
  struct stat status;
  if (fstat(file.Get(), &status) != 0) return LastError();
  if (!S_ISREG(status.st_mode)) return std::make_error_code(std::errc::permission_denied);
  return file.ReadRest(text) ? std::error_code() : LastError();
}

std::string DecodeText(std::string_view bytes) {
  constexpr std::string_view kLittleEndianMark = "\xFF\xFE", kBigEndianMark = "\xFE\xFF";
  if (bytes.starts_with(kLittleEndianMark))
    return Utf8Of(ReadUnits(LittleEndianView(bytes.substr(2))));
  if (bytes.starts_with(kBigEndianMark)) return Utf8Of(ReadUnits(ByteView(bytes.substr(2))));
  if (bytes.starts_with(kByteOrderMark)) bytes.remove_prefix(kByteOrderMark.size());
  // Line by line, as several editors may have had the file.
  std::string text;
  while (!bytes.empty()) {
    // The line includes its line feed. Without one, size() - 1 is the smaller number and the line
    // is all that remains.
    const std::string_view line = bytes.substr(0, std::min(bytes.find('\n'), bytes.size() - 1) + 1);
    // Malformed UTF-8 doesn't survive the way to UTF-16 and back unchanged, so such a line is
    // taken as code page 1252.
    const bool isUtf8 = Utf8Of(Utf16Of(line)) == line;
    text += isUtf8 ? std::string(line) : Utf8Of(WidenText(line));
    bytes.remove_prefix(line.size());
  }
  return text;
}

std::string_view TakeLine(std::string_view& text) {
  std::string_view line = text.substr(0, text.find('\n'));
  // The last line may lack a line feed; the minimum keeps the step within the text.
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

std::string_view Trimmed(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

}  // namespace platform
