/*
 * Leads codes and characters through the maps of one font to glyph ids, as the common part of the
 * string decoders. The constructor reads the font's properties; SetUp then picks the step for the
 * font's technology, which fills the maps. The look-ups use these maps mostly without testing
 * them, so set-up must come first. Glyph indexes from a subtable end in FinishGlyph or the
 * numbering, while raw codes and rearranged programs give glyph ids directly. Required turns a
 * missing map into a NoDecoder error.
 */
#include "font_decoder.h"

#include <algorithm>

#include "cjk_codes.h"
#include "cmap_choice.h"
#include "font_queries.h"
#include "recoder.h"
#include "system_code_page.h"

namespace kerjet {
namespace {

constexpr uint8_t kFirstUserLead = 0xF0;

// The range also takes in quotation marks and bullets, but GlyphOfUnit asks only about signs with
// a vertical form, which leaves U+2013, U+2014, U+2015, U+2025 and U+2026.
bool IsDashOrDots(char16_t value) { return value >= u'–' && value <= u'…'; }

// Arabic fonts from before Unicode have layouts of their own.
int32_t ArabicLayout(KJFontDict& font, int charSet) {
  const bool isSimplified = charSet == charset::kArabic;
  const std::string_view vendor = font.GetAtom(key::kj_OS2VendorID).view();
  // The vendor tag may come with or without the spaces that pad it to four characters.
  if (vendor == "MT" || vendor == "MT  ") {
    return isSimplified ? codepage::kSimplifiedArabicFontMT : codepage::kTraditionalArabicFontMT;
  }
  return isSimplified ? codepage::kSimplifiedArabicFont : codepage::kArabic;
}

}  // namespace

const KJEncoding* EncodingOfCodePage(KJFontDict& font, int32_t codePage) {
  // Required tests whether there is an answer, not its value, so flags of 0 go on to the
  // comparison below.
  const int32_t flags = *Required(HasCodePage(font, codePage));
  if (flags & kCodePageIsPlatform) return GetPredefinedEncoding(KJEncodingPlatform);
  if (flags & kCodePageIsBuiltIn) return GetPredefinedEncoding(KJEncodingFont);
  const bool isMacintosh = codePage < 0;
  const CodePageKind kind = isMacintosh ? CodePageKind::Macintosh : CodePageKind::Windows;
  // The font has the code page, but only the page of its own script equals a predefined encoding.
  if (codePage != ScriptToCodePage(font.script, kind)) return nullptr;
  return GetPredefinedEncoding(isMacintosh ? KJEncodingMacintosh : KJEncodingWindows);
}

bool IsForeignToMacJapanese(const KJEncoding& encoding, CmapIds ids) {
  const std::string_view cmapName = encoding.cmapName.view();
  return ids.IsMacintosh() && ids.encoding == KJScriptJapanese && !cmapName.empty() &&
         !cmapName.starts_with("90pv-RKSJ-");
}

// A TrueType font of a CJK script counts as having CMaps of its own, but a Type 1 font of the same
// script does so only if it has CIDs.
bool IsForeignCMapText(const KJEncoding& encoding, KJFontDict& font) {
  const bool hasOwnCMaps =
      HasCIDs(font) || (font.technology() != Technology::Type1 && IsCJKScript(font.script));
  return encoding.usesCMap && encoding.cmapName && !hasOwnCMaps &&
         CharacterSet::OfCMap(FindCMapObj(encoding.cmapName, font.context));
}

// Members are initialized in the order of their declaration, so font_ must stay declared ahead of
// those that are read from it.
FontDecoder::FontDecoder(const DecoderKey& key, const KJEncoding& encoding)
    : StringDecoder(key, encoding),
      font_(*key.font),
      script_(font_.script),
      glyphCount_(font_.GetInt(key::numglyphs).value_or(0)),
      bidiCharSet_(GetBidiCharSet(font_)),
      vertical_(key.vertical),
      numbering_(font_) {
  // Without the font's file the decoder would have no characters, and would be cached like that.
  if (IsOutOfReach(font_.fontRecord)) throw StatusError(Status::BadFont);
  if (bidiCharSet_ && fontCodePage_ == codepage::kArabic) {
    fontCodePage_ = ArabicLayout(font_, bidiCharSet_);
  }
}

// The final class has to call this: while the base constructor runs, virtual calls don't reach the
// derived set-up functions.
void FontDecoder::SetUp(const KJEncoding& encoding) {
  switch (font_.technology()) {
    case Technology::Type1:
      return SetUpType1(encoding);
    case Technology::TrueType:
      return SetUpTrueType(encoding);
    case Technology::CID:
      return SetUpCID(encoding);
    case Technology::System:
      return SetUpSystemFont(encoding);
    case Technology::Rearranged:
      return SetUpRearranged(encoding);
    default:
      throw StatusError(Status::NoDecoder);
  }
}

bool FontDecoder::UseSubtable(std::unique_ptr<CmapSubtable> subtable) {
  // The old subtable goes even when the new one is null. The symbol byte and the variant script
  // then keep their values, as they do after a subtable of another kind.
  subtable_ = std::move(subtable);
  if (!subtable_) return false;
  currencySign_ = subtable_->Ids().IsUnicode() ? CurrencySignOf(script_) : 0;
  if (subtable_->Ids().IsSymbol()) symbolHighByte_ = FindSymbolArea(*subtable_);
  if (subtable_->Ids().IsMacintoshCJK()) variantScript_ = subtable_->Ids().encoding;
  return true;
}

void FontDecoder::UseChosenSubtable(const KJEncoding& encoding) {
  const CmapIds ids = Required(ChooseCmapSubtable(font_, encoding))->record.Ids();
  Required(UseSubtable(CopyCmapSubtable(font_, ids)));
}

std::optional<GlyphTable> FontDecoder::ByteMap(Atom key) const {
  GlyphTable table;
  if (!font_.GetVal(key, table.data(), sizeof table)) return std::nullopt;
  return table;
}

void FontDecoder::SetUpCodePageTable() {
  GlyphTable table;
  // The table must be filled before the subtable is replaced, since each entry is looked up
  // through the old one.
  for (unsigned byte = 0; byte < table.size(); ++byte) table[byte] = DecodeSymbolHighByte(byte);
  codePageGlyphs_ = table;
  // Without a Unicode subtable this leaves none at all, which DecodeByCodePageTable allows for.
  UseSubtable(CopyUnicodeSubtable(font_));
}

bool FontDecoder::UseRearrangedProgram() {
  rearranged_ = font_.Get<RearrangedCodes>(key::kj_rearrangedprogram);
  return static_cast<bool>(rearranged_);
}

void FontDecoder::SetRearrangedFlags(const CMapObj& fontCMap) {
  const auto isMacJapanese = [](const CMapObj& cmap) {
    return cmap.Name().view().ends_with("pv-RKSJ-H");
  };
  KJFontDict* first = rearranged_->FirstFont();
  const int32_t macCodePage = ScriptToCodePage(script_, CodePageKind::Macintosh);
  // If the font's own CMap has vertical codes, Variant may put them in. Otherwise they can only
  // occur in the text, and DecodeRearrangedViaCID must turn them back. Both rearranged_ and cmap_
  // have to be set by now.
  if ((first && &fontCMap == FindCMapForCodePage(*first, macCodePage, false, true)) ||
      (script_ == KJScriptJapanese && isMacJapanese(fontCMap))) {
    variantScript_ = script_;
  } else {
    tryVerticalRows_ = cmap_ && isMacJapanese(*cmap_);
  }
}

Code FontDecoder::Variant(Code code, bool verticalForm) const {
  return vertical_ || verticalForm ? VerticalVariant(variantScript_, code) : code;
}

uint32_t FontDecoder::DecodeByCmap(const CmapSubtable& subtable, Code code, bool verticalForm) {
  if (!code) return 0;
  // IndexOfUnit reads subtable_, so it may serve only when that is the subtable passed in.
  const uint16_t index = subtable.Ids().IsUnicode() && &subtable == subtable_.get()
                             ? IndexOfUnit(code.Value())
                             : subtable.GlyphOf(Variant(code, verticalForm).Value());
  return FinishGlyph(index, verticalForm);
}

uint32_t FontDecoder::GlyphOfUnit(char16_t value, bool verticalForm) {
  const uint16_t index = IndexOfUnit(value);
  if (index && (vertical_ || verticalForm) && verticalForms_.FormOf(font_, index) == index) {
    // In a font with 'vert', a character without a vertical form looks right as it is: Traditional
    // Chinese has its commas in the middle. But such fonts expect the layout to rotate dashes and
    // dots.
    const char16_t form = VerticalFormCharacter(value);
    // In vertical text U+2026 is replaced by U+FE19 even in a font with 'vert', but U+3001 by
    // U+FE11 only in a font without it.
    const bool isWanted = form && (IsDashOrDots(value) || !verticalForms_.AreIn(font_));
    // This glyph is vertical already and skips FinishGlyph. If the font lacks the form, the
    // ordinary glyph is used below.
    if (const uint16_t found = isWanted ? subtable_->GlyphOf(form) : 0)
      return numbering_.IdOf(found);
  }
  return FinishGlyph(index, verticalForm);
}

uint32_t FontDecoder::DecodeSymbolCmap(char16_t value) {
  // U+0041 and U+F041 both look up byte 0x41, while U+0141 gives 0.
  return value >> 8 == 0x00 || value >> 8 == 0xF0 ? DecodeSymbolHighByte(value & 0xFF) : 0;
}

uint32_t FontDecoder::DecodeRawCode(Code code) const {
  // A single byte of 0xF0 or more is no user code and passes unchanged; 0xF040 becomes 0 if the
  // font refuses such codes.
  const bool isUserCode = code.IsTwoBytes() && code.First() >= kFirstUserLead;
  return isUserCode && font_.fontRecord.refusesUserCodes ? 0 : code.Value();
}

uint32_t FontDecoder::DecodeByGlyphName(char16_t value) {
  // Eth and D with stroke look alike, and so do the bullet and the middle dot.
  static constexpr CodePair kAlternates[] = {{0x0110, 0x00D0}, {0x2022, 0x00B7}};

  if (!glyphsByName_) return 0;
  std::optional<uint32_t> glyph;
  if (value >> 8 == 0xE0 && privateUseGlyphs_) {
    glyph = (*privateUseGlyphs_)[value & 0xFF];
  } else if (!(glyph = glyphsByName_->FindGlyph(value))) {
    if (const char16_t alternate = Partner(kAlternates, value))
      glyph = glyphsByName_->FindGlyph(alternate);
  }
  // No entry and an entry for the missing glyph count alike, and both let a Unicode subtable have
  // the last word.
  const bool isMissing = glyph.value_or(notdefGlyph_) == notdefGlyph_;
  if (isMissing && subtable_ && subtable_->Ids().IsUnicode())
    return FinishGlyph(IndexOfUnit(value));
  return glyph.value_or(notdefGlyph_);
}

Decoded FontDecoder::DecodeCharacters(CodeBytes characters) {
  if (!hasUTF16Decoder_ || characters.empty()) return {};
  try {
    const KJEncoding* utf16 = GetPredefinedEncoding(KJEncodingUTF16BigEndian);
    const Decoded decoded = GetStringDecoder(font_, utf16, vertical_)->Decode(characters);
    // The characters must make up one glyph together. If the decoder stops after the first two of
    // four bytes, the result is empty.
    return decoded.used == characters.size() ? decoded : Decoded();
  } catch (const StatusError& error) {
    // Only NoDecoder is remembered and spares later calls the attempt; after another error the
    // next call tries again.
    hasUTF16Decoder_ = error.status != Status::NoDecoder;
    return {};
  }
}

uint32_t FontDecoder::DecodeByCodePageTable(char16_t value) {
  // U+05D0 becomes 0xE0 in a Hebrew layout and picks that entry of the table. Byte 0 means that
  // the layout lacks the character.
  const uint8_t byte = UnicodeToBidiCode(fontCodePage_, value);
  const uint32_t glyph = byte ? (*codePageGlyphs_)[byte] : notdefGlyph_;
  return glyph == 0 && subtable_ ? FinishGlyph(IndexOfUnit(value)) : glyph;
}

Decoded FontDecoder::DecodeRearranged(CodeBytes text, bool verticalForm) {
  Decoded decoded = rearranged_->MapCode(text, vertical_ || verticalForm, font_);
  // At least one byte must be used, or a caller would never advance, and no more than the text
  // has. The text must not be empty, because the upper limit would then fall below the lower.
  decoded.used = std::clamp<size_t>(decoded.used, 1, text.size());
  return decoded;
}

Decoded FontDecoder::DecodeRearrangedViaCID(CodeBytes text) {
  MappedCode mapped;
  // A vertical code is first tried as its horizontal one, with the vertical form asked for later.
  // If that has no CID, the text is mapped as it stands.
  if (const Code horizontal = HorizontalShiftJISCode(Code::Head(text));
      horizontal && tryVerticalRows_) {
    mapped = cmap_->MapCode(horizontal.Bytes());
  }
  const bool verticalForm = mapped.HasCID();
  if (!verticalForm) mapped = cmap_->MapCode(text);
  const Code code = mapped.HasCID() ? reverseCMap_->GetCode(mapped.CID(), true).code : Code();
  // The length is that of the code in the text, not of the font's code, and it is passed on even
  // when the glyph is 0, so that decoding can continue.
  return {code ? DecodeRearranged(Variant(code).Bytes(), verticalForm).glyph : 0, mapped.length};
}

}  // namespace kerjet
