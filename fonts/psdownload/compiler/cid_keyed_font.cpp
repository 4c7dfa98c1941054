// Converts a CID-keyed font. Font dictionaries that no glyph uses are left out.

#include <algorithm>
#include <numeric>

#include "cid_data.h"
#include "dict_writer.h"
#include "font_set.h"
#include "glyph_store.h"
#include "standard_subrs.h"

namespace kerjet {
namespace {

// 0 0 hsbw endchar, for a font that lacks CID 0.
constexpr uint8_t kEmptyGlyph[] = {139, 139, 13, 14};

// Ascending, from 0.
Vector<uint16_t> WantedCIDs(const FontSubsetRequest* request, size_t cidCount) {
  // A subset starts with the single CID 0, so that glyph 0 is there even if the request lacks it.
  // Codes 7 3 7 give 0 3 7; sorting has to come before unique, which drops only adjacent
  // duplicates.
  Vector<uint16_t> cids(request ? 1 : cidCount);
  std::iota(cids.begin(), cids.end(), 0);
  if (!request) return cids;
  cids.insert(cids.end(), request->codes.begin(), request->codes.end());
  std::ranges::sort(cids);
  cids.erase(std::unique(cids.begin(), cids.end()), cids.end());
  return cids;
}

}  // namespace

// Converts the glyphs before writing the font dictionaries, because the glyphs show which
// dictionaries are used. During conversion cids and dicts grow together, one element for each
// glyph.
void CompileCIDKeyedFont(const FontCompilation& job) {
  const auto& [font, request, entry, set, messages] = job;
  if (font.cidDataIsHex) messages.ParseFatal("unimplemented StartData type");
  const CIDData data(font, messages);
  const auto writer = [&job](const KeywordValues& keys) {
    return DictWriter(keys, job.set.strings, job.messages);
  };
  font.keys.Value(Keyword::Registry);  // without ROS the result would pass for a name-keyed font
  writer(font.keys).EmitCIDTopDict(entry.topDict);

  Vector<IndexBuilder> subrs;
  for (size_t dict = 0; dict < font.fontDicts.size(); ++dict) {
    if (!font.fontDicts[dict].Seen(Keyword::StdVW))
      messages.ParseWarning("no /StdVW in fd[%d]", dict);
    subrs.push_back(data.ReadFDSubrs(dict, false));
    // Keeps one element for each font dictionary, so that the dictionary's number stays a valid
    // index into subrs.
    if (subrs.back().Count() == 0) subrs.back() = MakeStandardSubrs(1, true);
  }

  GlyphStore store(1, messages);
  Vector<uint16_t> cids;
  Bytes dicts, charstring;
  for (uint16_t cid : WantedCIDs(request, data.CIDCount())) {
    std::optional<uint8_t> dict = data.ReadGlyph(cid, charstring);
    // Other CIDs without a glyph are skipped, but CID 0 gets the empty glyph and font dictionary
    // 0, since a CFF font must have a glyph 0.
    if (!dict && cid != 0) continue;
    if (!dict) charstring.assign(std::begin(kEmptyGlyph), std::end(kEmptyGlyph));
    dicts.push_back(dict.value_or(0));
    store.ConvertCharstring(platform::ByteView(charstring), subrs[dicts.back()],
                            {CharstringKey::kCID, cid}, dicts.back());
    cids.push_back(cid);
  }
  // CFF counts glyphs in 16 bits, so 65536 CIDs would not fit.
  if (cids.size() > UINT16_MAX) messages.CompilerFatal("too many glyphs");

  for (size_t dict = 0; dict < font.fontDicts.size(); ++dict) {
    if (std::ranges::find(dicts, dict) == dicts.end()) continue;
    // The size is the place that the next line fills. If the glyphs use dictionaries 1 and 3 and
    // fdArray starts empty, 1 becomes 0 and 3 becomes 1.
    std::ranges::replace(dicts, dict, entry.fdArray.size());  // never to a number yet to come
    FontSetEntry::FontDict& written = entry.fdArray.emplace_back();
    writer(font.fontDicts[dict]).EmitFontDict(written.fontDict, font.keys);
    writer(font.fontDicts[dict]).EmitPrivateDict(written.privateDict);
    // The store still knows the glyphs by the old dictionary number, under which they were
    // converted.
    store.ChooseWidths(static_cast<uint8_t>(dict), written.privateDict);
  }
  // Waits until ChooseWidths has run for the dictionaries in use.
  for (size_t glyph = 0; glyph < cids.size(); ++glyph) store.Collect(glyph, entry.charStrings);
  // A CFF charset leaves out glyph 0, which is CID 0 here because cids ascend from it.
  entry.charset = set.tables.CharsetTableFind(std::span(cids).subspan(1), true);
  entry.fdSelect = set.tables.FDSelectTableFind(dicts);
}

}  // namespace kerjet
