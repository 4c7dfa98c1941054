// The set-up mirrors that of the decoders: it reverses the map that they would read, and undoes
// what they would do to a code before the look-up.
#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "font_decoder.h"
#include "font_queries.h"
#include "glyph_coder.h"
#include "rearranged_codes.h"
#include "working_set.h"

namespace kerjet {

// The first map that fits ends the set-up, and what it leaves in `codes_` and `adjust_` must
// belong together: `codes_` turns the glyph into a code, `adjust_` turns that code into the
// target's.
GlyphCoder::GlyphCoder(KJFontDict& font, const KJEncoding& target, bool option)
    : font_(font),
      target_(target),
      option_(option),
      targetCodePage_(GetEncodingCodePage(target, &font)),
      numbering_(font) {
  // Comes before the other steps because it supplies `fontCodePage_`, which they read, and because
  // it throws NoDecoder when the font can't show text in the target at all.
  const Locked<StringDecoder> decoder = GetStringDecoder(font, &target, false, option);
  fontCodePage_ = decoder->FontCodePage();
  // The table is indexed by the target's own bytes, so its reverse needs no adjustment: if entry
  // 0x41 holds glyph 36, glyph 36 gives 0x41.
  if (const GlyphTable* table = decoder->CodeTable()) {
    codes_ = NewRevcmapTable(*table);
    return;
  }

  if (IsForeignCMapText(target, font)) return;

  const KJEncoding* encoding = &target;
  // A null result means that the font has no encoding for this code page. Such a target is reached
  // only by SetUpForeignCodePage, and the constructor fails if that finds no map.
  if (target.codePage != kNoCodePage) encoding = EncodingOfCodePage(font, target.codePage);
  if (!encoding) {
    Required(SetUpForeignCodePage(target.codePage));
    return;
  }
  // This fills `codes_` only for CID fonts. Other CJK fonts get just `codesOfCIDs_` here and go on
  // to the general set-up, hence the test of `codes_` that follows.
  if (!option && IsCJKScript(font.script) && !target.IsUTF16()) SetUpCJK(*encoding);
  if (codes_) return;
  IsUnicodeText(*encoding) ? SetUpForUnicode(*encoding) : SetUpForBytes(*encoding);
}

// A null subtable gives false and changes nothing, so callers can chain one attempt after another.
bool GlyphCoder::ReverseSubtable(const std::unique_ptr<CmapSubtable>& subtable,
                                 bool keepDuplicates) {
  if (!subtable) return false;
  codes_ = NewSfntRevcmap(*subtable, keepDuplicates);
  codesAreByIndex_ = true;
  if (subtable->Ids().IsSymbol()) symbolHighByte_ = FindSymbolArea(*subtable);
  return true;
}

bool GlyphCoder::ReverseCMap(CMapObj* cmap, bool keepDuplicates) {
  if (cmap) codes_ = NewRevcmapCMap(*cmap, keepDuplicates);
  return cmap;
}

// Goes from a code to a CID by `from`, then from that CID to a code by the reverse of `to`. Both
// CMaps must therefore number the same character collection, or the CIDs in the middle would mean
// different glyphs.
void GlyphCoder::AdjustThroughCMaps(CMapObj* from, CMapObj* to) {
  adjustFrom_ = Required(from);
  adjustTo_ = NewRevcmapCMap(*Required(to));
  adjust_ = &GlyphCoder::CodeViaCMap;
}

bool GlyphCoder::SetUpForeignCodePage(int32_t codePage) {
  // A subtable for the code page is tried only if the font has no Unicode subtable; otherwise the
  // last step uses the Unicode one with a translator.
  if (!CopyUnicodeSubtable(font_) && ReverseSubtable(CopyCodePageSubtable(font_, codePage), true))
    return true;
  if (font_.technology() == Technology::CID &&
      ReverseCMap(FindCMapForCodePage(font_, codePage, false, /*strict=*/true), false)) {
    return true;
  }
  fromUnicode_ = GetSharedCIDTranslator(codePage);
  adjust_ = &GlyphCoder::UnicodeToCodePageByTranslator;
  // The translator is tested first, so without one no subtable is copied. `adjust_` is already set
  // when this gives false, but the caller then abandons the whole coder.
  return fromUnicode_ && ReverseSubtable(CopyUnicodeSubtable(font_), true);
}

void GlyphCoder::SetUpCJK(const KJEncoding& encoding) {
  CMapObj* cmap = IsUnicodeText(encoding) ? FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing)
                                          : FindCMapOfText(font_, encoding, false);
  if (!cmap) return;
  cmapOfTarget_ = cmap;
  codesOfCIDs_ = NewRevcmapCMap(*cmap, /*keepDuplicates=*/true);
  // Glyph ids of CID-keyed fonts are CIDs, so the same reverse map serves for glyphs. It is copied
  // because each member owns its map.
  if (font_.technology() == Technology::CID) codes_ = std::make_unique<Revcmap>(*codesOfCIDs_);
}

// ---- UCS-2 and UTF-16 targets ----

void GlyphCoder::SetUpForUnicode(const KJEncoding& encoding) {
  switch (font_.technology()) {
    case Technology::Type1:
      glyphNames_ = Required(font_.Get<AtomArrayObj>(key::charstringnames));
      builtIn_ = std::make_unique<GlyphCoder>(font_, *GetPredefinedEncoding(KJEncodingFont), false);
      // Nothing is required of these maps, unlike for CID fonts below, since a Type 1 font still
      // has its glyph names and `builtIn_`.
      if (font_.fontRecord.isCFF) SetUpCodePageMaps();
      return;
    case Technology::TrueType:
      return SetUpTrueTypeForUnicode(encoding);
    case Technology::CID:
      SetUpCodePageMaps();
      Required(codes_ || macCodes_);
      return;
    case Technology::System:
      return SetUpSystemFontForUnicode();
    default:
      return SetUpRearranged();
  }
}

void GlyphCoder::SetUpCodePageMaps() {
  if (!ReverseSubtable(CopyUnicodeSubtable(font_), true) && font_.technology() == Technology::CID) {
    ReverseCMap(FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing), true);
  }
  // `macCodes_` stays null for UCS-2, so a CID font with such a target depends on `codes_` alone.
  if (!target_.IsUTF16()) return;
  if (const auto subtable = CopyMacintoshCJKSubtable(font_)) {
    macCodes_ = NewSfntRevcmap(*subtable, false);
    macCodesAreByIndex_ = true;
  } else if (font_.technology() == Technology::CID) {
    const int32_t codePage = ScriptToCodePage(font_.script, CodePageKind::Macintosh);
    CMapObj* cmap = FindCMapForCodePage(font_, codePage, false, /*strict=*/true);
    if (cmap) macCodes_ = NewRevcmapCMap(*cmap);
  }
}

void GlyphCoder::SetUpTrueTypeForUnicode(const KJEncoding& encoding) {
  const CmapIds ids = Required(ChooseCmapSubtable(font_, encoding))->record.Ids();
  if (ids.IsUnicode()) {
    SetUpCodePageMaps();
    Required(codes_.get());
    return;
  }
  Required(ReverseSubtable(CopyCmapSubtable(font_, ids), true));
  const bool isBidi = GetBidiCharSet(font_);
  if (ids.IsSymbol() && !isBidi && !IsSymbolFamily(font_)) {
    // UTF-16 keeps the symbols in the private-use area.
    if (!target_.IsUTF16()) adjust_ = &GlyphCoder::ZeroHighByte;
    return;
  }
  // Without a symbol area there is no high byte to remove, so the codes stand as they are and
  // `codesCodePage_` keeps its default, Unicode.
  if (ids.IsSymbol() && symbolHighByte_ == 0) return;
  if (ids.IsSymbol() || isBidi) {
    // A symbol subtable that gets here without a bidi character set belongs to a symbol family,
    // because the others have returned above.
    codesCodePage_ = isBidi ? fontCodePage_ : codepage::kSymbolFont;
    adjust_ = &GlyphCoder::ByteToUnicodeByCodePage;
    return;
  }

  // A Macintosh subtable that says "Roman" may hold any single-byte script.
  const bool isOfFontScript = ids.IsMacintosh() && ids.encoding == KJScriptRoman;
  codesCodePage_ = isOfFontScript ? ScriptToCodePage(font_.script, CodePageKind::Macintosh)
                                  : CmapIdsToCodePage(ids.platform, ids.encoding);
  if (font_.script == KJScriptRoman) glyphNames_ = font_.Get<AtomArrayObj>(key::charstringnames);
  toUnicode_ = GetSharedUnicodeTranslator(codesCodePage_);
  adjust_ = &GlyphCoder::CodeToUnicodeByTranslator;
  // Only a UTF-16 target may go without a translator. `adjust_` is then set while `toUnicode_` is
  // null.
  Required(toUnicode_ || target_.IsUTF16());
}

void GlyphCoder::SetUpSystemFontForUnicode() {
  codesCodePage_ = fontCodePage_;
  CMapObj* fontCMap = IsCJKScript(font_.script) ? FindOwnCMap(font_) : nullptr;
  // True when the font's CMap isn't the standard one of its code page. With the standard one, a
  // UTF-16 target takes the translator below instead of a reversed CMap.
  const bool hasOwnCodes =
      fontCMap != FindCMapForCodePage(font_, fontCodePage_, false, /*strict=*/true);
  if (fontCMap && (hasOwnCodes || !target_.IsUTF16()) &&
      ReverseCMap(FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing), true)) {
    systemFontCMap_ = fontCMap;
    codesCodePage_ = codepage::kUnicode;
    return;
  }
  toUnicode_ = GetSharedUnicodeTranslator(fontCodePage_);
  adjust_ = &GlyphCoder::CodeToUnicodeByTranslator;
  Required(toUnicode_ || target_.IsUTF16());
}

// ---- Other targets ----

void GlyphCoder::SetUpForBytes(const KJEncoding& encoding) {
  switch (font_.technology()) {
    case Technology::Type1:
      Required(ReverseSubtable(CopyUnicodeSubtable(font_), true));
      return SetUpFromUnicode(encoding);
    case Technology::TrueType:
      return SetUpTrueTypeForBytes(encoding);
    case Technology::CID:
      // This CMap maps the target's own codes, so its reverse needs no adjustment. The Unicode
      // subtable needs one, and the font's own CMap is the last resort.
      if (ReverseCMap(FindCMapOfText(font_, encoding, false), false)) return;
      if (ReverseSubtable(CopyUnicodeSubtable(font_), true)) return SetUpFromUnicode(encoding);
      Required(ReverseCMap(FindOwnCMap(font_), false));
      return;
    case Technology::System:
      if (IsCJKScript(font_.script) && IsIdentityEncoding(encoding))
        AdjustThroughCMaps(FindOwnCMap(font_), FindCMapObj(encoding.cmapName, font_.context));
      return;
    case Technology::Rearranged:
      return SetUpRearranged();
    default:
      throw StatusError(Status::NoDecoder);
  }
}

void GlyphCoder::SetUpTrueTypeForBytes(const KJEncoding& encoding) {
  const CmapChoice choice = *Required(ChooseCmapSubtable(font_, encoding));
  const CmapIds ids = choice.record.Ids();
  Required(ReverseSubtable(CopyCmapSubtable(font_, ids), true));
  // For such an encoding the values of a Unicode subtable are passed on unadjusted.
  const bool isHostCodes = encoding.kind == EncodingKind::Custom && !choice.throughCMap &&
                           !IsPredefinedEncoding(encoding, KJEncodingFont);

  if (ids.IsUnicode()) {
    if (!isHostCodes) SetUpFromUnicode(encoding);
  } else if (ids.IsWindowsCJK() && choice.throughCMap && encoding.cmapName) {
    AdjustThroughCMaps(FindDefaultCMap(CmapIdsToCodePage(ids.platform, ids.encoding)),
                       FindCMapObj(encoding.cmapName, font_.context));
  } else if (IsForeignToMacJapanese(encoding, ids) ||
             (ids.IsMacintoshCJK() && IsIdentityEncoding(encoding))) {
    AdjustThroughCMaps(FindOwnCMap(font_), FindCMapObj(encoding.cmapName, font_.context));
  } else if (ids.IsSymbol() && GetBidiCharSet(font_)) {
    fromUnicode_ = Required(GetSharedCIDTranslator(targetCodePage_));
    codesCodePage_ = fontCodePage_;
    adjust_ = symbolHighByte_ ? &GlyphCoder::ByteViaUnicodeToCodePage
                              : &GlyphCoder::UnicodeToCodePageByTranslator;
  } else if (ids.IsSymbol()) {
    adjust_ = &GlyphCoder::StripSymbolHighByte;
  }
}

// Sets the adjustment for a reverse map that gives Unicode values.
void GlyphCoder::SetUpFromUnicode(const KJEncoding& encoding) {
  if (encoding.cmapName && IsCJKScript(font_.script)) {
    CMapObj* cmap = Required(FindCMapObj(encoding.cmapName, font_.context));
    // An identity CMap names no collection to look up, so the font's own Unicode CMap supplies the
    // CIDs. The CID is then the code: CID 1200 gives 0x04B0.
    return AdjustThroughCMaps(cmap->IsIdentity()
                                  ? FindUnicodeCMap(font_, UnicodeCMapForm::Horizontal)
                                  : FindUnicodeCMapOfCollection(*cmap),
                              cmap);
  }
  const std::optional<KJLogFont>& logFont = font_.fontRecord.logFont;
  const bool isCID = font_.technology() == Technology::CID;
  // For fonts that aren't CID-keyed this also guarantees that `logFont` has a value when it is
  // dereferenced below.
  if (encoding.kind != EncodingKind::Macintosh &&
      (isCID ? IsCJKScript(font_.script) : logFont.has_value())) {
    system_.emplace(isCID ? CharSetOfScript(font_.script) : logFont->charSet);
    adjust_ = &GlyphCoder::UnicodeToMultiByte;
    // If the system lacks the code page, control falls through and a later branch replaces
    // `adjust_`.
    if (system_->IsAvailable()) return;
  }
  if (IsCJKScript(font_.script)) {
    CMapObj* cmap = Required(FindDefaultCMap(targetCodePage_));
    return AdjustThroughCMaps(FindUnicodeCMapOfCollection(*cmap), cmap);
  }
  if (targetCodePage_ != codepage::kWestern) fromUnicode_ = GetSharedCIDTranslator(targetCodePage_);
  // Windows-1252 serves the Western code page, and also any other for which no translator was
  // found.
  adjust_ =
      fromUnicode_ ? &GlyphCoder::UnicodeToCodePageByTranslator : &GlyphCoder::UnicodeToWin1252;
}

// ---- Rearranged fonts ----

void GlyphCoder::SetUpRearranged() {
  const Ref<RearrangedCodes> program =
      Required(font_.Get<RearrangedCodes>(key::kj_rearrangedprogram));
  KJFontDict& first = *Required(program->FirstFont());
  CMapObj* fontCMap = FindOwnCMap(font_);

  const KJEncoding* encoding = program->FirstEncoding();
  if (!encoding) encoding = GetPredefinedEncoding(KJEncodingPlatform);
  if (IsIdentityEncoding(*encoding)) encoding = GetPredefinedEncoding(KJEncodingUTF16BigEndian);
  // `component_` keeps a reference to this encoding, so the encoding must outlive it. The order of
  // the two members in the class sees to that.
  componentEncoding_ = KeepEncoding(encoding);
  component_ = std::make_unique<GlyphCoder>(first, *componentEncoding_, false);
  fromComponentCodes_ =
      Recoder(CharacterSet::Of(*componentEncoding_, first), CharacterSet::Of(target_, font_));
  if (first.technology() == Technology::CID && fontCMap != FindOwnCMap(first)) {
    // For an identity CMap or none, null is passed and `codes_` stays empty.
    ReverseCMap(fontCMap && !fontCMap->IsIdentity() ? fontCMap : nullptr, false);
  }

  const WorkingSet cmapsAndDecoders;
  // Every code of the font is tried. Of those that share a glyph, the one with the most natural
  // character wins, or else the first.
  const Recoder toUnicode(CharacterSet::Of(*componentEncoding_, first), {codepage::kUnicode});
  // A code that gives no character, or more than one UTF-16 unit, such as a surrogate pair, scores
  // 0.
  const auto preferenceOf = [&](Code code) {
    const CodeRun character = toUnicode.Recode(code.Bytes());
    return character.Bytes().size() == 2
               ? GetUnicodePreference(UnitAt(character.Bytes(), 0, ByteOrder::HighFirst))
               : 0;
  };
  const auto record = [&](Code code) {
    const Decoded decoded = program->MapCode(code.Bytes(), false, font_);
    // A value counts only if all its bytes form one code. If 0x41 is a code by itself, 0x4142 uses
    // one byte of two and is dropped; the first loop has recorded 0x41 already.
    if (!decoded.glyph || decoded.used != code.Length()) return;
    const auto [held, isNew] = rearrangedCodes_.emplace(decoded.glyph, code);
    // The comparison is strict, so ties keep the earlier code: with preferences 3, 5 and 5 the
    // second code stays. One-byte codes are tried first and so win ties against two-byte ones.
    if (!isNew && preferenceOf(code) > preferenceOf(held->second)) held->second = code;
  };
  for (unsigned value = 0; value <= UINT8_MAX; ++value) record(Code::OneByte(value));
  // `value` is wider than 16 bits because a uint16_t would wrap to 0 after 0xFFFF and never end
  // the loop.
  for (unsigned value = 0; fontCMap && value <= UINT16_MAX; ++value) {
    if (fontCMap->InCodeSpace(value)) record(Code::TwoBytes(value));
  }
}

}  // namespace kerjet
