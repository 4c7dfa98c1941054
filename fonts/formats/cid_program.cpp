// The text defines the font and its FDArray, and ends in "(Binary) length StartData". In the data:
//
//   at CIDMapOffset    CIDCount + 1 entries: a font dictionary (FDBytes), an offset (GDBytes)
//   at SubrMapOffset   for each font dictionary, SubrCount + 1 offsets (SDBytes)
//
// A charstring or subroutine ends where the next one begins.

#include "cid_program.h"

#include <algorithm>

#include "font_limits.h"
#include "type1_tables.h"

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;
using Kind = PsToken::Kind;

constexpr size_t kMaxFontDicts = 256;

uint32_t Unsigned(const PsToken& token) { return std::max(token.Integer().value_or(0), 0); }

}  // namespace

CIDHeader::CIDHeader(std::string_view text) {
  PsScanner scanner(text);
  bool afterFDArray = false, inFontDict = false;
  for (PsToken token; (token = scanner.Next()) && !token.Is("StartData");) {
    if (token.kind == Kind::String) {
      dataIsHex = token.text == "Hex";
    } else if (token.kind == Kind::Name) {
      afterFDArray |= token.text == "FDArray";
      (inFontDict ? fontDicts.back() : entries).Read(token, scanner);
    } else if (token.Is("put")) {
      inFontDict = false;
    } else if (afterFDArray && token.Is("dup") && fontDicts.size() < kMaxFontDicts &&
               BeginsFontDict(scanner)) {
      fontDicts.emplace_back();
      inFontDict = true;
    }
  }
  if (!scanner.Rest().empty()) data = scanner.Rest().substr(1);
}

CIDProgram::CIDProgram(ByteView file)
    : header_(file.Text()),
      decoded_(header_.dataIsHex ? DecodeHex(header_.data) : String()),
      data_(header_.dataIsHex ? std::string_view(decoded_) : header_.data),
      cidCount_(Unsigned(Entries()["CIDCount"])),
      fdBytes_(Unsigned(Entries()["FDBytes"])),
      gdBytes_(Unsigned(Entries()["GDBytes"])) {
  if (FontDicts().empty() || cidCount_ == 0 || cidCount_ > kMaxGlyphs || fdBytes_ > 4 ||
      gdBytes_ == 0 || gdBytes_ > 4) {
    throw DamagedData();
  }
  cidMap_ = data_.Array(Unsigned(Entries()["CIDMapOffset"]), cidCount_ + 1, fdBytes_ + gdBytes_);
}

std::optional<CIDProgram::CharString> CIDProgram::GetCharString(uint32_t cid) const {
  if (cid >= cidCount_) return std::nullopt;
  const size_t entrySize = fdBytes_ + gdBytes_;
  const ByteView entry = cidMap_.From(cid * entrySize);
  const size_t start = entry.Number(fdBytes_, gdBytes_);
  const size_t end = entry.Number(entrySize + fdBytes_, gdBytes_);
  if (start == end) return std::nullopt;
  const uint32_t fontDict = entry.Number(0, fdBytes_);
  if (fontDict >= FontDicts().size()) throw DamagedData();
  return CharString{fontDict, data_.Slice(start, end - start)};
}

uint32_t CIDProgram::DictNumber(size_t fontDict, std::string_view key) const {
  return fontDict < FontDicts().size() ? Unsigned(FontDicts()[fontDict][key]) : 0;
}

uint32_t CIDProgram::GetSubrCount(size_t fontDict) const {
  return DictNumber(fontDict, "SubrCount");
}

uint32_t CIDProgram::GetSDBytes(size_t fontDict) const { return DictNumber(fontDict, "SDBytes"); }

ByteView CIDProgram::GetSubrMap(size_t fontDict) const {
  const uint32_t count = GetSubrCount(fontDict), size = GetSDBytes(fontDict);
  if (count == 0) return {};
  if (size == 0 || size > 4) throw DamagedData();
  return data_.Array(DictNumber(fontDict, "SubrMapOffset"), count + 1, size);
}

ByteView CIDProgram::GetSubrs(size_t fontDict) const {
  const ByteView map = GetSubrMap(fontDict);
  if (map.Empty()) return {};
  const size_t size = GetSDBytes(fontDict);
  const size_t start = map.Number(0, size);
  return data_.Slice(start, map.Number(map.Size() - size, size) - start);
}

}  // namespace kerjet
