/*
 * Questions about paints, by which a client can rebuild or export them. Part of olm.h, whose rules
 * hold here too.
 */
#ifndef OLM_PAINT_H
#define OLM_PAINT_H

#include "olm.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMPaintInterface" ====
 * The parameters of a paint are those of its New proc. Asking a paint of another type is an error.
 * Any output may be null.
 */
enum {
  OLMPaintConstant = 0,
  OLMPaintImage = 1,
  OLMPaintPattern = 3, /* also soft masks */
  OLMPaintFunctionShading = 4,
  OLMPaintAxialShading = 5,
  OLMPaintRadialShading = 6,
  OLMPaintMeshShading = 7,
  OLMPaintLatticeShading = 8,
  OLMPaintCompositeOfPaints = 10,
  OLMPaintCompositeOfImages = 11,
  OLMPaintEPS = 14,
};

typedef int32_t OLMPaintGetTypeProc(ZEVContainer* paint);
typedef uint32_t OLMPaintGetFlagsProc(ZEVContainer* paint);
typedef ZEVContainer* OLMPaintGetColorSpaceProcV2(ZEVContainer* paint);
/* The part of `rect` that the paint can reach: zeros for nothing, all of `rect` after a failure.
 * Shadings answer in their own space, before their matrix. */
typedef void OLMPaintGetBoundingBoxProc(ZEVContainer* paint, const OLMRect* rect, OLMRect* reached);
/* Only a pattern equals anything: itself. */
typedef uint8_t OLMPaintEqualProc(ZEVContainer* paint, ZEVContainer* other);
/* A paint that wasn't made of a gradient gives a null gradient and its matrix, and no more. */
typedef void OLMPaintGetAxialParametersProcV3(ZEVContainer* paint, OLMGradient** gradient,
                                              OLMMatrix* matrix, float* originX, float* originY,
                                              float* length, float* angle, int32_t* transfer);
typedef void OLMPaintGetRadialParametersProcV3(ZEVContainer* paint, OLMGradient** gradient,
                                               OLMMatrix* matrix, float* originX, float* originY,
                                               float* length, float* angle, float* focalDistance,
                                               float* focalAngle, int32_t* transfer);
typedef const float* OLMPaintGetConstantValuesProc(ZEVContainer* paint);
typedef const float* OLMPaintGetConstantColorValuesProc(ZEVContainer* paint); /* after the alpha */
typedef float OLMPaintGetConstantAlphaProc(ZEVContainer* paint);
typedef void OLMPaintGetImageParametersV3Proc(ZEVContainer* paint, ZEVContainer** image,
                                              OLMMatrix* matrix, uint32_t* flags);
typedef void OLMPaintGetPatternParametersV2Proc(ZEVContainer* paint, ZEVContainer** cell,
                                                OLMMatrix* matrix, OLMRect* bounds, OLMPoint* steps,
                                                ZEVContainer** color, int32_t* type,
                                                uint32_t* flags, ZEVContainer** groupSpace,
                                                const float** backdrop, ZEVContainer** transfer);
/* `antiAlias` is 0 once the shading has been painted. */
typedef void OLMPaintGetAxialShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                                   AxialShadingCoords* coords,
                                                   ZEVContainer** functions, OLMMatrix* matrix,
                                                   const float** background, const OLMRect** bbox,
                                                   int32_t* antiAlias);
typedef void OLMPaintGetRadialShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                                    RadialShadingCoords* coords,
                                                    ZEVContainer** functions, OLMMatrix* matrix,
                                                    const float** background, const OLMRect** bbox,
                                                    int32_t* antiAlias);
/* The domain's matrix is written where `domain->matrix` points, unless that is null. */
typedef void OLMPaintGetFunctionShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                                      FunctionShadingDomain* domain,
                                                      ZEVContainer** functions, OLMMatrix* matrix,
                                                      const float** background,
                                                      const OLMRect** bbox, int32_t* antiAlias);
typedef void OLMPaintGetTriangleShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                                      int32_t* type, ZEVContainer** mesh,
                                                      OLMMatrix* matrix, ZEVContainer** functions,
                                                      const float** background,
                                                      const OLMRect** bbox, int32_t* antiAlias,
                                                      int32_t* clientWord);
typedef void OLMPaintGetLatticeShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                                     ZEVContainer** mesh, int32_t* verticesPerRow,
                                                     OLMMatrix* matrix, ZEVContainer** functions,
                                                     const float** background, const OLMRect** bbox,
                                                     int32_t* antiAlias, int32_t* clientWord);
typedef void OLMPaintGetEPSParametersProcV2(ZEVContainer* paint, ZEVContainer** client,
                                            ZEVContainer** image, OLMIntRect* bounds,
                                            OLMMatrix* matrix, OLMMatrix* paintMatrix);
typedef ZEVContainer* OLMPaintGetEPSClientProc(ZEVContainer* paint);
typedef uint32_t OLMPaintNumCompositePaintServersProc(ZEVContainer* paint); /* 0 for other types */
typedef ZEVContainer* OLMPaintGetPaintServerFromCompositeProc(ZEVContainer* paint, uint32_t index);
/* A composite of paints as one paint in a process space; null when it can't be one. With `plates`,
 * the DeviceN space of a composite, a paint in one of its inks is converted too. Any other paint
 * comes back as it is. Needs a colour engine. `options` are those of a port. */
typedef ZEVContainer* OLMPaintConvertCompositeToProcessV3Proc(ZEVContainer* paint,
                                                              ZEVContainer* process,
                                                              ZEVContainer* plates,
                                                              uint32_t options);

#define OLMPaintInterface_PROCS(PROC)                                          \
  PROC(GetType, OLMPaintGetTypeProc)                                           \
  PROC(GetFlags, OLMPaintGetFlagsProc)                                         \
  PROC(GetColorSpace, OLMPaintGetColorSpaceProcV2)                             \
  PROC(GetBoundingBox, OLMPaintGetBoundingBoxProc)                             \
  PROC(Equal, OLMPaintEqualProc)                                               \
  PROC(GetAxialParameters, OLMPaintGetAxialParametersProcV3)                   \
  PROC(GetRadialParameters, OLMPaintGetRadialParametersProcV3)                 \
  PROC(GetConstantValues, OLMPaintGetConstantValuesProc)                       \
  PROC(GetConstantColorValues, OLMPaintGetConstantColorValuesProc)             \
  PROC(GetConstantAlpha, OLMPaintGetConstantAlphaProc)                         \
  PROC(GetImageParameters, OLMPaintGetImageParametersV3Proc)                   \
  PROC(GetPatternParameters, OLMPaintGetPatternParametersV2Proc)               \
  PROC(GetAxialShadingParameters, OLMPaintGetAxialShadingParametersProc)       \
  PROC(GetRadialShadingParameters, OLMPaintGetRadialShadingParametersProc)     \
  PROC(GetFunctionShadingParameters, OLMPaintGetFunctionShadingParametersProc) \
  PROC(GetTriangleShadingParameters, OLMPaintGetTriangleShadingParametersProc) \
  PROC(GetLatticeShadingParameters, OLMPaintGetLatticeShadingParametersProc)   \
  PROC(GetEPSParameters, OLMPaintGetEPSParametersProcV2)                       \
  PROC(GetEPSClient, OLMPaintGetEPSClientProc)                                 \
  PROC(NumCompositePaintServers, OLMPaintNumCompositePaintServersProc)         \
  PROC(GetPaintServerFromComposite, OLMPaintGetPaintServerFromCompositeProc)   \
  PROC(ConvertCompositeToProcess, OLMPaintConvertCompositeToProcessV3Proc)
ZEV_INTERFACE(OLMPaintInterface)

/* The answer lasts until the next call. */
typedef const OLMRect* OLMPaintGetBBoxProc(ZEVContainer* paint, const OLMRect* rect);
typedef void OLMPaintGetPatternParametersProc(ZEVContainer* paint, ZEVContainer** cell,
                                              OLMMatrix* matrix, OLMRect* bounds, OLMPoint* steps,
                                              ZEVContainer** color, int32_t* type, uint32_t* flags);
typedef void OLMPaintGetAxialParametersProc2(ZEVContainer* paint, OLMGradient** gradient,
                                             OLMMatrix* matrix, float* originX, float* originY,
                                             float* length, float* angle);
typedef void OLMPaintGetRadialParametersProc2(ZEVContainer* paint, OLMGradient** gradient,
                                              OLMMatrix* matrix, float* originX, float* originY,
                                              float* length, float* angle, float* focalDistance,
                                              float* focalAngle);
typedef void OLMPaintGetEPSParametersProc(ZEVContainer* paint, ZEVContainer** client,
                                          ZEVContainer** image, OLMIntRect* bounds,
                                          OLMMatrix* matrix);
typedef void OLMPaintSetPatternInitColorServerProc(ZEVContainer* pattern); /* does nothing */
#define OLMPaintInterface_EARLIER_PROCS(PROC)                  \
  PROC(GetBBox, OLMPaintGetBBoxProc)                           \
  PROC(GetPatternParameters, OLMPaintGetPatternParametersProc) \
  PROC(GetAxialParameters, OLMPaintGetAxialParametersProc2)    \
  PROC(GetRadialParameters, OLMPaintGetRadialParametersProc2)  \
  PROC(GetEPSParameters, OLMPaintGetEPSParametersProc)         \
  PROC(SetPatternInitColorServer, OLMPaintSetPatternInitColorServerProc)

#ifdef __cplusplus
}
#endif

#endif
