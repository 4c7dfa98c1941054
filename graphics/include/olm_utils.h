/*
 * "OLMUtilsInterface": services that belong to no single object.
 */
#ifndef OLM_UTILS_H
#define OLM_UTILS_H

#include "olm.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== Runs. The caller owns new ones, and frees them with ReleaseRun ==== */

typedef OLMRun* OLMUtilsIntersectRunsProc(const OLMRun* a, const OLMRun* b);
typedef OLMRun* OLMUtilsUnionRunsProc(const OLMRun* a, const OLMRun* b);
/* Moves the run, or a new copy of it, and returns that. Null, and nothing moved, when it would
 * leave the 16-bit range. */
typedef OLMRun* OLMUtilsTranslateRunProc(OLMRun* run, int32_t dx, int32_t dy, int32_t copy);
typedef const OLMDeviceRect* OLMUtilsGetRunBoundsProc(const OLMRun* run);
typedef size_t OLMUtilsGetRunSizeProc(const OLMRun* run); /* in bytes */
typedef void OLMUtilsReleaseRunProc(OLMRun* run);

/* ==== The display ==== */

/* Called when a window port begins to draw and finds that the desktop has changed. */
typedef void OLMMonitorProc(void);
typedef int32_t OLMUtilsRegisterMonitorProc(OLMMonitorProc* proc); /* 0 for a sixth */
typedef int32_t OLMUtilsUnregisterMonitorProc(OLMMonitorProc* proc);
/* A window port draws in another window from now on. Does nothing to other ports. */
typedef void OLMUtilsResetDrawWindowProc(ZEVContainer* port, void* window);

/* An image in plain numbers. */
enum {
  OLMDescribedFamily = 0x0B, /* OLMFamilyGray to OLMFamilyLab; the bit 0x08 must be clear */
  OLMDescribedAlpha = 0x10,
  OLMDescribedEncoding = 0xFF00, /* as in images; of the palette if there is one */
};
typedef struct DCImageRecord {
  OLMDeviceRect bounds;
  void* pixels;
  uint32_t byteWidth;
  uint16_t format; /* the three fields above */
  int16_t bitsPerPixel;
  const float* decode;
  uint32_t paletteEntries;
  void* palette; /* a byte an entry for gray, else four: 0, red, green, blue */
} DCImageRecord;

/* Describes a device context of surfaces.h, or a bitmap; either may be null. There are no pixels.
 * The caller frees the palette through "ZEVMemoryInterface". */
typedef int32_t OLMUtilsWinInitImageV3(void* deviceContext, void* bitmap, DCImageRecord* record);

/* ==== A paint as pixels ==== */

/* A polygon along the edges of pixels, in user space. Its last vertex repeats the first. */
typedef struct OLMOutlineVertex {
  double x, y;
  const struct OLMOutlineVertex* next;
} OLMOutlineVertex;
typedef struct OLMOutline {
  const OLMOutlineVertex* first;
  const struct OLMOutline* next;
} OLMOutline;

/* In the modes below this one each band comes with the outlines of its opaque pixels. */
enum { OLMBandsWithoutOutlines = 2 };

/* A band in user space, then in pixels: a byte for each component, rows without gaps. Pixels and
 * outlines are valid during the call only. A result other than 0 stops the rendering. */
typedef int32_t OLMBandProc(double x, double y, double width, double height, int32_t columns,
                            int32_t rows, const void* pixels, int32_t family,
                            const OLMOutline* outlines, int32_t mode, void* client);
typedef void OLMBandsEventProc(void* client);

/* Renders what the paint covers of `area`, at `resolution` pixels for 72 units, in bands that take
 * at most `budget` bytes, with the colours of `space`. The paint lies where ShadingFill shows it on a
 * port without a matrix. Each band repeats the last row of the one before. No band is begun for the
 * last fifth of a row or less: the one before is then that much higher than its rows. Transparent
 * pixels near painted ones take their colour. The procs may be null; `end` is called only after the
 * last band.
 * 0 when every band was delivered, else 1. */
typedef int32_t OLMUtilsPaintImageV2(ZEVContainer* paint, ZEVContainer* space, const OLMRect* area,
                                     uint32_t resolution, uint32_t budget, int32_t mode,
                                     void* client, OLMBandsEventProc* begin, OLMBandProc* band,
                                     OLMBandsEventProc* end);

/* ==== Gradients: colour stops for NewGradientServer. A new one has one reference ==== */

enum { OLMGradientLinear = 0, OLMGradientRadial = 1 };
enum { /* how a gradient goes on beyond its ends */
       OLMGradientExtendNone = 0,
       OLMGradientExtendBefore = 1,
       OLMGradientExtendAfter = 2,
       OLMGradientExtendBoth = 3,
       OLMGradientRepeat = 4,
       OLMGradientReflect = 5,
};

typedef OLMGradient* OLMUtilsOLMGradientNewV2(int32_t kind, int32_t stops, int32_t extend);
/* `midpoint`: where on the way to the next stop the colour is half way. */
typedef int32_t OLMUtilsOLMGradientSetColorStop(OLMGradient* gradient, int32_t index,
                                                float position, float midpoint, ZEVContainer* space,
                                                const float* values);
typedef int32_t OLMUtilsOLMGradientAddRef(OLMGradient* gradient);
typedef int32_t OLMUtilsOLMGradientRelease(OLMGradient* gradient);
typedef int32_t OLMUtilsOLMGradientGetInfoV2(OLMGradient* gradient, int32_t* kind, int16_t* stops,
                                             int32_t* extend);
/* An index past the end names the last stop. `values` has room for the space's components. */
typedef int32_t OLMUtilsOLMGradientGetColorStopV2(OLMGradient* gradient, int16_t index,
                                                  float* position, float* midpoint,
                                                  ZEVContainer** space, float* values);
typedef int32_t OLMUtilsOLMGradientGetInkCount(void); /* 0, like the next two */
typedef int32_t OLMUtilsOLMGradientGetInk(void);
typedef int32_t OLMUtilsConvertToBeziersProc(void);

/* ==== Colour management and caches ==== */

enum {                               /* when the profiles for uncalibrated colour are used */
       OLMUncalForSpacesWithout = 0, /* for spaces without a profile */
       OLMUncalUnlessBothHave = 1, /* for both sides of a conversion, unless both have their own */
       OLMUncalAlways = 2,         /* for all spaces of the device families */
};
/* For one of the families Gray to Lab; null removes it. This and the policy hold for all that is painted
 * from now on, also with paints that are set already. */
typedef int32_t OLMUtilsSetUncalProfile(int32_t family, ZEVContainer* profile);
typedef int32_t OLMUtilsSetUncalProfilePolicyV3(int32_t policy); /* answers the one before */
/* The cache of colour transforms, in entries. Lowering the limit empties it. */
typedef uint32_t OLMUtilsGetXFormCacheSizeMaxProc(void);
typedef uint32_t OLMUtilsGetXFormCacheSizeUsedProc(void);
typedef void OLMUtilsSetXFormCacheSizeMaxProc(uint32_t limit);
typedef void OLMUtilsFlushXFormCacheProc(void);
/* Empties all caches: the transforms above, and the pixels of groups, patterns and soft masks,
 * which take up to 256 MB. */
typedef void OLMUtilsFlushGlobalCachesProc(void);

#define OLMUtilsInterface_PROCS(PROC)                              \
  PROC(IntersectRuns, OLMUtilsIntersectRunsProc)                   \
  PROC(UnionRuns, OLMUtilsUnionRunsProc)                           \
  PROC(TranslateRun, OLMUtilsTranslateRunProc)                     \
  PROC(GetRunBounds, OLMUtilsGetRunBoundsProc)                     \
  PROC(GetRunSize, OLMUtilsGetRunSizeProc)                         \
  PROC(ReleaseRun, OLMUtilsReleaseRunProc)                         \
  PROC(RegisterMonitorProc, OLMUtilsRegisterMonitorProc)           \
  PROC(UnregisterMonitorProc, OLMUtilsUnregisterMonitorProc)       \
  PROC(OLMGradientNew, OLMUtilsOLMGradientNewV2)                   \
  PROC(OLMGradientSetColorStop, OLMUtilsOLMGradientSetColorStop)   \
  PROC(OLMGradientAddRef, OLMUtilsOLMGradientAddRef)               \
  PROC(OLMGradientRelease, OLMUtilsOLMGradientRelease)             \
  PROC(OLMGradientGetInfo, OLMUtilsOLMGradientGetInfoV2)           \
  PROC(OLMGradientGetColorStop, OLMUtilsOLMGradientGetColorStopV2) \
  PROC(OLMGradientGetInkCount, OLMUtilsOLMGradientGetInkCount)     \
  PROC(OLMGradientGetInk, OLMUtilsOLMGradientGetInk)               \
  PROC(PaintImage, OLMUtilsPaintImageV2)                           \
  PROC(WinInitImage, OLMUtilsWinInitImageV3)                       \
  PROC(SetUncalProfile, OLMUtilsSetUncalProfile)                   \
  PROC(SetUncalProfilePolicy, OLMUtilsSetUncalProfilePolicyV3)     \
  PROC(ResetDrawWindow, OLMUtilsResetDrawWindowProc)               \
  PROC(ConvertToBeziers, OLMUtilsConvertToBeziersProc)             \
  PROC(GetXFormCacheSizeMax, OLMUtilsGetXFormCacheSizeMaxProc)     \
  PROC(GetXFormCacheSizeUsed, OLMUtilsGetXFormCacheSizeUsedProc)   \
  PROC(SetXFormCacheSizeMax, OLMUtilsSetXFormCacheSizeMaxProc)     \
  PROC(FlushXFormCache, OLMUtilsFlushXFormCacheProc)               \
  PROC(FlushGlobalCaches, OLMUtilsFlushGlobalCachesProc)
ZEV_INTERFACE(OLMUtilsInterface)

/* These two answer whether the policy was OLMUncalUnlessBothHave. */
typedef int32_t OLMUtilsSetUncalProfilePolicyV2(int32_t unlessBothHave, int32_t always);
typedef int32_t OLMUtilsSetUncalProfilePolicy(int32_t unlessBothHave);
typedef int32_t OLMUtilsOLMGradientGetInfo(OLMGradient* gradient, int32_t* kind, int16_t* stops);
typedef int32_t OLMUtilsPaintImage(void);                                 /* reports an error */
typedef OLMGradient* OLMUtilsOLMGradientNew(int32_t kind, int32_t stops); /* extends both ends */
typedef int32_t OLMUtilsWinInitImageV2(void* const* deviceContext, void* const* bitmap,
                                       DCImageRecord* record);
#define OLMUtilsInterface_EARLIER_PROCS(PROC)                  \
  PROC(SetUncalProfilePolicy, OLMUtilsSetUncalProfilePolicyV2) \
  PROC(SetUncalProfilePolicy, OLMUtilsSetUncalProfilePolicy)   \
  PROC(OLMGradientGetInfo, OLMUtilsOLMGradientGetInfo)         \
  PROC(PaintImage, OLMUtilsPaintImage)                         \
  PROC(OLMGradientNew, OLMUtilsOLMGradientNew)                 \
  PROC(WinInitImage, OLMUtilsWinInitImageV2)

#ifdef __cplusplus
}
#endif

#endif
