#include "cff_converter.h"

#include "font_writers.h"
#include "glyph_programs.h"
#include "source_font.h"

namespace kerjet {

struct CffConverter::Parts : Allocated {
  template <typename Source>
  Parts(const Source& source, CffConvOptions givenOptions)
      : options(std::move(givenOptions)), font(source, options), programs(font, options) {
    if (!font.cidKeyed) return;
    glyphsByCID.resize(font.Top().Integer(CffKey::CIDCount));
    for (size_t glyph = font.glyphCount; glyph-- > 0;) glyphsByCID[font.charset[glyph]] = glyph;
  }

  const CffConvOptions options;
  const SourceFont font;
  GlyphPrograms programs;
  Vector<uint16_t> glyphsByCID;  // 0 for the CIDs that the font lacks
};

CffConverter::CffConverter(platform::ByteView cff, CffConvOptions options)
    : parts_(std::make_unique<Parts>(cff, std::move(options))) {}

CffConverter::CffConverter(const CIDFontSupplier& supplier, CffConvOptions options)
    : parts_(std::make_unique<Parts>(supplier, std::move(options))) {}

CffConverter::~CffConverter() = default;

bool CffConverter::IsCIDKeyed() const { return parts_->font.cidKeyed; }

bool CffConverter::WritesCompleteFonts() const {
  return IsCIDKeyed() && (parts_->font.charstringType == 13 || parts_->options.completeCIDFont);
}

String CffConverter::CffConvDownloadGlyphs(const GlyphList& glyphs, DownloadProgress& progress,
                                           uint32_t* charstringBytes) {
  const SourceFont& font = parts_->font;
  const CffConvOptions& options = parts_->options;
  const bool type13 = font.cidKeyed && font.charstringType == 13;
  FontDownload download{font,   options,  parts_->programs,
                        glyphs, progress, {options.hex, type13 ? 1 : options.lenIV}};
  if (WritesCompleteFonts()) {
    CffWriteType13CIDFont(download);
  } else if (progress.phase == DownloadPhase::NothingSent) {
    font.cidKeyed ? CffWriteCIDFont(download) : CffWriteType1Font(download);
    progress.phase = DownloadPhase::FontSent;
  } else if (CffConvCountNewGlyphs(glyphs, progress) != 0) {
    font.cidKeyed ? CffAddCIDGlyphs(download) : CffAddType1Glyphs(download);
  }
  if (charstringBytes) *charstringBytes = download.charstringBytes;
  return download.out.Take();
}

size_t CffConverter::CffConvCountNewGlyphs(const GlyphList& glyphs,
                                           const DownloadProgress& progress) const {
  const SourceFont& font = parts_->font;
  DownloadProgress counted = progress;
  const auto isNew = [&](size_t glyph, std::string_view name) {
    return font.cidKeyed ? counted.sentGlyphs.Insert(glyph)
                         : NoteGlyphKey(font, glyph, name, counted);
  };
  size_t count = 0;
  for (size_t glyph = 0; glyphs.wholeFont && glyph < font.glyphCount; ++glyph)
    count += isNew(glyph, {});
  for (size_t i = 0; i < glyphs.ids.size(); ++i) {
    if (glyphs.ids[i] < font.glyphCount) {
      count += isNew(glyphs.ids[i], glyphs.Name(i));
    } else if (!font.cidKeyed) {
      CffConvFail(CffConvFault::NoSuchGlyph);
    }
  }
  return count;
}

String CffConverter::GlyphName(size_t glyph, std::string_view given) const {
  return parts_->font.GlyphName(glyph, given);
}

std::optional<uint32_t> CffConverter::GlyphByName(std::string_view name) const {
  return parts_->font.GlyphByName(name);
}

std::optional<uint32_t> CffConverter::GlyphByCID(uint32_t cid) const {
  const Vector<uint16_t>& glyphs = parts_->glyphsByCID;
  if (cid >= glyphs.size() || (cid != 0 && glyphs[cid] == 0)) return std::nullopt;
  return glyphs[cid];
}

}  // namespace kerjet
