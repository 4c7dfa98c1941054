/*
 * Text, as it passes between a font engine and the graphics manager.
 *
 * A client shows text by handing a port a chain of OLMTextRun records. The graphics manager knows
 * no font: each run names an OLMFontServer, a table of procedures through which it gets the glyphs,
 *
 *     as bitmaps:   GetGlyphMaps, ReleaseGlyphMaps
 *     as outlines:  NewOutlineIterEx, AppendOutline until that answers 1, DeleteOutlineIter
 *
 * Numbers of the type OLMFixed have 16 bits of fraction.
 */
#ifndef OLM_TEXT_H
#define OLM_TEXT_H

#include "olm_records.h"
#include "zev.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t OLMFixed;
typedef struct OLMFixedPoint {
  OLMFixed x, y;
} OLMFixedPoint;
typedef struct OLMFixedMatrix {
  OLMFixed a, b, c, d, tx, ty;
} OLMFixedMatrix;

typedef struct OLMFontServer OLMFontServer;

/* ==== Runs ==== */

/* The flags of a run. The graphics manager reads the first two only. Without the first the text starts from
 * the current point, and where there is none, as after NewPath, nothing is shown. */
enum {
  OLMRunAbsolute = 0x01,       /* starts at its origin; glyph entries stand at x and y instead */
  OLMRunRelative = 0x02,       /* its origin is added to the current point */
  OLMRunVertical = 0x04,       /* vertical writing */
  OLMRunVerticalShift = 0x08,  /* vertical writing by the baseline shifts of composite fonts */
  OLMRunGlyphEntries = 0x20,   /* the data are OLMGlyphEntry records, not character codes */
  OLMRunFloatPositions = 0x40, /* x and y of those records hold the bits of floats */
};

typedef struct OLMGlyphEntry {
  OLMFixed x, y;     /* in user space */
  uint32_t glyph;    /* of a rearranged font: the component in the upper 16 bits */
  const void* spare; /* the font engine's: KJGetGlyphMaps puts the glyph's map here */
} OLMGlyphEntry;

/* Glyphs of one font at one size. The client keeps all that it points to alive while it is used. */
struct OLMTextRun {
  OLMTextRun* next; /* null: the last of the text */
  void* font;       /* the font engine's font dictionary */
  void* encoding;   /* the font engine's; decodes character codes; may be null */
  const OLMFontServer* server;
  const void* data;
  int32_t dataLength;     /* in bytes */
  OLMFixedMatrix matrix;  /* from glyphs, of size 1, to user space: s 0 0 s; y upwards: s 0 0 -s */
  OLMFixed* designVector; /* of a multiple-master font: a value for each axis */
  int32_t designCount;    /* 0: there is none */
  uint32_t flags;
  OLMFixed originX, originY; /* in user space */
};

/* The same for ShowFloat. The translation of the matrix is not used. */
struct OLMFloatTextRun {
  OLMFloatTextRun* next;
  void* font;
  void* encoding;
  const OLMFontServer* server;
  const void* data;
  int32_t dataLength;
  OLMMatrix matrix;
  float* designVector;
  int32_t designCount;
  uint32_t flags;
  float originX, originY;
};

/* The `mode` of Show, ShowFloat and InShow. */
enum {
  OLMShowFill = 0x01,
  OLMShowStroke = 0x02,
  OLMShowClip = 0x04,
  OLMShowAdvance = 0x08,   /* the current point moves to the end of the text */
  OLMShowClipAsRun = 0x20, /* an anti-aliased clip becomes part of the clip's run, not a mask */
  /* Pure black or white text may get OLMGlyphsColor: its edges are finer on displays whose pixels have
   * red, green and blue side by side. */
  OLMShowSolidHint = 0x40,
};

/* ==== Glyphs as bitmaps ==== */

/* The options that the graphics manager passes to GetGlyphMaps and NewOutlineIterEx. */
enum {
  OLMGlyphsAdvance = 0x01, /* move `origin` to the end of the run */
  OLMGlyphsAntiAlias = 0x02,
  OLMGlyphsPreferOutlines = 0x04,
  OLMGlyphsMayReduce = 0x08, /* large glyphs may come smaller, with a remainder matrix */
  OLMGlyphsHintedAdvances = 0x10,
  OLMGlyphsNoOutlines = 0x20,     /* treat the font as one without outlines */
  OLMGlyphsColor = 0x40,          /* with anti-aliasing: 32-bit maps */
  OLMGlyphsNoOversampling = 0x80, /* with anti-aliasing: 4-bit maps, scanned at their own size */
  OLMGlyphsServerOption = 0x100,  /* port option 0x40000; its meaning is the server's */
};

/* The answer of GetGlyphMaps; GetTextBounds and GetRunOutlinePath share the failures. */
enum {
  OLMGlyphMaps1Bit = 1, /* the leftmost pixel in the highest bit */
  OLMGlyphMaps4Bit = 2, /* coverage; the left pixel in the high half of a byte */
  OLMGlyphMaps8Bit = 3,
  OLMGlyphMapsNeedRoom = 4, /* `count` says for how many */
  OLMGlyphMapsFailed = 5,
  OLMGlyphMapsUseOutlines = 6,
  OLMGlyphMaps32Bit = 7,      /* 255 where there is ink, then red, green and blue as black text on
                                 white has them; they say how much of each the text covers */
  OLMGlyphMapsReduced = 0x10, /* added: maps and their places reach the device by `remainder` */
};

/* The head of a bitmap. Its rows follow at once, from the top, without padding. */
typedef struct OLMGlyphMap {
  int16_t rowBytes, rows; /* either is 0 for a glyph without pixels */
} OLMGlyphMap;

typedef struct OLMPlacedGlyphMap {
  int16_t x, y; /* the device pixel of its top left corner */
  const OLMGlyphMap* map;
} OLMPlacedGlyphMap;

/* `count`: the room in `maps`, then how many were written; glyphs outside `clip` may be left out.
 * `origin` is the start in device space. The maps stay valid until `lock` is released. */
typedef uint8_t OLMGetGlyphMapsProc(void** lock, const OLMTextRun* run, const OLMMatrix* device,
                                    const OLMDeviceRect* clip, int32_t* count,
                                    OLMPlacedGlyphMap* maps, OLMFixedPoint* origin,
                                    uint32_t options, int32_t gridSize, int32_t deviceLeft,
                                    int32_t deviceTop, OLMMatrix* remainder);
typedef void OLMReleaseGlyphMapsProc(void* lock, const OLMTextRun* run); /* null is ignored */
/* The pixels that a run can touch, from its own origin on, unless OLMGlyphsHintedAdvances moves its
 * glyphs. 0, or a failure. */
typedef uint8_t OLMGetTextBoundsProc(const OLMTextRun* run, const OLMMatrix* device,
                                     OLMDeviceRect* bounds);

/* ==== Glyphs as outlines ==== */

/* The answer of NewOutlineIterEx. Whether it made an iterator shows in `iterator` alone. */
enum {
  OLMOutlinesInexact = 0x01, /* traced from bitmaps, or none */
  OLMOutlinesStroked = 0x02, /* to be stroked as well: the font is made bolder that way */
  OLMOutlinesSkipped = 0x08,
  OLMOutlinesInTextSpace = 0x40000000, /* although a device matrix was given */
};

/* `origin` is the start in user space. With a device matrix the outlines come in device space. With
 * OLMGlyphsAdvance `origin` moves to the end of the run. */
typedef uint32_t OLMNewOutlineIterExProc(const OLMTextRun* run, OLMFixedPoint* origin,
                                         const OLMMatrix* device, uint32_t options,
                                         void** iterator);
/* The same without matrix and options; 1 when that answers 0. */
typedef uint8_t OLMNewOutlineIterProc(const OLMTextRun* run, OLMFixedPoint* origin,
                                      void** iterator);
/* Adds the next glyph, or all that are left, to the port's path. 1 when none is left. */
typedef uint8_t OLMAppendOutlineProc(ZEVContainer* port, void* iterator, uint8_t whole);
typedef uint8_t OLMDeleteOutlineIterProc(const OLMTextRun* run, void* iterator);
/* The glyphs' bounds in the run's own space, and the matrix from there to the device. 0, or a
 * failure. */
typedef uint8_t OLMGetRunOutlinePathProc(const OLMTextRun* run, const OLMMatrix* device,
                                         OLMRect* bounds, OLMMatrix* matrix);

/* ==== Making, copying and splitting runs ==== */

/* For keeping a run: `use` receives the run itself, or a copy that no longer depends on the
 * client's encoding. `copy` receives that copy, to be freed, or null. */
typedef void OLMCopyTextRunProc(const OLMFontServer* server, const OLMTextRun* run,
                                const OLMTextRun** use, OLMTextRun** copy);
typedef void OLMFreeTextRunCopyProc(const OLMFontServer* server, void* unused, OLMTextRun* copy);

enum { OLMSplitDone = 0, OLMSplitFailed = 1, OLMSplitDoneOfStreamFont = 2 };
/* One run for each glyph; they belong to the list. */
typedef uint8_t OLMSplitTextRunProc(const OLMTextRun* run, OLMFixedPoint* origin, void** list);
typedef uint8_t OLMNextSplitRunProc(void* list, OLMTextRun** run, uint32_t* glyph); /* 0: no more */
typedef void OLMFreeSplitRunsProc(void* list);

/* A run of one glyph, with room for a design vector if one is wanted. 0 without memory. */
typedef uint8_t OLMNewTextRunProc(void* font, const OLMFixedMatrix* matrix, uint8_t wantDesign,
                                  int32_t designCount, uint32_t glyph, OLMTextRun** run);
typedef void OLMFreeTextRunProc(OLMTextRun* run);

/* ==== Device contexts and PostScript printers ====
 * A block is a packed run: the record, then its glyph entries, then its design vector. `controller`
 * is a print-device controller of the font engine's.
 */
typedef uint8_t OLMDrawWithGDIProc(const OLMTextRun* run, const OLMMatrix* device,
                                   OLMFixedPoint* origin, void* unused, void* deviceContext,
                                   uint32_t color); /* 1 when text was drawn */
typedef void OLMFlushGDIFontsProc(void);

/* Sends fonts and show commands, and frees the blocks. */
typedef uint8_t OLMDownloadRunsProc(OLMTextRun** blocks, int32_t count, ZEVContainer* controller);
/* `origin`, in device space, moves to the run's end. `download` and `block` are null on failure. */
typedef uint32_t OLMPrepareDownloadProc(const OLMFontServer* server, const OLMTextRun* run,
                                        const OLMMatrix* device, OLMFixedPoint* origin,
                                        OLMDownloadRunsProc** download, OLMTextRun** block);
typedef void OLMPrepareDownloadExProc(const OLMFontServer* server, const OLMTextRun* block,
                                      OLMTextRun** newBlock);
/* Adds outlines to the printer's path (`downloaded` 1) or to the port's. */
typedef void OLMPathOnPrintDeviceProc(const OLMFontServer* server, const OLMTextRun* run,
                                      ZEVContainer* port, const OLMMatrix* device,
                                      OLMFixedPoint* origin, ZEVContainer* controller,
                                      uint8_t* downloaded);
typedef void OLMDownloadProcSetsProc(const OLMFontServer* server, ZEVContainer* controller,
                                     void* procSets);
typedef void OLMPrintSectionProc(const OLMFontServer* server, ZEVContainer* controller);

/* ==== The table: 26 words ==== */

enum { OLMFontServerMarker = 0x23456789 };

struct OLMFontServer {
  OLMGetGlyphMapsProc* GetGlyphMaps;
  OLMReleaseGlyphMapsProc* ReleaseGlyphMaps;
  OLMPrepareDownloadProc* PrepareDownload;
  OLMPathOnPrintDeviceProc* PathOnPrintDevice;
  OLMGetTextBoundsProc* GetTextBounds;
  OLMDrawWithGDIProc* DrawWithGDI;
  OLMNewOutlineIterProc* NewOutlineIter;
  OLMAppendOutlineProc* AppendOutline;
  OLMDeleteOutlineIterProc* DeleteOutlineIter;
  OLMCopyTextRunProc* CopyTextRun;
  OLMFreeTextRunCopyProc* FreeTextRunCopy;
  OLMDownloadProcSetsProc* DownloadProcSets;
  OLMPrintSectionProc* DocSetup;
  OLMPrintSectionProc* DocTrailer;
  OLMPrintSectionProc* PageSetup;
  OLMPrintSectionProc* PageTrailer;
  OLMFlushGDIFontsProc* FlushGDIFonts;
  OLMSplitTextRunProc* SplitTextRun;
  OLMNextSplitRunProc* NextSplitRun;
  OLMFreeSplitRunsProc* FreeSplitRuns;
  OLMGetRunOutlinePathProc* GetRunOutlinePath;
  OLMNewTextRunProc* NewTextRun;
  OLMFreeTextRunProc* FreeTextRun;
  uintptr_t marker; /* OLMFontServerMarker when the table has the entries below */
  OLMNewOutlineIterExProc* NewOutlineIterEx;
  OLMPrepareDownloadExProc* PrepareDownloadEx;
};

#ifdef __cplusplus
}
#endif

#endif
