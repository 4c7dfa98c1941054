/*
 * Connects the engine to the system's text output. Starting registers an observer, makes the
 * drawing context for glyph bitmaps and installs the hook that opens system faces; stopping
 * withdraws that hook before the context goes. In between, the two entries pass runs on to
 * DrawRunWithGDI and empty the font cache on request.
 */
#include "gdi_text.h"

#include "engine_observer.h"
#include "gdi_codes.h"
#include "gdi_face.h"
#include "gdi_run.h"
#include "win_font_cache.h"

namespace kerjet {
namespace {

class GDIObserver final : public EngineObserver {
  void FontDying(KJFontDict& font) noexcept override { GDICodes::Forget(font); }
  void DetachFont(KJFontDict& font) noexcept override { GDICodes::Forget(font); }
  // A logical font may mean another file now.
  void FontSetChanged(KJFontContext&) override { FontServerFlushGDIFonts(); }
};

constinit GDIObserver observer;

// Converts a color from 0x00BBGGRR.
SurfaceColor ToSurfaceColor(uint32_t color) {
  // Red and blue change places and green stays: 0x00332211 becomes 0x112233.
  return (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
}

}  // namespace

void StartGDIText() {
  AddObserver(observer);
  InitGlyphBitmapDC();
  openSystemFace = OpenGDIFace;
}

void StopGDIText() {
  openSystemFace = nullptr;
  FreeGlyphBitmapDC();
  GDICodes::ForgetAll();
  winFontCache.Reset();
}

uint8_t FontServerDrawWithGDI(const OLMTextRun* run, const OLMMatrix* device, OLMFixedPoint* origin,
                              void*, void* deviceContext, uint32_t color) {
  return run && device && origin && Guarded([&] {
           return DrawRunWithGDI(*run, DoubleMatrix::From(*device), DoublePoint::FromFixed(*origin),
                                 static_cast<SurfaceContext*>(deviceContext),
                                 ToSurfaceColor(color));
         });
}

void FontServerFlushGDIFonts() {
  // IfMade keeps a flush from making a cache just to empty it.
  if (WinFontCache* cache = winFontCache.IfMade()) cache->FlushUnlocked();
}

}  // namespace kerjet
