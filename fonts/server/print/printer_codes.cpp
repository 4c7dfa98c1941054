/*
 * Finds codes backwards, from glyph to code, and accepts one only if it leads forwards to the same
 * glyph, except where glyph ids are themselves the codes. For that the constructor sets up a
 * reversed CMap for CID-keyed fonts, or an encoding with a translator for the rest. When it can
 * set up neither, CodeOf returns an empty code and GlyphOf returns 0.
 */
#include "printer_codes.h"

#include "engine_status.h"
#include "string_decoder.h"

namespace kerjet {
namespace {

bool HasOneByteCodes(CMapObj* cmap) {
  for (; cmap; cmap = cmap->UseCMap()) {
    if (const CMapTrees* trees = cmap->Trees(); trees && !trees->oneByteMap.Empty()) return true;
  }
  return false;
}

}  // namespace

PrinterCodes::PrinterCodes(KJFontDict& font, const PrinterFontName& name)
    : font_(font), name_(name), cmap_(FindCMapObj(name.cmap, font.context)) {
  // A CMap that is named but not found leaves both lookups null, so no glyph gets a code. Going on
  // would take the codes from a predefined encoding instead.
  if (name.codesAreCIDs || (name.cmap && !cmap_)) return;
  if (font.technology() == Technology::CID) {
    if (cmap_ && CMapServesOrdering(*cmap_, font.GetAtom(key::ordering)))
      codesOfCIDs_ = NewRevcmapCMap(*cmap_);
    return;
  }
  if (cmap_) {
    KJEncoding ofCMap;
    ofCMap.cmapName = name.cmap;
    ofCMap.usesCMap = true;
    encoding_ = KeepEncoding(&ofCMap);
  } else {
    const bool type1 = font.technology() == Technology::Type1;
    encoding_ = KeepEncoding(GetPredefinedEncoding(type1 ? KJEncodingFont : KJEncodingPlatform));
  }
  translator_ = Guarded([&] { return NewTranslator(font, encoding_.get()); });
}

// Each code is tried forwards too: a vertical CMap gives some codes of its horizontal one to other
// glyphs.
Code PrinterCodes::CodeOf(uint32_t glyph) const {
  if (name_.codesAreCIDs) return Code::TwoBytes(glyph);
  if (codesOfCIDs_) {
    const Code code = codesOfCIDs_->GetCode(glyph).code;
    return code && cmap_->MapCode(code.Bytes()).CID() == glyph ? code : Code();
  }
  if (!translator_) return {};
  return Guarded([&] {
    const CodeRun run = translator_->TranslateGlyph(glyph, KJTranslateEquivalents);
    if (!run || run.Bytes().size() > 2) return Code();
    const Decoded shown =
        GetStringDecoder(font_, encoding_.get(), name_.vertical)->Decode(run.Bytes());
    return shown.glyph == glyph && shown.used == run.Bytes().size() ? Code::Head(run.Bytes())
                                                                    : Code();
  });
}

uint32_t PrinterCodes::GlyphOf(uint8_t code) const {
  if (!translator_) return 0;
  return Guarded([&] {
    return GetStringDecoder(font_, encoding_.get(), name_.vertical)->Decode({&code, 1}).glyph;
  });
}

Code PrinterCodes::NotdefCode() const {
  if (!codesOfCIDs_ && !translator_) return CodeOf(0);
  // Where neither the CMap nor those it builds on have one-byte codes, a lone zero byte would be
  // half a code, so .notdef gets two.
  return cmap_ && !HasOneByteCodes(cmap_) ? Code::TwoBytes(0) : Code::OneByte(0);
}

}  // namespace kerjet
