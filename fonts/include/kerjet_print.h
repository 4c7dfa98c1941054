/*
 * Text on PostScript printers. The host stands for the printer with a controller: a binder
 * container whose interface has the methods below. A job goes through the OLMFontServer table:
 *
 *     DownloadProcSets, DocSetup
 *     for each page:  PageSetup
 *                     for each text:  PrepareDownload, which gives a block and a procedure
 *                     once, for all these blocks:  the procedure
 *                     PageTrailer, and the host's showpage
 *     DocTrailer
 *
 * Collect the blocks, and pass them in one call wherever nothing else is drawn between the texts.
 * Each call selects its fonts anew, and sends unusual letters that the printer lacks under an
 * encoding of their own, so that later text switches between these: jobs printed word by word are
 * more than twice as large. The procedure is the same for all texts, and frees the blocks. If it
 * fails without a call of AbortJob, it has shown none of them. While it runs, the fonts of all its
 * texts are in use, which a host may have to limit for a printer short of memory.
 *
 * Device space is the printer's current user space, in which y must grow downward. Fonts are sent
 * once a job, and only the glyphs that were shown. What the printer holds is known from records
 * that the controller keeps. They refer to the controller, so the host frees them when the job
 * ends, before it releases the controller and before the engine ends. When two fonts of a job have
 * one name, the later is sent as "NAME~2".
 */
#ifndef KERJET_PRINT_H
#define KERJET_PRINT_H

#include "kerjet.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The kinds of purge, by what happened to the printer's memory. */
enum {
  KJPurgeUndefine = 0, /* room is needed: the engine undefines the record's fonts */
  KJPurgeLost = 1,     /* what the record stands for is gone, as after a restore */
  KJPurgeEncodings = 2 /* only what was defined after a whole font is gone */
};

/* The head of the engine's record of a font or a procedure set in the printer. */
typedef struct KJPSResource KJPSResource;
struct KJPSResource {
  const void* key;
  void (*Purge)(KJPSResource* record, ZEVContainer* controller, int32_t kind);
  void (*Free)(KJPSResource* record);
  int32_t useCount; /* not 0 while it is needed for what is being sent: don't purge it then */
  int32_t vmInUse, vmBaseline;
};

/* The values of `status` in FontResStatusChng. */
enum {
  KJFontResident = 3,
  KJFontWholeBegins = 4,
  KJFontWholeEnds = 5,
  KJFontFirstGlyphsBegin = 7,
  KJFontFirstGlyphsEnd = 8,
  KJFontMoreGlyphsBegin = 9,
  KJFontMoreGlyphsEnd = 10,
};

/* Bits of the integer that a host may define as a font's "protection". */
enum {
  KJProtectOutlines = 0x01, /* together with the next: only bitmaps of the glyphs are sent */
  KJProtectProgram = 0x02   /* the font's own data is not sent, only outlines made from it */
};

/* The answers of GetFontSubstitutionPolicy: how the printer marks text in a font that it lacks. */
enum { KJSubstituteOblique = 0, KJSubstituteTinted = 1, KJSubstituteUnmarked = 2 };

typedef void OLMPrintDeviceControllerMakePSVMAvail(ZEVContainer* controller, int32_t bytes);
typedef KJPSResource* OLMPrintDeviceControllerFindPSResource(ZEVContainer* controller,
                                                             const void* key);
/* When the answer is 1, the controller owns the record. */
typedef KJBool OLMPrintDeviceControllerRegisterPSResource(ZEVContainer* controller,
                                                          KJPSResource* record);
/* Both streams lead to the same printer, and may be one. */
typedef KJStream* OLMPrintDeviceControllerGetASCIIStream(ZEVContainer* controller);
typedef KJStream* OLMPrintDeviceControllerGetBinaryStream(ZEVContainer* controller);
typedef KJBool OLMPrintDeviceControllerGetCanDoBinary(ZEVContainer* controller);
typedef void OLMPrintDeviceControllerSetCanDoBinary(ZEVContainer* controller, KJBool canDoBinary);
typedef int32_t OLMPrintDeviceControllerGetTTFontDownload(ZEVContainer* controller);
typedef int32_t OLMPrintDeviceControllerGetPSFontDownload(ZEVContainer* controller);
/* The language level and the interpreter's version; -1: unknown. */
typedef int32_t OLMPrintDeviceControllerGetPSSupportLevel(ZEVContainer* controller);
typedef void OLMPrintDeviceControllerSetPSSupportLevel(ZEVContainer* controller, int32_t level);
typedef int32_t OLMPrintDeviceControllerGetPSVersion(ZEVContainer* controller);
/* `category` is "font". A CJK or CID-keyed font is asked for as "FONT-CMAP": with the CMap of the
 * text's encoding or else its own, and for glyphs that have no code there as
 * "FONT-REGISTRY-ORDERING-SUPPLEMENT". A substitute is asked for by the name of the missing font
 * first. `keep`: once sent, the font is not to be undefined.
 * A CJK font that the printer is said to have is shown by the codes of that CMap; one asked for as
 * "FONT" alone, by those of KJEncodingPlatform. So it must be a composite font that takes them. The
 * plain fonts of KJStreamPSFont don't: leave `mustDownload` at 1 for these. The job then brings the
 * font along, and uses the printer's only if that is a composite one. */
typedef KJBool OLMPrintDeviceControllerQueryPrinterRes(ZEVContainer* controller,
                                                       const char* category, const char* name,
                                                       uint8_t* mustDownload, uint8_t* keep);
/* `fontKind` is 0 for Type 1, 1 for TrueType, 3 for a system face with outlines, else 4. The three
 * texts are null unless the font is CID-keyed. */
typedef KJBool OLMPrintDeviceControllerFontResStatusChng(ZEVContainer* controller, const char* name,
                                                         int32_t fontKind, int32_t script,
                                                         const char* registry, const char* ordering,
                                                         const char* supplement, int32_t status);
/* The host's progress object, with a reference for the caller, or null. Its detail is the name of
 * the font about to be sent; if it asks to stop, a whole font is left out. */
typedef ZEVProgress* OLMPrintDeviceControllerGetProgress(ZEVContainer* controller);
typedef int32_t OLMPrintDeviceControllerAbortJob(ZEVContainer* controller); /* a download failed */
typedef int32_t OLMPrintDeviceControllerGetFontSubstitutionPolicy(ZEVContainer* controller);

#define OLMPrintDeviceControllerInterface_PROCS(PROC)                  \
  PROC(MakePSVMAvail, OLMPrintDeviceControllerMakePSVMAvail)           \
  PROC(FindPSResource, OLMPrintDeviceControllerFindPSResource)         \
  PROC(RegisterPSResource, OLMPrintDeviceControllerRegisterPSResource) \
  PROC(GetASCIIStream, OLMPrintDeviceControllerGetASCIIStream)         \
  PROC(GetBinaryStream, OLMPrintDeviceControllerGetBinaryStream)       \
  PROC(GetCanDoBinary, OLMPrintDeviceControllerGetCanDoBinary)         \
  PROC(SetCanDoBinary, OLMPrintDeviceControllerSetCanDoBinary)         \
  PROC(GetTTFontDownload, OLMPrintDeviceControllerGetTTFontDownload)   \
  PROC(GetPSFontDownload, OLMPrintDeviceControllerGetPSFontDownload)   \
  PROC(GetPSSupportLevel, OLMPrintDeviceControllerGetPSSupportLevel)   \
  PROC(SetPSSupportLevel, OLMPrintDeviceControllerSetPSSupportLevel)   \
  PROC(GetPSVersion, OLMPrintDeviceControllerGetPSVersion)             \
  PROC(QueryPrinterRes, OLMPrintDeviceControllerQueryPrinterRes)       \
  PROC(FontResStatusChng, OLMPrintDeviceControllerFontResStatusChng)   \
  PROC(GetProgress, OLMPrintDeviceControllerGetProgress)               \
  PROC(AbortJob, OLMPrintDeviceControllerAbortJob)                     \
  PROC(GetFontSubstitutionPolicy, OLMPrintDeviceControllerGetFontSubstitutionPolicy)
ZEV_INTERFACE(OLMPrintDeviceControllerInterface)

/* DownloadProcSets lists the procedure sets here, for the job's document comments. 530 bytes. */
typedef struct KJProcSetList {
  int16_t count;
  struct {
    char name[256];
    char version[8];
  } sets[2];
} KJProcSetList;

#ifdef __cplusplus
}
#endif

#endif
