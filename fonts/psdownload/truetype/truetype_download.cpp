/*
 * Holds what the TrueType kinds of download share, and picks the kind for a request.
 * DownloadGlyphs turns a request for the whole font into a list of ids and hands it to the derived
 * class's Send, which has helpers here to leave out glyphs that the printer has, to name glyphs
 * and to fill the Encoding. The phase moves on only when Send returns, so a first download that
 * throws leaves IsFirstDownload true.
 */
#include "truetype_download.h"

#include <algorithm>
#include <numeric>

#include "metric_tables.h"
#include "post_table.h"
#include "truetype_kinds.h"

namespace kerjet {
namespace {

constexpr uint32_t kMaxGlyphCount = 0xFFFF;

}  // namespace

// The larger of the record's count and the font's own is taken, up to 65535. The font's count is
// read from tables_, which must therefore be declared before glyphCount_.
TrueTypeDownload::TrueTypeDownload(const TrueTypeRecord& record)
    : record_(record),
      tables_(record.file.Empty() ? Sfnt() : Sfnt(record.file, record.directoryOffset)),
      glyphCount_(
          std::clamp<uint32_t>(record.glyphCount, SfntGlyphCount(tables_), kMaxGlyphCount)) {
  if (glyphCount_ == 0) throw DownloadError(DownloadStatus::BadTable);
  // Reserves the name, so that no other glyph can get it from a caller or from 'post'.
  takenKeys_.insert(keys_[record.notdefGlyph] = ".notdef");
}

uint32_t TrueTypeDownload::DownloadGlyphs(DownloadFont& font, const GlyphList& glyphs) {
  Vector<uint32_t> all(glyphs.wholeFont ? glyphCount_ : 0);
  std::iota(all.begin(), all.end(), 0);
  // The list only refers to the ids, so `all` has to live until Send returns.
  const uint32_t vm = Send(font, glyphs.wholeFont ? GlyphList{.ids = all} : glyphs);
  progress.phase = DownloadPhase::FontSent;
  return vm;
}

void TrueTypeDownload::UndefineFont(DownloadFont& font) {
  if (!IsFirstDownload()) ChannelFormatLine(font.Channel(), "%s UDF", PSName(font.Name()));
}

void TrueTypeDownload::CheckGlyphIds(const GlyphList& glyphs) const {
  if (std::ranges::any_of(glyphs.ids, [&](uint32_t id) { return id >= glyphCount_; }))
    throw DownloadError(DownloadStatus::BadArgument);
}

bool TrueTypeDownload::MustSend(const DownloadFont& font, uint32_t glyph) {
  // Insert comes first so that the mark is set even if the client isn't incremental and the answer
  // is true anyway.
  return progress.sentGlyphs.Insert(glyph) || !font.Client().incremental;
}

uint32_t TrueTypeDownload::CountUnsent(const DownloadFont& font, const GlyphList& glyphs) const {
  if (glyphs.wholeFont) return glyphCount_;
  // A copy, since an estimate must not mark anything. It also catches repeats: 36, 74, 36 count as
  // 2 for an incremental client.
  BitSet seen = progress.sentGlyphs;
  return static_cast<uint32_t>(std::ranges::count_if(glyphs.ids, [&](uint32_t id) {
    return id < glyphCount_ && (seen.Insert(id) || !font.Client().incremental);
  }));
}

std::string_view TrueTypeDownload::PostName(uint32_t glyph) {
  if (!postNames_) postNames_ = ReadPostGlyphNames(tables_.Table("post"_tag));
  return glyph < postNames_->size() && IsRegularName((*postNames_)[glyph]) ? (*postNames_)[glyph]
                                                                           : "";
}

const String& TrueTypeDownload::GlyphKey(const DownloadFont& font, const GlyphList& glyphs,
                                         size_t i) {
  const uint32_t glyph = glyphs.ids[i] < glyphCount_ ? glyphs.ids[i] : record_.notdefGlyph;
  if (const auto known = keys_.find(glyph); known != keys_.end()) return known->second;

  const std::string_view given = glyphs.Name(i).substr(0, kMaxPSNameLength);
  String key(font.UsesGlyphNames() && !given.empty() ? given : PostName(glyph));
  if (key.empty()) key = given;
  if (key.empty() || IsReservedGlyphName(key) || takenKeys_.contains(key))
    key = FormatText("g%ld", glyph);
  // If glyph 74 can't have its name it becomes g74, and g74.1 if another glyph was given the name
  // g74. The insertion that ends the loop also reserves the key.
  for (int variant = 1; !takenKeys_.insert(key).second; ++variant)
    key = FormatText("g%ld.%d", glyph, variant);
  return keys_[glyph] = std::move(key);
}

void TrueTypeDownload::UpdateEncoding(DownloadFont& font, const GlyphList& glyphs) {
  const auto isInEncoding = [](uint16_t code) { return code < 256; };
  if (font.EncodingText().empty() && std::ranges::any_of(glyphs.codes, isInEncoding))
    font.DownloadEncodingEntries(glyphs, [&](size_t i) { return GlyphKey(font, glyphs, i); });
}

std::string_view TrueTypeDownload::EncodingOf(const DownloadFont& font) {
  return font.EncodingText().empty() ? kNotdefEncodingText : font.EncodingText();
}

std::unique_ptr<DownloadFontState> NewTrueTypeKind(DownloadClient& client,
                                                   const FontRequest& request,
                                                   const TrueTypeRecord& record) {
  using enum DownloadKind;
  switch (request.kind) {
    case Type42:
    case CIDType42Horizontal:
    case CIDType42Vertical:
      return NewType42DownloadFont(request.kind, record);
    case TrueTypeFile:
      return NewTrueTypeDownloadFont(record);
    default:
      break;
  }
  // The kinds above get by with the font file; those below draw their glyphs through the source.
  if (!record.source) throw DownloadError(DownloadStatus::NoFont);
  switch (request.kind) {
    case TrueTypeAsCID:
      return NewTTCIDDownloadFont(record);
    case TrueTypeAsType1:
      return NewTTType1DownloadFont(record);
    case Bitmaps:
      return NewType3DownloadFont(record);
    case MixedBitmapsAndOutlines:
      return NewMixedDownloadFont(client, request, record);
    default:
      throw DownloadError(DownloadStatus::NoFont);
  }
}

}  // namespace kerjet
