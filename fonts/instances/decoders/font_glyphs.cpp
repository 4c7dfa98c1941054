#include "font_glyphs.h"

#include <algorithm>

#include "font_limits.h"
#include "glyph_names.h"
#include "string_decoder.h"

namespace kerjet {
namespace {

VerticalFormProc verticalFormOf = nullptr;

}  // namespace

void SetVerticalFormProc(VerticalFormProc proc) { verticalFormOf = proc; }

std::unique_ptr<UnicodeType1Decoder> UnicodeType1Decoder::Of(KJFontDict& font) {
  const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::charstringnames);
  if (!names) return nullptr;
  auto decoder = std::make_unique<UnicodeType1Decoder>();
  const size_t count = std::min<size_t>(names->items.size(), kNoGlyph);
  for (int pass : {0, 1}) {
    for (size_t glyph = 0; glyph < count; ++glyph) {
      const char16_t value = GlyphNameToUnicode(names->items[glyph].view(), pass);
      if (value) decoder->glyphs_.SetIfAbsent(Code::TwoBytes(value), glyph);
    }
  }
  return decoder;
}

GlyphNumbering::GlyphNumbering(KJFontDict& font) {
  if (font.technology() == Technology::CID) program_ = GetFontProgram(font);
  if (program_ && program_->HasIdentityCharset()) program_ = nullptr;
}

bool VerticalForms::AreIn(KJFontDict& font) { return verticalFormOf && verticalFormOf(font, 0); }

uint16_t VerticalForms::FormOf(KJFontDict& font, uint16_t glyph) {
  if (!verticalFormOf) return glyph;
  if (const auto known = forms_.find(glyph); known != forms_.end()) return known->second;
  const uint16_t form = verticalFormOf(font, glyph).value_or(glyph);
  return forms_[glyph] = form;
}

uint16_t VerticalForms::SourceOf(KJFontDict& font, uint16_t form) {
  if (!verticalFormOf) return 0;
  if (!sources_) {
    HashMap<uint16_t, uint16_t> sources;
    const size_t count = std::min<size_t>(font.GetInt(key::numglyphs).value_or(0), kMaxGlyphs);
    for (size_t glyph = 1; glyph < count; ++glyph) {
      const uint16_t formOfGlyph = verticalFormOf(font, glyph).value_or(glyph);
      if (formOfGlyph != glyph) sources.emplace(formOfGlyph, glyph);
    }
    sources_ = std::move(sources);
  }
  const auto source = sources_->find(form);
  return source == sources_->end() ? 0 : source->second;
}

}  // namespace kerjet
