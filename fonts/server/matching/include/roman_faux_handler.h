// Fits the glyphs of a Roman font to the metrics of a missing one: each is narrowed to its wanted
// width or centred in it, lowercase letters shrink to the wanted x-height or become capitals, and
// all are slanted. A multiple-master base is blended for the wanted stem and, glyph by glyph,
// width.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "fitted_handler.h"

namespace kerjet {

class KnownFonts;

class RomanFauxHandler final : public FittedHandler {
 public:
  // Widths in thousandths of an em, by the codes of an encoding.
  struct WidthList {
    WidthList(const int16_t* first, int32_t count, const KJEncoding* codes);

    Vector<int16_t> widths;
    std::shared_ptr<const KJEncoding> encoding;
  };

  // A copy of a KJFauxInfo that points to nothing of the host's.
  struct Recipe {
    Recipe(const KJFauxInfo& given, bool baseIsImposed);

    KJFauxInfo info;
    Vector<WidthList> widthLists;  // the first width for a glyph counts
    bool metricsDefaulted;  // the request had no cap height, or no x-height that a font can have
    bool knowsXHeight;      // otherwise that of the base font is used
    bool keepsAxes;         // the font is a multiple-master font if its base is
  };

  struct FauxGlyphEntry {
    Fixed width = 0;  // wanted, in ems; 0: none
    uint32_t drawn = 0;
    bool isLowercase = false;

    // Computed on first use.
    bool isFitted = false;
    Fixed advance = 0, compression = kFixedOne, offset = 0;
    DesignVector design{};
  };

  // Throws StatusError when the base can't be loaded, or can't show the recipe's encoding.
  RomanFauxHandler(KJFontDict& base, Recipe recipe);

  // Sets the widths of glyphs that have none yet. Throws like the constructor.
  void AddWidths(WidthList list);

  const Recipe& GetRecipe() const { return recipe_; }
  Fixed LowercaseScale() const { return lowercaseScale_; }
  size_t GlyphCount() const { return glyphs_.size(); }
  const FauxGlyphEntry& Fitted(uint32_t glyph);  // which must be below GlyphCount

  Ref<FittedHandler> Refit(KJFontDict& newBase) const override;
  void TakeAddedWidths(const FittedHandler& other) override;
  void AttachTo(KJFontDict& font) override;
  uint32_t FauxGlyphMap(uint32_t glyph) override;
  std::optional<GlyphChange> FauxGlyphTransform(uint32_t glyph, const Fixed* design) override;
  FixedPoint FauxGlyphWidth(uint32_t glyph) override;

 private:
  bool Asks(uint32_t flags) const { return recipe_.info.flags & flags; }
  Fixed ScaleOf(const FauxGlyphEntry& entry) const {
    return entry.isLowercase ? lowercaseScale_ : kFixedOne;
  }
  Fixed MeasureLowercaseScale() const;
  void MarkLowercase();
  void ApplyWidths(const WidthList& list);
  void PrepareMasters();
  double Blend(FauxGlyphEntry& entry, Fixed wanted) const;

  Recipe recipe_;
  Vector<FauxGlyphEntry> glyphs_;
  Fixed slant_ = 0, lowercaseScale_ = kFixedOne;

  Ref<FontProgram> masters_;  // the base's program, if it is blended
  std::optional<size_t> weightAxis_, widthAxis_;
  DesignVector defaultDesign_{};
};

// The best of the well-known fonts for the flags of a KJFauxInfo, which is the plain face of its
// family (face_choice.h finds the others); null when none is there.
KJFontDict* FindFauxBaseFont(KnownFonts& known, KJFontContext* context, uint32_t flags);

// The flags, stem, heights and angle that a font's glyphs show; the other fields are 0. What can't
// be measured has a usual value.
KJFauxInfo AnalyseFontForFaux(KJFontDict& font);

// The font's italic angle in whole degrees.
int32_t ItalicAngleOf(KJFontDict& font);

}  // namespace kerjet
