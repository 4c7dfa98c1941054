/*
 * libKerjet.so, the font engine: finds fonts, turns text into glyphs, and gives glyphs out as
 * metrics, bitmaps, outlines and PostScript.
 *
 *     ZEVGetProcAddress* find = ZEVInitialize(NULL, NULL, NULL);
 *     KJMemProcs memory = {Allocate, Free, NULL};
 *     if (!KJInitialize(find, &memory, 0, KJScriptRoman)) return 1;
 *     KJFontDict* font = KJFindFont(NULL, "DejaVuSans", KJTechnologyAny);
 *     ...
 *     KJTerminate();
 *
 * Rules that hold everywhere
 *   - There is one engine in a process, used by one thread at a time. While it is not started, the
 *     functions that make or take its objects fail, and those that delete one do nothing.
 *   - No exception crosses these functions. They fail by a KJStatus other than 0, by 0 or by null.
 *   - The engine owns the fonts. A KJFontDict stays valid until it or its context is deleted.
 *   - Numbers of the type KJFixed have 16 bits of fraction. y grows downward.
 *   - A matrix maps (x, y) to (a x + c y + tx, b x + d y + ty).
 *   - Names that the engine hands out are atoms (see KJMakeStringAtom).
 */
#ifndef KERJET_H
#define KERJET_H

#include <stddef.h>
#include <stdint.h>

#include "olm_text.h"
#include "zev.h"

#define KJ_EXPORT ZEV_EXPORT

/* An object of the engine's, which hosts know by its address only. */
#ifdef __cplusplus
#define KJ_HANDLE(Name) \
  extern "C++" {        \
  namespace kerjet {    \
  class Name;           \
  }                     \
  using kerjet::Name;   \
  }
extern "C" {
#else
#define KJ_HANDLE(Name) typedef struct Name Name;
#endif

/* ==== Common types ==== */

KJ_HANDLE(KJFontDict)           /* a font */
KJ_HANDLE(KJEncoding)           /* how the bytes of a text name glyphs */
KJ_HANDLE(KJBaseFontContextObj) /* a set of fonts */
typedef KJBaseFontContextObj KJFontContext;

typedef int32_t KJBool;
typedef OLMFixed KJFixed;
typedef OLMFixedPoint KJFixedPoint;
typedef OLMFixedMatrix KJMatrix2x3;
typedef struct KJMatrix {
  KJFixed a, b, c, d;
} KJMatrix;

typedef OLMGlyphEntry KJGlyphEntry;

typedef int32_t KJStatus;
enum {
  KJStatusOk = 0,
  KJStatusNotDrawn = 1,    /* the system can't draw the glyph of one of its faces */
  KJStatusBadGlyph = 2,    /* the glyph's data are damaged */
  KJStatusNoSuchGlyph = 3, /* an id beyond the font's glyphs */
  KJStatusBadFont = 4,     /* none, unusable or damaged */
  KJStatusRefused = 5,     /* a bad argument, no font instance, or no memory */
  KJStatusTooSmall = 6,    /* an output buffer; the size needed is reported */
  KJStatusNoDecoder = 7,
  KJStatusNoTranslator = 8,
  KJStatusUntranslated = 9, /* some code had no translation */
  KJStatusEquivalent = 10,  /* some code went through an equivalent CID or a vertical form */
  KJStatusAbsent = 11,      /* an unknown name, a value out of range, no such table or feature */
  KJStatusFailed = 13, /* glyph caches not flushed, a short write, or the font has no baselines */
};

enum {
  KJTechnologyAny = -1,
  KJTechnologyType1 = 0, /* also name-keyed CFF */
  KJTechnologyTrueType = 1,
  KJTechnologyCID = 2,
  KJTechnologySystem = 3, /* a bitmap face that the system draws */
  KJTechnologyRearranged = 4,
};

/* Writing scripts. A font's "writingscript" is one of the first eight, Thai, simplified Chinese or
 * that of eastern Europe; fonts for all others, and those for several, mostly count as Roman. */
enum {
  KJScriptAny = -1,
  KJScriptRoman = 0,
  KJScriptJapanese = 1,
  KJScriptTraditionalChinese = 2,
  KJScriptKorean = 3,
  KJScriptArabic = 4,
  KJScriptHebrew = 5,
  KJScriptGreek = 6,
  KJScriptCyrillic = 7,
  KJScriptRightToLeft = 8, /* other than Arabic and Hebrew */
  KJScriptDevanagari = 9,
  KJScriptGurmukhi = 10,
  KJScriptGujarati = 11,
  KJScriptOriya = 12,
  KJScriptBengali = 13,
  KJScriptTamil = 14,
  KJScriptTelugu = 15,
  KJScriptKannada = 16,
  KJScriptMalayalam = 17,
  KJScriptSinhalese = 18,
  KJScriptBurmese = 19,
  KJScriptKhmer = 20,
  KJScriptThai = 21,
  KJScriptLaotian = 22,
  KJScriptGeorgian = 23,
  KJScriptArmenian = 24,
  KJScriptSimplifiedChinese = 25,
  KJScriptTibetan = 26,
  KJScriptMongolian = 27,
  KJScriptGeez = 28,
  KJScriptEastEuropeanRoman = 29,
  KJScriptVietnamese = 30,
  KJScriptExtendedArabic = 31,
  KJScriptCount = 32,
};

/* Bytes that a host supplies or receives: a record of its own that begins with this one. */
enum {
  KJStreamRead = 0,  /* up to *count bytes; *count becomes the number read */
  KJStreamWrite = 1, /* *count bytes; *count becomes the number written */
  KJStreamSeek = 2,  /* to the position *count */
  KJStreamSize = 3,  /* *count becomes the length */
};
typedef struct KJStream KJStream;
typedef void FontStreamProc(KJStream* stream, int32_t operation, void* buffer, size_t* count);
struct KJStream {
  FontStreamProc* proc;
};

/* A logical font: how the system's text drawing names a face. 60 bytes. */
typedef struct KJLogFont {
  int32_t height, width, escapement, orientation, weight;
  uint8_t italic, underline, strikeOut, charSet;
  uint8_t outPrecision, clipPrecision, quality, pitchAndFamily;
  char faceName[32];
} KJLogFont;

/* ==== Start, end and settings ==== */

/* The host's allocator, from which the engine takes all its memory. Blocks must be aligned for any
 * type. */
typedef struct KJMemProcs {
  void* (*allocate)(size_t size, void* clientData); /* null without memory */
  void (*free)(void* block, void* clientData);
  void* clientData;
} KJMemProcs;

/* The flags of a start, and of the functions that add fonts. */
enum {
  KJFlagSharedFolder =
      0x02, /* the system context takes the shared "Fonts" folder, or fontFolders */
  KJFlagHandlerOption = 0x04,      /* handed to the font handlers */
  KJFlagDefaultScriptFirst = 0x08, /* the order of font groups */
  KJFlagGroupByScript = 0x10,      /* likewise */
  KJFlagNoInstalledFonts = 0x20,   /* the system context leaves the installed fonts out */
  KJFlagIgnoreFontChanges = 0x40,  /* changes of the installed fonts are not noticed */
  KJFlagSkipRemovable = 0x40,      /* folders on such drives are not watched */
  KJFlagSkipRemote = 0x80,
  KJFlagSkipRamDisk = 0x100,
  KJFlagSkipOptical = 0x200,
};

/* Each pointer may be null. A folder list is an array of which the first path counts. */
typedef struct KJInitConfig {
  int32_t version; /* 1 */
  const char* const* systemContextName;
  const char* fontListCachePath;      /* the cache file of the system context's first scan */
  const char* const* fontFolders;     /* the folder of that scan */
  const char* const* fontNamesFolder; /* "FntNames.db", or its folder */
  const char* const* unicodeDataLocation;
} KJInitConfig;

/*
 * Starts nest, each ended by one KJTerminate; only the first one's arguments count. So its `memory`
 * procs, and their client data, must outlast the last KJTerminate, whoever calls that. Every start reads
 * the raster settings in section "DAZ" of the file "DAZ.INI" in the current folder.
 *
 * The last KJTerminate gives all memory back. While the engine is down, calls with its old handles
 * do nothing, and playing a display list with text fails. After the next start they must not be used.
 */
KJ_EXPORT KJBool KJInitialize(ZEVGetProcAddress* getProcAddress, const KJMemProcs* memory,
                              uint32_t flags, int32_t defaultScript);
KJ_EXPORT KJBool KJInitAndConfig(ZEVGetProcAddress* getProcAddress, const KJMemProcs* memory,
                                 uint32_t flags, int32_t defaultScript, const KJInitConfig* config);
KJ_EXPORT void KJTerminate(void);
KJ_EXPORT int32_t KJVersion(void); /* 264724 */

/* How anti-aliased text is shaded. "gammaWorkaround" (can't be read) chooses between two sets of
 * gamma curves: 0, the default, is best, with GrayStemColor=1 in section "DAZ" of "DAZ.INI", or small
 * text comes out too dark; by 1 larger text is too light. "gamma" (0 to 15) and "colorFilter" (0 to
 * 2) are for 32-bit glyph maps. A change flushes the glyph caches. */
KJ_EXPORT KJStatus KJRasterDevSetVal(const char* name, const int32_t* value);
KJ_EXPORT KJStatus KJRasterDevGetVal(const char* name, int32_t* value);

/* The engine's one copy of a text: equal texts give the same address, until the engine ends. */
KJ_EXPORT const char* KJMakeStringAtom(const char* text);

/* Freeing memory: begin, call KJPurgeNextBlock until it answers 0 or enough is free, end. The least
 * useful block goes first, and takes a font file that nothing else uses along; what is locked stays. The
 * answer 0 also frees shared tables and, unless `keepHandlers`, the last few font files. Nothing else
 * frees glyph caches, which grow with every font and size: a host that runs for long must purge now and
 * then. It may do so at any time, also when the engine asks it for memory. */
KJ_EXPORT void KJBeginModalPurge(void);
KJ_EXPORT uint8_t KJPurgeNextBlock(KJBool keepHandlers);
KJ_EXPORT void KJEndModalPurge(void);

/* ==== Contexts ====
 * A search in a context also covers the system context, which holds the installed fonts. For
 * searches, null stands for the system context.
 */

enum { KJContextSystem = 0, KJContextLocalFolders = 1, KJContextInternet = 2, KJContextDying = 3 };

KJ_EXPORT KJFontContext* KJCreateFontContext(void);         /* an empty one, for local folders */
KJ_EXPORT void KJDeleteFontContext(KJFontContext* context); /* with its fonts */
KJ_EXPORT int32_t KJGetContextType(KJFontContext* context); /* KJContextSystem and so on */
/* A context that stays empty: the engine fetches nothing. */
KJ_EXPORT KJFontContext* KJCreateInternetFontContext(void);
KJ_EXPORT void KJDeleteInternetFontContext(KJFontContext* context);
KJ_EXPORT void KJAddFontsInInternetDirectory(void); /* does nothing */

/* Adds the fonts and CMaps of the list's first folder, `depth` levels of folders in all (0 and 1:
 * the folder itself), and watches it. What was learnt is kept in `cachePath`, or else in the file
 * "QuennelFnt06.lst" of the folder if that can be written. 0 without a list or without memory. A
 * folder that isn't there yet gives 1, and KJGetFontSetSeed adds its fonts when it comes. */
KJ_EXPORT KJBool KJAddFontsAndConfig(KJFontContext* context, int32_t depth, uint32_t flags,
                                     const char* const* folders, const char* cachePath);
KJ_EXPORT void KJAddFontsInCurDirectory(KJFontContext* context, int32_t depth, uint32_t flags);

/* Looks for fonts that came or went and brings the lists up to date. The answer grows with each
 * change. */
KJ_EXPORT int32_t KJGetFontSetSeed(KJFontContext* context, int32_t depth, uint32_t flags);

/* ==== Fonts ====
 * A search prefers a genuine font to a stand-in, then the context's to the system's. */
KJ_EXPORT KJFontDict* KJFindFont(KJFontContext* context, const char* postScriptName,
                                 int32_t technology);
/* Also understands "FONT-CMAP", "FONT-WIN-RKSJ-H", "FONT_400_600_" for an instance of a
 * multiple-master font, and a few well-known aliases. `cmapName` and `cmapValue` (the CMap's
 * writing mode) tell of the first form. `designCount` is the room in `designVector`, then the
 * number of values. These four may be null. */
KJ_EXPORT KJFontDict* KJFindFontPS(KJFontContext* context, const char* name, int32_t technology,
                                   const char** cmapName, int32_t* cmapValue, KJFixed* designVector,
                                   int32_t* designCount, KJBool excludeStandIns);

/* A second font that shares the first one's values. */
KJ_EXPORT KJFontDict* KJShallowCopyFont(KJFontContext* context, KJFontDict* font);
KJ_EXPORT void KJDeleteFont(KJFontContext* context, KJFontDict* font); /* if it is the context's */

/* A copy of `base` whose glyphs one of the engine's faux handlers fits; it may be null. */
KJ_HANDLE(FauxHandler)
KJ_EXPORT KJFontDict* KJNewFauxFont(KJFontContext* context, KJFontDict* base, FauxHandler* handler);

/* The weight of each master (at most 16) of a multiple-master Type 1 font at a design vector. */
KJ_EXPORT KJBool KJConvertDesignVector(KJFontDict* font, const KJFixed* designVector,
                                       KJFixed* weightVector);

/*
 * A font is a dictionary. Most values are computed when first asked for. By their type:
 *   const char*   "fontname" (the PostScript name), "fullname", "familyname", "stylename", the last
 *                 three with "Native", "registry", "ordering"
 *   int32_t       "technology", "writingscript", "numglyphs", "notdefglyphid", "unitsPerEm",
 *                 "weightclass", "widthclass", "angleclass", "stylebits" (2 bold, 1 italic),
 *                 "numdesignaxes", "usesstandardencoding", "fontiscff", "hasoutlines", "supplement"
 *   KJFixed[]     "italicangle" (1), "underlineposition" (2), "horizontalmetrics" (3), "fontbbox",
 *                 "embox", "icfbox" (4), "defaultdesignvector" (1 an axis), "designaxeslimits"
 *                 (2 an axis), "installedmminstances" (a plain count of the values that follow)
 *   const char*[] "defaulttype1encoding" (256), "designaxes"; ended by null: "charstringnames",
 *                 "installedmminstancenames", "availableCMaps", "fullpath"
 *   bytes         "PANOSE" (10), "winlogfont" (a KJLogFont)
 * KJDefKeyVal takes the address of such data, but a text for `const char*`. Under any other key it
 * keeps the pointer itself. Defined values outlast a purge.
 */
KJ_EXPORT KJBool KJGetVal(KJFontDict* font, const char* key, void* buffer, size_t length);
KJ_EXPORT size_t KJGetValDataLength(KJFontDict* font, const char* key); /* 0: there is no value */
KJ_EXPORT KJBool KJIsKeyDefed(KJFontDict* font, const char* key);       /* computes nothing */
KJ_EXPORT KJBool KJDefKeyVal(KJFontDict* font, const char* key, const void* value);
KJ_EXPORT KJBool KJUndefKey(KJFontDict* font, const char* key);
/* Replaces the font's value, which must exist, by the one that `other` holds now. */
KJ_EXPORT KJBool KJShareVal(KJFontDict* font, const char* key, KJFontDict* other);

/* ==== Font groups ====
 * A group holds the fonts of one family and technology, ordered by width, weight, angle and style.
 * `kind` is "familyname" or "familynameNative". The groups of the context and of the system context
 * come by name. A group is valid until fonts are added, the seed changes, or a context is deleted.
 */

KJ_HANDLE(KJFontGroup)

KJ_EXPORT int32_t KJGetNumFontGroups(KJFontContext* context, const char* kind);
KJ_EXPORT KJFontGroup* KJGetIndexedFontGroup(KJFontContext* context, const char* kind,
                                             int32_t index);
KJ_EXPORT KJFontGroup* KJGetNamedFontGroup(KJFontContext* context, const char* kind,
                                           const char* name, int32_t technology);
KJ_EXPORT int32_t KJGetNumFontsInGroup(KJFontContext* context, KJFontGroup* group);
KJ_EXPORT KJFontDict* KJGetIndexedFont(KJFontContext* context, KJFontGroup* group, int32_t index);

/* ==== Fonts from streams, composed fonts and menu names ==== */

/* The answer of KJNewFont for a CMap. The fonts of the context prefer it to other CMaps of that
 * name. */
#define KJ_FONT_IS_CMAP ((KJFontDict*)(intptr_t)(-1))

/* A font of the context that reads from `stream`, which must outlast the font and its copies (for a
 * CMap, the engine). `index` chooses a member of a collection. Without a stream the answer is an
 * empty dictionary. A font without a name gets one; null for a font too damaged to be drawn. */
KJ_EXPORT KJFontDict* KJNewFont(KJFontContext* context, KJStream* stream, int32_t index);

/* The same from a copy of the stream, which may go at once. The copy is a file in the folder that
 * was current when the handle was made; it goes with the last font that reads from it. */
KJ_HANDLE(KJTempFontsHandle)
KJ_EXPORT KJTempFontsHandle* KJNewTempFontsHandle(void);
KJ_EXPORT KJFontDict* KJNewTempFont(KJFontContext* context, KJStream* stream, int32_t index,
                                    KJTempFontsHandle* handle);
KJ_EXPORT void KJDeleteTempFontsHandle(KJTempFontsHandle* handle); /* with its fonts */

/*
 * A rearranged font of up to 256 components, named as KJFindFontPS understands. It can't be used
 * while one is missing, nor without the CMaps that come with KJFlagSharedFolder. Both other arrays,
 * and their members, may be null; all is copied.
 *   - A matrix scales and shifts its component, in ems; a positive ty raises it.
 *   - The font's codes are those of the first encoding: without one, of the CMap that ends the
 *     first name, as in "Gothic-90ms-RKSJ-H" (then end all names so), else of KJEncodingPlatform.
 *     A Unicode encoding needs the CMap "Identity-H", which stands for Unicode here.
 *   - A code goes to the first component that has a glyph for it. A component reads it by its own
 *     encoding; by the first one if it has none, or if either is Unicode.
 */
KJ_EXPORT KJFontDict* KJComposeFont(KJFontContext* context, const char* name,
                                    const char* const* components,
                                    const KJMatrix2x3* const* matrices,
                                    const KJEncoding* const* encodings, int32_t count);

/* These three write to `output`. `size` (may be null) receives the bytes written; a short write
 * gives KJStatusFailed. */

/* The font's file as it is; of a member of a collection, a file of that member alone; of a
 * stand-in, the file of the font that it draws. KJStatusBadFont for a font without a file. The last
 * two are 0. */
KJ_EXPORT KJStatus KJStreamFont(KJFontDict* font, size_t* size, KJStream* output, int32_t reserved1,
                                int32_t reserved2);
/* The CMap's file as it is, without a CMap that it uses. KJStatusAbsent when there is none. */
KJ_EXPORT KJStatus KJStreamCMap(const char* name, size_t* size, KJStream* output);
/* A CMap resource of a rearranged font's name, for "composefont" with its components in order. */
KJ_EXPORT KJStatus KJStreamRearrangement(KJFontDict* font, size_t* size, KJStream* output);

/* The system in whose menus a name appears. */
enum { KJPlatformMacintosh = 0, KJPlatformWindows = 1, KJPlatformAny = 0x7FFFFFFF };

/* `length` is the room in `buffer`, then the length of the name. A zero byte follows the name, so
 * the buffer needs one byte more. With a null buffer the name is not wanted. */
typedef struct KJNameBuffer {
  char* buffer;
  size_t length;
} KJNameBuffer;

typedef struct KJFontNamesRequest {
  KJNameBuffer postScriptName, familyName, styleName, familyNameNative, styleNameNative;
} KJFontNamesRequest;

/* Fonts count as bold from a weight of 600 on. So a semibold font is asked for with `bold`, even
 * where its menu name already says "SemiBold". */
typedef struct KJStyleRequest {
  KJBool bold, italic;
} KJStyleRequest;

/* The names of the font that menus show as `menuName` in that style (null: plain), as the type
 * manager, the listed fonts or "FntNames.db" tell. KJStatusBadFont: there is none. */
KJ_EXPORT KJStatus KJGetFontNamesFromMenuName(KJFontContext* context, const char* menuName,
                                              const size_t* menuLength, const KJStyleRequest* style,
                                              KJFontNamesRequest* names, int32_t platform,
                                              int32_t script, KJBool ignoreCase);
/* Only the PostScript name; `buffer` and `length` are as in KJNameBuffer. */
KJ_EXPORT KJStatus KJGetPSNameFromMenuName(KJFontContext* context, const char* menuName,
                                           const size_t* menuLength, const KJStyleRequest* style,
                                           char* buffer, size_t* length, int32_t platform,
                                           int32_t script, KJBool ignoreCase);
/* The font's first menu name of that platform and script. The buffer needs one byte beyond
 * `length`, but a zero byte need not follow the name, nor KJStatusTooSmall report its length. */
KJ_EXPORT KJStatus KJGetMenuName(KJFontDict* font, char* buffer, size_t* length, int32_t platform,
                                 int32_t script, int32_t reserved);

/* ==== Substitutes for missing fonts ==== */

/* Steps of the search, ended by kjPolicyEnd; at most 32 are read, and unknown ones are skipped.
 * Those marked (c) need a context. A faux font draws another font's glyphs fitted to the wanted
 * metrics; a substitute is a plain copy of another font. Both carry the wanted name. */
enum {
  kjFindAliasedName = 0,    /* any name; "Arial" becomes "ArialMT" for all later steps too */
  kjFindPSName = 1,         /* as KJFindFontPS */
  kjFindCIDBaseName = 2,    /* (c) the name without "_..." and without a CMap's name */
  kjFindStyleLinked = 3,    /* the face of the system's family of that name that has `style` */
  kjFindAnyTechnology = 4,  /* as kjFindPSName, in `altTechnology` */
  kjFauxRoman = 5,          /* (c) a faux font made by `fauxInfo` */
  kjFindPanose = 6,         /* (c) a substitute: its family, one of its measures, or the nearest */
  kjFindScriptDefault = 9,  /* the script's default font itself, in the style of the name */
  kjFindAnyFont = 10,       /* any font itself, preferably of the script and that style */
  kjSyntheticBold = 11,     /* (c) `baseName` made bold */
  kjSyntheticStyle = 12,    /* (c) `baseName` made `style` */
  kjCopyAnyTechnology = 13, /* (c) these three make a substitute of what 4, 9 and 10 find */
  kjCopyScriptDefault = 14,
  kjCopyAnyFont = 15,
  kjPolicyEnd = 0x7FFFFFFF
};
typedef const int32_t* KJFontPolicy;

enum { kjFontGenuine = 0, kjFontFaux = 1, kjFontSubstitute = 2, kjFontGone = 3 };

typedef struct KJPanoseRequest {
  const uint8_t* panose; /* 10 bytes, or null */
  int32_t threshold;     /* the largest distance accepted; 0 or less: 60 */
} KJPanoseRequest;

enum {
  KJFauxSerif = 0x2,
  KJFauxScriptFace = 0x8,
  KJFauxItalic = 0x40,
  KJFauxAllCapitals = 0x10000,
  KJFauxSmallCapitals = 0x20000,
  KJFauxBold = 0x40000,
  KJFauxUseMasters = 0x80000, /* the base must be "QuennelSerifMM" or "QuennelSansMM" */
  KJFauxKeepBaseMetrics = 0x20000000
};
#define KJFauxHasOrigin 0x80000000u /* the last three fields are valid */

/* The look of a missing font. Lengths are in thousandths of an em. */
typedef struct KJFauxInfo {
  uint32_t flags;
  int32_t stemWidth, capHeight, xHeight;
  int32_t italicAngle; /* degrees; negative leans right */
  int32_t widthCount;
  const int16_t* widths;      /* by character code, for all steps; 0: the base font's own */
  const KJEncoding* encoding; /* of those codes; null: KJEncodingPDFDocBuiltin */
  KJFixed fontBBox[4];
  int32_t ascent, descent;
  const char* sourceFontType;
} KJFauxInfo;

/* The pointers may be null. */
typedef struct KJSearchParam {
  int32_t technology;
  int32_t script; /* that of the text, whose letters the font must have; KJScriptAny: see below */
  int32_t altTechnology;
  const KJPanoseRequest* panoseRequest;
  const KJFauxInfo* fauxInfo;
  const KJStyleRequest* style; /* beside the name; null: that which the name tells */
  const char* baseName;        /* the font to make bold or italic */
} KJSearchParam;

typedef struct KJFindOrFauxFontResult {
  int32_t technology, script; /* of the font found */
  int32_t step;               /* the one that found it, or that of which it did the work */
  int32_t relation;           /* to the font asked for: kjFontGenuine, Faux or Substitute */
  KJFontDict* baseFont;       /* of a font that steps 5, 6, 11 or 12 made */
  const char* cmapName;       /* the rest is as in KJFindFontPS */
  int32_t cmapValue;
  float designVector[4];
  int32_t designVectorCount;
} KJFindOrFauxFontResult;

/*
 * The font of the first step that yields one, or null. The last three may be null: the default
 * policy is 0, 4, 1, 2, 6, 5, 6, 9, 10, with any technology and script. It finds nothing without a
 * context.
 *   - `name` is any name of the font, in UTF-8: the PostScript name, or what menus show, so the
 *     family or the full name, in any language of the font. A family may have a style behind it, as
 *     "Sample,Bold" or "Sample Light Italic". Capitals and blanks don't matter.
 *   - `style` makes "Sample" bold or italic; "Sample-Bold" stays bold without it. A family without
 *     such a face gives its nearest. Where `style` is null, the flags of `fauxInfo` serve too.
 *   - `script` is that of the text, not of the font: Greek text in "Sample" takes another font only
 *     if "Sample" has no Greek letters. KJScriptAny takes any font of that name; a missing one is
 *     replaced for the script that its name tells, else for Roman. What the name told is written to
 *     the record, so set it again before the next name.
 * The name of a subset, as "ABCDEF+Sample", is searched without its tag when no font has it. Fonts
 * from streams answer to their PostScript name only.
 *
 * Fonts that are made belong to the context. Their PostScript name is the one asked for, with the
 * style that only the parameters told, as "Sample,Bold". The same request finds them again, on a
 * better font if KJGetFontSetSeed noticed one or the host has chosen another default. They become the
 * genuine font, under the same handle, when the context gets one of their name.
 */
KJ_EXPORT KJFontDict* KJFindOrFauxFont(KJFontContext* context, const char* name,
                                       const KJFontPolicy* policy, KJSearchParam* searchParam,
                                       KJFindOrFauxFontResult* result);
/* A font whose file was removed is kjFontGone until its next use makes it a stand-in. */
KJ_EXPORT int32_t KJGetFindOrFauxFontStatus(KJFontDict* font);
/* The font whose glyphs a stand-in draws; null for any other. */
KJ_EXPORT KJFontDict* KJGetShadowFont(KJFontDict* font);
/* The script of the font of that name; else that of the CMap whose name ends it (then `cmapName` is
 * set, to null without one); else KJScriptAny. The last two may be null. */
KJ_EXPORT int32_t KJGetFontScriptAndEncodingFromPSFontName(KJFontContext* context, const char* name,
                                                           int32_t technology, int32_t* script,
                                                           const char** cmapName);

/* How a font's stand-in is searched when it or its shadow font goes; null for the defaults. Both
 * are copied, but what the parameters point to must stay. */
KJ_EXPORT void KJSetFontPolicy(KJFontDict* font, const KJFontPolicy* policy);
KJ_EXPORT const KJFontPolicy* KJGetFontPolicy(KJFontDict* font);
KJ_EXPORT void KJSetSearchParam(KJFontDict* font, const KJSearchParam* searchParam);
KJ_EXPORT const KJSearchParam* KJGetSearchParam(KJFontDict* font);

typedef struct KJSystemDefaultFonts {
  KJFontDict* const* fonts;
  const int32_t* scripts;
  int32_t lastIndex; /* of both arrays: 0 to 31 */
} KJSystemDefaultFonts;
/* Sets the default fonts of these scripts, until KJGetFontSetSeed notices a change. */
KJ_EXPORT void KJSetSystemDefaultFonts(const KJSystemDefaultFonts* defaults);
KJ_EXPORT KJFontDict* KJGetSystemDefaultFont(int32_t script); /* null: the script has none */

typedef struct KJPanoseMatchingPolicy {
  KJBool ignoreThreshold;       /* settings nest: each 1 is undone by one 0 */
  const uint8_t* defaultPanose; /* what to match when nothing is near the request; may be null */
} KJPanoseMatchingPolicy;
KJ_EXPORT KJBool KJVerifyPanose(const uint8_t* panose); /* whether the 10 bytes can be matched */
KJ_EXPORT KJBool KJSetPanoseMatchingPolicy(const KJPanoseMatchingPolicy* policy);
KJ_EXPORT KJBool KJGetPanoseMatchingPolicy(KJPanoseMatchingPolicy* policy);

/* Widths, as in KJFauxInfo, for the glyphs of a faux font that have none yet. */
KJ_EXPORT KJBool KJRomanFauxFontAddWidths(KJFontDict* font, const int16_t* widths, int32_t count,
                                          const KJEncoding* encoding);

/* ==== Encodings ==== */

/* The shared encodings, which can be neither changed nor deleted. With those called "Builtin" a
 * Type 1 font that doesn't use the standard encoding keeps its own. */
enum {
  KJEncodingFont = 0, /* the font's own */
  KJEncodingMacintosh = 1,
  KJEncodingWindows = 2,
  KJEncodingPlatform = 3, /* the same as KJEncodingWindows */
  KJEncodingFontBuiltin = 4,
  KJEncodingMacintoshBuiltin = 5,
  KJEncodingWindowsBuiltin = 6,
  KJEncodingPlatformBuiltin = 7,
  KJEncodingUCS2BigEndian = 8,
  KJEncodingUCS2LittleEndian = 9,
  KJEncodingPDFDoc = 10,
  KJEncodingPDFDocBuiltin = 11,
  KJEncodingUTF16BigEndian = 12,
  KJEncodingUTF16LittleEndian = 13,
  KJEncodingEnd /* how many there are */
};
KJ_EXPORT KJEncoding* KJGetPreDefinedEncoding(int32_t number); /* null for other numbers */

KJ_EXPORT KJEncoding* KJNewEncoding(void); /* without any setting */
KJ_EXPORT void KJDeleteEncoding(KJEncoding* encoding);

/* An encoding has a setting for each font technology. The setters answer 0 for a shared encoding;
 * the getters answer 0 when the setting was not made, and skip null pointers. */

/* 256 glyph names (null: .notdef), or null for the font's own. `keepBuiltIn`: as "Builtin" above.
 * `matchTrueTypeNames`: the names serve TrueType fonts too. */
KJ_EXPORT KJBool KJSetType1Encoding(KJEncoding* encoding, const char* const* names,
                                    KJBool keepBuiltIn, KJBool matchTrueTypeNames);
KJ_EXPORT KJBool KJGetType1Encoding(const KJEncoding* encoding, const char** names,
                                    KJBool* keepBuiltIn, KJBool* matchTrueTypeNames);
/* The cmap subtable whose codes the text has. A language of -1 matches any; `option` is unused. */
KJ_EXPORT KJBool KJSetTrueTypeEncoding(KJEncoding* encoding, int32_t platform, int32_t encodingID,
                                       int32_t option, int32_t language);
KJ_EXPORT KJBool KJGetTrueTypeEncoding(const KJEncoding* encoding, int32_t* platform,
                                       int32_t* encodingID, int32_t* option, int32_t* language);
/* The text's code page: a Windows number, or one of these; -1 for none. */
enum {
  KJCodePageMacRoman = -10000,
  KJCodePageMacJapanese = -9999,
  KJCodePageMacSimplifiedChinese = -9998,
  KJCodePageMacKorean = -9997,
  KJCodePageMacTraditionalChinese = -9996,
  KJCodePageMacIcelandic = -9995,
  KJCodePageMacCentralEuropean = -9994,
  KJCodePageMacCroatian = -9993,
  KJCodePageMacRomanian = -9992,
  KJCodePageMacCyrillic = -9991,
  KJCodePageMacUkrainian = -9990,
  KJCodePageMacGreek = -9989,
  KJCodePageMacTurkish = -9988,
  KJCodePageMacHebrew = -9987,
  KJCodePageMacArabic = -9986,
  KJCodePageMacVietnamese = -9985,
  KJCodePageMacThai = -9984,
  KJCodePageMacFarsi = -9983,
};
KJ_EXPORT KJBool KJSetTrueTypeEncodingCodePage(KJEncoding* encoding, int32_t codePage);
KJ_EXPORT KJBool KJGetTrueTypeEncodingCodePage(const KJEncoding* encoding, int32_t* codePage);
/* The CMap for CID-keyed fonts; with `useCMap` for the others too. */
KJ_EXPORT KJBool KJSetCIDEncoding(KJEncoding* encoding, const char* cmapName, KJBool useCMap);
KJ_EXPORT KJBool KJGetCIDEncoding(const KJEncoding* encoding, const char** cmapName,
                                  KJBool* useCMap);

/* ==== From text to glyphs ====
 * A null encoding is KJEncodingPlatform, or the first component's. "Identity-H" has the CIDs of the
 * font that draws: text of a missing font needs its collection's CMap, such as "Adobe-Japan1-6". */

/* Sets `glyph` in one entry for each code of the text: 0, .notdef, for a code that the font lacks. A font for
 * such a letter is found by trying those of KJGetIndexedFontGroup, since searches look at a script's usual ones.
 * Joiners, direction marks, variant selectors and the like have their glyphs too, which a font's features may
 * ask for. Keep the `spare` of their entries with the glyph: they take no room and show nothing. Soft hyphens
 * show in code pages only. A wide or thin space that the font lacks has the usual one's glyph, and its own width
 * by the `spare`. `direction` is 1 for vertical text. `count` is the room, then the number of codes, also with
 * KJStatusTooSmall. KJStatusNoDecoder: the font can't show text in this encoding, or the CMap that it names
 * isn't there. KJStatusBadFont: also while the font's file can't be opened. */
KJ_EXPORT KJStatus KJGetGlyphIDs(KJFontDict* font, const uint8_t* text, int32_t length,
                                 const KJEncoding* encoding, int32_t direction,
                                 KJGlyphEntry* glyphs, int32_t* count);
KJ_EXPORT KJBool KJEncodingIsValid(KJFontDict* font, const KJEncoding* encoding); /* decodable */
/* CMaps serve all contexts. The usual ones come with KJFlagSharedFolder. */
KJ_EXPORT KJBool KJCMapIsAvailable(KJFontContext* context, const char* name);

/* One of the last two flags must be set; they differ for UTF-16 only. */
enum {
  KJBoundariesFirstOnly = 0x1, /* no effect on the full analysis of UTF-16 */
  KJBoundariesSimple = 0x2,    /* joins surrogate pairs and Macintosh sequences */
  KJBoundariesFull = 0x4,      /* also combining marks, CR LF and Hangul jamo */
};
/* The byte offsets at which characters start, then the end of the last. `count` is the room, then
 * the number found. The font tells the script; it may be null if the encoding has a code page. */
KJ_EXPORT KJStatus KJGetCharacterBoundaries(KJFontDict* font, const KJEncoding* encoding,
                                            const uint8_t* text, int32_t length, int32_t* offsets,
                                            int32_t* count, uint32_t flags);

/* ==== From glyphs and codes to other codes ====
 * On return `sourceLength` holds the bytes up to the last code that was written, `outputSize` the
 * bytes that the whole translation needs, and `written` (which may be null) those that fit. Codes
 * without a translation are left out; at the end of the text they don't count as consumed. The
 * status is the worst of KJStatusTooSmall, KJStatusUntranslated and KJStatusEquivalent.
 */

KJ_HANDLE(KJTranslator)
KJ_HANDLE(KJUniTranslator)

enum {
  KJTranslateEquivalents = 0x001, /* a glyph's other width or writing direction will do */
  KJTranslateStopAtFirstMiss = 0x002,
  KJTranslateStopWhenFull = 0x004, /* KJTranslateUnicode only: don't count the rest */
  KJTranslateAsUCS2 = 0x008,       /* Unicode targets only: one value a glyph, never a sequence */
  KJTranslateDecompose = 0x010,    /* Unicode targets only: ligatures and the like fall apart */
  KJTranslateControls = 0x020,     /* control characters pass through */
  KJTranslateByCodePage = 0x040,   /* by mapping files alone, whatever the font has; with: */
  KJTranslateSequences = 0x080,    /*   a code may stand for several characters */
  KJTranslateDeprecated = 0x100,   /*   the old private-use values of Macintosh Japanese count */
  KJTranslateVisibleOnly = 0x200,  /* UTF-16 targets: invisible characters count as untranslated */
};

/* A translator into the codes by which `target` (null: KJEncodingPlatform) reaches the font's
 * glyphs; null when there is no way. The encoding may be deleted afterwards. Once the font is
 * deleted, the translator answers KJStatusNoTranslator. */
KJ_EXPORT KJTranslator* KJNewTranslator(KJFontDict* font, const KJEncoding* target);
/* A translator into the codes of a CMap, from Unicode or from an encoding that names another CMap
 * of the same collection; KJStatusRefused for a code that this one doesn't have. It translates no
 * glyphs. */
KJ_EXPORT KJTranslator* KJNewCIDTranslator(const char* cmapName);
KJ_EXPORT void KJDeleteTranslator(KJTranslator* translator);

/* Re-encodes a text so that it shows the same glyphs. */
KJ_EXPORT KJStatus KJTranslateEncoding(KJTranslator* translator, const uint8_t* source,
                                       int32_t* sourceLength, const KJEncoding* encoding,
                                       uint8_t* output, int32_t* outputSize, int32_t* written,
                                       uint32_t flags);
/* `outputSize` is the room, then the code's length. Unicode has letters, not presentation forms. */
KJ_EXPORT KJStatus KJTranslateGlyphID(KJTranslator* translator, uint32_t glyph, uint8_t* output,
                                      int32_t* outputSize, uint32_t flags);

/* A translator from the codes of a CMap into UCS-2, high byte first. Null without the CMap, or
 * without the Unicode CMap of its collection. */
KJ_EXPORT KJUniTranslator* KJNewCMapUnicodeTranslator(KJFontContext* context, const char* cmapName);
KJ_EXPORT void KJDeleteUniTranslator(KJUniTranslator* translator);
KJ_EXPORT KJStatus KJTranslateUnicode(KJUniTranslator* translator, const uint8_t* source,
                                      int32_t* sourceLength, uint8_t* output, int32_t* outputSize,
                                      int32_t* written, uint32_t flags);

/* ==== Glyph positions, metrics and maps ====
 * Glyph ids are CIDs in CID-keyed fonts. A matrix takes ems to the caller's space; a positive d
 * draws upright where y points down. Null stands for the identity, unless said otherwise. A design
 * vector has a value for each axis of a multiple-master font; null is the font's default.
 */

/* The `kind` of glyph maps. */
enum {
  KJMapsBiLevel = 0,
  KJMapsGrey = 1,
  KJMapsColor = 2,         /* for the three stripes of a screen's pixels */
  KJMapsGreyFineHints = 3, /* hinted on a grid four times finer than the pixels */
};

/* Sets x and y of each glyph, starting at `position`, and moves that to the end of the run. Beyond
 * 32,767 units places wrap around to negative ones, as in a line of 33 ems at 1000 units an em: lay
 * long lines out in smaller units, or in parts. */
KJ_EXPORT KJStatus KJGetGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                       const KJMatrix* matrix, const KJFixed* designVector,
                                       KJFixedPoint* position, KJBool vertical);
/* The same, but upright bi-level text of 6 to 40 pixels advances by its hinted widths. */
KJ_EXPORT KJStatus KJGetHintedGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                             const KJMatrix* matrix, const KJFixed* designVector,
                                             KJFixedPoint* position, KJBool vertical, int32_t kind);

/*
 * The image of a glyph. Its rows follow the header at once, from the top. By depth:
 *    1   the leftmost pixel is the highest bit, and 1 is ink; rows are multiples of 4 bytes
 *    4   coverage from 0 to 15; the left pixel is the low half of a byte
 *   32   255 if the pixel has ink, else 0; then its left, middle and right third, 255 without ink
 */
typedef struct KJGlyphMap {
  int16_t xOffset, yOffset; /* from the top left pixel to the glyph's origin */
  uint16_t rowBytes, rows;  /* no rows: without ink, or damaged among sound ones */
} KJGlyphMap;

/* Sets the `spare` of each glyph to the KJGlyphMap that suits the fraction of its x. The origin's
 * pixel is (x + *roundX) >> 16, (y + *roundY) >> 16. `depth`, `roundX` and `roundY` may be null.
 * Without a matrix an em has 1000 pixels. The maps stay valid until `lock` is released. */
KJ_EXPORT KJStatus KJGetGlyphMaps(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                  const KJMatrix* matrix, const KJFixed* designVector, int32_t kind,
                                  int32_t* depth, KJFixed* roundX, KJFixed* roundY, void** lock);
KJ_EXPORT void KJReleaseGlyphMapLocks(void* lock);

enum {
  KJBaselineRoman = 0,
  KJBaselineFaceBottom = 1, /* of the box that ideographs fill on average */
  KJBaselineFaceTop = 2,
  KJBaselineEmBottom = 3, /* of the ideographic em box */
  KJBaselineEmMiddle = 4,
  KJBaselineEmTop = 5,
  KJBaselineHanging = 6,
  KJBaselineMath = 7,
  KJBaselineCount = 8,
};
/* Moves the points of both arrays by the distance between two baselines. `direction` is 0 for
 * horizontal text and 1 for vertical. */
KJ_EXPORT KJStatus KJTranslateBaseline(KJFontDict* font, KJFixedPoint* first, int32_t firstCount,
                                       KJFixedPoint* second, int32_t secondCount,
                                       const KJMatrix* matrix, int32_t from, int32_t to,
                                       int32_t direction);

/* A glyph id of a rearranged font is the index of a component times 65536, plus an id in that
 * component. These take one apart and put one together. */
KJ_EXPORT KJStatus KJGetComponentGlyphID(KJFontDict* font, int32_t* component, uint32_t* glyph);
KJ_EXPORT KJStatus KJGetOKZGlyphID(KJFontDict* font, int32_t component, uint32_t* glyph);

/* A font with a matrix, a design vector and an encoding (each may be null), for asking about single
 * glyphs. It keeps copies of them. When its font is deleted, it answers zeros. */
KJ_HANDLE(KJFontInst)
enum { KJInstanceVertical = 0x01 };
KJ_EXPORT KJFontInst* KJCreateFontInstance(KJFontDict* font, const KJMatrix* matrix,
                                           const KJFixed* designVector, const KJEncoding* encoding,
                                           uint32_t options);
KJ_EXPORT void KJDeleteFontInstance(KJFontInst* instance);

/* The glyph of the first code of a text; `used` (may be null) receives the code's length. */
KJ_EXPORT uint32_t KJGet1GlyphID(KJFontInst* instance, const uint8_t* text, int32_t length,
                                 int32_t* used);
/* Unhinted. Each result may be null, and is 0 for a glyph that can't be measured. `box` is left,
 * top, right, bottom. In vertical text `originY` is how far the glyph's top lies below its origin.
 */
KJ_EXPORT void KJGet1GlyphMetrics(KJFontInst* instance, uint32_t glyph, KJFixed* advanceX,
                                  KJFixed* advanceY, KJFixed* box, KJFixed* originX,
                                  KJFixed* originY);

/* Pair kerning of horizontal text, from a 'kern' table or from a PFM or AFM file beside the font.
 */
KJ_EXPORT KJBool KJHasKerningTable(KJFontInst* instance);
/* For each of the `count` - 1 pairs of neighbours in `glyphs`, what to add to the first one's
 * advance. Answers how many pairs that were; 0 for a font without kerning. */
KJ_EXPORT int32_t KJGet1Kern(KJFontInst* instance, const uint32_t* glyphs, int32_t count,
                             KJFixed* adjustX, KJFixed* adjustY);

/* The table for the `server` of text runs that the graphics manager is to show.
 *
 * Its entry DrawWithGDI has the system draw a run of an installed font on a SurfaceContext
 * (surfaces.h), in bi-level glyphs of the colour 0x00BBGGRR, from `origin` in device space on. When
 * it answers 0 the context is untouched, and the caller takes maps or outlines. FlushGDIFonts
 * deletes the system's fonts that were kept for this. */
KJ_EXPORT const OLMFontServer* KJGetOLMFontServer(void);

/* ==== Outlines ==== */

/* Walks the outlines of glyphs at their positions. Without a matrix they come in ems. A font that
 * steps 11 or 12 of a policy made bold has its plain outlines: to draw it, fill them and stroke them
 * too, with a line of 0.027 ems. */
KJ_HANDLE(KJOutlineIter)

enum {
  KJOutlinesHinted = 0x01,        /* the matrix leads to pixels, which the outlines are to fit */
  KJOutlinesVertical = 0x02,      /* the positions are vertical origins */
  KJOutlinesBaselineShift = 0x04, /* components of a rearranged font shift as in vertical text */
};
/* `kind` is 0 or KJOutlinesHinted. Null also for a font that has no outlines. */
KJ_EXPORT KJOutlineIter* KJCreateOutlineIter(KJFontDict* font, const KJMatrix* matrix,
                                             const KJFixed* designVector,
                                             const KJGlyphEntry* glyphs, int32_t count,
                                             int32_t kind);
/* Like KJCreateOutlineIter, but takes all flags; the last two move the positions in `glyphs`. For a
 * font that has no outlines `count` becomes 0. */
KJ_EXPORT KJStatus KJNewCreateOutlineIter(KJFontDict* font, KJOutlineIter** iterator,
                                          const KJMatrix* matrix, const KJFixed* designVector,
                                          KJGlyphEntry* glyphs, int32_t* count, uint32_t flags);

enum {
  KJSegmentEnd = 0, /* of the run */
  KJSegmentGlyphStart = 1,
  KJSegmentMove = 2, /* to the first point */
  KJSegmentLine = 3,
  KJSegmentCurve = 4, /* two control points and the end */
  KJSegmentClose = 5,
  KJSegmentGlyphEnd = 6,
};
KJ_EXPORT int32_t KJNextOutlineSegment(KJOutlineIter* iterator, KJFixed* x1, KJFixed* y1,
                                       KJFixed* x2, KJFixed* y2, KJFixed* x3, KJFixed* y3);
KJ_EXPORT void KJDeleteOutlineIter(KJOutlineIter* iterator);

/* ==== OpenType features ==== */

/* Tags have four characters, such as "liga"; a list of tags is one string, such as "ligakern". A
   damaged table gives KJStatusBadFont and leaves the run as it was. */
enum { KJOTSubstitution = 1, KJOTPositioning = 2 };
enum { KJOTValueDefault = -1 };

/* The effect of substitution on the glyph at a position of the input. */
enum {
  KJOTSubstituted = 1,
  KJOTExpanded = 2,       /* became several glyphs */
  KJOTLaterAlternate = 8, /* became its alternate 2 or higher */
  KJOTLigature = 16,      /* begins a ligature */
  KJOTAbsorbed = 32,      /* went into a ligature, or was deleted */
};

typedef struct KJOTRange {
  int32_t start, end; /* positions in the input, both included */
} KJOTRange;

/* Every pointer but `tags` may be null. */
typedef struct KJOTRequest {
  int32_t kind;   /* KJOTSubstitution or KJOTPositioning */
  uint32_t flags; /* 0 */
  const char* tags;
  int32_t count;
  const int32_t* values;   /* one a feature: KJOTValueDefault, or an alternate's number from 1 */
  const KJOTRange* ranges; /* one a feature; without them, the whole run */
  /* Tags of four letters, such as "grek" and "ROM ". Without them: "kana", "hani" or "hang" for a CJK
     font, "latn" for any other, and the script's default language, which also serves a language that
     the font lacks. A script that it lacks has the features of "DFLT", for all scripts, or of "latn". */
  const char *script, *language;
  uint8_t* resultFlags; /* out, of substitution: one an input glyph */
} KJOTRequest;

/* Applies features to `*count` glyphs in reading order, also of text that runs from right to left.
   Substitution changes ids and `*count`; new glyphs take the position of the one they came from. When
   `*capacity` (null: `*count`) entries are too few, it is set to the need. Positioning moves glyphs that stand
   where their advances put them: from right to left, each at minus the sum of the advances up to its own, which
   counts too. `matrix` (null: 1) maps ems to the run's coordinates. Marks on a ligature find their letter by the `spare`
   that substitution sets in the entries (null at first); with "mark" marks take room only in Indic
   scripts. KJStatusAbsent: the font has none of the features. One with vertical forms in a 'mort'
   table answers so too, but a request that begins with "vert" is carried out. A font without
   the feature "kern" may have a 'kern' table, which KJGet1Kern reads. */
KJ_EXPORT KJStatus KJOTFeature(KJFontDict* font, const KJOTRequest* request, KJGlyphEntry* run,
                               int32_t* count, int32_t* capacity, const KJMatrix* matrix);

/* With `tag`: KJStatusOk when the font has that feature. Else adds the features that the string
   `tags` lacks to it and sets `*count`, at first the number of tags that fit beside the
   terminator, to the number that it holds; KJStatusTooSmall empties both. With null `tags` it only
   counts. */
KJ_EXPORT KJStatus KJOTAvailableFeatures(KJFontDict* font, int32_t kind, const char* tag,
                                         char* tags, int32_t* count);

/* Counts the alternates of the glyph run[0] under a feature (null: "aalt") and, when `*capacity`
   entries are enough, writes them over the run. */
KJ_EXPORT KJStatus KJOTNumberOfAlternates(KJFontDict* font, const char* tag, KJGlyphEntry* run,
                                          int32_t* capacity, int32_t* alternates);

/* One way to a glyph: these codes, with this feature and alternate number (or KJOTValueDefault).
   Without a translator there are no codes, and `glyph` is the one that the feature replaces.
   An answer other than 0 ends the access. */
enum { KJOTStopAccess = 13 };
typedef KJStatus KJOTAccessProc(void* userData, uint32_t glyph, const uint8_t* codes, size_t length,
                                const char* tag, int32_t alternate);

typedef struct KJOTAccessRequest {
  uint32_t flags; /* KJOTSubstitution */
  const char* tags;
  int32_t count;                 /* 0: all features of the font */
  KJTranslator* translator;      /* from the font's glyphs to codes, or null */
  const char *script, *language; /* null */
  KJOTAccessProc* callback;
  void* userData;
} KJOTAccessRequest;

/* Reports each single substitution, alternate and ligature that produces the glyph. For
   KJOTAllGlyphs it reports, without codes, each glyph that a feature can produce. */
#define KJOTAllGlyphs UINT32_MAX
KJ_EXPORT KJStatus KJOTGlyphAccess(KJFontDict* font, uint32_t glyph,
                                   const KJOTAccessRequest* request);

/* ==== PostScript ====
 * Fonts as PostScript on a host's stream. kerjet_print.h is about printing text with them.
 */

/* How fonts with PostScript outlines are sent. */
enum {
  KJPSDownloadDefault = 0, /* as KJPSDownloadByGlyph */
  KJPSDownloadWhole = 1,
  KJPSDownloadByGlyph = 2,
  KJPSDownloadNever = 3,        /* text in a Type 1 font that the printer lacks ends the job */
  KJPSDownloadCompiled = 4,     /* a Type 1 font, also a CID-keyed one, as a bare CFF file */
  KJPSDownloadSubset = 5,       /* a CFF font as a bare CFF file */
  KJPSDownloadLargeByGlyph = 6, /* Type 1 fonts of up to 350 glyphs go whole */
};

/* How TrueType fonts are sent: glyph by glyph, unless "Whole". With "Large", fonts of up to 350
 * glyphs go whole. Where the engine prints text, outlines of CJK fonts always make a CIDFont. */
enum {
  KJTTDownloadDefault = 0, /* as KJTTDownloadType1 */
  KJTTDownloadCIDWhole = 1,
  KJTTDownloadCID = 2,
  KJTTDownloadType1Whole = 3,
  KJTTDownloadType1 = 4,
  KJTTDownloadBitmapsWhole = 5,
  KJTTDownloadBitmaps = 6,
  KJTTDownloadType42Whole = 7,
  KJTTDownloadType42 = 8,
  KJTTDownloadFile = 9,   /* a bare TrueType file */
  KJTTDownloadNever = 10, /* text in a font that the printer lacks ends the job */
  KJTTDownloadCIDLarge = 11,
  KJTTDownloadType1Large = 12,
  KJTTDownloadBitmapsLarge = 13,
  KJTTDownloadType42Large = 14,
};

typedef struct KJPSDeviceSettings {
  KJBool canDoBinary;
  int32_t ttFontDownload, psFontDownload;
  int32_t languageLevel; /* -1: unknown */
} KJPSDeviceSettings;

/* The format of a download. Only KJPSFormatCID has an effect: TrueType outlines then make a
 * CIDFont. */
enum {
  KJPSFormatAny = 0,
  KJPSFormatCID = 1,
  KJPSFormatType1 = 2,
  KJPSFormatType42 = 3,
  KJPSFormatOwn = 4,
};
enum {
  KJPSOptionLevel1 = 0x01,
  KJPSOptionEexec = 0x02,      /* encrypt even for a device that takes binary data */
  KJPSOptionOtherSubrs = 0x04, /* Type 1 fonts call the procedure set "cffHeader" */
  KJPSOptionCIDByNames = 0x08, /* a bare CFF file is made CID-keyed */
  KJPSOptionVertical = 0x10,   /* a CIDFont is composed with Identity-V */
  KJPSOptionNoOutlines = 0x20, /* a CIDFont of widths only */
};
typedef struct KJPSDownloadOptions {
  KJBool asciiOnly;
  int32_t format;
  KJFixed designVector[4]; /* the instance that a bare CFF file of a multiple-master font holds */
  int32_t reserved;        /* 2 */
  uint32_t flags;
} KJPSDownloadOptions;

/* The form in which a stream sends its font, and the procedure set that must be sent first. */
enum {
  KJPSKindType1 = 0,  /* the font NAME; "cffHeader" with KJPSOptionOtherSubrs */
  KJPSKindType42 = 1, /* the font NAME; "t42Header" */
  KJPSKindCID = 2,    /* the font NAME-Identity-H, shown by two-byte ids; "makecomposite" */
  KJPSKindType3 = 3,  /* the font NAME, and +NAME-Identity-H as Type 32; "t3Header" */
  KJPSKindFile = 4,   /* no PostScript but a file: CFF, a complete one at each download, or
                         TrueType, which only the first download gives; later ones are refused */
};

/* Writes one of the sets above, or "t3cidMix", "mmFauxFont" or "wideCMaps". They serve every
 * `level`. `size` (may be null) receives the bytes written. */
KJ_EXPORT KJBool KJStreamPSProcSet(const char* name, int16_t level, int32_t* size,
                                   KJStream* output);

/* Writes the whole font, with the procedure sets that it needs, and with codes for strings: a PostScript font keeps
 * its own encoding, a TrueType font takes KJEncodingPlatform, which is code page 1252 for Western ones. */
KJ_EXPORT KJBool KJStreamPSFont(KJFontDict* font, const KJPSDownloadOptions* options,
                                const KJPSDeviceSettings* device, KJStream* output);

/* Sends a font piece by piece, without procedure sets. `output` must outlive it. Making it writes
 * nothing; null when the font can't be sent as asked. `kind` may be null. */
KJ_HANDLE(KJPSFontStream)
KJ_EXPORT KJPSFontStream* KJNewPSFontStream(KJFontDict* font, const KJPSDownloadOptions* options,
                                            const KJPSDeviceSettings* device, KJStream* output,
                                            int32_t* kind);
/* The first call defines the font with these glyphs, later ones add those not yet sent. A count of
 * -1 stands for all glyphs. Without `names` the glyphs keep the font's; without `codes` the
 * Encoding stays as it is. `vm` (may be null) receives the bytes of printer memory used. */
KJ_EXPORT KJBool KJPSFontStreamDownloadIncr(KJPSFontStream* stream, int32_t count,
                                            const uint32_t* glyphs, const char* const* names,
                                            const uint16_t* codes, uint32_t* vm);
KJ_EXPORT KJBool KJClearIncrGlyphList(KJPSFontStream* stream); /* glyphs are sent again */
KJ_EXPORT void KJDeletePSFontStream(KJPSFontStream* stream);

/* ==== Servers ====
 * Objects that offer the functions above for one context, with floats for coordinates. Their
 * classes are in kerjet_server.h.
 */

KJ_HANDLE(KJServer)
KJ_HANDLE(KJUIServer)

/* `policy`, which is copied, and `tempFonts` may be null. Each has one reference. */
KJ_EXPORT KJServer* KJNewServer(KJFontContext* context, const KJFontPolicy* policy,
                                KJTempFontsHandle* tempFonts);
KJ_EXPORT KJUIServer* KJNewUIServer(KJFontContext* context);

#ifdef __cplusplus
}
#endif

#endif
