/*
 * libOLM.so, the graphics manager: draws paths, colours and images on ports, into pictures in
 * memory.
 *
 * A host hands it the binder's lookup function. Everything else is found there by name (zev.h says
 * how an interface is described, fetched and called):
 *
 *     OLMInitialize(find);
 *     _t_OLMNewColorSpaceInterface spaces;
 *     FetchOLMNewColorSpaceInterface(find, &spaces);
 *     ZEVContainer* rgb = spaces.NewBaseColorSpace(OLMFamilyRGB, 0, 0);
 *
 * Rules that hold everywhere
 *   - Objects are containers. A New proc returns one without a reference: add the first to keep it.
 *     Getters return borrowed handles and pointers: they add no reference, and what they return
 *     stays valid as long as the object lives.
 *   - No exception crosses these functions. A port keeps the error of a failed call: see
 *     GetZEVError. Other procs hand the text to the host's error callback and answer 0 or null.
 *     Where an error is only "Unknown Hovan Error" or "Missing ZEV Method", another text tells the
 *     callback what was refused.
 *   - A callback may ask the port that has called it for its state, such as its matrix or its
 *     paints, and may release it. Calls that would change the port or draw on it fail until the
 *     operation is over, and do nothing to the port, unless the client is being asked to draw
 *     there: an outline, a pattern's cell. Questions about pixels fail, too: GetImage,
 *     GetImageData, the runs, bounds and caches of Current..., and hit tests (InFill and its kin,
 *     ClipClass).
 *   - Flags are 0 for no and anything else for yes. A null matrix is the identity.
 *   - One thread at a time uses the library. Adding and releasing references is using it.
 */
#ifndef OLM_H
#define OLM_H

#include "olm_function.h"
#include "olm_halftone.h"
#include "olm_profile.h"
#include "olm_records.h"
#include "zev.h"

#ifdef __cplusplus
extern "C" {
#endif

#define OLM_EXPORT __attribute__((visibility("default")))

OLM_EXPORT int32_t OLMGetVersion(void);
/* 1, or 0: for a second call before OLMTerminate, and when the binder lacks something. After a
 * failure too, only OLMTerminate makes way for another try. */
OLM_EXPORT int32_t OLMInitialize(ZEVGetProcAddress* getProcAddress);
OLM_EXPORT void OLMTerminate(void);

typedef struct OLMRasterDevice OLMRasterDevice;
typedef struct OLMRun OLMRun; /* a region of device pixels */
typedef struct OLMHintedPoint OLMHintedPoint;
typedef struct OLMGradient OLMGradient;

/* The answer to questions for a family or a type when there is none. */
enum { OLMNoType = 0x40000000 };

/* ==== "OLMNewColorSpaceInterface" and "OLMColorSpaceInterface" ====
 * A colour space says what the components of a colour mean. With alpha, the alpha is the first
 * component.
 */
enum {
  OLMFamilyGray = 0,
  OLMFamilyRGB = 1,
  OLMFamilyCMYK = 2,
  OLMFamilyLab = 3,
  OLMFamilySeparation = 4,
  OLMFamilyDeviceN = 5,
  OLMFamilyIndexed = 6,
};

/* `overprintMode` counts for CMYK only: components without ink leave the page as it is. */
typedef ZEVContainer* OLMNewColorSpaceBaseProcV3(int32_t family, int32_t hasAlpha,
                                                 int32_t overprintMode);
typedef ZEVContainer* OLMNewColorSpaceUcrBgProc(int32_t family, ZEVContainer* undercolourRemoval,
                                                ZEVContainer* blackGeneration);
typedef ZEVContainer* OLMNewColorSpaceCalProcV3(ZEVContainer* profile, int32_t hasAlpha,
                                                int32_t overprintMode);
/* One ink, whose full tint looks like `alternateColor` in the alternate space. Without that colour
 * the space serves as a plate, and its tints can't be converted. */
typedef ZEVContainer* OLMNewColorSpaceSeparationProcV3(const char* colorant,
                                                       ZEVContainer* alternate,
                                                       const float* alternateColor,
                                                       int32_t isSpotColor, int32_t hasAlpha,
                                                       float solidity);
/* The same with a function from tint to colour. */
typedef ZEVContainer* OLMNewColorSpaceSeparation2ProcV3(const char* colorant,
                                                        ZEVContainer* alternate,
                                                        ZEVContainer* tintTransform,
                                                        int32_t isSpotColor, int32_t hasAlpha,
                                                        float solidity);
/* One of the inks of a process space. */
typedef ZEVContainer* OLMNewColorSpaceSeparation3ProcV2(ZEVContainer* process, uint32_t index,
                                                        int32_t hasAlpha);
/* As many names as the transform has inputs. The list may be null. */
typedef ZEVContainer* OLMNewColorSpaceDeviceNProcV3(const char* const* colorants,
                                                    ZEVContainer* alternate,
                                                    ZEVContainer* tintTransform,
                                                    ZEVContainer* colorSpaceList, int32_t hasAlpha);
typedef ZEVContainer* OLMNewColorSpaceDeviceN2Proc(const char* const* colorants,
                                                   ZEVContainer* profile,
                                                   ZEVContainer* colorSpaceList, int32_t hasAlpha);
/* `encoding` as in images. Without a table its colours can't be converted or painted. */
typedef ZEVContainer* OLMNewColorSpaceIndexedProcV3(ZEVContainer* base, const void* table,
                                                    int32_t entries, int32_t entryBytes,
                                                    uint32_t encoding);

#define OLMNewColorSpaceInterface_PROCS(PROC)                       \
  PROC(NewBaseColorSpace, OLMNewColorSpaceBaseProcV3)               \
  PROC(NewUcrBgColorSpace, OLMNewColorSpaceUcrBgProc)               \
  PROC(NewCalColorSpace, OLMNewColorSpaceCalProcV3)                 \
  PROC(NewSeparationColorSpace, OLMNewColorSpaceSeparationProcV3)   \
  PROC(NewSeparation2ColorSpace, OLMNewColorSpaceSeparation2ProcV3) \
  PROC(NewSeparation3ColorSpace, OLMNewColorSpaceSeparation3ProcV2) \
  PROC(NewDeviceNColorSpace, OLMNewColorSpaceDeviceNProcV3)         \
  PROC(NewDeviceN2ColorSpace, OLMNewColorSpaceDeviceN2Proc)         \
  PROC(NewIndexedColorSpace, OLMNewColorSpaceIndexedProcV3)
ZEV_INTERFACE(OLMNewColorSpaceInterface)

typedef ZEVContainer* OLMNewColorSpaceDeviceNProcV2(const char* const* colorants,
                                                    ZEVContainer* alternate,
                                                    ZEVContainer* tintTransform, int32_t hasAlpha);
typedef ZEVContainer* OLMNewColorSpaceBaseProcV2(int32_t family, int32_t hasAlpha);
typedef ZEVContainer* OLMNewColorSpaceCalProcV2(ZEVContainer* profile, int32_t hasAlpha);
#define OLMNewColorSpaceInterface_EARLIER_PROCS(PROC)       \
  PROC(NewDeviceNColorSpace, OLMNewColorSpaceDeviceNProcV2) \
  PROC(NewBaseColorSpace, OLMNewColorSpaceBaseProcV2)       \
  PROC(NewCalColorSpace, OLMNewColorSpaceCalProcV2)

/* The table of an Indexed space; nothing for others. */
typedef struct OLMColorTab {
  size_t entries;
  const void* table;
} OLMColorTab;

typedef int32_t OLMColorSpaceGetFamilyProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceNumComponentsProc(ZEVContainer* space); /* the alpha counts */
typedef int32_t OLMColorSpaceNumColorComponentsProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceHasAlphaProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceGetBaseFamilyProc(ZEVContainer* space);
typedef ZEVContainer* OLMColorSpaceGetProfileProcV2(ZEVContainer* space);
/* (least, most) pairs. Null for Gray, RGB and CMYK, whose values all run from 0 to 1. */
typedef const float* OLMColorSpaceGetRangeProc(ZEVContainer* space);
/* The base or alternate space, or the space itself. */
typedef ZEVContainer* OLMColorSpaceGetBaseCsProcV2(ZEVContainer* space);
typedef ZEVContainer* OLMColorSpaceGetUCRProc(ZEVContainer* space);
typedef ZEVContainer* OLMColorSpaceGetBGProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceGetOPMProc(ZEVContainer* space);
typedef const void* OLMColorSpaceGetIndexedTableProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceGetIndexedNumEntriesProcV2(ZEVContainer* space);
typedef int32_t OLMColorSpaceGetIndexedNumCompsProcV2(ZEVContainer* space); /* bytes an entry */
typedef uint32_t OLMColorSpaceGetIndexedEncodingProc(ZEVContainer* space);
typedef const float* OLMColorSpaceGetAltColorsProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceGetSeparationIsSpotColorProc(ZEVContainer* space);
typedef ZEVContainer* OLMColorSpaceGetTintTransformProcV2(ZEVContainer* space);
typedef const char* OLMColorSpaceGetDeviceNColorantProc(ZEVContainer* space, uint32_t index);
typedef ZEVContainer* OLMColorSpaceGetCsListProc(ZEVContainer* space);
typedef int32_t OLMColorSpaceColorSpaceEqualProc(ZEVContainer* space, ZEVContainer* other);
typedef void OLMColorSpaceFillColorTabProc(ZEVContainer* space, OLMColorTab* tab);
/* Colour components only, on both sides. An Indexed destination stands for its base. */
typedef int32_t OLMColorSpaceConvertOneColor(ZEVContainer* space, ZEVContainer* destination,
                                             const float* in, float* out);
/* 8-bit samples of spaces without alpha. A pixel may have one byte more than components: it comes
 * first, and is written as 0. 0 when the bits fit neither way. */
typedef int32_t OLMColorSpaceConvertColorsV2(ZEVContainer* space, ZEVContainer* destination,
                                             int32_t pixels, const void* in, int32_t inBits,
                                             void* out, int32_t outBits);
typedef const char* OLMColorSpaceGetSeparationColorantProc(ZEVContainer* space);

#define OLMColorSpaceInterface_PROCS(PROC)                                  \
  PROC(GetFamily, OLMColorSpaceGetFamilyProc)                               \
  PROC(NumComponents, OLMColorSpaceNumComponentsProc)                       \
  PROC(NumColorComponents, OLMColorSpaceNumColorComponentsProc)             \
  PROC(HasAlpha, OLMColorSpaceHasAlphaProc)                                 \
  PROC(GetBaseFamily, OLMColorSpaceGetBaseFamilyProc)                       \
  PROC(GetProfile, OLMColorSpaceGetProfileProcV2)                           \
  PROC(GetRange, OLMColorSpaceGetRangeProc)                                 \
  PROC(GetBaseCs, OLMColorSpaceGetBaseCsProcV2)                             \
  PROC(GetUCR, OLMColorSpaceGetUCRProc)                                     \
  PROC(GetBG, OLMColorSpaceGetBGProc)                                       \
  PROC(GetOPM, OLMColorSpaceGetOPMProc)                                     \
  PROC(GetIndexedTable, OLMColorSpaceGetIndexedTableProc)                   \
  PROC(GetIndexedNumEntries, OLMColorSpaceGetIndexedNumEntriesProcV2)       \
  PROC(GetIndexedNumComps, OLMColorSpaceGetIndexedNumCompsProcV2)           \
  PROC(GetIndexedEncoding, OLMColorSpaceGetIndexedEncodingProc)             \
  PROC(GetAltColors, OLMColorSpaceGetAltColorsProc)                         \
  PROC(GetSeparationIsSpotColor, OLMColorSpaceGetSeparationIsSpotColorProc) \
  PROC(GetTintTransform, OLMColorSpaceGetTintTransformProcV2)               \
  PROC(GetDeviceNColorant, OLMColorSpaceGetDeviceNColorantProc)             \
  PROC(GetCsList, OLMColorSpaceGetCsListProc)                               \
  PROC(ColorSpaceEqual, OLMColorSpaceColorSpaceEqualProc)                   \
  PROC(FillColorTab, OLMColorSpaceFillColorTabProc)                         \
  PROC(ConvertOneColor, OLMColorSpaceConvertOneColor)                       \
  PROC(ConvertColors, OLMColorSpaceConvertColorsV2)                         \
  PROC(GetSeparationColorant, OLMColorSpaceGetSeparationColorantProc)
ZEV_INTERFACE(OLMColorSpaceInterface)

/* ==== "OLMNewColorSpaceListInterface" and "OLMColorSpaceListInterface": each space once ==== */

typedef ZEVContainer* OLMNewColorSpaceListProc(ZEVContainer* first);
#define OLMNewColorSpaceListInterface_PROCS(PROC) PROC(NewColorSpaceList, OLMNewColorSpaceListProc)
ZEV_INTERFACE(OLMNewColorSpaceListInterface)

typedef void OLMColorSpaceListAddColorSpaceProc(ZEVContainer* list, ZEVContainer* space);
typedef int32_t OLMColorSpaceListGetNumColorSpacesProc(ZEVContainer* list);
typedef ZEVContainer* OLMColorSpaceListGetNthColorSpaceProc(ZEVContainer* list, uint32_t index);
#define OLMColorSpaceListInterface_PROCS(PROC)                    \
  PROC(AddColorSpace, OLMColorSpaceListAddColorSpaceProc)         \
  PROC(GetNumColorSpaces, OLMColorSpaceListGetNumColorSpacesProc) \
  PROC(GetNthColorSpace, OLMColorSpaceListGetNthColorSpaceProc)
ZEV_INTERFACE(OLMColorSpaceListInterface)

/* ==== "OLMNewImageInterface" and "OLMImageInterface" ====
 * A rectangle of samples. The top row comes first; packed pixels start with the highest bits.
 *
 * Bits per pixel      images               pages, which a port draws on
 *     Gray            1 2 4 8              1 2 4 8
 *     RGB             3 6 12 16 24 32      16 24 32
 *     CMYK            4 8 16 32            32
 *     Lab             3 6 12 16 24 32      24 32
 *     any with alpha  8 for each component, the alpha included
 *     others          1 2 4 8 a component  Separation 8, Indexed 1 2 4 8, DeviceN none
 *
 * An Indexed image whose table has alphas has at least 2 bits. A page's colours decode all up or all down.
 *
 * The bounds of an image lie between -32,768 and 32,767, those of a page between -16,383 and 16,383.
 *
 * AlphaLast moves the alpha, or the spare byte, behind the colour; Reversed then turns the whole
 * pixel round. The bytes of 32-bit RGB lie in memory as
 *
 *     no flag     A R G B        Reversed               B G R A
 *     AlphaLast   R G B A        AlphaLast, Reversed    A B G R
 *
 * Without alpha the byte of A is the spare one, which may have any value, also after a port has drawn there.
 */
enum {
  OLMEncodingReversed = 0x100, /* of 16-bit pixels: the low byte first */
  OLMEncodingAlphaLast = 0x200,
  OLMEncoding565 = 0x400, /* 16-bit pixels with 6 bits of green, else 5 */
};

/* Samples within these bounds are not painted: a byte for each component. */
typedef struct ImageChromaKey {
  const uint8_t* low;
  const uint8_t* high;
} ImageChromaKey;

/* Makes an image with pixels of its own, which aren't cleared. A `byteWidth` of 0 gives rows of
 * whole 32-bit words. `decode` has a pair for each component, `matte` one value (that of the alpha,
 * the first, is not read); both may be null. Premultiplied colours need a `matte`: the colour with
 * which they were mixed by their alpha, zeros for black. A page wants none: ports write plain colours. */
typedef ZEVContainer* OLMNewImageAllocProcV4(ZEVContainer* space, const OLMIntRect* bounds,
                                             int32_t bitsPerPixel, uint32_t byteWidth,
                                             uint32_t encoding, const float* decode,
                                             const ImageChromaKey* key, void* reserved,
                                             const float* matte);
/* Makes an image over the caller's pixels, which must be there for every row. A buffer of size 0 or
 * 1 is one of unknown size: it isn't checked. With this bit in `byteWidth` the buffer may be null.
 */
#define OLMByteWidthWithoutPixels 0x80000000u
typedef ZEVContainer* OLMNewImageProcV5(ZEVContainer* space, const OLMIntRect* bounds,
                                        int32_t bitsPerPixel, ZEVSharedBuff* pixels,
                                        uint32_t byteWidth, uint32_t encoding, const float* decode,
                                        const ImageChromaKey* key, void* reserved,
                                        const float* matte);
#define OLMNewImageInterface_PROCS(PROC) \
  PROC(NewAlloc, OLMNewImageAllocProcV4) \
  PROC(NewImage, OLMNewImageProcV5)
ZEV_INTERFACE(OLMNewImageInterface)

typedef ZEVContainer* OLMImageGetColorSpaceV3(ZEVContainer* image);
typedef ZEVSharedBuff* OLMImageGetSharedBuffer(ZEVContainer* image);
typedef void* OLMImagePeekBaseAddr(ZEVContainer* image); /* of the top row */
typedef const OLMIntRect* OLMImageGetBounds(ZEVContainer* image);
typedef size_t OLMImageGetBufferSize(ZEVContainer* image);
typedef void OLMImageInitBuffer(ZEVContainer* image, int32_t value); /* every byte */
typedef const ImageChromaKey* OLMImageGetChromaKey(ZEVContainer* image);
typedef const float* OLMImageGetMatteColor(ZEVContainer* image);
typedef int32_t OLMImageGetBitsPerPixelV2(ZEVContainer* image);
typedef uint32_t OLMImageGetByteWidth(ZEVContainer* image);
typedef ZEVContainer* OLMImageGetBaseColorSpaceV3(ZEVContainer* image);
typedef const float* OLMImageGetDecode(ZEVContainer* image);
typedef ZEVContainer* OLMImageGetOPI(ZEVContainer* image);
typedef uint32_t OLMImageGetEncoding(ZEVContainer* image);
typedef int32_t OLMImageIsVirtual(ZEVContainer* image);
typedef ZEVContainer* OLMImageGetVirtualImage(ZEVContainer* image);
typedef int32_t OLMImageIsEPS(ZEVContainer* image);
typedef ZEVContainer* OLMImageGetEPSImage(ZEVContainer* image);

#define OLMImageInterface_PROCS(PROC)                  \
  PROC(GetColorSpace, OLMImageGetColorSpaceV3)         \
  PROC(GetSharedBuffer, OLMImageGetSharedBuffer)       \
  PROC(PeekBaseAddr, OLMImagePeekBaseAddr)             \
  PROC(GetBounds, OLMImageGetBounds)                   \
  PROC(GetBufferSize, OLMImageGetBufferSize)           \
  PROC(InitBuffer, OLMImageInitBuffer)                 \
  PROC(GetChromaKey, OLMImageGetChromaKey)             \
  PROC(GetMatteColor, OLMImageGetMatteColor)           \
  PROC(GetBitsPerPixel, OLMImageGetBitsPerPixelV2)     \
  PROC(GetByteWidth, OLMImageGetByteWidth)             \
  PROC(GetBaseColorSpace, OLMImageGetBaseColorSpaceV3) \
  PROC(GetDecode, OLMImageGetDecode)                   \
  PROC(GetOPI, OLMImageGetOPI)                         \
  PROC(GetEncoding, OLMImageGetEncoding)               \
  PROC(IsVirtual, OLMImageIsVirtual)                   \
  PROC(GetVirtualImage, OLMImageGetVirtualImage)       \
  PROC(IsEPS, OLMImageIsEPS)                           \
  PROC(GetEPSImage, OLMImageGetEPSImage)
ZEV_INTERFACE(OLMImageInterface)

/* The flags of NewImageServer and of a port's Image. Only Image knows the two kinds of mask,
 * through which it paints the port's colour. */
enum {
  OLMImageStencil = 0x1,     /* a mask that paints where its samples decode to 0 */
  OLMImageExtend = 0x2,      /* beyond the image its edge is repeated */
  OLMImageInterpolate = 0x4, /* bilinear when it is enlarged, unless colours are keyed out */
  OLMImageAlphaIsShape = 0x8,
  OLMImageMask = 0x10, /* a mask that paints where they decode to 1 */
};

/* ==== "OLMNewImageListInterface" and "OLMImageListInterface": each image once ==== */

typedef ZEVContainer* OLMNewImageListProcV2(ZEVContainer* first);
#define OLMNewImageListInterface_PROCS(PROC) PROC(NewImageList, OLMNewImageListProcV2)
ZEV_INTERFACE(OLMNewImageListInterface)

typedef void OLMImageListAddImageProc(ZEVContainer* list, ZEVContainer* image);
typedef int32_t OLMImageListGetNumImagesProc(ZEVContainer* list);
typedef ZEVContainer* OLMImageListGetNthImageProcV2(ZEVContainer* list, uint32_t index);
#define OLMImageListInterface_PROCS(PROC)          \
  PROC(AddImage, OLMImageListAddImageProc)         \
  PROC(GetNumImages, OLMImageListGetNumImagesProc) \
  PROC(GetNthImage, OLMImageListGetNthImageProcV2)
ZEV_INTERFACE(OLMImageListInterface)

/* ==== "OLMNewPaintInterface" ====
 * Shadings are those of PostScript. `functions` is a list whose outputs together are a colour of
 * the space; `matrix` leads from the shading's space to the user's. With a `background` that colour
 * is painted where the shading is not, and nothing is painted outside `bbox`. Both may be null.
 */

typedef struct AxialShadingCoords {
  float x0, y0, x1, y1;
  float t0, t1;
  int32_t extendBefore, extendAfter;
} AxialShadingCoords;
typedef struct RadialShadingCoords {
  float x0, y0, r0, x1, y1, r1;
  float t0, t1;
  int32_t extendBefore, extendAfter;
} RadialShadingCoords;
typedef struct FunctionShadingDomain {
  OLMMatrix* matrix; /* from the domain to the shading */
  float x0, x1, y0, y1;
} FunctionShadingDomain;

/* One colour: a value for each component of the space. */
typedef ZEVContainer* OLMNewConstantServerProcV2(ZEVContainer* space, const float* values);
typedef ZEVContainer* OLMNewAxialShadingServerProcV2(
    ZEVContainer* space, const AxialShadingCoords* coords, ZEVContainer* functions,
    const OLMMatrix* matrix, const float* background, const OLMRect* bbox, int32_t antiAlias);
typedef ZEVContainer* OLMNewRadialShadingServerProcV2(
    ZEVContainer* space, const RadialShadingCoords* coords, ZEVContainer* functions,
    const OLMMatrix* matrix, const float* background, const OLMRect* bbox, int32_t antiAlias);
typedef ZEVContainer* OLMNewFunctionShadingServerProcV2(
    ZEVContainer* space, const FunctionShadingDomain* domain, ZEVContainer* functions,
    const OLMMatrix* matrix, const float* background, const OLMRect* bbox, int32_t antiAlias);
/* Without functions a vertex has a colour, with them the one number that is their input. */
enum { OLMMeshFreeForm = 4, OLMMeshCoonsPatches = 6, OLMMeshTensorPatches = 7 };
typedef ZEVContainer* OLMNewMeshShadingServerProcV2(ZEVContainer* space, int32_t type,
                                                    ZEVContainer* mesh, const OLMMatrix* matrix,
                                                    ZEVContainer* functions,
                                                    const float* background, const OLMRect* bbox,
                                                    int32_t antiAlias, int32_t clientWord);
typedef ZEVContainer* OLMNewLatticeShadingServerProcV2(ZEVContainer* space, ZEVContainer* mesh,
                                                       int32_t verticesPerRow,
                                                       const OLMMatrix* matrix,
                                                       ZEVContainer* functions,
                                                       const float* background, const OLMRect* bbox,
                                                       int32_t antiAlias, int32_t clientWord);
/* Repeats what a display list has within `bounds`, by `steps`; without them there is one cell. At
 * most 20 tiles may begin within a cell. With a space and values the cell starts in that colour:
 * that is how a pattern without colours of its own is painted. `type` is the client's, for queries.
 * The cell is drawn for each fill, under the matrix that the port then has. */
enum {
  OLMPatternInverted = 1, /* with the next: dark is opaque */
  OLMPatternSoftMask = 2, /* a soft mask over white instead; steps, colour and type are not used */
};
typedef ZEVContainer* OLMNewPatternServerProcV6(ZEVContainer* cell, const OLMMatrix* matrix,
                                                const OLMRect* bounds, const OLMPoint* steps,
                                                ZEVContainer* space, const float* values,
                                                int32_t type, uint32_t flags);
/* For SetAlphaServer: the luminosity of a display list, drawn over `backdrop`, a colour of `space`,
 * then put through `transfer`, which may be null. White is opaque.
 *
 * A mask of the drawing's alpha is the luminosity of the same drawing all in white, over black: begin
 * the list with SetTransfer, four times a function that always answers 1. */
typedef ZEVContainer* OLMNewSoftMaskServerProc(ZEVContainer* group, const OLMMatrix* matrix,
                                               const OLMRect* bounds, uint32_t flags,
                                               ZEVContainer* space, const float* backdrop,
                                               ZEVContainer* transfer);
/* `matrix` as that of a port's Image. A gray image is a soft mask, too: 1 is opaque. */
typedef ZEVContainer* OLMNewImageServerProcV2(ZEVContainer* image, const OLMMatrix* matrix,
                                              uint32_t flags);
/* The stops run from the origin over `length`, at minus `angle` degrees. A radial gradient starts
 * at its focus, `focalDistance` (0 to 1) of the radius from the origin. With `transfer` the stops
 * mix in the linear light of the port. `clientValue` is not used. */
typedef ZEVContainer* OLMNewGradientServerProcV4(OLMGradient* gradient, const OLMMatrix* matrix,
                                                 float originX, float originY, float length,
                                                 float angle, float focalDistance, float focalAngle,
                                                 int32_t clientValue, int32_t transfer);
/* One picture of several images: those of all the colorants of a process space, or an image for
 * each of some spot inks and at most one in a process space. Spot inks need a colour engine, and
 * profiles for the process space and for their alternates. */
typedef ZEVContainer* OLMNewCompositeServerProcV3(ZEVContainer* images, const OLMMatrix* matrix);
typedef ZEVContainer* OLMNewEPSServerProcV2(ZEVContainer* client, const OLMIntRect* bounds,
                                            const OLMMatrix* matrix);
/* The image's pixels are painted, placed by `paintMatrix`; of an image without pixels the client's
 * drawing is, placed by `matrix`. Without a `paintMatrix` both are the same. */
typedef ZEVContainer* OLMNewEPSServer2Proc(ZEVContainer* client, ZEVContainer* image,
                                           const OLMMatrix* matrix, const OLMMatrix* paintMatrix);
/* Patches only. `noBackground`: the client promises that they leave no pixel unpainted. */
typedef ZEVContainer* OLMNewMeshShadingFloatServerProc(
    ZEVContainer* space, int32_t type, ZEVSharedBuff* floats, const OLMMatrix* matrix,
    ZEVContainer* functions, const float* background, const OLMRect* bbox, int32_t noBackground);

#define OLMNewPaintInterface_PROCS(PROC)                            \
  PROC(NewConstantServer, OLMNewConstantServerProcV2)               \
  PROC(NewAxialShadingServer, OLMNewAxialShadingServerProcV2)       \
  PROC(NewRadialShadingServer, OLMNewRadialShadingServerProcV2)     \
  PROC(NewFunctionShadingServer, OLMNewFunctionShadingServerProcV2) \
  PROC(NewMeshShadingServer, OLMNewMeshShadingServerProcV2)         \
  PROC(NewLatticeShadingServer, OLMNewLatticeShadingServerProcV2)   \
  PROC(NewPatternServer, OLMNewPatternServerProcV6)                 \
  PROC(NewSoftMaskServer, OLMNewSoftMaskServerProc)                 \
  PROC(NewImageServer, OLMNewImageServerProcV2)                     \
  PROC(NewGradientServer, OLMNewGradientServerProcV4)               \
  PROC(NewCompositeServer, OLMNewCompositeServerProcV3)             \
  PROC(NewEPSServer, OLMNewEPSServerProcV2)                         \
  PROC(NewEPSServer2, OLMNewEPSServer2Proc)                         \
  PROC(NewMeshShadingFloatServer, OLMNewMeshShadingFloatServerProc)
ZEV_INTERFACE(OLMNewPaintInterface)

typedef ZEVContainer* OLMNewEPSServerProc(ZEVContainer* client, ZEVContainer* image,
                                          const OLMIntRect* bounds, const OLMMatrix* matrix);
typedef ZEVContainer* OLMNewGradientServerProcV3(OLMGradient* gradient, const OLMMatrix* matrix,
                                                 float originX, float originY, float length,
                                                 float angle, float focalDistance, float focalAngle,
                                                 int32_t clientValue);
typedef ZEVContainer* OLMNewCompositeServerProcV2(ZEVContainer* images, const OLMMatrix* matrix);
#define OLMNewPaintInterface_EARLIER_PROCS(PROC)      \
  PROC(NewEPSServer, OLMNewEPSServerProc)             \
  PROC(NewGradientServer, OLMNewGradientServerProcV3) \
  PROC(NewCompositeServer, OLMNewCompositeServerProcV2)

/* ==== "OLMPortInterface" ====
 * A port is a target for drawing. It has a path, a state with matrix, clip, paint and line style,
 * and keeps the latest error. Procs with a ZEVError* result do nothing but return that error once
 * there is one; the earlier procs of the same names draw on and only keep it.
 */
enum {
  OLMBlendNormal = 0,
  OLMBlendMultiply = 1,
  OLMBlendScreen = 2,
  OLMBlendDifference = 3,
  OLMBlendDarken = 4,
  OLMBlendLighten = 5,
  OLMBlendColorDodge = 6,
  OLMBlendColorBurn = 7,
  OLMBlendExclusion = 8,
  OLMBlendHardLight = 9,
  OLMBlendOverlay = 10,
  OLMBlendSoftLight = 11,
  OLMBlendHue = 12,
  OLMBlendSaturation = 13,
  OLMBlendColor = 14,
  OLMBlendLuminosity = 15,
  OLMBlendOverprint = 16, /* components without ink show what is below */
};
enum { OLMCapButt = 0, OLMCapRound = 1, OLMCapSquare = 2 };
enum { OLMJoinMiter = 0, OLMJoinRound = 1, OLMJoinBevel = 2 };

/* The operations of PortOptions, which returns the options before the change. */
enum { OLMOptionsRead = 0, OLMOptionsSet = 1, OLMOptionsAdd = 2, OLMOptionsClear = 3 };
enum {
  OLMOptionAntiAliasText = 0x1,
  OLMOptionAntiAliasPaths = 0x2,
  OLMOptionExtendImages =
      0x4, /* as OLMImageExtend; AntiAliasPaths and InterpolateImages imply it */
  /* Reduced images show the means of their samples, enlarged ones soft borders between them. Where
   * a colour is keyed out, the edge of a reduced picture is soft, too, except on printers. */
  OLMOptionSmoothImages = 0x10,
  /* Grays on 1-bit pages are clusters of dots: for printers so fine that they lose single ones.
   * Ports on a printer's context do so anyway. */
  OLMOptionClusteredDots = 0x20,
  OLMOptionHintedAdvances = 0x40,
  /* Glyph outlines are not fitted to the device. The same bit keeps the numbers of colours between
   * spaces of one family, as from RGB to RGB, whatever their profiles. */
  OLMOptionOutlinesInTextSpace = 0x100,
  /* For fine lines with hard edges after SetStrokeAdjust(port, 0). Those below 0.2 pixels are then
   * hairlines, one pixel wide, and others cover all pixels that they touch. With MoreHairlines
   * lines up to 0.8 pixels are hairlines, too, so that those of a plan look equal wherever they
   * lie. With NoHairlines none are, so that lines grow steadily while a drawing is enlarged. */
  OLMOptionNoHairlines = 0x400,
  OLMOptionMoreHairlines = 0x20000,
  /* The colorant "All" looks like its alternate colour, as for registration marks in a preview,
   * rather than putting its tint on every plate. */
  OLMOptionAllIsNoPlate = 0x800,
  /* Colours on 16-bit pages stay flat, for pages that are compressed or compared, but gradients get
   * bands. Not for pages with a palette: pictures get darker there. */
  OLMOptionNoDither = 0x1000,
  /* The blending gamma counts only at the soft edges of opaque paints, such as text. Transparent
   * paints mix as without it, and look as in most other programs. */
  OLMOptionNoGammaForTransparency = 0x2000,
  OLMOptionTextNotOversampled = 0x8000,
  OLMOptionInterpolateImages = 0x10000, /* soft borders between samples from their own size on */
  OLMOptionForFontServer = 0x40000,     /* only together with TextAsOutlines */
  OLMOptionTextAsOutlines = 0x80000,
  OLMOptionPaintNothing = 0x4000
};

typedef int32_t OLMPortGetPortTypeProc(ZEVContainer* port);
typedef ZEVError* OLMPortGetZEVErrorProc(ZEVContainer* port); /* null, or a reference */
typedef uint32_t OLMPortOptionsProcV2(ZEVContainer* port, int32_t operation, uint32_t bits);
typedef void OLMPortSetLinearizationFunctionProc(ZEVContainer* port, ZEVContainer* function);
typedef int32_t OLMPortIsSpotColorPlateProc(ZEVContainer* port, const char* colorant);
typedef int32_t OLMPortIsSpotColorCsProc(ZEVContainer* port, ZEVContainer* space);
typedef void OLMPortSetTextGridSizeProc(ZEVContainer* port, int32_t size);
typedef void OLMPortSetTransferProc(ZEVContainer* port, ZEVContainer* first, ZEVContainer* second,
                                    ZEVContainer* third, ZEVContainer* fourth);
typedef void OLMPortSetFlatProc(ZEVContainer* port, float flatness);
typedef void OLMPortSetSmoothnessProc(ZEVContainer* port, float smoothness);
typedef void OLMPortSetHalftoneProc(ZEVContainer* port, ZEVContainer* halftone);
typedef void OLMPortNewPathProc(ZEVContainer* port);
typedef void OLMPortMoveToProc(ZEVContainer* port, float x, float y);
typedef void OLMPortRMoveToProc(ZEVContainer* port, float dx, float dy);
typedef void OLMPortLineToProc(ZEVContainer* port, float x, float y);
typedef void OLMPortCurveToProc(ZEVContainer* port, float x1, float y1, float x2, float y2,
                                float x3, float y3);
/* The first control point is the current point. */
typedef void OLMPortCurveToVProc(ZEVContainer* port, float x2, float y2, float x3, float y3);
typedef void OLMPortClosePathProc(ZEVContainer* port);
typedef void OLMPortHintedMoveToProc(ZEVContainer* port, const OLMHintedPoint* to);
typedef void OLMPortHintedLineToProc(ZEVContainer* port, const OLMHintedPoint* to);
typedef void OLMPortHintedCurveToProc(ZEVContainer* port, const OLMHintedPoint* control1,
                                      const OLMHintedPoint* control2, const OLMHintedPoint* to);
typedef void OLMPortRectProc(ZEVContainer* port, float x0, float y0, float x1, float y1);
/* These two keep the path: without NewPath the next fill paints it, too. */
typedef ZEVError* OLMPortClipProcV2(ZEVContainer* port);
typedef ZEVError* OLMPortEOClipProcV2(ZEVContainer* port);
typedef ZEVError* OLMPortStrokePathClipProcV2(ZEVContainer* port);
typedef void OLMPortSetAlphaProc(ZEVContainer* port, float alpha, int32_t isShape);
/* A soft mask; null removes it. `matrix` leads from the mask to user space, so the mask follows the
 * port's matrix at the time of painting, not the one at this call. */
typedef void OLMPortSetAlphaServerProcV4(ZEVContainer* port, ZEVContainer* paint,
                                         const OLMMatrix* matrix, int32_t isShape);
typedef void OLMPortRemoveAlphaServerProc(ZEVContainer* port);
/* Everything drawn until the end of the group becomes one picture, which is then painted with the
 * alpha, the soft mask and the blend mode of this call; within the group they start anew, with 1,
 * none and Normal. `bounds`, in user space, must be given: nothing outside is painted, or under a
 * matrix that turns them, nothing outside the upright rectangle around them. A null space is the
 * page's; only isolated groups take another, and on the plates of single inks none does. The end
 * brings back the state of the start, and GRestore goes no further back. */
typedef ZEVError* OLMPortStartTransparencyGroupProcV2(ZEVContainer* port, const OLMRect* bounds,
                                                      ZEVContainer* space, int32_t isolated,
                                                      int32_t knockout);
typedef ZEVError* OLMPortEndTransparencyGroupProcV2(ZEVContainer* port);
/* Inks that have no part in a colour stay on the page where it is painted; without overprint it
 * takes them away. */
typedef void OLMPortSetOverPrintProc(ZEVContainer* port, int32_t overprint);
typedef void OLMPortSetBlendingModeProc(ZEVContainer* port, int32_t mode);
/* GRestore also takes away what was added to the path since GSave. To stroke a path under the matrix of
 * before, put that back by SetMatrix of OLMGStatePortInterface instead. */
typedef void OLMPortGSaveProc(ZEVContainer* port);
typedef void OLMPortGRestoreProc(ZEVContainer* port);
typedef void OLMPortTranslateProc(ZEVContainer* port, float tx, float ty);
typedef void OLMPortScaleProc(ZEVContainer* port, float sx, float sy);
typedef void OLMPortConcatProc(ZEVContainer* port, const OLMMatrix* matrix);
typedef void OLMPortRotateProc(ZEVContainer* port, float degrees);
typedef void OLMPortSetLineWidthProc(ZEVContainer* port, float width);
typedef void OLMPortSetLineDashProc(ZEVContainer* port, float phase, int32_t count,
                                    const float* dashes);
typedef void OLMPortSetLineCapProc(ZEVContainer* port, int32_t cap);
typedef void OLMPortSetLineJoinProc(ZEVContainer* port, int32_t join);
typedef void OLMPortSetMiterLimitProc(ZEVContainer* port, float limit);
typedef void OLMPortSetStrokeAdjustProc(ZEVContainer* port, int32_t adjust);
/* With `alphaIsShape` the page counts as untouched where the paint leaves it out. */
typedef void OLMPortSetColorServerProcV4(ZEVContainer* port, ZEVContainer* paint,
                                         const OLMMatrix* matrix, int32_t alphaIsShape);
/* These paint and empty the path. */
typedef ZEVError* OLMPortFillProcV2(ZEVContainer* port);
typedef ZEVError* OLMPortEOFillProcV2(ZEVContainer* port);
typedef ZEVError* OLMPortFillClipProcV2(ZEVContainer* port); /* the whole clip */
typedef ZEVError* OLMPortStrokeProcV2(ZEVContainer* port);
/* `matrix` leads from the image's pixels to user space: without one, each pixel covers one unit. To
 * fill the unit square of a page whose y grows upwards it is 1/width 0 0 -1/height 0 1. */
typedef ZEVError* OLMPortImageProcV2(ZEVContainer* port, ZEVContainer* image,
                                     const OLMMatrix* matrix, uint32_t flags);
typedef ZEVError* OLMPortShowProcV3(ZEVContainer* port, const OLMTextRun* run, uint32_t mode,
                                    const OLMMatrix* matrix);
typedef ZEVError* OLMPortTextClipProcV2(ZEVContainer* port, const OLMTextRun* run, uint32_t mode,
                                        const OLMMatrix* matrix);
/* Text of any size at any place. Display lists and multiplex ports refuse strokes when a size, a
 * position or an origin is beyond 32,767. */
typedef ZEVError* OLMPortShowFloatProcV3(ZEVContainer* port, const OLMFloatTextRun* run,
                                         uint32_t mode, const OLMMatrix* matrix);
typedef ZEVError* OLMPortShadingFillProcV2(ZEVContainer* port, ZEVContainer* paint);
typedef void OLMPortDefineAllSpotColorsAsPlatesProc(ZEVContainer* port, int32_t flag);
/* An ink that has a plate of its own: process colours don't stand in for it. A port on the plate of a
 * single ink must be told of all other inks; one of NewCompositePort knows those of its images. */
typedef void OLMPortDefineSpotColorPlateProcV2(ZEVContainer* port, ZEVContainer* space);
typedef float OLMPortGetBlendingGammaProc(ZEVContainer* port); /* 1 */
/* Colours mix in the space of this gamma; 1 ends that. */
typedef void OLMPortSetBlendingGammaProc(ZEVContainer* port, float gamma);
typedef int32_t OLMPortGetErrorProc(ZEVContainer* port); /* 1 when there is one */
typedef int32_t OLMPortPeekErrorProc(ZEVContainer* port);
typedef void OLMPortSetErrorProc(ZEVContainer* port); /* does nothing */

/* The methods that a port of another component needs to be drawn on. */
#define OLMPortMethods_PROCS(PROC)                                    \
  PROC(GetPortType, OLMPortGetPortTypeProc)                           \
  PROC(GetZEVError, OLMPortGetZEVErrorProc)                           \
  PROC(PortOptions, OLMPortOptionsProcV2)                             \
  PROC(SetLinearizationFunction, OLMPortSetLinearizationFunctionProc) \
  PROC(IsSpotColorPlate, OLMPortIsSpotColorPlateProc)                 \
  PROC(IsSpotColorCs, OLMPortIsSpotColorCsProc)                       \
  PROC(SetTextGridSize, OLMPortSetTextGridSizeProc)                   \
  PROC(SetTransfer, OLMPortSetTransferProc)                           \
  PROC(SetFlat, OLMPortSetFlatProc)                                   \
  PROC(SetSmoothness, OLMPortSetSmoothnessProc)                       \
  PROC(SetHalftone, OLMPortSetHalftoneProc)                           \
  PROC(NewPath, OLMPortNewPathProc)                                   \
  PROC(MoveTo, OLMPortMoveToProc)                                     \
  PROC(RMoveTo, OLMPortRMoveToProc)                                   \
  PROC(LineTo, OLMPortLineToProc)                                     \
  PROC(CurveTo, OLMPortCurveToProc)                                   \
  PROC(CurveToV, OLMPortCurveToVProc)                                 \
  PROC(ClosePath, OLMPortClosePathProc)                               \
  PROC(HintedMoveTo, OLMPortHintedMoveToProc)                         \
  PROC(HintedLineTo, OLMPortHintedLineToProc)                         \
  PROC(HintedCurveTo, OLMPortHintedCurveToProc)                       \
  PROC(Rect, OLMPortRectProc)                                         \
  PROC(Clip, OLMPortClipProcV2)                                       \
  PROC(EOClip, OLMPortEOClipProcV2)                                   \
  PROC(StrokePathClip, OLMPortStrokePathClipProcV2)                   \
  PROC(SetAlpha, OLMPortSetAlphaProc)                                 \
  PROC(SetAlphaServer, OLMPortSetAlphaServerProcV4)                   \
  PROC(RemoveAlphaServer, OLMPortRemoveAlphaServerProc)               \
  PROC(StartTransparencyGroup, OLMPortStartTransparencyGroupProcV2)   \
  PROC(EndTransparencyGroup, OLMPortEndTransparencyGroupProcV2)       \
  PROC(SetOverPrint, OLMPortSetOverPrintProc)                         \
  PROC(SetBlendingMode, OLMPortSetBlendingModeProc)                   \
  PROC(GSave, OLMPortGSaveProc)                                       \
  PROC(GRestore, OLMPortGRestoreProc)                                 \
  PROC(Translate, OLMPortTranslateProc)                               \
  PROC(Scale, OLMPortScaleProc)                                       \
  PROC(Concat, OLMPortConcatProc)                                     \
  PROC(Rotate, OLMPortRotateProc)                                     \
  PROC(SetLineWidth, OLMPortSetLineWidthProc)                         \
  PROC(SetLineDash, OLMPortSetLineDashProc)                           \
  PROC(SetLineCap, OLMPortSetLineCapProc)                             \
  PROC(SetLineJoin, OLMPortSetLineJoinProc)                           \
  PROC(SetMiterLimit, OLMPortSetMiterLimitProc)                       \
  PROC(SetStrokeAdjust, OLMPortSetStrokeAdjustProc)                   \
  PROC(SetColorServer, OLMPortSetColorServerProcV4)                   \
  PROC(Fill, OLMPortFillProcV2)                                       \
  PROC(EOFill, OLMPortEOFillProcV2)                                   \
  PROC(FillClip, OLMPortFillClipProcV2)                               \
  PROC(Stroke, OLMPortStrokeProcV2)                                   \
  PROC(Image, OLMPortImageProcV2)                                     \
  PROC(Show, OLMPortShowProcV3)                                       \
  PROC(TextClip, OLMPortTextClipProcV2)                               \
  PROC(ShowFloat, OLMPortShowFloatProcV3)                             \
  PROC(ShadingFill, OLMPortShadingFillProcV2)
#define OLMPortInterface_PROCS(PROC)                                                            \
  OLMPortMethods_PROCS(PROC)                                                                    \
      PROC(DefineAllSpotColorsAsPlates, OLMPortDefineAllSpotColorsAsPlatesProc)                 \
          PROC(DefineSpotColorPlate, OLMPortDefineSpotColorPlateProcV2)                         \
              PROC(GetBlendingGamma, OLMPortGetBlendingGammaProc)                               \
                  PROC(SetBlendingGamma, OLMPortSetBlendingGammaProc)                           \
                      PROC(GetError, OLMPortGetErrorProc) PROC(PeekError, OLMPortPeekErrorProc) \
                          PROC(SetError, OLMPortSetErrorProc)
ZEV_INTERFACE(OLMPortInterface)

typedef uint32_t OLMPortOptionsProc(ZEVContainer* port, int32_t operation,
                                    uint32_t bits); /* the options after the change */
typedef void OLMPortClipProc(ZEVContainer* port);
typedef void OLMPortEOClipProc(ZEVContainer* port);
typedef void OLMPortStrokePathClipProc(ZEVContainer* port);
typedef void OLMPortStartTransparencyGroupProc(ZEVContainer* port, const OLMRect* bounds,
                                               ZEVContainer* space, int32_t isolated,
                                               int32_t knockout);
typedef void OLMPortEndTransparencyGroupProc(ZEVContainer* port);
typedef void OLMPortFillProc(ZEVContainer* port);
typedef void OLMPortEOFillProc(ZEVContainer* port);
typedef void OLMPortFillClipProc(ZEVContainer* port);
typedef void OLMPortStrokeProc(ZEVContainer* port);
typedef void OLMPortImageProc(ZEVContainer* port, ZEVContainer* image, const OLMMatrix* matrix,
                              uint32_t flags);
typedef void OLMPortShowProcV2(ZEVContainer* port, const OLMTextRun* run, uint32_t mode,
                               const OLMMatrix* matrix);
typedef void OLMPortTextClipProc(ZEVContainer* port, const OLMTextRun* run, uint32_t mode,
                                 const OLMMatrix* matrix);
typedef void OLMPortShowFloatProcV2(ZEVContainer* port, const OLMFloatTextRun* run, uint32_t mode,
                                    const OLMMatrix* matrix);
typedef void OLMPortShadingFillProc(ZEVContainer* port, ZEVContainer* paint);
#define OLMPortInterface_EARLIER_PROCS(PROC)                      \
  PROC(PortOptions, OLMPortOptionsProc)                           \
  PROC(Clip, OLMPortClipProc)                                     \
  PROC(EOClip, OLMPortEOClipProc)                                 \
  PROC(StrokePathClip, OLMPortStrokePathClipProc)                 \
  PROC(StartTransparencyGroup, OLMPortStartTransparencyGroupProc) \
  PROC(EndTransparencyGroup, OLMPortEndTransparencyGroupProc)     \
  PROC(Fill, OLMPortFillProc)                                     \
  PROC(EOFill, OLMPortEOFillProc)                                 \
  PROC(FillClip, OLMPortFillClipProc)                             \
  PROC(Stroke, OLMPortStrokeProc)                                 \
  PROC(Image, OLMPortImageProc)                                   \
  PROC(Show, OLMPortShowProcV2)                                   \
  PROC(TextClip, OLMPortTextClipProc)                             \
  PROC(ShowFloat, OLMPortShowFloatProcV2)                         \
  PROC(ShadingFill, OLMPortShadingFillProc)

/* ==== "OLMGStatePortInterface": ports that keep a state, as raster ports do ==== */

/* The walk over a path ends when one of these answers 0. */
typedef uint8_t OLMPathMoveProc(const OLMPoint* to, void* client);
typedef uint8_t OLMPathLineProc(const OLMPoint* to, void* client);
typedef uint8_t OLMPathCurveProc(const OLMPoint* control1, const OLMPoint* control2,
                                 const OLMPoint* to, void* client);
typedef uint8_t OLMPathCloseProc(void* client);

typedef int32_t OLMGStatePortIsGStatePortProc(ZEVContainer* port);
typedef void OLMGStatePortGetMatrixProc(ZEVContainer* port, OLMMatrix* matrix);
typedef const OLMMatrix* OLMGStatePortGetHVNMatrixProc(ZEVContainer* port);
typedef void OLMGStatePortGetStrokeParamsProc(ZEVContainer* port, float* lineWidth,
                                              float* dashPhase, int32_t* dashCount,
                                              const float** dashes, int32_t* lineCap,
                                              int32_t* lineJoin, float* miterLimit,
                                              int32_t* strokeAdjust);
typedef void OLMGStatePortGetTransparencyGroupInfoProc(ZEVContainer* port, int32_t* depth,
                                                       int32_t* isolated, int32_t* knockout);
/* Points are in device space. Curves that are lines but for a quarter of a pixel have become lines: to
 * read outlines for a plotter or a cutter, scale the port until its pixels are finer than the tool. */
typedef void OLMGStatePortIteratePathSegsProc(ZEVContainer* port, OLMPathMoveProc* move,
                                              OLMPathLineProc* line, OLMPathCurveProc* curve,
                                              OLMPathCloseProc* close, void* client);
typedef void OLMGStatePortSetMatrixProc(ZEVContainer* port, const OLMMatrix* matrix);
typedef ZEVContainer* OLMGStatePortGetColorServerProcV2(ZEVContainer* port);
typedef ZEVContainer* OLMGStatePortGetAlphaServerProcV2(ZEVContainer* port);
typedef int32_t OLMGStatePortPSPassThroughProcV2(void); /* 0 */
typedef void OLMGStatePortAddCommentProc(ZEVContainer* port, int32_t kind, const void* data,
                                         size_t length);
#define OLMGStatePortInterface_PROCS(PROC)                                  \
  PROC(IsGStatePort, OLMGStatePortIsGStatePortProc)                         \
  PROC(GetMatrix, OLMGStatePortGetMatrixProc)                               \
  PROC(GetHVNMatrix, OLMGStatePortGetHVNMatrixProc)                         \
  PROC(GetStrokeParams, OLMGStatePortGetStrokeParamsProc)                   \
  PROC(GetTransparencyGroupInfo, OLMGStatePortGetTransparencyGroupInfoProc) \
  PROC(IteratePathSegs, OLMGStatePortIteratePathSegsProc)                   \
  PROC(SetMatrix, OLMGStatePortSetMatrixProc)                               \
  PROC(GetColorServer, OLMGStatePortGetColorServerProcV2)                   \
  PROC(GetAlphaServer, OLMGStatePortGetAlphaServerProcV2)                   \
  PROC(PSPassThrough, OLMGStatePortPSPassThroughProcV2)                     \
  PROC(AddComment, OLMGStatePortAddCommentProc)
ZEV_INTERFACE(OLMGStatePortInterface)

/* ==== "OLMRasterDeviceInterface": where a port's pixels go ====
 * Devices come with one reference, which is the caller's. They draw into the pixels of an image.
 * Windows, bitmaps and device contexts, here and below, are those of surfaces.h.
 *
 * A device that is reset to other pixels keeps its ports, with their states. Only a clip made by
 * TextClip reaches no farther than the device did at that call: make it anew.
 */
typedef OLMRasterDevice* OLMRasterDeviceAddRefProc(OLMRasterDevice* device);
typedef void OLMRasterDeviceReleaseProc(OLMRasterDevice* device);
/* The resolution decides how 1-bit gray is dithered. */
typedef OLMRasterDevice* OLMRasterDeviceNewProc(ZEVContainer* image, int32_t highResolution);
typedef OLMRasterDevice* OLMRasterDeviceNewNamedProc(ZEVContainer* image, const char* name);
typedef OLMRasterDevice* OLMRasterDeviceNewGroupProc(OLMRasterDevice* parent, ZEVContainer* image,
                                                     int32_t isolated, int32_t passThrough,
                                                     int32_t shape);
typedef int32_t OLMRasterDeviceResetProc(OLMRasterDevice* device, ZEVContainer* image);
typedef int32_t OLMRasterDeviceResetLiteProc(OLMRasterDevice* device, const OLMDeviceRect* bounds,
                                             ZEVSharedBuff* pixels, uint32_t byteWidth);
typedef int32_t OLMRasterDeviceAvailProc(const char* name);
typedef ZEVContainer* OLMRasterDevicePeekImageProc(OLMRasterDevice* device);
typedef void OLMRasterDeviceSetUserData(OLMRasterDevice* device, uintptr_t data);
typedef uintptr_t OLMRasterDeviceGetUserData(OLMRasterDevice* device);
typedef int32_t OLMRasterDeviceSetProfile(OLMRasterDevice* device, ZEVContainer* profile);
/* An image without pixels that describes a context, or a bitmap if there is one. */
typedef ZEVContainer* OLMRasterDeviceWinInitImageObjProcV2(void* deviceContext, void* bitmap);
#define OLMRasterDeviceInterface_PROCS(PROC)             \
  PROC(AddRef, OLMRasterDeviceAddRefProc)                \
  PROC(Release, OLMRasterDeviceReleaseProc)              \
  PROC(NewRasterDev, OLMRasterDeviceNewProc)             \
  PROC(NewNamedRasterDev, OLMRasterDeviceNewNamedProc)   \
  PROC(NewGroupRasterDev, OLMRasterDeviceNewGroupProc)   \
  PROC(ResetRasterDev, OLMRasterDeviceResetProc)         \
  PROC(ResetRasterDevLite, OLMRasterDeviceResetLiteProc) \
  PROC(RasterDevAvail, OLMRasterDeviceAvailProc)         \
  PROC(PeekImage, OLMRasterDevicePeekImageProc)          \
  PROC(SetUserData, OLMRasterDeviceSetUserData)          \
  PROC(GetUserData, OLMRasterDeviceGetUserData)          \
  PROC(SetProfile, OLMRasterDeviceSetProfile)            \
  PROC(WinInitImageObj, OLMRasterDeviceWinInitImageObjProcV2)
ZEV_INTERFACE(OLMRasterDeviceInterface)

/* ==== "OLMNewRasterPortInterface" ====
 * `error` receives null, or an error that the caller releases.
 *
 * User space begins as the pixels of the page, with y growing downwards. A new port paints black, with
 * hard edges: PortOptions turns anti-aliasing on.
 */
typedef ZEVContainer* OLMRasterPortNewImagePortV3Proc(ZEVContainer* image, ZEVError** error);
typedef ZEVContainer* OLMRasterPortNewWindowPortV3Proc(void* window, void* value, ZEVError** error);
/* Draws on a context for as long as that is valid; null without an error for one that takes no
 * pixels. Contexts that aren't displays can't be read: drawing that mixes with the page (alpha,
 * blend modes, overprint, patterns, groups) is an error there, and PortOptions doesn't turn
 * anti-aliasing on. The port paints from its own (0, 0) on, and that lies where the context's
 * viewport puts it: under a moved origin a part of the context is out of reach. Leave the viewport
 * alone, and Translate the port. */
typedef ZEVContainer* OLMRasterPortNewBitmapPortV3Proc(void* deviceContext, void* unused,
                                                       ZEVError** error);
/* Draws on all images of a list at once; Separations among them take their own ink. */
typedef ZEVContainer* OLMRasterPortNewCompositePortV3Proc(ZEVContainer* images, ZEVError** error);
#define OLMNewRasterPortInterface_PROCS(PROC)           \
  PROC(NewImagePort, OLMRasterPortNewImagePortV3Proc)   \
  PROC(NewWindowPort, OLMRasterPortNewWindowPortV3Proc) \
  PROC(NewBitmapPort, OLMRasterPortNewBitmapPortV3Proc) \
  PROC(NewCompositePort, OLMRasterPortNewCompositePortV3Proc)
ZEV_INTERFACE(OLMNewRasterPortInterface)

/* ==== "OLMRasterPortInterface" ====
 * A Current...Run is a copy, which the caller frees through "ZEVMemoryInterface". Bounds stay valid
 * until the port's path, clip or state changes. `withinClip` 0: of the whole path.
 */
enum { OLMHitOutside = 0, OLMHitWhole = 1, OLMHitPart = 2 }; /* how much lies in the rectangle */
enum { OLMClipPartly = 0, OLMClipInside = 1, OLMClipOutside = 2 }; /* where the rectangle lies */

/* Asked before each operation of a window port to put a context of the window into `context`, and
 * afterwards to release it. `word` is null. */
enum { OLMContextAcquire = 0, OLMContextRelease = 1 };
typedef void OLMWinDCProc(int32_t action, void* window, void** context, uint32_t* word, void* data);

/* The callback data of a window port, until the client attaches its own. */
typedef struct OLMWindowRecord {
  void* window;
  ZEVContainer* port;
  void* value; /* as given to NewWindowPort */
  uintptr_t reserved;
  OLMWinDCProc* contextProc;
  void* contextData;
} OLMWindowRecord;

/* Called around painting on the screen: `phase` 0 before, 1 after. */
typedef void OLMCursorProc(int32_t phase, const OLMDeviceRect* rect, void* callbackData);

typedef int32_t OLMRasterPortIsRasterPortProc(ZEVContainer* port);
typedef int32_t OLMRasterPortCurrentGStateLevelProc(ZEVContainer* port);
typedef void OLMRasterPortGRestoreAllProc(ZEVContainer* port);
typedef void OLMRasterPortInitClipProc(ZEVContainer* port);
/* The profile of an image of the port. That of a window holds for this port only, and stays when the
 * display's mode changes. */
typedef int32_t OLMRasterPortSetDstProfileProcV2(ZEVContainer* port, ZEVContainer* profile,
                                                 int32_t index);
typedef ZEVContainer* OLMRasterPortGetImageProcV3(ZEVContainer* port, int32_t index, int32_t level,
                                                  int32_t* keepsShape);
/* The image that the port draws on, or of a window or a device context a copy of `rect`, which lasts
 * until the port's next call of this proc: add a reference to keep it longer. Null when nothing of
 * `rect` can be seen. */
typedef ZEVContainer* OLMRasterPortGetImageDataProc(ZEVContainer* port, int32_t index,
                                                    const OLMIntRect* rect);
typedef void OLMRasterPortRunClipProc(ZEVContainer* port, const OLMRun* run);
typedef void OLMRasterPortRunFillProc(ZEVContainer* port, const OLMRun* run);
/* `withinClip` leaves out what the clip can't show, but the run may still reach beyond the clip: for
 * their common pixels intersect it with CurrentClipRun. */
typedef OLMRun* OLMRasterPortCurrentFillRunProc(ZEVContainer* port, int32_t evenOdd,
                                                int32_t withinClip);
typedef OLMRun* OLMRasterPortCurrentStrokeRunProc(ZEVContainer* port, int32_t withinClip);
typedef OLMRun* OLMRasterPortCurrentClipRunProc(ZEVContainer* port);
typedef const OLMDeviceRect* OLMRasterPortCurrentFillRunBoundsProc(ZEVContainer* port,
                                                                   int32_t evenOdd,
                                                                   int32_t withinClip);
typedef const OLMDeviceRect* OLMRasterPortCurrentStrokeRunBoundsProc(ZEVContainer* port,
                                                                     int32_t withinClip);
typedef const OLMDeviceRect* OLMRasterPortCurrentClipRunBoundsProc(ZEVContainer* port);
typedef int32_t OLMRasterPortInFillProc(ZEVContainer* port, const OLMDeviceRect* rect);
typedef int32_t OLMRasterPortInEOFillProc(ZEVContainer* port, const OLMDeviceRect* rect);
typedef int32_t OLMRasterPortInStrokeProc(ZEVContainer* port, const OLMDeviceRect* rect);
typedef int32_t OLMRasterPortInShowProcV2(ZEVContainer* port, const OLMDeviceRect* rect,
                                          const OLMTextRun* run, uint32_t mode);
typedef int32_t OLMRasterPortInCacheProc(ZEVContainer* port, const OLMDeviceRect* rect,
                                         const OLMRun* run);
typedef int32_t OLMRasterPortMapPointProc(ZEVContainer* port, OLMPoint* point);
typedef int32_t OLMRasterPortInverseMapPointProc(ZEVContainer* port, OLMPoint* point);
typedef void OLMRasterPortSetCursorProc(ZEVContainer* port, OLMCursorProc* proc);
typedef void OLMRasterPortSetVisRunProc(ZEVContainer* port, const OLMRun* run); /* does nothing */
typedef void OLMRasterPortSetHalftoneOriginProc(ZEVContainer* port, int32_t x, int32_t y);
/* For window ports only. */
typedef OLMWindowRecord* OLMRasterPortSetWinDCProcV2(ZEVContainer* port, OLMWinDCProc* proc,
                                                     void* data);
typedef void OLMRasterPortAttachCallbackDataProc(ZEVContainer* port, void* data);
typedef void* OLMRasterPortGetCallbackDataProc(ZEVContainer* port);
/* A pattern's cell of plain colours is kept from fill to fill while its pixels take no more bytes
 * than `limit`, at first 1 MiB. The other two are only stored. */
typedef void OLMRasterPortSetPatternCacheProc(ZEVContainer* port, uint32_t limit, uint32_t second,
                                              uint32_t third);
typedef int32_t OLMRasterPortClipClassProc(ZEVContainer* port, const OLMRect* userRect);
typedef int32_t OLMRasterPortClipClassDevProc(ZEVContainer* port, const OLMDeviceRect* rect);
/* For paths, text and image masks in one colour, with Normal: outside groups these invert each pixel
 * that they touch, even by a soft edge, so that drawing them again undoes them. */
typedef void OLMRasterPortSetXORModeProc(ZEVContainer* port, int32_t on);
/* These show the port's image at its own size: transparent pixels are left out, translucent ones
 * laid over white. */
typedef ZEVError* OLMRasterPortPlatformDeviceProcV2(ZEVContainer* port, void* deviceContext);
typedef ZEVError* OLMRasterPortPlatformBlitProcV2(ZEVContainer* port, void* window);
typedef ZEVError* OLMRasterPortPlatformBitmapProcV2(ZEVContainer* port, void* bitmap);
typedef void OLMRasterPortDefineSpotColorPlateProc(ZEVContainer* port, ZEVContainer* space);
typedef void OLMRasterPortEnableHalftoningProc(ZEVContainer* port, int32_t on); /* does nothing */
typedef void OLMRasterPortCacheClipProc(ZEVContainer* port, const OLMRun* run);
typedef void OLMRasterPortCacheFillProc(ZEVContainer* port, const OLMRun* run);
/* Runs as bytes, for callers that cache them. The size is 0 when a run can't be given as bytes: for
 * coverage runs other than the clip, and when the matrix moves by more than 16383. */
enum { OLMCacheEvenOdd = 1, OLMCacheWithinClip = 2 };
typedef size_t OLMRasterPortCurrentFillCacheSizeProc(ZEVContainer* port, uint32_t flags);
typedef void OLMRasterPortCurrentFillCacheProc(ZEVContainer* port, uint32_t flags, void* bytes);
typedef void OLMRasterPortCurrentFillBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds);
typedef size_t OLMRasterPortCurrentStrokeCacheSizeProc(ZEVContainer* port, int32_t withinClip);
typedef void OLMRasterPortCurrentStrokeCacheProc(ZEVContainer* port, int32_t withinClip,
                                                 void* bytes);
typedef void OLMRasterPortCurrentStrokeBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds);
typedef size_t OLMRasterPortCurrentClipCacheSizeProc(ZEVContainer* port);
typedef void OLMRasterPortCurrentClipCacheProc(ZEVContainer* port, void* bytes);
typedef void OLMRasterPortCurrentClipBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds);
typedef void OLMRasterPortSetMatrixProc(ZEVContainer* port, const OLMMatrix* matrix);

#define OLMRasterPortInterface_PROCS(PROC)                              \
  PROC(IsRasterPort, OLMRasterPortIsRasterPortProc)                     \
  PROC(CurrentGStateLevel, OLMRasterPortCurrentGStateLevelProc)         \
  PROC(GRestoreAll, OLMRasterPortGRestoreAllProc)                       \
  PROC(InitClip, OLMRasterPortInitClipProc)                             \
  PROC(SetDstProfile, OLMRasterPortSetDstProfileProcV2)                 \
  PROC(GetImage, OLMRasterPortGetImageProcV3)                           \
  PROC(GetImageData, OLMRasterPortGetImageDataProc)                     \
  PROC(RunClip, OLMRasterPortRunClipProc)                               \
  PROC(RunFill, OLMRasterPortRunFillProc)                               \
  PROC(CurrentFillRun, OLMRasterPortCurrentFillRunProc)                 \
  PROC(CurrentStrokeRun, OLMRasterPortCurrentStrokeRunProc)             \
  PROC(CurrentClipRun, OLMRasterPortCurrentClipRunProc)                 \
  PROC(CurrentFillRunBounds, OLMRasterPortCurrentFillRunBoundsProc)     \
  PROC(CurrentStrokeRunBounds, OLMRasterPortCurrentStrokeRunBoundsProc) \
  PROC(CurrentClipRunBounds, OLMRasterPortCurrentClipRunBoundsProc)     \
  PROC(InFill, OLMRasterPortInFillProc)                                 \
  PROC(InEOFill, OLMRasterPortInEOFillProc)                             \
  PROC(InStroke, OLMRasterPortInStrokeProc)                             \
  PROC(InShow, OLMRasterPortInShowProcV2)                               \
  PROC(InCache, OLMRasterPortInCacheProc)                               \
  PROC(MapPoint, OLMRasterPortMapPointProc)                             \
  PROC(InverseMapPoint, OLMRasterPortInverseMapPointProc)               \
  PROC(SetCursorProc, OLMRasterPortSetCursorProc)                       \
  PROC(SetVisRun, OLMRasterPortSetVisRunProc)                           \
  PROC(SetHalftoneOrigin, OLMRasterPortSetHalftoneOriginProc)           \
  PROC(SetWinDCProc, OLMRasterPortSetWinDCProcV2)                       \
  PROC(AttachCallbackData, OLMRasterPortAttachCallbackDataProc)         \
  PROC(GetCallbackData, OLMRasterPortGetCallbackDataProc)               \
  PROC(SetPatternCache, OLMRasterPortSetPatternCacheProc)               \
  PROC(ClipClass, OLMRasterPortClipClassProc)                           \
  PROC(ClipClassDev, OLMRasterPortClipClassDevProc)                     \
  PROC(SetXORMode, OLMRasterPortSetXORModeProc)                         \
  PROC(PlatformDevice, OLMRasterPortPlatformDeviceProcV2)               \
  PROC(PlatformBlit, OLMRasterPortPlatformBlitProcV2)                   \
  PROC(PlatformBitmap, OLMRasterPortPlatformBitmapProcV2)               \
  PROC(DefineSpotColorPlate, OLMRasterPortDefineSpotColorPlateProc)     \
  PROC(EnableHalftoning, OLMRasterPortEnableHalftoningProc)             \
  PROC(CacheClip, OLMRasterPortCacheClipProc)                           \
  PROC(CacheFill, OLMRasterPortCacheFillProc)                           \
  PROC(CurrentFillCacheSize, OLMRasterPortCurrentFillCacheSizeProc)     \
  PROC(CurrentFillCache, OLMRasterPortCurrentFillCacheProc)             \
  PROC(CurrentFillBounds, OLMRasterPortCurrentFillBoundsProc)           \
  PROC(CurrentStrokeCacheSize, OLMRasterPortCurrentStrokeCacheSizeProc) \
  PROC(CurrentStrokeCache, OLMRasterPortCurrentStrokeCacheProc)         \
  PROC(CurrentStrokeBounds, OLMRasterPortCurrentStrokeBoundsProc)       \
  PROC(CurrentClipCacheSize, OLMRasterPortCurrentClipCacheSizeProc)     \
  PROC(CurrentClipCache, OLMRasterPortCurrentClipCacheProc)             \
  PROC(CurrentClipBounds, OLMRasterPortCurrentClipBoundsProc)           \
  PROC(SetMatrix, OLMRasterPortSetMatrixProc)
ZEV_INTERFACE(OLMRasterPortInterface)

typedef int32_t OLMRasterPortPlatformDeviceProc(ZEVContainer* port, void* deviceContext);
typedef int32_t OLMRasterPortPlatformBlitProc(ZEVContainer* port, void* window);
typedef int32_t OLMRasterPortPlatformBitmapProc(ZEVContainer* port, void* bitmap); /* 0 */
typedef ZEVContainer* OLMRasterPortGetImageProc(ZEVContainer* port, int32_t index);
typedef ZEVContainer* OLMRasterPortGetImageProcV2(ZEVContainer* port, int32_t index, int32_t depth);
typedef ZEVContainer* OLMRasterPortNewImagePortV2Proc(ZEVContainer* image);
typedef ZEVContainer* OLMRasterPortNewWindowPortV2Proc(void* window, void* value);
typedef ZEVContainer* OLMRasterPortNewBitmapPortV2Proc(void* deviceContext, void* unused);
typedef ZEVContainer* OLMRasterPortNewCompositePortV2Proc(ZEVContainer* images);
#define OLMRasterPortInterface_EARLIER_PROCS(PROC)      \
  PROC(PlatformDevice, OLMRasterPortPlatformDeviceProc) \
  PROC(PlatformBlit, OLMRasterPortPlatformBlitProc)     \
  PROC(PlatformBitmap, OLMRasterPortPlatformBitmapProc) \
  PROC(GetImage, OLMRasterPortGetImageProc)             \
  PROC(GetImage, OLMRasterPortGetImageProcV2)           \
  PROC(NewImagePort, OLMRasterPortNewImagePortV2Proc)   \
  PROC(NewWindowPort, OLMRasterPortNewWindowPortV2Proc) \
  PROC(NewBitmapPort, OLMRasterPortNewBitmapPortV2Proc) \
  PROC(NewCompositePort, OLMRasterPortNewCompositePortV2Proc)

#ifdef __cplusplus
}
#endif

#include "olm_text.h"
#include "olm_virtual_image.h"

/* Interfaces that need the records above. */
#include "olm_eps.h"
#include "olm_paint.h"
#include "olm_recording.h"
#include "olm_utils.h"

#endif
