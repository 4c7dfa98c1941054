//   new form   F0 00, the tag, 0F 00; then year, month, day, major, minor, build and level, each in
//              two bytes, little-endian
//   old form   F0, the tag, 0F; then year, month, day, major and minor in one byte each, an unused
//              byte, and level and build in two bytes each
//
// A year has two digits, and those below 70 are after 1999.

#include "version_record.h"

namespace dorwin {
namespace {

using namespace std::string_view_literals;

int FullYear(int year) { return year + (year < 70 ? 2000 : 1900); }

// The numbers behind the marks and the tag at the start of `candidate`; empty when those differ or
// the file ends too soon.
platform::LittleEndianView Numbers(std::string_view candidate, std::string_view opening,
                                   std::string_view tag, std::string_view closing, size_t size) {
  for (std::string_view expected : {opening, tag, closing}) {
    if (!candidate.starts_with(expected)) return {};
    candidate.remove_prefix(expected.size());
  }
  return platform::LittleEndianView(candidate.size() < size ? ""sv : candidate);
}

constexpr char kMark = '\xF0';
constexpr size_t kBlock = 512;

// Whether a record with this initial in its tag may begin in the block; reads two bytes beyond it.
// Marks alone are too common in machine code to stop at each, and this loop is vectorised.
bool MayHoldRecord(const char* block, char initial) {
  unsigned char found = 0;
  for (size_t i = 0; i < kBlock; ++i)
    found |= (block[i] == kMark) & ((block[i + 1] == initial) | (block[i + 2] == initial));
  return found;
}

std::optional<VersionRecord> RecordAt(std::string_view candidate, std::string_view tag) {
  if (const auto n = Numbers(candidate, "\xF0\0"sv, tag, "\x0F\0"sv, 14); !n.Empty())
    return {{{n.U16(6), n.U16(8), n.U16(10), n.U16(12)}, {FullYear(n.U16(0)), n.U8(2), n.U8(4)}}};
  if (const auto n = Numbers(candidate, "\xF0", tag, "\x0F", 10); !n.Empty())
    return {{{n.U8(3), n.U8(4), n.U16(8), n.U16(6)}, {FullYear(n.U8(0)), n.U8(1), n.U8(2)}}};
  return std::nullopt;
}

}  // namespace

std::optional<VersionRecord> FindVersionRecord(platform::LittleEndianView file,
                                               std::string_view tag) {
  if (tag.empty()) return std::nullopt;
  for (std::string_view rest = file.Text(); !rest.empty();) {
    const std::string_view block = rest.substr(0, kBlock);
    if (rest.size() < kBlock + 2 || MayHoldRecord(rest.data(), tag[0]))
      for (size_t at = 0; (at = block.find(kMark, at)) != std::string_view::npos; ++at)
        if (const auto record = RecordAt(rest.substr(at), tag)) return record;
    rest.remove_prefix(block.size());
  }
  return std::nullopt;
}

}  // namespace dorwin
