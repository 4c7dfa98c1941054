/*
 * libSurfaces.so: a desktop with windows, bitmaps, printers and the device contexts through which
 * they are drawn on, all in memory, and text in the installed fonts. The graphics manager, the font
 * engine and their host link the same library and so share one desktop.
 *
 *     context ──> window ──> the desktop's bitmap
 *             └─> bitmap     of a memory context, a printer or a metafile
 *
 * Drawing takes a context's coordinates: its viewport origin is added to them, and the result
 * counts from the top left corner of its window or bitmap.
 *
 * Handles are checked: one that is null, of another kind or deleted makes a function do nothing and
 * answer 0 or null, as does a want of memory. One thread at a time uses the library.
 */
#ifndef SURFACES_H
#define SURFACES_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define SURFACES_EXPORT __attribute__((visibility("default")))

typedef struct SurfaceBitmap SurfaceBitmap;
typedef struct SurfaceWindow SurfaceWindow;
typedef struct SurfaceContext SurfaceContext;
typedef struct SurfaceFont SurfaceFont;

typedef uint32_t SurfaceColor; /* 0x00RRGGBB */

/* `right` and `bottom` lie outside. */
typedef struct SurfaceRect {
  int32_t left, top, right, bottom;
} SurfaceRect;
typedef struct SurfacePoint {
  int32_t x, y;
} SurfacePoint;

typedef struct SurfacePalette {
  const SurfaceColor* colors;
  int32_t count;
} SurfacePalette;

/* Rows of pixels, the top one first. By depth:
 *     1, 4, 8  indices into `palette`, the leftmost in the highest bits; black past its end
 *     15, 16   two bytes, the low one first, with 5 bits each of red, green and blue
 *     24       blue, green, red
 *     32       blue, green, red, a spare byte */
typedef struct SurfacePixels {
  uint8_t* base;
  size_t rowBytes;
  int32_t width, height, depth;
  SurfacePalette palette;
} SurfacePixels;

/* ==== Bitmaps ==== */

/* White, with sides of 1 to 32767 pixels. Depths up to 8 copy `palette`; for null they get black
 * and white, the 16 standard colours, or a colour cube with grays. */
SURFACES_EXPORT SurfaceBitmap* SurfaceNewBitmap(int32_t width, int32_t height, int32_t depth,
                                                const SurfacePalette* palette);
/* Contexts of the bitmap keep its pixels alive. */
SURFACES_EXPORT void SurfaceDeleteBitmap(SurfaceBitmap* bitmap);
/* Lends the pixels, for reading and writing. */
SURFACES_EXPORT int32_t SurfaceGetBitmapPixels(SurfaceBitmap* bitmap, SurfacePixels* pixels);

/* ==== The desktop and its windows ==== */

/* At first the desktop has 1024 by 768 pixels of 32 bits. A change makes it white. At 8 bits its
 * colours are those of the palette that was realized last. */
SURFACES_EXPORT int32_t SurfaceSetDesktop(int32_t width, int32_t height, int32_t depth);
SURFACES_EXPORT SurfaceWindow* SurfaceGetDesktopWindow(void);
/* A window is a rectangle of the desktop. Windows don't hide one another. */
SURFACES_EXPORT SurfaceWindow* SurfaceNewWindow(const SurfaceRect* place);
SURFACES_EXPORT void SurfaceDeleteWindow(SurfaceWindow* window);

/* ==== Contexts ==== */

enum { SurfaceDisplay = 1, SurfacePrinter = 2, SurfaceMetafile = 5 }; /* technologies */

typedef struct SurfaceDevice {
  int32_t technology;
  int32_t dotsPerInchX, dotsPerInchY;
  int32_t takesPixels; /* 0 for a plotter, say */
} SurfaceDevice;

typedef struct SurfaceInfo {
  SurfaceDevice device;
  int32_t width, height, depth; /* the size is that of the window, if there is one */
  int32_t paletteSize;          /* of a desktop whose colours can be changed, else 0 */
  SurfaceWindow* window;        /* one of these two is null */
  SurfaceBitmap* bitmap;
} SurfaceInfo;

/* Each call gives another context, of a display with 96 dots per inch. */
SURFACES_EXPORT SurfaceContext* SurfaceNewWindowContext(SurfaceWindow* window);
/* Draws into the bitmap as `device` would; null is the desktop's display. */
SURFACES_EXPORT SurfaceContext* SurfaceNewBitmapContext(SurfaceBitmap* bitmap,
                                                        const SurfaceDevice* device);
SURFACES_EXPORT void SurfaceDeleteContext(SurfaceContext* context);
SURFACES_EXPORT int32_t SurfaceGetInfo(SurfaceContext* context, SurfaceInfo* info);

/* ---- State: saved and restored together ---- */

SURFACES_EXPORT int32_t SurfaceSave(SurfaceContext* context);
SURFACES_EXPORT int32_t SurfaceRestore(SurfaceContext* context); /* the latest that was saved */

SURFACES_EXPORT void SurfaceSetViewportOrigin(SurfaceContext* context, SurfacePoint origin);
SURFACES_EXPORT SurfacePoint SurfaceGetViewportOrigin(SurfaceContext* context);

enum { SurfaceClipAnd = 1, SurfaceClipCopy = 5 };
/* The union of the rectangles narrows the clip, or replaces it. */
SURFACES_EXPORT int32_t SurfaceSelectClip(SurfaceContext* context, const SurfaceRect* rects,
                                          size_t count, int32_t mode);

/* Answers the palette that was selected before; a new context has null. The palette is not copied:
 * it must stay while it is selected. */
SURFACES_EXPORT const SurfacePalette* SurfaceSelectPalette(SurfaceContext* context,
                                                           const SurfacePalette* palette);
/* Makes the selected palette that of an 8-bit desktop, whose pixels take its nearest colours. */
SURFACES_EXPORT void SurfaceRealizePalette(SurfaceContext* context);

/* The colour of SurfaceBrushWhereBlack; black in a new context. */
SURFACES_EXPORT void SurfaceSelectBrush(SurfaceContext* context, SurfaceColor color);

/* ---- Drawing. A colour that the target can't show becomes the nearest that it can. ---- */

enum { /* raster operations, on colours */
       SurfaceCopy = 0xCC0020,
       SurfaceAnd = 0x8800C6,
       SurfacePaint = 0xEE0086,  /* or */
       SurfaceInvert = 0x660046, /* exclusive or */
       SurfaceBrushWhereBlack = 0xB8074A,
};
enum {                          /* stretch modes: how pixels that fall on one merge */
       SurfaceBlackOnWhite = 1, /* and */
       SurfaceWhiteOnBlack = 2, /* or */
       SurfaceColorOnColor = 3, /* the one at the centre counts */
};

/* Stretches the pixels over a rectangle. With `right` below `left` they are mirrored, with `bottom`
 * below `top` they stand on their head. */
SURFACES_EXPORT int32_t SurfaceStretchPixels(SurfaceContext* context, const SurfaceRect* to,
                                             const SurfacePixels* pixels, int32_t operation,
                                             int32_t stretchMode);

/* Copies what lies from `at` on into `pixels`, in their format. Beyond the bitmap lies black. */
SURFACES_EXPORT int32_t SurfaceReadPixels(SurfaceContext* context, SurfacePoint at,
                                          const SurfacePixels* pixels);
/* Writes back the pixels of SurfaceReadPixels that were changed: the others lose no colour depth. */
SURFACES_EXPORT int32_t SurfaceWriteBackPixels(SurfaceContext* context, SurfacePoint at,
                                               const SurfacePixels* pixels);

/* Writes pixels of 8 bits, all but those of the value `unpainted`. */
SURFACES_EXPORT int32_t SurfaceWritePaintedPixels(SurfaceContext* context, SurfacePoint at,
                                                  const SurfacePixels* pixels, uint8_t unpainted);

/* For clients that draw into the pixels directly. Valid until the desktop or the context changes. */
typedef struct SurfaceMapping {
  SurfacePixels pixels; /* of the whole bitmap or desktop */
  SurfacePoint corner;  /* of these, in the context's coordinates, like the next */
  SurfaceRect visible;  /* the bounds of what may be drawn on */
  /* The clip; null without one. Only pixels in one of these rectangles may be drawn on. Add `corner` to have
   * them in the context's coordinates. */
  const SurfaceRect* clip;
  size_t clipCount;
} SurfaceMapping;
SURFACES_EXPORT int32_t SurfaceMapPixels(SurfaceContext* context, SurfaceMapping* mapping);

/* ==== Text ====
 * The fonts are those that fontconfig lists as installed. Texts are UCS-2; from 0xF000 to 0xF0FF
 * lie the byte codes of symbol fonts. A character that a font lacks shows as its default glyph. */

typedef struct SurfaceLogFont {
  const char* faceName; /* a family, in UTF-8 */
  int32_t emHeight;     /* 1 to 2048 pixels; a bitmap face is stretched to it */
  int32_t averageWidth; /* stretches the glyphs until `averageWidth` of the metrics is this; or 0 */
  int32_t escapement;   /* the baseline's angle, counterclockwise in tenths of a degree */
  int32_t weight;       /* 400 is regular, 700 bold */
  int32_t italic;
  int32_t outlinesOnly; /* 0: bitmap faces go first */
} SurfaceLogFont;

/* The family's face that is nearest in style; no style is simulated. Null when the family isn't
 * installed. */
SURFACES_EXPORT SurfaceFont* SurfaceNewFont(const SurfaceLogFont* description);
SURFACES_EXPORT void SurfaceDeleteFont(SurfaceFont* font);

/* Measures are in pixels, along and across the baseline whatever its angle. */
typedef struct SurfaceTextMetrics {
  int32_t ascent, descent, averageWidth;
} SurfaceTextMetrics;
SURFACES_EXPORT int32_t SurfaceGetTextMetrics(SurfaceFont* font, SurfaceTextMetrics* metrics);

/* x is the sum of the advances, y the ascent and the descent. */
SURFACES_EXPORT int32_t SurfaceGetTextExtent(SurfaceFont* font, const uint16_t* text, size_t count,
                                             SurfacePoint* extent);

typedef struct SurfaceCharWidths {
  int32_t before, ink, after; /* the parts of the advance; the outer two may be negative */
  int32_t above, below;       /* how far the ink reaches from the baseline */
  int32_t isMissing;          /* the font lacks the character: these are of its default glyph */
} SurfaceCharWidths;
SURFACES_EXPORT int32_t SurfaceGetCharWidths(SurfaceFont* font, uint16_t character,
                                             SurfaceCharWidths* widths);

/* Draws the ink of bi-level glyphs, from `at` on along their baseline. `advances` has a distance
 * for each character, or is null for the font's own. */
SURFACES_EXPORT int32_t SurfaceDrawText(SurfaceContext* context, SurfaceFont* font, SurfacePoint at,
                                        const uint16_t* text, size_t count, const int32_t* advances,
                                        SurfaceColor color);

/* Copies up to `size` bytes of the font's file from `offset` on, and answers how many. With a null
 * buffer it answers how many there are. */
SURFACES_EXPORT size_t SurfaceGetFontData(SurfaceFont* font, size_t offset, void* buffer,
                                          size_t size);

#ifdef __cplusplus
}
#endif

#endif
