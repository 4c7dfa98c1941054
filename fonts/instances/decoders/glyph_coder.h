// Translates the glyphs of a font into the codes of one target encoding: a reverse map finds the
// glyph's code in the font's own map, and an adjustment converts it into the target's.
#pragma once

#include <memory>
#include <optional>

#include "cmap_obj.h"
#include "encoding.h"
#include "font_dict.h"
#include "font_glyphs.h"
#include "recoder.h"
#include "revcmap.h"
#include "supplementary_characters.h"
#include "system_code_page.h"
#include "transcoder.h"
#include "translator.h"
#include "uni_translator.h"

namespace kerjet {

class GlyphCoder : public Allocated {
 public:
  // Refers to the font and the encoding. Throws StatusError when the font's codes can't be
  // reversed.
  GlyphCoder(KJFontDict& font, const KJEncoding& target, bool option);

  // The glyph's code in the target's byte order; empty when the glyph has none.
  CodeRun Translate(uint32_t glyph, uint32_t flags);

  // From the CIDs of a CJK font's script to the target's codes, high byte first. Null for other
  // fonts, for UTF-16 targets, and without the CMap.
  const Revcmap* CodesOfCIDs() const { return codesOfCIDs_.get(); }
  CMapObj* CMapOfTarget() const { return cmapOfTarget_; }  // which CodesOfCIDs reverses

 private:
  using Adjustment = Code (GlyphCoder::*)(Code);

  // ---- glyph_coder_setup.cpp ----

  bool SetUpForeignCodePage(int32_t codePage);
  void SetUpCJK(const KJEncoding& encoding);
  void SetUpForUnicode(const KJEncoding& encoding);
  void SetUpTrueTypeForUnicode(const KJEncoding& encoding);
  void SetUpSystemFontForUnicode();
  void SetUpCodePageMaps();
  void SetUpForBytes(const KJEncoding& encoding);
  void SetUpTrueTypeForBytes(const KJEncoding& encoding);
  void SetUpFromUnicode(const KJEncoding& encoding);
  void SetUpRearranged();
  void AdjustThroughCMaps(CMapObj* from, CMapObj* to);
  bool ReverseSubtable(const std::unique_ptr<CmapSubtable>& subtable, bool keepDuplicates);
  bool ReverseCMap(CMapObj* cmap, bool keepDuplicates);

  // ---- glyph_coder.cpp ----

  // The code by which the font shows just this glyph.
  CodeRun TranslateExactly(uint32_t glyph, uint32_t flags);
  CodeRun TranslateByMaps(uint32_t glyph, uint32_t flags);
  CodeRun TranslateByCharacter(uint32_t glyph, uint32_t flags);
  // Nothing when the maps have no code for the glyph.
  std::optional<CodeRun> TranslateToUTF16(uint32_t glyph, uint32_t flags);
  CodeRun Transcoded(Code code, int32_t codePage);
  CodeRun TranslateRearranged(uint32_t glyph, uint32_t flags);
  Code UnicodeOfName(uint32_t glyph);
  Code CharacterOfOwnCID(uint32_t glyph) const;
  Code CodeOfSystemGlyph(uint32_t glyph) const;
  ReverseCode FindCode(uint32_t glyph, bool allowEquivalents);
  CodeRun Decomposed(Code value, uint32_t glyph);
  CodeRun InTargetOrder(Code code) const;
  CodeRun InUTF16(char32_t character) const;

  Code StripSymbolHighByte(Code code);
  Code ZeroHighByte(Code code);
  Code CodeToUnicodeByTranslator(Code code);
  Code CodeViaCMap(Code code);
  Code UnicodeToWin1252(Code code);
  Code UnicodeToMultiByte(Code code);
  Code ByteToUnicodeByCodePage(Code code);
  Code UnicodeToCodePageByTranslator(Code code);
  Code ByteViaUnicodeToCodePage(Code code);

  KJFontDict& font_;
  const KJEncoding& target_;
  const bool option_;
  const int32_t targetCodePage_;
  int32_t fontCodePage_ = codepage::kNone;
  const GlyphNumbering numbering_;
  VerticalForms verticalForms_;

  std::unique_ptr<Revcmap> codes_;  // of glyphs
  bool codesAreByIndex_ = false;    // `codes_` reverses a subtable
  int32_t codesCodePage_ = codepage::kUnicode;
  std::unique_ptr<Revcmap> codesOfCIDs_;
  CMapObj* cmapOfTarget_ = nullptr;
  // For UTF-16: the Macintosh codes of the CJK glyphs that Unicode writes as sequences.
  std::unique_ptr<Revcmap> macCodes_;
  bool macCodesAreByIndex_ = false;
  std::optional<SupplementaryCharacters> supplementary_;  // read when no map knows a glyph

  Adjustment adjust_ = nullptr;
  uint8_t symbolHighByte_ = 0;
  CMapObj* adjustFrom_ = nullptr;
  std::unique_ptr<Revcmap> adjustTo_;
  UniTranslatorPtr toUnicode_;
  FontlessTranslator* fromUnicode_ = nullptr;  // shared
  std::optional<SystemCodePage> system_;
  Transcoder transcoder_;  // from transcodedCodePage_ into the target's
  int32_t transcodedCodePage_ = codepage::kNone;

  Ref<AtomArrayObj> glyphNames_;
  std::unique_ptr<GlyphCoder> builtIn_;  // a Type 1 font's own encoding, for nameless glyphs

  std::unique_ptr<GlyphCoder> utf16_;  // made on first use, for byte targets
  Recoder fromUTF16_;
  bool hasUTF16_ = true;  // false once `utf16_` couldn't be made

  CMapObj* systemFontCMap_ = nullptr;  // a system font's glyph ids are its codes

  // Rearranged fonts. Their codes are in the first component's encoding.
  HashMap<uint32_t, Code> rearrangedCodes_;
  std::shared_ptr<const KJEncoding> componentEncoding_;
  std::unique_ptr<GlyphCoder> component_;
  Recoder fromComponentCodes_;  // to the target's
};

}  // namespace kerjet
