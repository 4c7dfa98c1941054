/*
 * Slants the glyphs of a base font as they are drawn while keeping its advances, and ties such a
 * handler to the font that it serves.
 */
#include "fitted_handler.h"

namespace kerjet {
namespace {

class SlantHandler final : public FittedHandler {
 public:
  SlantHandler(KJFontDict& base, bool italic) : FittedHandler(base), italic_(italic) {}

  Ref<FittedHandler> Refit(KJFontDict& newBase) const override {
    return MakeSlantFaux(newBase, italic_);
  }

  std::optional<GlyphChange> FauxGlyphTransform(uint32_t, const Fixed*) override {
    // As 16.16 fixed point, 11556 / 65536 is 0.1763, the tangent of 10 degrees.
    constexpr Fixed kTangentOfTenDegrees = 11556;
    GlyphChange change;
    if (italic_) change.matrix.c = -kTangentOfTenDegrees;
    return change;
  }

  FixedPoint FauxGlyphWidth(uint32_t glyph) override {
    const Locked<FontInstanceCache> base = GetFontInst(Base());
    return {base->GetGlyphMetrics(glyph, Direction::Horizontal).advance.x,
            base->GetGlyphMetrics(glyph, Direction::Vertical).advance.y};
  }

 private:
  const bool italic_;
};

}  // namespace

void FittedHandler::AttachTo(KJFontDict& font) {
  // The font now shares ownership of this handler, so the caller may drop its own reference.
  font.fauxHandler = Ref<RefCounted>::Share(this);
  font.DefineVal(key::fauxbasefont, MakeRef<VoidPtrObj>(&Base()), false);
  font.UndefKey(key::stylebits);
  font.UndefKey(key::syntheticstyle);
}

Ref<FittedHandler> MakeSlantFaux(KJFontDict& base, bool italic) {
  return MakeRef<SlantHandler>(base, italic);
}

}  // namespace kerjet
