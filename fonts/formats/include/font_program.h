// A loaded font: its bytes, what was parsed of them, and its scaler. It is a value of the font's
// dictionary, shared by all fonts of one file; a reference keeps it alive through a purge.
//
// Glyph ids are CIDs in CID-keyed fonts and glyph indices in all others.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "cff_font.h"
#include "cid_program.h"
#include "font_dict.h"
#include "glyph_scaler.h"
#include "metric_tables.h"
#include "sfnt.h"
#include "type1_program.h"

namespace kerjet {

class FontProgram final : public DictVal {
 public:
  FontProgram(Ref<FontData> data, const FontRecord& record);  // throws DamagedData

  platform::ByteView File() const { return platform::ByteView(data_->Bytes()); }
  const Sfnt& Tables() const { return tables_; }  // none, unless the font is an sfnt
  // At most one of these isn't null.
  const CffFont* Cff() const { return cff_ ? &*cff_ : nullptr; }
  const Type1Program* Type1() const { return type1_.get(); }
  const CIDProgram* CID() const { return cid_ ? &*cid_ : nullptr; }
  // Of a multiple-master Type 1 font. Multiple-master CFF fonts aren't blended.
  const MMHandler* GetMMHandler() const { return type1_ ? Type1()->GetMMHandler() : nullptr; }

  uint32_t GlyphCount() const { return glyphCount_; }
  int32_t UnitsPerEm() const { return unitsPerEm_; }

  // Conversion between glyph ids and the glyph indices of sfnt tables. The two differ in CID-keyed
  // CFF fonts.
  bool HasIdentityCharset() const { return !cff_ || cff_->HasIdentityCharset(); }
  uint32_t IndexOfGlyph(uint32_t id) const {
    return HasIdentityCharset() ? id : cff_->IndexOfCID(id);
  }
  uint32_t GlyphOfIndex(uint32_t index) const {
    return HasIdentityCharset() ? index : cff_->CIDOfIndex(index);
  }

  // The names by glyph id. CID-keyed fonts have none, nor do TrueType fonts whose 'post' table
  // lacks them. The names live as long as the program. Throws DamagedData.
  Vector<std::string_view> GlyphNames() const;

  const AdvanceTable& HorizontalMetrics() const { return horizontal_; }
  const AdvanceTable& VerticalMetrics() const { return vertical_; }
  // Whether the glyph has the hints and the width of a TrueType font's ideographs. Embedded subsets
  // say nothing else of their script.
  bool IsHintedIdeograph(uint32_t id) const {
    return ideographAdvance_ && horizontal_.Advance(id) == ideographAdvance_;
  }
  // `weights` are those of the masters, or empty.
  StemWidths Stems(uint32_t id, std::span<const Fixed> weights) const;

  GlyphScaler& Scaler() { return *scaler_; }
  bool HasOutlines();  // not if all its glyphs are bitmaps, or if they can't be scaled
  uint32_t ScalerGlyph(uint32_t id) const;  // the glyph's number in a GlyphJob

 private:
  void LoadType1(platform::ByteView program);
  void LoadCID(platform::ByteView program);
  int32_t FindIdeographAdvance() const;

  Ref<FontData> data_;
  bool isOpenType_ = false;
  Sfnt tables_;
  AdvanceTable horizontal_, vertical_;
  std::optional<CffFont> cff_;
  std::unique_ptr<Type1Program> type1_;
  std::optional<CIDProgram> cid_;
  Vector<StemWidths> stems_;  // of a Type 1 font, or by font dictionary of a CID-keyed one
  uint32_t glyphCount_ = 0;
  int32_t unitsPerEm_ = 1000;
  int32_t ideographAdvance_ = 0;  // 0: the font has no hinted ideographs, or is mostly of letters
  std::optional<GlyphScaler> scaler_;
};

// Loads the font if need be. Null when the font's file is missing or damaged, and for system and
// rearranged fonts, which have no program.
Ref<FontProgram> GetFontProgram(KJFontDict& font);

// The weights of a multiple-master Type 1 font's masters; false for any other font.
bool DesignToWeightVector(KJFontDict& font, const Fixed* design, Fixed* weights);

// Sets the makers of all keys whose values come from the font's file alone.
void SetProgramValueMakers();

}  // namespace kerjet
