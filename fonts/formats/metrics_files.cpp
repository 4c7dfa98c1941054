// The fields of a PFM file that matter here; numbers are little-endian:
//
//   offset  size  content
//        0     2  version, 0x0100
//        2     4  length of the file
//       85     1  character set; 0 is the Windows one
//      105     4  offset of the face name
//      117     2  length of the extension that follows, at least 30
//      131     4  offset of the kerning: a count (2), then two codes and an adjustment (2) each
//      139     4  offset of the PostScript name
//
// An AFM file is lines of a keyword and its values, such as "KPX A V -80".

#include "metrics_files.h"

#include <algorithm>

#include "ps_scanner.h"

namespace kerjet {
namespace {

using std::string_view;

string_view TextAt(platform::LittleEndianView file, size_t offset) {
  constexpr size_t kLongestName = 127;
  if (offset == 0 || offset >= file.Size()) return {};
  const string_view text = file.From(offset).Text().substr(0, kLongestName);
  return text.substr(0, text.find('\0'));
}

// Takes the text up to the next of the separators off `text`, after any leading ones.
string_view Take(string_view& text, string_view separators) {
  text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
  const string_view taken = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(taken.size());
  return taken;
}

string_view TakeLine(string_view& text) { return Take(text, "\r\n"); }
string_view TakeWord(string_view& line) { return Take(line, " \t"); }

}  // namespace

std::optional<PfmFile> PfmFile::Read(platform::ByteView file) {
  constexpr size_t kHeaderSize = 147;
  const platform::LittleEndianView bytes(file.Bytes());
  if (bytes.Size() < kHeaderSize || bytes.U16(0) != 0x0100 || bytes.U32(2) != bytes.Size() ||
      bytes.U16(117) < 30) {
    return std::nullopt;
  }
  return PfmFile{bytes, TextAt(bytes, bytes.U32(139)), TextAt(bytes, bytes.U32(105)),
                 bytes.U8(85) == 0};
}

Vector<PfmFile::Pair> PfmFile::KernPairs() const {
  Vector<Pair> pairs;
  const size_t start = bytes.U32(131);
  if (start == 0 || !bytes.Has(start, 2)) return pairs;
  for (size_t at = start + 2; pairs.size() < bytes.U16(start) && bytes.Has(at, 4); at += 4)
    pairs.push_back({bytes.U8(at), bytes.U8(at + 1), bytes.I16(at + 2)});
  return pairs;
}

std::optional<AfmFile> AfmFile::Read(platform::ByteView file) {
  if (!file.Text().starts_with("StartFontMetrics")) return std::nullopt;
  for (string_view rest = file.Text(); !rest.empty();) {
    string_view line = TakeLine(rest);
    if (TakeWord(line) == "FontName") return AfmFile{file.Text(), TakeWord(line)};
  }
  return std::nullopt;
}

Vector<AfmFile::Pair> AfmFile::KernPairs() const {
  Vector<Pair> pairs;
  for (string_view rest = text; !rest.empty();) {
    string_view line = TakeLine(rest);
    const string_view keyword = TakeWord(line);
    if (keyword != "KPX" && keyword != "KP") continue;
    const string_view left = TakeWord(line), right = TakeWord(line);
    if (const auto adjustment = PsScanner(line).Next().Number())
      pairs.push_back({left, right, *adjustment});
  }
  return pairs;
}

}  // namespace kerjet
